/*
 * Plain value records, with no behaviour of their own, that carry a news query out and its answer
 * back. Agency code, source code and a message or post ID recur on both sides, so a caller can tie
 * a body or a list of comments to its item. A history answer holds a list of NewsDesc entries,
 * while the text of an item travels separately in NewsBodyResultRec.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"

// Requests to the news service and its answers.
namespace kestro {

// Numbered by position from 0, so a name inserted in the middle renumbers those behind it. A field
// declared with {} starts as Lang_ptbr.
enum class TLanguage : uint8_t { Lang_ptbr, Lang_enus, Lang_eses };
enum class TBodyType : uint8_t { bdtText, bdtHTML, bdtPDFLink, bdtYoutube, bdtExternalURL, bdtHTMLFile };

struct NewsHistoryRequestRec {
  uint8_t nAgencyCode = 0;
  uint8_t nSourceCode = 0;
  int32_t nMaxQtd = 0;
  TDateTime dtStart = 0;
  TDateTime dtEnd = 0;
  int64_t nMessageID = 0;
};

struct NewsBodyRequestRec {
  uint8_t nAgencyCode = 0;
  uint8_t nSourceCode = 0;
  int64_t nMessageID = 0;
  TDateTime dtCreation = 0;
  std::string strMsgPostID;
};

struct NewsAgenciesRequestRec {
  int64_t nMsgID = 0;
  TDateTime dtLastUpdate = 0;
};

struct NewsAgencySubscribeRec {
  bool bSubscribe = false;
  uint8_t nAgencyCode = 0;
};

// Carries no body text. bValid starts out false, so whoever fills an entry has to set it.
struct NewsDesc {
  uint8_t nAgencyCode = 0;
  uint8_t nSourceCode = 0;
  uint8_t nPriority = 0;
  bool bUnicode = false;
  bool bValid = false;
  bool bRead = false;
  bool bFavourite = false;
  bool bHasBody = false;
  TLanguage Language{};
  uint64_t nReadings = 0;
  TDateTime dtCreation = 0;
  TDateTime dtLastUpdate = 0;
  std::string strPublishedBy;
  std::string strMsgPostID;
  std::string strHeadline;
  std::string strOriginalLink;
  std::vector<std::string> lstBolsa;   // exchanges and
  std::vector<std::string> lstTicker;  // tickers that the item is about, the main one first
  uint8_t nfFeeling = 0;               // 0, 1 or 255
};

struct NewsHistoryResultRec {
  uint8_t nAgencyCode = 255;  // of the last item; 255 without items
  uint8_t nReplyAgencyCode = 0;
  std::vector<NewsDesc> lstNews;
};

struct NewsBodyResultRec {
  uint8_t nAgencyCode = 0;
  uint8_t nSourceCode = 0;
  // Starts as bdtText, the value 0, until the answer's real type is stored.
  TBodyType bdtBodyType{};
  uint16_t nTotalComments = 0;
  int64_t nMessageID = 0;
  TDateTime dtLastUpdate = 0;
  std::string strMsgPostID;
  std::string strBodyText;
};

struct NewsAgenciesResultRec {
  int64_t nMessageID = 0;
  std::string strFile;
};

struct CommentDesc {
  uint8_t nAgencyCode = 0;
  uint8_t nSourceCode = 0;
  std::string strMsgPostID;
  std::string strMsgRootID;
  std::string strText;
  TDateTime dtCreation = 0;
  TDateTime dtLastUpdate = 0;
  bool bValid = false;
};

struct CommentResultRec {
  uint8_t nAgencyCode = 0;
  uint8_t nSourceCode = 0;
  std::string strMsgRootID;
  std::vector<CommentDesc> lstComments;
};

}  // namespace kestro
