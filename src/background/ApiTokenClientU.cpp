#include "background/ApiTokenClientU.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "background/RestRequestU.h"
#include "core/Text.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

using nlohmann::ordered_json;

bool IsSocial(TLoginType type) { return type >= TLoginType::Facebook && type <= TLoginType::GoogleToken; }

}  // namespace

TApiTokenClient::~TApiTokenClient() {
  for (const platform::RequestId request : m_Requests) platform::CancelHttps(request);
}

void TApiTokenClient::GetNewToken(const TApiTokenRequest& request, const LoginRec& login) {
  const bool social = IsSocial(login.bxtLoginType);
  const TSecretText& password = login.GetPassword();
  std::string method = "kestro";
  if (login.strLogin.find('@') != std::string::npos) method = social ? "kestro-social" : "kestro-email";

  TRestItems items;
  if (social) {
    const bool isApple = login.bxtLoginType == TLoginType::Apple;
    items = {{"username", isApple ? password : login.strIdToken},
             {"provider", LoginTypeToProviderCode(login.bxtLoginType)}};
  } else {
    items = {{"username", login.strLogin}, {"password", password}, {"hashType", "1"}, {"method", method}};
  }
  const std::string url = request.strUrl + (social ? "v2/login/" : "login/");
  platform::HttpsRequest post = RestRequest(social ? url + "social" : url);
  SetRestBody(post, items);
  Post(std::move(post), request.nRequestID);
  LogApi("TApiAuthManager.GetNewToken URL=" + url + " Method=" + method + " " +
         std::to_string(TextLength(login.strLogin)) + " " + std::to_string(TextLength(password.Reveal())));
}

void TApiTokenClient::RefreshToken(const TApiTokenRequest& request) {
  platform::HttpsRequest post = RestRequest(request.strUrl + "refresh");
  SetRestBody(post, {});
  post.headers = {request.strPrevToken};
  Post(std::move(post), request.nRequestID);
  LogApi("TApiAuthManager.RefreshToken. TFilesThread.HandleAPIAuthTokenRefresh");
}

void TApiTokenClient::Post(platform::HttpsRequest request, int64_t nRequestID) {
  const auto id = std::make_shared<platform::RequestId>();
  *id = platform::StartHttps(std::move(request), [this, id, nRequestID](const platform::HttpsAnswer& answer) {
    m_Requests.erase(*id);
    OnTokenAuthRestRequestDone(answer, nRequestID);
  });
  m_Requests.insert(*id);
}

void TApiTokenClient::OnTokenAuthRestRequestDone(const platform::HttpsAnswer& answer, int64_t nRequestID) {
  constexpr int kGranted = 200;
  auto response = std::make_unique<TApiTokenResponse>();
  response->nRequestID = nRequestID;
  response->nHttpStatusCode = answer.status;
  if (answer.status == kGranted) {
    const auto json = ordered_json::parse(answer.body, nullptr, false);
    const auto text = [&](const char* name) {
      const auto found = json.find(name);  // the end when there is no object
      return found != json.end() && found->is_string() ? found->get<std::string>() : std::string();
    };
    response->strAccessToken = text("access_token");
    response->strTokenType = text("token_type");
    const auto seconds = json.find("expires_in");
    if (seconds != json.end() && seconds->is_number_integer()) response->nExpiresIn = seconds->get<int32_t>();
    response->nTimeout = static_cast<uint32_t>(platform::HttpsRequest().patience.count());
  } else {
    response->strResponseRaw = answer.body;
  }
  LogApi("TApiAuthManager.OnTokenAuthRestRequestDone. Status=" + std::to_string(answer.status));
  m_Answer(std::move(response));
}

}  // namespace kestro
