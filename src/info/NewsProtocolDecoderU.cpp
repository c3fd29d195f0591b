#include "info/NewsProtocolDecoderU.h"

#include <algorithm>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"

namespace kestro {
namespace {

enum : uint8_t { kNewsMessage = 18, kSubscription = 19 };  // frames to the server
enum : uint8_t { kAgencies = 0, kHistory = 1, kBody = 2, kComment = 3 };
constexpr uint8_t kAllAgencies = 250;

// UTF-16 or one byte a character, after the number of characters.
std::u16string ReadUtf16(TProtocolFieldDecoder& fields, bool wide) {
  const uint16_t length = fields.GetSimpleWordFromBuffer();
  const std::string_view bytes = fields.GetBytes(wide ? size_t{2} * length : length);
  std::u16string text(wide ? bytes.size() / 2 : bytes.size(), u'\0');
  if (wide) {
    bytes.copy(reinterpret_cast<char*>(text.data()), bytes.size());
  } else {
    std::ranges::transform(bytes, text.begin(), [](char byte) { return static_cast<uint8_t>(byte); });
  }
  return text;
}

std::vector<std::string> ReadTexts(TProtocolFieldDecoder& fields) {
  std::vector<std::string> texts;
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    std::string text = fields.GetText8();
    if (!text.empty()) texts.push_back(std::move(text));
  }
  return texts;
}

template <class T>
void PostToNewsManager(uint32_t message, T record) {
  SafePostMessage(g_NewsManager, message, std::make_unique<T>(std::move(record)));
}

}  // namespace

bool TNewsProtocolDecoder::TIgnoreCase::operator()(const std::string& a, const std::string& b) const {
  return UpperCase(a) < UpperCase(b);
}

TNewsProtocolDecoder::TNewsProtocolDecoder(TInfoClientProcessor& parent) : m_Parent(parent) {
  parent.OnRequest(WM_NEWS_HISTORY, this, &TNewsProtocolDecoder::SendRequestNewsHistory);
  parent.OnRequest(WM_NEWS_BODY, this, &TNewsProtocolDecoder::SendRequestNewsBody);
  parent.OnRequest(WM_NEWS_AGENCIES, this, &TNewsProtocolDecoder::SendRequestNewsAgencies);
  parent.OnRequest(WM_NEWS_SUBSCRIBE_AGENCY, this, &TNewsProtocolDecoder::SendSubscribeNewsAgency);
  parent.OnRequest(WM_INFO_TICKERS, this, &TNewsProtocolDecoder::UpdateTickersList);
}

// Requests

void TNewsProtocolDecoder::SendRequestNewsHistory(const NewsHistoryRequestRec& request) {
  m_Parent.Send(TFrameWriter(kNewsMessage)
                    .Byte(request.nAgencyCode)
                    .Byte(kHistory)
                    .Byte(0)
                    .Int64(request.nMessageID)
                    .Byte(request.nAgencyCode)
                    .Double(request.dtStart)
                    .Double(request.dtEnd)
                    .Integer(request.nMaxQtd)
                    .Finish());
}

void TNewsProtocolDecoder::SendRequestNewsBody(NewsBodyRequestRec request) {
  m_BodyRequestRec = std::move(request);
  SendPendingBodyRequest();
}

void TNewsProtocolDecoder::SendPendingBodyRequest() {
  if (!m_BodyRequestRec) return;
  const NewsBodyRequestRec& request = *m_BodyRequestRec;
  m_Parent.Send(TFrameWriter(kNewsMessage)
                    .Byte(request.nAgencyCode)
                    .Byte(kBody)
                    .Byte(0)
                    .Int64(request.nMessageID)
                    .Byte(request.nAgencyCode)
                    .Byte(request.nSourceCode)
                    .TextAnsi(request.strMsgPostID)
                    .Double(request.dtCreation)
                    .Finish());
}

void TNewsProtocolDecoder::SendRequestNewsAgencies(const NewsAgenciesRequestRec& request) {
  m_Parent.Send(TFrameWriter(kNewsMessage)
                    .Byte(kAllAgencies)
                    .Byte(kAgencies)
                    .Byte(1)
                    .Int64(request.nMsgID)
                    .Double(request.dtLastUpdate)
                    .Finish());
}

void TNewsProtocolDecoder::SendSubscribeNewsAgency(const NewsAgencySubscribeRec& request) {
  m_Parent.Send(
      TFrameWriter(kSubscription).Byte(0).Byte(request.nAgencyCode).Bool(request.bSubscribe).Finish());
}

void TNewsProtocolDecoder::UpdateTickersList(const std::vector<TAssetIdentifier>& lstAssets) {
  m_lstStrTickers.clear();
  for (const TAssetIdentifier& asset : lstAssets) m_lstStrTickers.insert(asset.strTicker);
}

// Answers

void TNewsProtocolDecoder::ProcessMessage(std::string_view frame) {
  struct TAnswer {
    std::string_view strName;
    void (TNewsProtocolDecoder::*Handler)(TProtocolFieldDecoder&);
  };
  static constexpr TAnswer kAnswers[] = {
      {"Agencies", &TNewsProtocolDecoder::ProcessNewsAgencies},
      {"History", &TNewsProtocolDecoder::ProcessNewsHistory},
      {"Body", &TNewsProtocolDecoder::ProcessNewsBody},
      {"Comment", &TNewsProtocolDecoder::ProcessNewsComment},
  };
  TProtocolFieldDecoder fields = FieldsOf(frame);
  const uint8_t kind = fields.GetByteFromBuffer();
  if (kind >= std::size(kAnswers)) return;
  const auto& [name, handler] = kAnswers[kind];
  if (g_NewsManager == 0) {
    return LogError(
        "TInfoClientProcessor.ProcessNews" + std::string(name) +
        (kind == kHistory ? " Application.Terminated=False NewsManagerNIL=True" : " g_NewsManager=NIL"));
  }
  (this->*handler)(fields);
  if (fields.Failed()) m_Parent.ReportBadFrame("TNewsProtocolDecoder.ProcessNewsMessage", frame);
}

void TNewsProtocolDecoder::ProcessNewsAgencies(TProtocolFieldDecoder& fields) {
  if (fields.GetByteFromBuffer() != 0) return;
  const int64_t messageID = fields.GetInt64FromBuffer2();
  std::string file = fields.GetText8();
  if (fields.Failed()) return;
  PostToNewsManager(WM_NEWS_AGENCIES_RESULT, NewsAgenciesResultRec{messageID, std::move(file)});
}

void TNewsProtocolDecoder::ProcessNewsHistory(TProtocolFieldDecoder& fields) {
  const int64_t start = HighResNowNs();
  fields.GetBytes(9);
  const uint8_t agency = fields.GetByteFromBuffer();
  std::vector<NewsDesc> items;
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    items.push_back(ReadNews(fields));
  }
  const bool last = fields.GetByteFromBuffer() != 0;
  if (fields.Failed()) return;

  if (auto news = m_Collected.Add({}, last, std::move(items))) {
    const uint8_t lastAgency = news->empty() ? 255 : news->back().nAgencyCode;
    PostToNewsManager(WM_NEWS_HISTORY_RESULT, NewsHistoryResultRec{lastAgency, agency, std::move(*news)});
  }
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed > 1'000'000) {
    LogPerformance("TInfoClientProcessor.ProcessNewsHistory: ", elapsed, PerformanceLogType::pltInfo);
  }
}

NewsDesc TNewsProtocolDecoder::ReadNews(TProtocolFieldDecoder& fields) const {
  NewsDesc news;
  news.nAgencyCode = fields.GetByteFromBuffer();
  news.nSourceCode = fields.GetByteFromBuffer();
  news.strPublishedBy = fields.GetText8();
  news.strMsgPostID = fields.GetText8();
  news.nPriority = fields.GetByteFromBuffer();
  const uint8_t agency = news.nAgencyCode;
  if (news.nPriority == 0 && (agency == 0 || agency == 3 || agency == 4 || agency == 7)) news.nPriority = 3;
  news.Language = static_cast<TLanguage>(fields.GetByteFromBuffer());
  news.bUnicode = fields.GetByteFromBuffer() != 0;
  news.strHeadline = TextFromUtf16(ReadUtf16(fields, news.bUnicode));
  news.lstBolsa = ReadTexts(fields);
  news.lstTicker = ReadTexts(fields);
  MergeTickers(news.lstTicker);
  news.dtCreation = fields.GetDateTimeFromBuffer();
  news.dtLastUpdate = fields.GetDateTimeFromBuffer();
  news.bValid = fields.GetByteFromBuffer() != 0;
  news.strOriginalLink = fields.GetText8();
  const uint8_t feeling = fields.GetByteFromBuffer();
  news.nfFeeling = feeling == 1 || feeling == 255 ? feeling : 0;
  fields.GetBytes(7);
  news.bHasBody = fields.GetByteFromBuffer() != 0;
  return news;
}

// An item about a company also counts for the tickers in use that begin with the company's code. The first
// ticker, what the item is mainly about, keeps its place.
void TNewsProtocolDecoder::MergeTickers(std::vector<std::string>& tickers) const {
  if (tickers.empty() || m_lstStrTickers.empty()) return;
  std::vector<std::string> added;
  auto ticker = tickers.begin();
  for (auto used = m_lstStrTickers.begin(); used != m_lstStrTickers.end() && ticker != tickers.end();) {
    if (used->starts_with(*ticker) && *used != *ticker) {
      added.push_back(*used++);
    } else if (*used > *ticker) {
      ++ticker;
    } else {
      ++used;
    }
  }
  std::set<std::string, TIgnoreCase> others(tickers.begin() + 1, tickers.end());
  others.insert(added.begin(), added.end());
  tickers.resize(1);
  tickers.insert(tickers.end(), others.begin(), others.end());
}

// Gives the whole text with its last part.
std::optional<std::string> TNewsProtocolDecoder::AddText(const char* subject, bool last,
                                                         std::u16string part) {
  const auto parts = m_Collected.Add({0, subject}, last, std::vector{std::move(part)});
  if (!parts) return std::nullopt;
  std::u16string text;
  for (const std::u16string& one : *parts) text += one;
  return TextFromUtf16(text);
}

void TNewsProtocolDecoder::ProcessNewsBody(TProtocolFieldDecoder& fields) {
  m_BodyRequestRec.reset();
  if (fields.GetByteFromBuffer() != 0) return;
  fields.GetBytes(8);
  NewsBodyResultRec body;
  body.nAgencyCode = fields.GetByteFromBuffer();
  body.nSourceCode = fields.GetByteFromBuffer();
  body.strMsgPostID = fields.GetText8();
  body.nTotalComments = fields.GetSimpleWordFromBuffer();
  const bool wide = fields.GetByteFromBuffer() != 0;
  std::u16string part = ReadUtf16(fields, wide);
  const bool last = fields.GetByteFromBuffer() != 0;
  body.bdtBodyType = static_cast<TBodyType>(fields.GetByteFromBuffer());
  if (fields.Failed()) return;

  auto text = AddText("Body", last, std::move(part));
  if (!text) return;
  m_nMissingComments = body.nTotalComments;
  body.strBodyText = std::move(*text);
  PostToNewsManager(WM_NEWS_BODY_RESULT, std::move(body));
}

// All comments on an item make one result, once as many have come as its body has told.
void TNewsProtocolDecoder::ProcessNewsComment(TProtocolFieldDecoder& fields) {
  if (fields.GetByteFromBuffer() != 0) return;
  const int64_t messageID = fields.GetInt64FromBuffer2();
  CommentDesc comment;
  comment.nAgencyCode = fields.GetByteFromBuffer();
  comment.nSourceCode = fields.GetByteFromBuffer();
  comment.strMsgPostID = fields.GetText8();
  comment.strMsgRootID = fields.GetText8();
  const bool wide = fields.GetByteFromBuffer() != 0;
  std::u16string part = ReadUtf16(fields, wide);
  comment.dtCreation = fields.GetDateTimeFromBuffer();
  comment.dtLastUpdate = fields.GetDateTimeFromBuffer();
  comment.bValid = fields.GetByteFromBuffer() != 0;
  const bool last = fields.GetByteFromBuffer() != 0;
  if (fields.Failed()) return;

  if (std::exchange(m_nLastMessageID, messageID) != messageID) {
    m_Collected.Take<CommentDesc>({});
    m_Collected.Take<std::u16string>({0, "Comment"});
  }
  auto text = AddText("Comment", last, std::move(part));
  if (!text) return;
  comment.strText = std::move(*text);
  CommentResultRec result{comment.nAgencyCode, comment.nSourceCode, comment.strMsgRootID, {}};
  auto comments = m_Collected.Add({}, --m_nMissingComments == 0, std::vector{std::move(comment)});
  if (!comments) return;
  result.lstComments = std::move(*comments);
  PostToNewsManager(WM_NEWS_COMMENT_RESULT, std::move(result));
}

}  // namespace kestro
