/*
 * Turns requests for API-trading accounts into frames of kind 12 and the answers, in frames of
 * kind 15, into records. AddTo registers one decoder at the processor, whose request handlers call
 * its methods; these build their frames through Ask, which also gives out the message numbers.
 * ProcessMessage picks a decoding method by the kind byte, and that method posts a record or drops
 * the answer. The two lists arrive in pieces and are gathered in members until the last piece,
 * while RSA requests wait in a map under their number until an answer or Disconnect removes them.
 */
#include "routing/services/ApiKeyProtocolDecoderU.h"

#include <memory>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"
#include "routing/services/AccountManagerU.h"

namespace kestro {
namespace {

using krell::LongAnsi;
using krell::LongText;

constexpr uint8_t kAddAccount = 0, kAccountStatus = 4, kUpdateAccount = 7;
// Chunk indexes from 0 to 100 are accepted, so a wrong index cannot make the map of chunks grow
// without end.
constexpr int32_t kMostChunks = 101;

LongText Secret(const TSecretText& text) { return {text.Reveal()}; }

// Lets a whole account be passed to Ask like a single field. Account is a reference, so the object
// must not outlive the call it is made for.
struct TAccountFields {
  const TApiAddAcount& Account;
  uint8_t nKind;

  void AddTo(TKrellFrame& frame) const {
    const TApiAddAcount& a = Account;
    frame.Add(a.atAccountType, a.nBroker, a.nAlgorithmID, LongText{a.strAccount});
    // A default account ends after name, document and key. The other types send key, secret,
    // passphrase, description and key type, and an update puts the environment before the key
    // type. Only values are added, without names, so their order is the format.
    if (a.atAccountType == TApiAccountType::atDefault)
      return frame.Add(LongText{a.strName}, LongText{a.strDocument}, Secret(a.strKey));
    frame.Add(Secret(a.strKey), Secret(a.strSecret), Secret(a.strPassphrase), LongText{a.strDescription});
    if (nKind == kUpdateAccount) frame.Add(a.nEnviromentID);
    frame.Add(a.akKeyType);
  }
};

template <class Record>
void ToFilesThread(uint32_t nMessage, Record record) {
  // The global is read once, so the id that is checked is also the one that is used. Without a
  // files thread the record is dropped.
  const platform::ThreadId files = g_nFilesThreadID;
  if (files != 0) SafePostThreadMessage(files, nMessage, std::make_unique<Record>(std::move(record)));
}

// Codes travel in four bytes, of which the lowest counts.
template <class Code>
Code WideCode(TKrellFields& fields) {
  // A value of 260 is 0x00000104, so its lowest byte gives code 4.
  return static_cast<Code>(static_cast<uint8_t>(fields.Take<int32_t>()));
}

}  // namespace

void TApiKeyProtocolDecoder::AddTo(TKrellClientProcessor& processor) {
  constexpr uint8_t kFrame = 15;
  using T = TApiKeyProtocolDecoder;
  auto decoder = std::make_unique<T>(processor);
  // The pointer has to be taken before the decoder is moved into the processor. The handlers below
  // keep it, so they rely on the processor holding the decoder for as long as it calls them.
  T* const it = decoder.get();
  processor.AddDecoder(std::move(decoder), {kFrame}, {});
  processor.OnRequest(WM_API_ROUTING_GET_BROKER_LIST, [it] { it->GetBrokerList(); });
  processor.OnRequest(WM_API_ROUTING_GET_ACCOUNT_LIST, [it] { it->GetAccountList(); });
  processor.OnRequest(WM_API_ROUTING_GET_ACCOUNT_STATUS, it, &T::GetAccountStatus);
  processor.OnRequest(WM_API_ROUTING_ADD_ACCOUNT, it, &T::AddAccount);
  processor.OnRequest(WM_API_ROUTING_UPDATE_ACCOUNT_NAME, it, &T::UpdateAccountName);
  processor.OnRequest(WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT, it, &T::CancelActiveAccount);
  processor.OnRequest(WM_API_ROUTING_CANCEL_REQUEST, it, &T::CancelRequest);
  processor.OnRequest(WM_API_ROUTING_DELETE_REQUEST, it, &T::DeleteRequest);
  processor.OnRequest(WM_API_ROUTING_RSA_REQUEST, it, &T::GenerateRSAKey);
}

// Half a list is of no use on another connection, and keys that were asked for do not come there.
void TApiKeyProtocolDecoder::Disconnect() {
  // m_nMessageID is not set back, so requests after the break get new numbers.
  m_dctBrokersChunks.clear();
  m_lstAccountInfo.clear();
  m_dctPendingApiKeyRSA.clear();
}

// Requests

template <class... Fields>
bool TApiKeyProtocolDecoder::Ask(uint8_t nKind, uint8_t nFormat, const Fields&... fields) {
  constexpr uint8_t kFrame = 12;
  // This comes before the counter moves, so a request that cannot be sent now uses up no number.
  if (!m_Session.CanSend()) return false;
  const int64_t message = ++m_nMessageID;
  // An account status request takes two numbers: after 8 the message is 9 and the request 10, and
  // m_nMessageID ends at 10. For the other kinds both are the same.
  const int64_t request = nKind == kAccountStatus ? ++m_nMessageID : message;
  return m_Session.Send(TKrellFrame(kFrame, message, nKind, request, nFormat, fields...));
}

void TApiKeyProtocolDecoder::GetBrokerList() {
  m_dctBrokersChunks.clear();
  // Requests and answers number their kinds differently: the broker list is asked for with 3 and
  // comes as 2, the account list the other way round. The id is noted only once the request has
  // left, and it decides which chunks count.
  if (Ask(3, 3)) m_nBrokerListMessageID = m_nMessageID;
}

void TApiKeyProtocolDecoder::GetAccountList() {
  m_lstAccountInfo.clear();
  if (Ask(2, 1)) m_nAccountListMessageID = m_nMessageID;
}

void TApiKeyProtocolDecoder::GetAccountStatus(int32_t nRequestID) {
  if (Ask(kAccountStatus, 2, nRequestID))
    LogApi(RecordText("TApiKeyProtocolDecoder.BuildGetAccountStatusPacket RequestID= ", nRequestID));
}

void TApiKeyProtocolDecoder::AddAccount(const TApiAddAcount& Account) {
  if (Ask(kAddAccount, 3, TAccountFields{Account, kAddAccount})) LogAccount("BuildAddAccountPacket", Account);
}

void TApiKeyProtocolDecoder::UpdateAccountName(const TApiAddAcount& Account) {
  if (Ask(kUpdateAccount, 3, TAccountFields{Account, kUpdateAccount}))
    LogAccount("BuildUpdateAccountNamePacket", Account);
}

// Key, secret, passphrase and document are left out of the log.
void TApiKeyProtocolDecoder::LogAccount(std::string_view strBuilder, const TApiAddAcount& Account) const {
  LogApi(RecordText("TApiKeyProtocolDecoder.", strBuilder, " Broker = ", Account.nBroker,
                    " strAccount= ", Account.strAccount, " Description= ", Account.strDescription));
}

void TApiKeyProtocolDecoder::CancelActiveAccount(const TApiCancelAccount& Account) {
  Ask(1, 1, LongText{Account.strAccount}, Account.nRotBrokerID);
}

void TApiKeyProtocolDecoder::CancelRequest(const TApiCancelAccount& Account) {
  Ask(5, 1, Account.nBrokerID, LongText{Account.strAccount}, Account.nRequestID);
}

void TApiKeyProtocolDecoder::DeleteRequest(const TApiCancelAccount& Account) {
  Ask(6, 1, Account.nRequestID);
}

void TApiKeyProtocolDecoder::GenerateRSAKey(const TApiKeyRSARequest& Request) {
  if (!m_Session.CanSend()) return;
  // This is the number Ask will give, as this kind takes just one: after 41 the request is filed
  // under 42. It is filed before it is sent, so the answer finds it however soon it comes.
  const int64_t id = m_nMessageID + 1;
  TApiKeyRSAPending& pending = m_dctPendingApiKeyRSA[id] = {id, Request};
  LogApi("TApiKeyProtocolDecoder.BuildGenerateRSAKey:" + ApiKeyRSAPendingToString(pending));
  // A map leaves its entries in place, so the reference is still good for noting the result.
  pending.bSent = Ask(9, 1, Request.nBroker);
  LogRoteamento("TKrellClientProcessor.ApiKeyGenerateRSAKey:" + ApiKeyRSAPendingToString(pending));
}

// Answers

void TApiKeyProtocolDecoder::ProcessMessage(std::string_view frame) {
  // The last byte is cut off before the fields are read, and reading starts at position 6, where
  // the kind of the answer stands.
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(6);
  switch (fields.Take<uint8_t>()) {
    case 1:
      DecodeResultApiGateway(fields);
      break;
    case 2:
      DecodeBrokerListPacket(fields);
      break;
    case 3:
      DecodeAccountListPacket(fields);
      break;
    case 4:
      DecodeAccountStatusPacket(fields);
      break;
    case 5:
      DecodeRequestResult(fields, WM_API_ROUTING_CANCEL_REQUEST_RETURN);
      break;
    case 6:
      DecodeRequestResult(fields, WM_API_ROUTING_DELETE_REQUEST_RETURN);
      break;
    case 7:
      DecodeUpdateAccountRequestPacket(fields);
      break;
    case 8:
      DecodeStatusDornvaleAccountPacket(fields);
      break;
    case 9:
      DecodeGenerateRSAKeyPacket(fields);
      break;
    default:
      // An unknown kind ends here without a report. The known ones go on to ReportBadFrame with
      // the fields as their method left them.
      return;
  }
  ReportBadFrame(frame, fields);
}

void TApiKeyProtocolDecoder::DecodeResultApiGateway(TKrellFields& fields) {
  TApiAccountResponse result;
  if (!fields.Read(result.bStatus, LongAnsi{result.strMessage}, result.nRequestID)) return;
  // This field may be missing at the end of the answer. Acceptance and refusal are both passed on,
  // unlike in DecodeRequestResult.
  fields.ReadIfThere(result.osOnboardStatus);
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeResultApiGateway RequestID = ", result.nRequestID,
                    " strMessage= ", result.strMessage, " Status= ", result.bStatus));
  ToFilesThread(WM_API_ROUTING_ACCOUNT_ADD_RETURN, std::move(result));
}

void TApiKeyProtocolDecoder::DecodeBrokerListPacket(TKrellFields& fields) {
  const auto id = fields.Take<int64_t>();
  if (fields.Failed()) return;
  // A chunk that answers another request also discards what was gathered so far.
  if (id != m_nBrokerListMessageID) return m_dctBrokersChunks.clear();
  const auto index = fields.Take<int32_t>(), length = fields.Take<int32_t>();
  // A negative length becomes a size that no frame can hold, so reading fails instead of yielding
  // a wrong piece.
  const std::string chunk(fields.GetBytes(length < 0 ? SIZE_MAX : static_cast<size_t>(length)));
  const auto last = fields.Take<bool>();
  if (fields.Failed() || index < 0 || index >= kMostChunks) return fields.Fail();
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeBrokerListPacket: MsgID=", id, " Chunk=", index,
                    " ChunkSize=", length, " Last=", last));
  // If an index comes twice, the later chunk replaces the earlier one.
  m_dctBrokersChunks[index] = chunk;
  if (!last) return;

  // The member is emptied before the check, so the next list starts from nothing whether or not
  // this one is whole. If the last index is 2, three chunks are needed; with just 0 and 2 the
  // count is 2 and the list is dropped.
  const auto chunks = std::exchange(m_dctBrokersChunks, {});
  if (chunks.size() != static_cast<size_t>(index) + 1) {
    return LogError(RecordText("TApiKeyProtocolDecoder.DecodeBrokerListPacket: Chunks=", chunks.size(),
                               " of ", index + 1));
  }
  std::string catalogue;
  // The map runs by index, so the parts join in order even if they arrived in another. Decoding
  // waits for the whole text, so a broker may begin in one chunk and end in the next.
  for (const auto& [place, part] : chunks) catalogue += part;
  DecodeBrokerList(catalogue);
}

void TApiKeyProtocolDecoder::DecodeBrokerList(std::string_view catalogue) {
  TKrellFields fields(catalogue);
  std::vector<TApiBrokerInfo> brokers;
  // No count comes with the brokers, so reading goes on until no bytes are left. One broker that
  // breaks off discards the whole list.
  while (fields.RemainingSize() > 0) {
    TApiBrokerInfo broker;
    TApiRerizeAlgorithm algorithm;
    std::string rules;
    if (!fields.Read(krell::Unused{5}, broker.nRerizeAlgorithmID, LongAnsi{broker.strValue}, broker.nKey,
                     LongAnsi{broker.strRegExp}, krell::Unused{1}, LongAnsi{broker.strInstructionMsg},
                     LongAnsi{algorithm.strAlgo}, LongAnsi{algorithm.strPublicKey}, LongAnsi{rules},
                     krell::Unused{1})) {
      return LogError(
          RecordText("TApiKeyProtocolDecoder.DecodeBrokerList: Incomplete after Brokers=", brokers.size()));
    }
    broker.pRerizeAlgorithm = std::move(algorithm);
    // A text that is not valid JSON leaves the broker without rules and does not stop the list.
    broker.dctRequestRules = ApiRequestRulesFromJSON(rules);
    brokers.push_back(std::move(broker));
  }
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeBrokerList: Brokers=", brokers.size()));
  SafePostMessage(g_AccountManagerHandle, WM_API_ROUTING_BROKER_LIST_RETURN,
                  std::make_unique<std::vector<TApiBrokerInfo>>(std::move(brokers)));
}

// Each frame brings one account and tells whether it is the last; until then the accounts collect
// in m_lstAccountInfo.
void TApiKeyProtocolDecoder::DecodeAccountListPacket(TKrellFields& fields) {
  const auto id = fields.Take<int64_t>();
  if (fields.Failed()) return;
  if (id != m_nAccountListMessageID) return m_lstAccountInfo.clear();
  TApiAcountInfo a;
  fields.Read(a.nBrokerID, LongAnsi{a.strBroker}, LongAnsi{a.strAccount}, LongAnsi{a.strName});
  // The status sits in the middle of the record and needs its own conversion, which splits the
  // reading in two. Whether the account is complete is decided after the last field.
  a.asStatus = WideCode<TApiAccountStatus>(fields);
  const bool whole = fields.Read(a.dtLastUpdate, a.bSimulator, LongAnsi{a.strApiID}, a.nRotBrokerID,
                                 a.nEnvironmentID, a.nInstanciaID, a.nRequestId, LongAnsi{a.strDescription},
                                 a.nBackOffStatus, LongAnsi{a.strBackOffDescription}, krell::Unused{1});
  const auto last = fields.Take<bool>();
  if (!whole || fields.Failed()) return;
  m_lstAccountInfo.push_back(std::move(a));
  if (!last) return;
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeAccountListPacket ID= ", id,
                    " filesThread=", g_nFilesThreadID != 0));
  // The exchange hands over the gathered accounts and leaves an empty list for the next answer.
  ToFilesThread(WM_API_ROUTING_ACCOUNT_LIST_RETURN, std::exchange(m_lstAccountInfo, {}));
}

void TApiKeyProtocolDecoder::DecodeAccountStatusPacket(TKrellFields& fields) {
  TApiAccountRequest r;
  fields.Read(r.bStatus, r.nRequestID);
  r.asrStatus = WideCode<TApiAccountStatusReq>(fields);
  r.bsBackOfficeStatus = WideCode<TApiBackOfficeStatus>(fields);
  if (!fields.Read(LongAnsi{r.strBackOfficeDescription}, r.dtRequestedAt, r.dtUpdatedAt, r.dtValidatedAt,
                   LongAnsi{r.strAccountID}, r.nInstanciaSoftwareID, LongAnsi{r.strRejectReason})) {
    return;
  }
  // The log comes before the record is moved into the message, because its texts cannot be relied
  // on afterwards.
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeAccountStatusPacket RequestID= ", r.nRequestID,
                    " Status= ", ApiAccountStatusReqToString(r.asrStatus),
                    "BackStatus= ", ApiBackOfficeStatusToString(r.bsBackOfficeStatus),
                    " Broker=", r.nInstanciaSoftwareID, " Conta=", r.strAccountID));
  ToFilesThread(WM_API_ROUTING_GET_ACCOUNT_STATUS_RETURN, std::move(r));
}

// Serves the answers to cancelling and deleting, which differ in the message they are passed on
// with. A refusal ends here, and no request number is read from the answer.
void TApiKeyProtocolDecoder::DecodeRequestResult(TKrellFields& fields, uint32_t nMessage) {
  TApiAccountResponse result;
  if (fields.Read(result.bStatus, LongAnsi{result.strMessage}) && result.bStatus)
    ToFilesThread(nMessage, std::move(result));
}

void TApiKeyProtocolDecoder::DecodeUpdateAccountRequestPacket(TKrellFields& fields) {
  TApiAccountResponse result;
  if (!fields.Read(result.bStatus, LongAnsi{result.strMessage}, result.nRequestID)) return;
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeUpdateAccountRequestPacket strMessage= ", result.strMessage,
                    " Status= ", result.bStatus));
  // A refusal goes into the log above but not to the files thread.
  if (result.bStatus) ToFilesThread(WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN, std::move(result));
}

void TApiKeyProtocolDecoder::DecodeStatusDornvaleAccountPacket(TKrellFields& fields) {
  TApiAccountResponse r;
  if (!fields.Read(r.nBrokerID, LongAnsi{r.strAccountID}, LongAnsi{r.strName}, LongAnsi{r.strDescription},
                   r.osOnboardStatus, LongAnsi{r.strDocument})) {
    return;
  }
  // The log gets 123***901 for the document 12345678901, while the record carries it in full.
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeStatusDornvaleAccountPacket Broker= ", r.nBrokerID,
                    " Account= ", r.strAccountID, " Status= ", r.osOnboardStatus,
                    " Document= ", MaskDocument(r.strDocument)));
  ToFilesThread(WM_API_ROUTING_STATUS_DORNVALERERIZE, std::move(r));
}

void TApiKeyProtocolDecoder::DecodeGenerateRSAKeyPacket(TKrellFields& fields) {
  const auto id = fields.Take<int64_t>();
  TApiKeyRSAResult result;
  if (!fields.Read(result.bStatus, LongAnsi{result.strPublicKey})) return;
  // Taking the entry out of the map means that a second answer with the same number finds nothing.
  // The node keeps the request alive for the lines below: the answer itself brings only number,
  // status and key.
  const auto pending = m_dctPendingApiKeyRSA.extract(id);
  if (!pending) {
    return LogApi(RecordText("TApiKeyProtocolDecoder.DecodeGenerateRSAKeyPacket: Request not Found=", id));
  }
  result.akrRequest = pending.mapped().akrRequest;
  LogApi(RecordText("TApiKeyProtocolDecoder.DecodeGenerateRSAKeyPacket:", ApiKeyRSAResultToString(result),
                    " FileThread= ", g_nFilesThreadID != 0));
  if (result.bStatus) ToFilesThread(WM_API_ROUTING_RSA_REQUEST_RETURN, std::move(result));
  LogApi("TApiKeyProtocolDecoder.RequestDone: " + ApiKeyRSAPendingToString(pending.mapped()));
}

}  // namespace kestro
