#include "community/StrategyStoreProtocolDecoderU.h"

#include <algorithm>
#include <cmath>
#include <exception>

#include "core/FileUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/NoticeRecords.h"
#include "records/RecordText.h"

namespace kestro {

struct TStrategyStoreProtocolDecoder::TKind {
  std::string_view strName, strOperation;
  bool bIsDelayUsual;  // else a request that has to wait is an error in the log
};

namespace {

constexpr uint8_t kToServer = 33;
constexpr size_t kUploadRoom = 3'020;  // for the name of a file and a part of it

std::string ShortName(TMediaType type) { return CodeToShortName(type, "mt"); }

// Halves go to the even number.
int32_t Percent(int64_t part, int64_t whole) {
  if (whole <= 0) return 100;
  return static_cast<int32_t>(
      std::min(std::nearbyint(static_cast<double>(part) * 100 / static_cast<double>(whole)), 100.0));
}

void PutCategory(TFrameWriter& frame, const TStrategyCategory& category) {
  frame.Bool(category.bExec).Bool(category.bIndicator).Bool(category.bAlarm);
  frame.Bool(category.bScreening).Bool(category.bColor).Bool(category.bText);
}

void PutNumbers(TFrameWriter& frame, const std::vector<int32_t>& numbers) {
  frame.Word(static_cast<uint16_t>(numbers.size()));
  for (const int32_t number : numbers) frame.Integer(number);
}

TStrategyInfo ReadStrategyInfo(TProtocolFieldDecoder& fields) {
  TStrategyInfo plan;
  plan.nStrategyID = fields.GetInt64FromBuffer2();
  plan.nPlanID = fields.GetInt64FromBuffer2();
  plan.nAuthorID = fields.GetInt64FromBuffer2();
  plan.strStrategyName = ReadText(fields);
  plan.strPlanName = ReadText(fields);
  plan.strDescriptionShort = ReadText(fields);
  TStrategyCategory& category = plan.scCategory;
  for (bool* const flag : {&category.bExec, &category.bIndicator, &category.bAlarm, &category.bScreening,
                           &category.bColor, &category.bText}) {
    *flag = ReadFlag(fields);
  }
  plan.ptPlanType = ReadCode<store::TPlanType>(fields);
  plan.ctCodeType = ReadCode<store::TCodeType>(fields);
  plan.dPriceMonthly = fields.GetDoubleFromBuffer();
  plan.dPriceSemiAnnual = fields.GetDoubleFromBuffer();
  plan.dPriceAnnual = fields.GetDoubleFromBuffer();
  plan.nStars = fields.GetByteFromBuffer();
  plan.nSubscriberCount = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  plan.nReviews = fields.GetSimpleIntegerFromBuffer();
  if (HasMore(fields)) plan.nChatID = fields.GetInt64FromBuffer2();
  if (HasMore(fields)) plan.strCoverURL = ReadText(fields);
  if (HasMore(fields)) plan.otOptimized = ReadCode<store::TOptimizationType>(fields);
  return plan;
}

}  // namespace

// By the place of their data in TData.
const TStrategyStoreProtocolDecoder::TKind& TStrategyStoreProtocolDecoder::KindOf(
    const TPendingRequest& request) {
  static constexpr TKind kKinds[] = {{"StrategyList", "RequestStrategyList", true},
                                     {"MediaFile", "RequestMediaFile", true},
                                     {"EditOrCreatePlan", "RequestCreatePlan", false},
                                     {"PlanAction", "RequestPlanAction", false},
                                     {"UploadMedia", "RequestUploadMedia", true},
                                     {"DeleteMedia", "RequestDeleteMedia", false},
                                     {"SearchStrategy", "RequestSearchStrategy", false},
                                     {"NameCheck", "RequestNameCheck", false},
                                     {"SignContract", "RequestSignContract", false},
                                     {"RequestContract", "RequestStrategyContract", false},
                                     {"RequestGalleryMedia", "RequestGalleryMedia", false}};
  static_assert(std::size(kKinds) == std::variant_size_v<TData>);
  return kKinds[request.pData.index()];
}

struct TStrategyStoreProtocolDecoder::TSame {
  bool operator()(const TStrategyListReq&, const TStrategyListReq&) const { return true; }
  bool operator()(const TPlanDescription& a, const TPlanDescription& b) const { return SamePlanEdit(a, b); }
  bool operator()(const TUploadMediaReq& a, const TUploadMediaReq& b) const {
    return a.nStrategyID == b.nStrategyID && a.mtType == b.mtType && a.strFileName == b.strFileName &&
           a.strFilePath == b.strFilePath;
  }
  template <class T>
  bool operator()(const T& a, const T& b) const {
    if constexpr (requires { a == b; }) {
      return a == b;
    } else {
      return a.nStrategyID == b.nStrategyID;
    }
  }
  template <class A, class B>
  bool operator()(const A&, const B&) const {
    return false;
  }
};

struct TStrategyStoreProtocolDecoder::TToText {
  const TPendingRequest& request;

  std::string operator()(const TStrategyListReq&) const { return ""; }
  std::string operator()(const TMediaFileReq& file) const {
    return RecordText(" | StrategyID=", file.nStrategyID, " StartPos=", request.nStartPos);
  }
  std::string operator()(const TPlanDescription& plan) const { return " | " + PlanDescriptionToStr(plan); }
  std::string operator()(const TPlanActionRequest& action) const {
    return RecordText(" | StrategyID=", action.nStrategyID,
                      " Action=", CodeToShortName(action.paAction, "pa"));
  }
  std::string operator()(const TUploadMediaReq& upload) const {
    return RecordText(" | StrategyID=", upload.nStrategyID, " MediaType=", ShortName(upload.mtType),
                      " FileName=\"", upload.strFileName, "\" FileLength=", upload.arFile.size());
  }
  std::string operator()(const TDeleteMediaReq& media) const {
    return RecordText(" | StrategyID=", media.nStrategyID, " File=\"", media.strFileName, "\"");
  }
  std::string operator()(const TStrategySearchQuery& query) const {
    return RecordText(" | Key=\"", query.strKey, "\" Category=", StrategyCategoryToStr(query.scCategory),
                      " Range=", query.nStartPos, "/", query.nItemCount,
                      " Sort=", CodeToName(query.stSortType), " Ascending=", query.bAscending,
                      " Paid=", CodeToName(query.ppPaidType));
  }
  std::string operator()(const TNameCheckRequest& name) const {
    return RecordText(" | Type=", CodeToShortName(name.ntType, "nt"), " Name=\"", name.strName, "\"");
  }
  std::string operator()(const TSignContractReq& contract) const {
    return RecordText(" | StrategyID=", contract.nStrategyID, " Signed=True");
  }
  template <class T>
  std::string operator()(const T& data) const {
    return RecordText(" | StrategyID=", data.nStrategyID);
  }
};

std::string TStrategyStoreProtocolDecoder::PendingRequestToStr(const TPendingRequest& request) {
  return RecordText("[", KindOf(request).strName, "]", std::visit(TToText{request}, request.pData),
                    " | RequestID=", request.nRequestID, " Sent=", request.bSent);
}

struct TStrategyStoreProtocolDecoder::TToFrame {
  const TPendingRequest& request;

  TFrameWriter Head(uint8_t type, uint8_t version = 0) const {
    TFrameWriter frame(kToServer);
    frame.Byte(type).Byte(version).Int64(request.nRequestID);
    return frame;
  }
  TFrameWriter OfStrategy(uint8_t type, int64_t strategy, uint8_t version = 0) const {
    TFrameWriter frame = Head(type, version);
    frame.Int64(strategy);
    return frame;
  }

  TFrameWriter operator()(const TStrategyListReq&) const { return Head(1); }
  TFrameWriter operator()(const TMediaFileReq& file) const {
    TFrameWriter frame = OfStrategy(2, file.nStrategyID, 1);
    frame.Int64(request.nStartPos);
    return frame;
  }
  TFrameWriter operator()(const TPlanDescription& plan) const {
    const TStrategyInfo& info = plan.siStrategy;
    TFrameWriter frame = OfStrategy(3, info.nStrategyID, 1);
    frame.TextUTF8(info.strStrategyName).TextUTF8(info.strPlanName).TextUTF8(info.strDescriptionShort);
    frame.TextUTF8(info.strDescriptionLong).Int64(info.nChatID);
    PutCategory(frame, info.scCategory);
    frame.Byte(static_cast<uint8_t>(info.ptPlanType)).Byte(static_cast<uint8_t>(info.ctCodeType));
    frame.Byte(static_cast<uint8_t>(info.stState)).Double(info.dPriceMonthly);
    frame.Double(info.dPriceSemiAnnual).Double(info.dPriceAnnual).TextUTF8(info.strVideoURL);
    PutNumbers(frame, plan.arModules);
    PutNumbers(frame, plan.arBlockedProduct);
    frame.Byte(static_cast<uint8_t>(info.otOptimized));
    return frame;
  }
  TFrameWriter operator()(const TPlanActionRequest& action) const {
    TFrameWriter frame = OfStrategy(5, action.nStrategyID);
    frame.Byte(static_cast<uint8_t>(action.paAction));
    return frame;
  }
  TFrameWriter operator()(const TUploadMediaReq&) const { return Head(4); }  // goes in parts
  TFrameWriter operator()(const TDeleteMediaReq& media) const {
    TFrameWriter frame = OfStrategy(6, media.nStrategyID);
    frame.TextUTF8(media.strFileName);
    return frame;
  }
  TFrameWriter operator()(const TStrategySearchQuery& query) const {
    TFrameWriter frame = Head(7, 2);
    frame.TextUTF8(query.strKey);
    PutCategory(frame, query.scCategory);
    frame.Integer(query.nStartPos).Integer(query.nItemCount).Byte(static_cast<uint8_t>(query.stSortType));
    frame.Bool(query.bAscending).Byte(static_cast<uint8_t>(query.ppPaidType));
    frame.Byte(static_cast<uint8_t>(query.utUserType)).Byte(static_cast<uint8_t>(query.otOptimType));
    frame.Byte(static_cast<uint8_t>(query.ctCodeType));
    return frame;
  }
  TFrameWriter operator()(const TNameCheckRequest& name) const {
    TFrameWriter frame = Head(8, 1);
    frame.Byte(static_cast<uint8_t>(name.ntType)).TextUTF8(name.strName);
    return frame;
  }
  TFrameWriter operator()(const TSignContractReq& contract) const {
    TFrameWriter frame = OfStrategy(9, contract.nStrategyID);
    frame.Bool(true);
    return frame;
  }
  TFrameWriter operator()(const TContractResultRec& contract) const {
    return OfStrategy(10, contract.nStrategyID);
  }
  TFrameWriter operator()(const TGalleryMediaRec& gallery) const {
    return OfStrategy(11, gallery.nStrategyID);
  }
};

TStrategyStoreProtocolDecoder::TStrategyStoreProtocolDecoder(TInfoClientProcessor& parent)
    : TCommunityDecoder(parent, "TStrategyStoreProtocolDecoder") {
  Accept<TPlanDescription>(WM_SS_REQUEST_CREATE_PLAN);
  Accept<TUploadMediaReq>(WM_SS_REQUEST_UPLOAD_MEDIA);
  Accept<TPlanActionRequest>(WM_SS_REQUEST_PLAN_ACTION);
  Accept<TDeleteMediaReq>(WM_SS_REQUEST_DELETE_MEDIA);
  Accept<TStrategySearchQuery>(WM_SS_REQUEST_SEARCH_STRATEGY);
  Accept<TNameCheckRequest>(WM_SS_REQUEST_NAME_CHECK);
  parent.OnRequest(WM_SS_REQUEST_STRATEGY_LIST, [this] { Request(TStrategyListReq{}); });
  parent.OnRequest<int64_t>(WM_SS_REQUEST_MEDIA_FILE, [this](int64_t id) { Request(TMediaFileReq{id}); });
  parent.OnRequest<int64_t>(WM_SS_REQUEST_CONTRACT, [this](int64_t id) {
    Request(TContractResultRec{id, {}});
  });
  parent.OnRequest<int64_t>(WM_SS_REQUEST_CONTRACT_SIGN,
                            [this](int64_t id) { Request(TSignContractReq{id}); });
  parent.OnRequest<int64_t>(WM_SS_REQUEST_GALLERY_MEDIA, [this](int64_t id) {
    Request(TGalleryMediaRec{id, {}});
  });
  const std::string folder = GetModuleFolder() + "database/strategy/temp/";
  platform::CreateFolders(folder);
  DeleteFilesInFolder(folder);
}

void TStrategyStoreProtocolDecoder::Disconnect() {
  m_Collected.Clear();
  m_hsPendingRequests.RemoveIf(
      [](TPendingRequest& request) { return request.As<TStrategyListReq>() != nullptr; });
  for (TPendingRequest& request : m_hsPendingRequests) {
    request.bSent = false;
    if (auto* const upload = request.As<TUploadMediaReq>()) upload->nFilePos = 0;
  }
}

void TStrategyStoreProtocolDecoder::ConnectionStatusChanged(TServiceConnectionStatus state) {
  if (state == TServiceConnectionStatus::scsServiceConnected) Request(TStrategyListReq{});
}

void TStrategyStoreProtocolDecoder::LogStore(std::string_view text) const {
  LogStgStore(m_strName + "." + std::string(text));
}

template <class T>
void TStrategyStoreProtocolDecoder::Post(uint32_t message, T record, int64_t lParam) {
  SafePostMessage(g_MainWindowHandle, message, std::make_unique<T>(std::move(record)), 0, lParam);
}

// Requests

template <class T>
void TStrategyStoreProtocolDecoder::Accept(uint32_t message) {
  m_Parent.OnRequest<T>(message, [this](T data) { Request(std::move(data)); });
}

void TStrategyStoreProtocolDecoder::Request(TData data) {
  const bool isPending = m_hsPendingRequests.FindIf(
      [&](const TPendingRequest& other) { return std::visit(TSame{}, other.pData, data); });
  if (isPending) return;
  const int64_t id = m_nCurrentRequestID++;
  m_hsPendingRequests.Add({.nRequestID = id, .pData = std::move(data)});
  Issue(id);
}

bool TStrategyStoreProtocolDecoder::IsOtherSent(const TPendingRequest& request) {
  return m_hsPendingRequests.FindIf([&](const TPendingRequest& other) {
    return other.bSent && other.nRequestID != request.nRequestID &&
           other.pData.index() == request.pData.index();
  });
}

void TStrategyStoreProtocolDecoder::Issue(int64_t nRequestID) {
  TPendingRequest* const request = m_hsPendingRequests.Find(nRequestID);
  if (!request) return;
  const TKind& kind = KindOf(*request);
  const bool isTransfer = request->As<TMediaFileReq>() || request->As<TUploadMediaReq>();
  if (!CanSend() || (isTransfer && IsOtherSent(*request))) {
    const std::string text =
        RecordText(kind.strOperation, ": Delayed ", request->As<TStrategySearchQuery>() ? "" : "| ",
                   PendingRequestToStr(*request));
    return kind.bIsDelayUsual ? LogStore(text) : LogError(m_strName + "." + text);
  }
  if (request->As<TUploadMediaReq>()) return UploadMedia(*request);
  if (const auto* const plan = request->As<TPlanDescription>(); plan && plan->siStrategy.nStrategyID != -1)
    m_nEditRequestID = nRequestID;
  request->nStartPos = std::ssize(m_msPendingMediaFile.Of(nRequestID));
  const std::string frame = std::visit(TToFrame{*request}, request->pData).Finish(kMaxCommunityFrame);
  if (frame.empty()) return Refuse(*request);
  request->bSent = Send(frame);
  LogStore(RecordText(kind.strOperation, ": ", PendingRequestToStr(*request)));
}

// A plan is not published with half of its description.
void TStrategyStoreProtocolDecoder::Refuse(TPendingRequest& request) {
  LogError(RecordText(m_strName, ".", KindOf(request).strOperation,
                      ": Too long | RequestID=", request.nRequestID));
  if (const auto* const plan = request.As<TPlanDescription>()) {
    Post(WM_STRATEGY_STORE_NOTIFY_EDIT_OR_CREATE_PLAN,
         TEditCreateResultRec{.nRequestID = request.nRequestID, .nStrategyID = plan->siStrategy.nStrategyID});
  }
  RequestDone(request.nRequestID);
}

void TStrategyStoreProtocolDecoder::UploadMedia(TPendingRequest& request) {
  TUploadMediaReq& upload = *request.As<TUploadMediaReq>();
  if (upload.arFile.empty() || upload.strFileName.size() >= kUploadRoom) {
    Report("UploadMedia: File doesnt exist" + TToText{request}(upload));
    return RequestDone(request.nRequestID);
  }
  upload.nFileSize = std::ssize(upload.arFile);
  if (upload.nFilePos == 0) LogStore("UploadMedia: First Message | " + PendingRequestToStr(request));
  const auto sendPart = [&](const TFilePart& part) {
    const std::string_view bytes =
        std::string_view(upload.arFile).substr(static_cast<size_t>(part.nPosition), part.nSize);
    return Send(TToFrame{request}
                    .OfStrategy(4, upload.nStrategyID)
                    .Byte(static_cast<uint8_t>(upload.mtType))
                    .Bool(part.bFirst)
                    .Bool(part.bLast)
                    .Bool(part.bConfirm)
                    .Int64(upload.nFileSize)
                    .TextUTF8(upload.strFileName)
                    .TextUTF8(bytes)  // counted in the same way
                    .Finish(kMaxCommunityFrame));
  };
  const TFileBurst burst =
      SendFileBurst(upload.nFileSize, upload.nFilePos, kUploadRoom - upload.strFileName.size(), sendPart);
  request.bSent = burst != TFileBurst::Failed;  // then the connection is gone
  if (!request.bSent) Report("UploadMedia: EOF not Found | " + PendingRequestToStr(request));
  if (burst == TFileBurst::Finished) LogStore("UploadMedia: Last Message | " + PendingRequestToStr(request));
}

void TStrategyStoreProtocolDecoder::RequestDone(int64_t nRequestID) {
  std::optional<TPendingRequest> request = m_hsPendingRequests.Take(nRequestID);
  if (!request) return LogStore(RecordText("RequestDone: RequestID=", nRequestID));
  LogStore("RequestDone: " + PendingRequestToStr(*request));
  m_msPendingMediaFile.Take(nRequestID);
  m_Collected.Forget(nRequestID);
  if (request->As<TMediaFileReq>() || request->As<TUploadMediaReq>()) SendNext(request->pData.index());
}

void TStrategyStoreProtocolDecoder::SendNext(size_t kind) {
  const TPendingRequest* const next = m_hsPendingRequests.FindIf(
      [kind](const TPendingRequest& request) { return !request.bSent && request.pData.index() == kind; });
  if (next) Issue(next->nRequestID);
}

void TStrategyStoreProtocolDecoder::ResendPendingRequests() {
  const auto isRepeated = [](const TPendingRequest& request) {
    return !std::holds_alternative<TStrategyListReq>(request.pData) &&
           !std::holds_alternative<TGalleryMediaRec>(request.pData);
  };
  const std::vector<int64_t> ids = m_hsPendingRequests.IDsIf(isRepeated);
  for (const int64_t id : ids) {
    TPendingRequest& request = *m_hsPendingRequests.Find(id);
    request.bSent = false;
    if (auto* const upload = request.As<TUploadMediaReq>()) upload->nFilePos = 0;
    m_Collected.Forget(id);
  }
  for (const int64_t id : ids) Issue(id);
}

// Answers

void TStrategyStoreProtocolDecoder::ProcessAnswer(uint8_t type, TFields& fields) {
  using T = TStrategyStoreProtocolDecoder;
  static constexpr TAnswer<T> kAnswers[] = {
      {1, &T::ProcessMessageResult},     {2, &T::ProcessStrategyList}, {3, &T::ProcessEditOrCreatePlanResult},
      {4, &T::ProcessDownloadMediaPlan}, {5, &T::ProcessPlanList},     {6, &T::ProcessSearchStrategyResult},
      {7, &T::ProcessContractResult},    {8, &T::ProcessGalleryMedia}, {14, &T::ProcessFileAck}};
  CallAnswer(*this, kAnswers, type, fields);
}

bool TStrategyStoreProtocolDecoder::CheckVersion(TFields& fields, std::string_view operation,
                                                 uint8_t last) const {
  const uint8_t version = fields.GetByteFromBuffer();
  if (version <= last) return true;
  LogError(RecordText(m_strName, ".", operation, " : Invalid Protocol version : ", version));
  return false;
}

void TStrategyStoreProtocolDecoder::ProcessMessageResult(TFields& fields) {
  if (!CheckVersion(fields, "ProcessMessageResult")) return;
  TMessageResultRec result;
  result.nRequestID = fields.GetInt64FromBuffer2();
  result.rrRequestResult = ReadCode<store::TRequestResult>(fields);
  result.strMessage = ReadText(fields);
  result.etError = ReadCode<store::TErrorType>(fields);
  if (fields.Failed()) return;

  TPendingRequest* const request = m_hsPendingRequests.Find(result.nRequestID);
  const bool isError = result.rrRequestResult == store::TRequestResult::rrError;
  const bool isLateEdit = !request && result.nRequestID == m_nEditRequestID;
  if (isError && !(request && request->As<TNameCheckRequest>())) {
    const std::string text = RecordText(
        "ProcessMessageResult: ", result.strMessage,
        request ? " | ErrorType=" : " | ErrorType:", CodeToName(result.etError), " | ",
        request ? PendingRequestToStr(*request) : "RequestID=" + std::to_string(result.nRequestID));
    if (result.strMessage == "Unknown user" || isLateEdit) {
      LogError(m_strName + "." + text);
    } else {
      Report(text);
    }
  }
  if (isError && isLateEdit) {
    constexpr uint32_t kRed = 255;
    Post(WM_NEW_POPUP, GenericPopUp{.strTitle = "Edição falhou",
                                    .strMessage = result.strMessage,
                                    .clColor = kRed,
                                    .ntNotification = TNotificationType::ntError});
  }
  if (request) TellResult(*request, result);
  RequestDone(result.nRequestID);
}

void TStrategyStoreProtocolDecoder::TellResult(TPendingRequest& request, const TMessageResultRec& result) {
  if (const auto* const action = request.As<TPlanActionRequest>()) {
    Post(WM_STRATEGY_STORE_NOTIFY_PLAN_ACTION, TPlanActionResultRec{*action, result});
  } else if (const auto* const media = request.As<TDeleteMediaReq>()) {
    Post(WM_STRATEGY_STORE_NOTIFY_DELETE_MEDIA, TDeleteMediaResultRec{*media, result});
  } else if (const auto* const name = request.As<TNameCheckRequest>()) {
    Post(WM_STRATEGY_STORE_NAME_CHECK_RESULT, result, static_cast<int64_t>(name->ntType));
  } else if (const auto* const upload = request.As<TUploadMediaReq>();
             upload && result.rrRequestResult == store::TRequestResult::rrSuccess) {
    FinishUpload(request, *upload);
  }
}

// Removes what was kept here for the upload.
void TStrategyStoreProtocolDecoder::FinishUpload(const TPendingRequest& request,
                                                 const TUploadMediaReq& upload) {
  Post(WM_STRATEGY_STORE_UPLOAD_PROGRESS,
       TMediaProgress{upload.nStrategyID, upload.mtType, upload.strFileName, 100});
  if (upload.mtType == TMediaType::mtStrategy) {
    DeleteRegistryValue(RegistryPaths().strBaseKey + "StrategyStore\\Upload", upload.strStrategyName);
  } else if (!platform::DeleteFile(upload.strFilePath)) {
    LogError(m_strName + ".ProcessMessageResult: Failed to delete file | " + PendingRequestToStr(request));
  }
}

// Of the entries of these two lists this library knows only the length: it tells that the lists came.

void TStrategyStoreProtocolDecoder::ProcessStrategyList(TFields& fields) {
  if (!CheckVersion(fields, "ProcessStrategyList")) return;
  const int64_t id = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  const uint16_t count = fields.GetSimpleWordFromBuffer();
  const uint8_t flag = fields.GetByteFromBuffer();
  for (uint16_t left = count; left > 0 && HasMore(fields); --left) {
    LogStore(RecordText("ProcessStrategyList: Remaining=", left));
    ReadEntry(fields, [](TFields&) {});
  }
  if (fields.Failed() || !last) return;
  id == -1 ? LogStore("ProcessStrategyList: Automatic response | Count: 0") : RequestDone(id);
  if (g_MainWindowHandle != 0)
    Post(WM_STRATEGY_STORE_NOTIFY_PURCHASED_PLANS, std::vector<TMetaStrategy>(), flag);
}

void TStrategyStoreProtocolDecoder::ProcessPlanList(TFields& fields) {
  if (!CheckVersion(fields, "ProcessPlanList")) return;
  const int64_t id = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  const uint8_t resend = fields.GetByteFromBuffer();
  ReadEntries(fields, [](TFields&) {});
  if (fields.Failed() || !last) return;
  id == -1 ? LogStore("ProcessPlanList: Automatic response | Count: 0") : RequestDone(id);
  if (g_MainWindowHandle != 0)
    Post(WM_STRATEGY_STORE_NOTIFY_CREATED_PLANS, std::vector<TPlanDescription>(), resend);
  if (resend != 0) ResendPendingRequests();
}

void TStrategyStoreProtocolDecoder::ProcessEditOrCreatePlanResult(TFields& fields) {
  if (!CheckVersion(fields, "ProcessEditOrCreatePlanResult")) return;
  TEditCreateResultRec result;
  result.nRequestID = fields.GetInt64FromBuffer2();
  result.bSuccess = ReadFlag(fields);
  result.nStrategyID = fields.GetInt64FromBuffer2();
  result.strMessage = ReadText(fields);
  result.etError = ReadCode<store::TErrorType>(fields);
  if (fields.Failed()) return;

  TPendingRequest* const request = m_hsPendingRequests.Find(result.nRequestID);
  auto* const plan = request ? request->As<TPlanDescription>() : nullptr;
  const bool isNew = plan && plan->siStrategy.nStrategyID == -1 && result.nStrategyID != -1;
  if (isNew) plan->siStrategy.nStrategyID = result.nStrategyID;
  if (result.bSuccess) {
    LogStore(RecordText("ProcessEditOrCreatePlanResult: Success | ID=", result.nStrategyID));
    if (isNew) Request(TContractResultRec{result.nStrategyID, {}});
  } else {
    LogStore(RecordText("ProcessEditOrCreatePlanResult: Failed | ", result.strMessage,
                        " ErrorType=", CodeToName(result.etError), " | ",
                        request ? PendingRequestToStr(*request) : std::to_string(result.nRequestID)));
  }
  const int64_t id = result.nRequestID;
  Post(WM_STRATEGY_STORE_NOTIFY_EDIT_OR_CREATE_PLAN, std::move(result));
  RequestDone(id);
}

void TStrategyStoreProtocolDecoder::ProcessSearchStrategyResult(TFields& fields) {
  if (!CheckVersion(fields, "ProcessSearchStrategyResult")) return;
  const int64_t id = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  std::vector<TStrategyInfo> part;
  ReadEntries(fields, [&](TFields& entry) { part.push_back(ReadStrategyInfo(entry)); });
  if (fields.Failed()) return;
  for (const TStrategyInfo& plan : part) LogStore("ProcessSearchStrategyResult: " + StrategyInfoToStr(plan));
  auto plans = m_Collected.Add<TStrategyInfo>({id}, last, std::move(part));
  if (!plans) return;
  RequestDone(id);
  if (plans->empty())
    LogError(
        RecordText(m_strName, ".ProcessSearchStrategyResult : 0 strategies received from RequestID=", id));
  Post(WM_STRATEGY_STORE_NOTIFY_SEARCHED_PLANS, std::move(*plans));
}

void TStrategyStoreProtocolDecoder::ProcessContractResult(TFields& fields) {
  if (const uint8_t version = fields.GetByteFromBuffer(); version != 0)
    return LogStore(RecordText("ProcessContractResult : Invalid protocol version : ", version));
  const int64_t id = fields.GetInt64FromBuffer2(), strategy = fields.GetInt64FromBuffer2();
  std::string part = ReadText(fields);
  const bool last = ReadFlag(fields);
  if (fields.Failed()) return;
  TPendingRequest* const request = m_hsPendingRequests.Find(id);
  if (!request || !request->As<TContractResultRec>())
    return LogStore(RecordText("ProcessContractResult: ERROR Contract Not Found ReqID=", id));
  LogStore(
      RecordText("ProcessContractResult: StrategyID=", strategy, " | RequestID=", id, " LastPacket=", last));
  const auto parts = m_Collected.Add({id}, last, std::vector{std::move(part)});
  if (!parts) return;
  TContractResultRec contract{strategy, {}};
  for (const std::string& text : *parts) contract.strContract += text;
  Post(WM_STRATEGY_STORE_NOTIFY_CONTRACT, std::move(contract));
  RequestDone(id);
}

void TStrategyStoreProtocolDecoder::ProcessGalleryMedia(TFields& fields) {
  if (!CheckVersion(fields, "ProcessGalleryMedia")) return;
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2(), strategy = fields.GetInt64FromBuffer2();
  std::vector<TStrategyGalleryMedia> part;
  ReadEntries(fields, [&](TFields& entry) {
    std::string name = ReadText(entry);
    part.push_back({std::move(name), ReadText(entry)});
  });
  if (fields.Failed()) return;
  TPendingRequest* const request = m_hsPendingRequests.Find(id);
  if (const auto* const gallery = request ? request->As<TGalleryMediaRec>() : nullptr) {
    for (const TStrategyGalleryMedia& media : part) {
      LogStore(RecordText("ProcessGalleryMedia: ReceiveMedia | Strategy ID=", strategy, " | [Name=\"",
                          media.strFileName, "\" | Url=\"", media.strUrl, "\"]"));
    }
    if (auto all = m_Collected.Add({id}, last, std::move(part)))
      Post(WM_STRATEGY_STORE_NOTIFY_GALLERY_MEDIA, TGalleryMediaRec{gallery->nStrategyID, std::move(*all)},
           1);
  }
  if (last) RequestDone(id);
}

// Files

void TStrategyStoreProtocolDecoder::ProcessFileAck(TFields& fields) {
  if (!CheckVersion(fields, "ProcessFileAck")) return;
  const int64_t id = fields.GetInt64FromBuffer2();
  if (fields.Failed()) return;
  TPendingRequest* const request = m_hsPendingRequests.Find(id);
  if (!request) return RequestDone(id);
  const auto* const upload = request->As<TUploadMediaReq>();
  if (!upload || !request->bSent || upload->nFilePos >= upload->nFileSize) return;
  Post(WM_STRATEGY_STORE_UPLOAD_PROGRESS,
       TMediaProgress{upload->nStrategyID, upload->mtType, upload->strFileName,
                      Percent(upload->nFilePos, upload->nFileSize)});
  UploadMedia(*request);
}

void TStrategyStoreProtocolDecoder::ProcessDownloadMediaPlan(TFields& fields) {
  TFields version = fields;
  if (!CheckVersion(fields, "ProcessDownloadMediaPlan", 1)) return;
  const int64_t id = fields.GetInt64FromBuffer2(), strategy = fields.GetInt64FromBuffer2();
  const auto type = ReadCode<TMediaType>(fields);
  const bool waiting = ReadFlag(fields);
  const int64_t size = fields.GetInt64FromBuffer2();
  const std::string name = ReadText(fields);
  const std::string_view part = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  bool last = ReadFlag(fields);
  if (fields.Failed()) return;

  TPendingRequest* const request = m_hsPendingRequests.Find(id);
  const bool isExpected = request && request->As<TMediaFileReq>();
  if (isExpected) {
    last |= !m_msPendingMediaFile.Add(id, part);
    request->nStartPos = std::ssize(m_msPendingMediaFile.Of(id));
  }
  LogStore(RecordText(
      "ProcessDownloadMediaPlan: Received | LastPacket=", last, " Waiting=", waiting, " | ",
      isExpected ? PendingRequestToStr(*request) : RecordText("StrategyID=", strategy, " RequestID=", id)));
  if (request && !isExpected) return;
  if (request) {
    Post(WM_STRATEGY_STORE_DOWNLOAD_PROGRESS,
         TMediaProgress{strategy, type, name, Percent(request->nStartPos, size)});
  }
  if (last) {
    if (request) SaveMedia(*request, strategy, type, name, size);
    RequestDone(id);
  } else if (waiting && request && version.GetByteFromBuffer() == 1) {
    Issue(id);
  } else if (waiting) {
    Report(RecordText("ProcessMediaFile: Request não encontrado | RequestID=", id));
    RequestDone(id);
  }
}

void TStrategyStoreProtocolDecoder::SaveMedia(const TPendingRequest& request, int64_t nStrategyID,
                                              TMediaType type, std::string_view name, int64_t size) {
  const std::string_view file = m_msPendingMediaFile.Of(request.nRequestID);
  if (file.empty()) {
    return Report("ProcessMediaFile: Não foi possível salvar o arquivo, stream não encontrada | " +
                  PendingRequestToStr(request));
  }
  const std::string_view plainName = name.substr(name.find_last_of("/\\") + 1);
  const std::string folder = GetModuleFolder() + "database/strategy/" + std::to_string(nStrategyID) + "/";
  const std::string path = folder + std::string(plainName);
  try {
    if (!IsPlainFileName(plainName)) throw std::runtime_error("Invalid name");
    if (size > 0 && std::ssize(file) != size) throw std::runtime_error("Incomplete");
    platform::CreateFolders(folder);
    platform::WriteWholeFile(path, file);
  } catch (const std::exception& error) {
    return LogError(RecordText(m_strName, ".ProcessMediaFile: Error creating file | \"", error.what(),
                               "\" | ", PendingRequestToStr(request)));
  }
  Post(WM_STRATEGY_STORE_DOWNLOAD_FILE, TMediaDownloadRec{request.nRequestID, nStrategyID, type, path});
}

}  // namespace kestro
