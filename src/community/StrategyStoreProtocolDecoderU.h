#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "community/CommunityDecoder.h"
#include "community/StrategyStoreDataTypesU.h"
#include "info/PartialAnswersU.h"

namespace kestro {

// The strategy store. Other threads ask for something by posting its request record; the constructor lists
// the message of each. A request that equals one without an answer is dropped. When the service is back, the
// server has all of them sent again. Results go to the main window, or nowhere.
class TStrategyStoreProtocolDecoder final : public TCommunityDecoder {
 public:
  explicit TStrategyStoreProtocolDecoder(TInfoClientProcessor& parent);

  void Disconnect() override;
  void ConnectionStatusChanged(TServiceConnectionStatus state) override;

 private:
  using TFields = TProtocolFieldDecoder;
  struct TStrategyListReq {};
  struct TMediaFileReq {
    int64_t nStrategyID = -1;
  };
  struct TSignContractReq {
    int64_t nStrategyID = -1;
  };
  using TData = std::variant<TStrategyListReq, TMediaFileReq, TPlanDescription, TPlanActionRequest,
                             TUploadMediaReq, TDeleteMediaReq, TStrategySearchQuery, TNameCheckRequest,
                             TSignContractReq, TContractResultRec, TGalleryMediaRec>;
  struct TPendingRequest {
    int64_t nRequestID = -1;
    TData pData;
    bool bSent = false;
    int64_t nStartPos = 0;  // of a download: so much is here

    template <class T>
    T* As() {
      return std::get_if<T>(&pData);
    }
  };
  struct TKind;
  struct TSame;
  struct TToText;
  struct TToFrame;
  static const TKind& KindOf(const TPendingRequest& request);
  static std::string PendingRequestToStr(const TPendingRequest& request);

  void ProcessAnswer(uint8_t type, TFields& fields) override;
  bool CheckVersion(TFields& fields, std::string_view operation, uint8_t last = 0) const;
  void LogStore(std::string_view text) const;
  template <class T>
  static void Post(uint32_t message, T record, int64_t lParam = 0);

  template <class T>
  void Accept(uint32_t message);
  void Request(TData data);
  void Issue(int64_t nRequestID);
  void Refuse(TPendingRequest& request);
  void UploadMedia(TPendingRequest& request);
  bool IsOtherSent(const TPendingRequest& request);
  void RequestDone(int64_t nRequestID);
  void SendNext(size_t kind);
  void ResendPendingRequests();

  void ProcessMessageResult(TFields& fields);
  void TellResult(TPendingRequest& request, const TMessageResultRec& result);
  void FinishUpload(const TPendingRequest& request, const TUploadMediaReq& upload);
  void ProcessStrategyList(TFields& fields);
  void ProcessEditOrCreatePlanResult(TFields& fields);
  void ProcessDownloadMediaPlan(TFields& fields);
  void SaveMedia(const TPendingRequest& request, int64_t nStrategyID, TMediaType type, std::string_view name,
                 int64_t size);
  void ProcessPlanList(TFields& fields);
  void ProcessSearchStrategyResult(TFields& fields);
  void ProcessContractResult(TFields& fields);
  void ProcessGalleryMedia(TFields& fields);
  void ProcessFileAck(TFields& fields);

  int64_t m_nCurrentRequestID = 1;  // the next one
  int64_t m_nEditRequestID = -1;    // the last edit that was sent: its failure is told in any case
  TPendingRequests<TPendingRequest> m_hsPendingRequests;
  TFileDownloads m_msPendingMediaFile;
  TPartialAnswers<TStrategyInfo, std::string, TStrategyGalleryMedia> m_Collected;  // contracts are texts
};

}  // namespace kestro
