#include "background/ApiTokenClientU.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "core/ProxyUtilsU.h"
#include "core/Text.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

using nlohmann::ordered_json;

bool IsSocial(TLoginType type) { return type >= TLoginType::Facebook && type <= TLoginType::GoogleToken; }

std::string JsonText(const ordered_json& value) {
  return value.dump(-1, ' ', false, ordered_json::error_handler_t::replace);
}

}  // namespace

TApiTokenClient::~TApiTokenClient() {
  for (const platform::RequestId request : m_Requests) platform::CancelHttps(request);
}

void TApiTokenClient::GetNewToken(const TApiTokenRequest& request, const LoginRec& login) {
  const bool social = IsSocial(login.bxtLoginType);
  const TSecretText& password = login.GetPassword();
  std::string method = "kestro";
  if (login.strLogin.find('@') != std::string::npos) method = social ? "kestro-social" : "kestro-email";

  ordered_json items;
  if (social) {
    const bool isApple = login.bxtLoginType == TLoginType::Apple;
    items["username"] = (isApple ? password : login.strIdToken).Reveal();
    items["provider"] = LoginTypeToProviderCode(login.bxtLoginType);
  } else {
    items["username"] = login.strLogin;
    items["password"] = password.Reveal();
    items["hashType"] = "1";
    items["method"] = method;
  }
  const std::string url = request.strUrl + (social ? "v2/login/" : "login/");
  Post(social ? url + "social" : url, JsonText(items), {});
  LogApi("TApiAuthManager.GetNewToken URL=" + url + " Method=" + method + " " +
         std::to_string(TextLength(login.strLogin)) + " " + std::to_string(TextLength(password.Reveal())));
}

void TApiTokenClient::RefreshToken(const TApiTokenRequest& request) {
  Post(request.strUrl + "refresh", "{}", {request.strPrevToken});
  LogApi("TApiAuthManager.RefreshToken. TFilesThread.HandleAPIAuthTokenRefresh");
}

void TApiTokenClient::Post(const std::string& url, std::string body, std::vector<TSecretText> headers) {
  const auto request = std::make_shared<platform::RequestId>();
  *request = platform::StartHttps({.url = url,
                                   .body = std::move(body),
                                   .contentType = "application/json; charset=UTF-8",
                                   .headers = std::move(headers),
                                   .userAgent = "Brevanti/2024 (kestro/5)",
                                   .proxy = ReadHttpProxySettings(HostOfUrl(url))},
                                  [this, request](const platform::HttpsAnswer& answer) {
                                    m_Requests.erase(*request);
                                    OnTokenAuthRestRequestDone(answer);
                                  });
  m_Requests.insert(*request);
}

void TApiTokenClient::OnTokenAuthRestRequestDone(const platform::HttpsAnswer& answer) {
  constexpr int kGranted = 200;
  auto response = std::make_unique<TApiTokenResponse>();
  response->nHttpStatusCode = answer.status;
  if (answer.status == kGranted) {
    const auto json = ordered_json::parse(answer.body, nullptr, false);
    const auto member = [&](const char* name) {
      return json.is_object() ? json.value(name, ordered_json()) : ordered_json();
    };
    const auto text = [&](const char* name) {
      const ordered_json value = member(name);
      return value.is_string() ? value.get<std::string>() : std::string();
    };
    response->strAccessToken = text("access_token");
    response->strTokenType = text("token_type");
    const ordered_json seconds = member("expires_in");
    if (seconds.is_number_integer()) response->nExpiresIn = seconds.get<int32_t>();
    response->nTimeout = static_cast<uint32_t>(platform::HttpsRequest().patience.count());
  } else {
    response->strResponseRaw = answer.body;
  }
  LogApi("TApiAuthManager.OnTokenAuthRestRequestDone. Status=" + std::to_string(answer.status));
  m_Answer(std::move(response));
}

}  // namespace kestro
