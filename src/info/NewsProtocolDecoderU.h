#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "info/InfoDecoder.h"
#include "info/PartialAnswersU.h"
#include "net/ProtocolFieldDecoderU.h"
#include "records/AssetDataTypesU.h"
#include "records/NewsDataTypesU.h"

namespace kestro {

class TInfoClientProcessor;

// The news service: headlines of an agency, bodies of single items with the readers' comments, and the list
// of agencies. Answers may come in several frames; whole ones go to the window g_NewsManager.
class TNewsProtocolDecoder final : public IInfoDecoder {
 public:
  explicit TNewsProtocolDecoder(TInfoClientProcessor& parent);

  void ProcessMessage(std::string_view frame) override;
  void LoggedIn() override { SendPendingBodyRequest(); }
  std::string_view LoggedInStep() const override { return "SendRequestNewsBody"; }
  void Disconnect() override {
    m_Collected.Clear();
    m_nMissingComments = 0;
  }

 private:
  struct TIgnoreCase {
    bool operator()(const std::string& a, const std::string& b) const;
  };

  void SendRequestNewsHistory(const NewsHistoryRequestRec& request);
  void SendRequestNewsBody(NewsBodyRequestRec request);
  void SendPendingBodyRequest();
  void SendRequestNewsAgencies(const NewsAgenciesRequestRec& request);
  void SendSubscribeNewsAgency(const NewsAgencySubscribeRec& request);
  void UpdateTickersList(const std::vector<TAssetIdentifier>& lstAssets);

  void ProcessNewsAgencies(TProtocolFieldDecoder& fields);
  void ProcessNewsHistory(TProtocolFieldDecoder& fields);
  void ProcessNewsBody(TProtocolFieldDecoder& fields);
  void ProcessNewsComment(TProtocolFieldDecoder& fields);
  NewsDesc ReadNews(TProtocolFieldDecoder& fields) const;
  std::optional<std::string> AddText(const char* subject, bool last, std::u16string part);
  void MergeTickers(std::vector<std::string>& tickers) const;

  TInfoClientProcessor& m_Parent;
  std::set<std::string, TIgnoreCase> m_lstStrTickers;  // in use
  std::optional<NewsBodyRequestRec> m_BodyRequestRec;  // not answered yet

  // Texts are UTF-16, since a part may end within a character.
  TPartialAnswers<NewsDesc, std::u16string, CommentDesc> m_Collected;
  int64_t m_nLastMessageID = 0;  // of the comments
  int32_t m_nMissingComments = 0;
};

}  // namespace kestro
