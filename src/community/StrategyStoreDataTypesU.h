#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/CodeTable.h"

// The strategy store, in which users offer their strategies to others: requests and what answers them.
namespace kestro {

KESTRO_CODES(TMediaType, mtStrategy, mtCoverImage, mtBannerImage, mtGalleryImage);
KESTRO_CODES(TPlanAction, paDelete, paList, paUnlist, paEnable, paDisable, paSignContract);
KESTRO_CODES(TNameType, ntStrategy, ntPlan, ntVideoURL);

struct TUploadMediaReq {
  int64_t nStrategyID = -1;
  std::string strStrategyName;
  TMediaType mtType{};
  std::string strFileName;  // for the server
  std::string strFilePath;  // here
  int64_t nFileSize = 0;
  int64_t nFilePos = 0;  // so much was sent
  std::string arFile;
};

struct TDeleteMediaReq {
  int64_t nStrategyID = -1;
  std::string strFileName;

  bool operator==(const TDeleteMediaReq&) const = default;
};

struct TPlanActionRequest {
  int64_t nStrategyID = -1;
  TPlanAction paAction{};

  bool operator==(const TPlanActionRequest&) const = default;
};

struct TNameCheckRequest {
  TNameType ntType{};
  std::string strName;

  bool operator==(const TNameCheckRequest&) const = default;
};

// Names that mean something else in other services.
namespace store {

enum class TRequestResult : uint8_t { rrSuccess, rrError };
KESTRO_CODES(TErrorType, etUnknown, etError1, etError2);
KESTRO_CODES(TPlanType, Free, Paid);
KESTRO_CODES(TPaidType, All, Free, Paid);
enum class TUserType : uint8_t { utAll, utVerified };
KESTRO_CODES(TStateType, Available, PendingApproval = 3, AwaitingSignature, Rejected);
KESTRO_CODES(TEditionState, NoEdition, EditPending, EditRejected);
KESTRO_CODES(TSortType, Name, Stars, BuyCount, PriceMonthly, PriceSemiAnnual, PriceAnnual);
KESTRO_CODES(TCodeType, Hidden, Available);
KESTRO_CODES(TOptimizationType, NotOpt, Opt, Opt10, Opt50, Opt100);

}  // namespace store

struct TStrategyCategory {
  bool bExec = false, bIndicator = false, bAlarm = false, bScreening = false, bColor = false, bText = false;

  bool operator==(const TStrategyCategory&) const = default;
};
std::string StrategyCategoryToStr(const TStrategyCategory& category);  // "EIASCT" when it has all

// A plan as the catalogue shows it.
struct TStrategyInfo {
  int64_t nStrategyID = -1, nPlanID = -1, nAuthorID = -1;
  std::string strStrategyName, strPlanName, strDescriptionShort, strDescriptionLong;
  int64_t nChatID = -1;
  TStrategyCategory scCategory;
  store::TPlanType ptPlanType{};
  store::TCodeType ctCodeType{};
  std::string strVideoURL;
  store::TStateType stState{};
  double dPriceMonthly = 0, dPriceSemiAnnual = 0, dPriceAnnual = 0;
  uint8_t nStars = 0;
  uint32_t nSubscriberCount = 0;
  int32_t nReviews = 0;
  std::string strRejectMessage, strCoverURL;
  store::TEditionState esEditionState{};
  store::TOptimizationType otOptimized{};
};

struct TPlanMediaFile {
  std::string strFileName;
  TMediaType mtType{};
  uint32_t nChecksum = 0;
};

// A plan of the user's own; without a strategy id it is to be created.
struct TPlanDescription {
  TStrategyInfo siStrategy;
  bool bDeleted = false;
  TDateTime dtCreation = 0;
  std::vector<TPlanMediaFile> lstMedia;
  bool bSignedContract = false;
  int64_t nContractID = 0;
  bool bListed = false, bEnabled = false;
  std::vector<int32_t> arModules, arBlockedProduct;
};
bool SamePlanEdit(const TPlanDescription& a, const TPlanDescription& b);  // in what an edit sends

// A strategy that the user has bought.
struct TMetaStrategy {
  int64_t nStrategyID = -1, nPlanID = -1;
  bool bDeleted = false;
  std::string strStrategyName, strPlanName, strFileName;
  uint32_t nFileChecksum = 0;
  int64_t nChatID = -1;
  store::TCodeType ctCodeType{};
  std::string strDescriptionShort;
  store::TPlanType ptPlanType{};
  uint8_t nStars = 0;
  int32_t nReviews = 0;
  std::string strStrategyWarning;
  bool bListed = false, bEnabled = false;
  std::vector<int32_t> arModules, arBlockedProduct;
  bool bLoadedStrategy = false, bValidatedChecksum = false;
};

struct TStrategySearchQuery {
  std::string strKey;
  TStrategyCategory scCategory;
  int32_t nStartPos = 0, nItemCount = 0;
  store::TSortType stSortType{};
  bool bAscending = false;
  store::TPaidType ppPaidType{};
  store::TUserType utUserType{};
  store::TCodeType ctCodeType{};
  store::TOptimizationType otOptimType{};

  bool operator==(const TStrategySearchQuery&) const = default;
};

struct TMessageResultRec {
  int64_t nRequestID = -1;
  store::TRequestResult rrRequestResult{};
  std::string strMessage;
  store::TErrorType etError{};
};

// Answers to actions and deletions come with what was asked for.
struct TPlanActionResultRec {
  TPlanActionRequest Request;
  TMessageResultRec Result;
};
struct TDeleteMediaResultRec {
  TDeleteMediaReq Request;
  TMessageResultRec Result;
};

struct TEditCreateResultRec {
  int64_t nRequestID = -1, nStrategyID = -1;
  std::string strMessage;
  store::TErrorType etError{};
  bool bSuccess = false;
};

struct TContractResultRec {
  int64_t nStrategyID = -1;
  std::string strContract;
};

struct TStrategyGalleryMedia {
  std::string strFileName, strUrl;
};
struct TGalleryMediaRec {
  int64_t nStrategyID = -1;
  std::vector<TStrategyGalleryMedia> lstMedia;
};

struct TMediaDownloadRec {
  int64_t nRequestID = -1, nStrategyID = -1;
  TMediaType mtMediaType{};
  std::string strFileName;  // with its folder
};

struct TMediaProgress {
  int64_t nStrategyID = -1;
  TMediaType mtType{};
  std::string strFileName;
  int32_t nProgress = 0;  // percent
};

std::string StrategyInfoToStr(const TStrategyInfo& plan);
std::string PlanDescriptionToStr(const TPlanDescription& plan);

}  // namespace kestro
