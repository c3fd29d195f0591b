/*
 * Holds the event lists of all assets, passes server answers and requests on to them, and carries
 * the lists from one run to the next in a binary file. The constructor reads that file and the
 * destructor writes it, so the writing and reading helpers must agree byte for byte. Assets come
 * into being through FindAsset, which gives them the present view. A change of view is only
 * recorded here and takes effect once the caller has changed each asset that is returned.
 */
#include "calc/CalcAdjustManagerU.h"

#include <string>
#include <string_view>
#include <utility>

#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// The file has 0xFF and its version, 1, in front; the very first one had neither. Then come records: 0x02,
// their whole length, the asset, a 0, the count of its events, the events, 0x03. An asset whose events do not
// fit has several.
constexpr char kRecordStart = 2, kRecordEnd = 3;
constexpr std::string_view kHeader = "\xFF\x01";
// Both limits are for the whole record with its marks. 12 bytes is what the first version needs
// for an empty ticker and no events: mark 1, length 4, ticker length 2, exchange 1, zero 1, count
// 2, mark 1.
constexpr int32_t kLeastRecord = 12, kMostRecord = 1'024;

std::string AdjustFile() { return GetModuleFolder() + "NewAdjust.aju"; }

void WriteText(TBinaryWriter& writer, std::string_view text) {
  const std::string bytes = AnsiFromText(text);
  // The length is that of the converted bytes, which can differ from the length of the text, so
  // the conversion comes first.
  writer.Write(static_cast<uint16_t>(bytes.size()));
  writer.WriteBytes(bytes);
}

std::string ReadText(TBinaryReader& reader) { return TextFromAnsi(reader.ReadBytes(reader.ReadWord())); }

// The order of the fields must be that of ReadEvent. The asset is left out: the record names it
// once, and AddAdjustEntry fills it in again.
std::string EventBytes(const TAdjustmentRec& adjust) {
  TBinaryWriter writer;
  writer.Write(static_cast<uint8_t>(adjust.atTipo));
  WriteText(writer, adjust.strObserv);
  WriteText(writer, adjust.strValue);
  for (const double value : {adjust.dValue, adjust.dtAjuste, adjust.dtDeliber, adjust.dtPagamento})
    writer.Write(value);
  writer.Write(adjust.bAfetaPreco);
  writer.Write(adjust.bSoma);
  return writer.TakeBytes();
}

TAdjustmentRec ReadEvent(TBinaryReader& reader) {
  TAdjustmentRec adjust{.atTipo = static_cast<AdjustType>(reader.ReadByte())};
  adjust.strObserv = ReadText(reader);
  adjust.strValue = ReadText(reader);
  // The same four values in the same order as EventBytes writes them.
  for (double* const value : {&adjust.dValue, &adjust.dtAjuste, &adjust.dtDeliber, &adjust.dtPagamento})
    *value = reader.ReadDouble();
  adjust.bAfetaPreco = reader.ReadBoolean();
  adjust.bSoma = reader.ReadBoolean();
  return adjust;
}

std::string Record(const TAssetIdentifier& AssetID, uint16_t count, std::string_view events) {
  // The body is built first because its length stands in front of it.
  TBinaryWriter body;
  WriteText(body, AssetID.strTicker);
  WriteText(body, ExchangeToStr(AssetID.nBolsa));
  body.Write(AssetID.ftFeed);
  body.Write(uint8_t{0});
  body.Write(count);
  body.WriteBytes(events);
  body.Write(kRecordEnd);
  TBinaryWriter record;
  record.Write(kRecordStart);
  // Counts the start mark and the length field itself as well: a body of 20 bytes gives 25.
  record.Write(static_cast<int32_t>(1 + sizeof(int32_t) + body.Bytes().size()));
  record.WriteBytes(body.Bytes());
  return record.TakeBytes();
}

std::string AssetRecords(const TCalcAdjustAsset& asset) {
  // What a record without events leaves free for them. If that record takes 30 bytes, 994 remain;
  // the minimum keeps the unsigned difference from wrapping around for a very long name.
  const size_t room = kMostRecord - std::min<size_t>(Record(asset.GetAssetID(), 0, {}).size(), kMostRecord);
  std::string records, events;
  uint16_t count = 0;
  const auto finish = [&] {
    records += Record(asset.GetAssetID(), count, events);
    events.clear();
    count = 0;
  };
  for (const TAdjustmentRec& adjust : asset.lstAdjusts()) {
    const std::string event = EventBytes(adjust);
    if (event.size() > room) continue;  // no record can hold it: the server sends it again
    // No event here is larger than the room, so it fits once a new record is begun. With a room of
    // 994 and events of 400 bytes, two go into the first record and the third opens the next.
    if (events.size() + event.size() > room) finish();
    events += event;
    ++count;
  }
  // Writes the last, partly filled record. An asset without events also gets one, with a count of
  // 0, and so is known again after loading.
  finish();
  return records;
}

struct TAdjustRecord {
  TAssetIdentifier AssetID;
  std::vector<TAdjustmentRec> lstAdjusts;
  size_t nLength = 0;  // 0: the bytes begin with no record
};

TAdjustRecord ReadRecord(std::string_view bytes, bool isFirstVersion) {
  try {
    TBinaryReader head(bytes);
    if (head.Read<char>() != kRecordStart) return {};
    const int32_t length = head.ReadInteger();
    // The order matters: the length must be known to lie within the bytes before the end mark is
    // looked up by it. A start mark that turns up by chance inside other data mostly fails here.
    if (length < kLeastRecord || length > kMostRecord || static_cast<size_t>(length) > bytes.size() ||
        bytes[static_cast<size_t>(length) - 1] != kRecordEnd)
      return {};
    TAdjustRecord record{.nLength = static_cast<size_t>(length)};
    // Confined to what lies between the length field and the end mark, so a wrong count or text
    // length runs into a stream error and cannot read on into the next record.
    TBinaryReader reader(bytes.substr(head.Position(), record.nLength - head.Position() - 1));
    record.AssetID.strTicker = ReadText(reader);
    // The first version has the exchange as a single byte and no feed, which then keeps its
    // default.
    record.AssetID.nBolsa = isFirstVersion ? reader.ReadByte() : StrToExchange(ReadText(reader));
    if (!isFirstVersion) record.AssetID.ftFeed = reader.ReadByte();
    reader.ReadByte();
    for (uint16_t left = reader.ReadWord(); left > 0; --left) record.lstAdjusts.push_back(ReadEvent(reader));
    return record;
  } catch (const EStreamError&) {  // the events are said to be longer than the record
    return {};
  }
}

}  // namespace

TCalcAdjustManager::TCalcAdjustManager() {
  WriteMessagesLog("TCalcAdjustManager     Creation Started");
  const auto failed = [] {
    LogError("TCalcAdjustManager.LoadFromFile: strPath=" + AdjustFile() + " Exception=\"" +
             CurrentExceptionText() + "\"");
  };
  // A file that cannot be read is logged and does not stop the start; the events read up to then
  // stay.
  platform::Guard([this] { LoadFromFile(); }, failed);
  WriteMessagesLog("TCalcAdjustManager     Creation Completed");
}

TCalcAdjustManager::~TCalcAdjustManager() {
  // Done in the body of the destructor, where the assets still exist; members are destroyed after
  // it.
  CallReported(this, "TCalcAdjustManager.SaveToFile: ", [&] { SaveToFile(); });
}

void TCalcAdjustManager::LoadFromFile() {
  if (!platform::FileExists(AdjustFile())) return;
  const std::string content = platform::ReadWholeFile(AdjustFile());
  // A file of the first version begins directly with a record, so its first byte is the start mark
  // and not 0xFF.
  const bool isFirstVersion = !content.starts_with(kHeader[0]);
  for (size_t at = isFirstVersion ? 0 : kHeader.size(); at < content.size();) {
    TAdjustRecord record = ReadRecord(std::string_view(content).substr(at), isFirstVersion);
    // Where no record can be read, the search goes on one byte further, so damage costs only the
    // records it touches. A record of 40 bytes at 2 leads to 42, an unreadable one to 3.
    at += std::max<size_t>(record.nLength, 1);
    TCalcAdjustAsset* const asset = record.nLength > 0 ? FindAsset(record.AssetID, true) : nullptr;
    if (!asset) continue;
    const size_t oldCount = asset->lstAdjusts().size();
    // Appends, so several records of one asset add up to one list again. They were written in list
    // order, which keeps the dates in order.
    for (TAdjustmentRec& adjust : record.lstAdjusts) asset->AddAdjustEntry(std::move(adjust));
    LogCalc(RecordText("TCalcAdjustAsset.FromStream ", record.AssetID.ToString(), " OldCount=", oldCount,
                       " NewCount=", asset->lstAdjusts().size()));
  }
}

void TCalcAdjustManager::SaveToFile() const {
  // Otherwise the file of an earlier run would bring back events of assets that are gone.
  if (m_dicAssets.Empty()) return DeleteFileIfExists(AdjustFile());
  const TExchangeManager* const exchanges = g_ExchangeManager;
  std::string content(kHeader);
  for (const auto& [AssetID, asset] : m_dicAssets) {
    // Replay assets are not kept. Without an exchange manager none can be told apart, and all are
    // written.
    if (!exchanges || !exchanges->IsReplay(AssetID.nBolsa)) content += AssetRecords(*asset);
  }
  platform::WriteWholeFile(AdjustFile(), content);
}

TCalcAdjustAsset* TCalcAdjustManager::FindAsset(const TAssetIdentifier& AssetID, bool bCreate) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // Comes before the lookup, so such an asset is neither found nor created; callers must expect
  // null even with `bCreate`.
  if (exchanges && exchanges->IsRerize(AssetID.nBolsa)) return nullptr;
  if (TCalcAdjustAsset* const known = m_dicAssets.Find(AssetID); known || !bCreate) return known;
  TCalcAdjustAsset& created = m_dicAssets.Get(AssetID);
  // A new asset would otherwise start with no adjustments in view, whatever the user has chosen.
  // Its list is still empty, so no subscriber is called.
  created.ChangeAdjustView(m_View);
  return &created;
}

TCalcAdjustAsset* TCalcAdjustManager::GetAdjustAsset(const TAssetIdentifier& AssetID) {
  TCalcAdjustAsset* const asset = AssetID.strTicker.empty() ? nullptr : FindAsset(AssetID, true);
  // Asks on each call, also for an asset that is already known.
  if (asset) asset->RequestHistory(false);
  return asset;
}

void TCalcAdjustManager::StartDataRequest(bool bReplay, const TServerExchanges& a_arExchanges,
                                          const TServerExchanges& all) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  for (const auto& [AssetID, asset] : m_dicAssets) {
    const bool isReplay = exchanges && exchanges->IsReplay(AssetID.nBolsa);
    // Only assets with a series ask again, and only those whose replay state and server exchange
    // match the connection.
    if (asset->HasData() && isReplay == bReplay &&
        ContainsServerExchangeRec(a_arExchanges, FindServerExchange(all, AssetID.nBolsa)))
      asset->RequestHistory(false);
  }
}

void TCalcAdjustManager::RequestAdjusts(const TAssetIdentifier& AssetID) {
  // A question does not create an asset: for an unknown one there is nothing to send.
  if (TCalcAdjustAsset* const asset = FindAsset(AssetID, false)) asset->SendAdjusts();
}

void TCalcAdjustManager::AdjustHistory(AdjustMessageResultRec Adjusts) {
  // Creates the asset if needed, so a list that comes before any series is not lost.
  if (TCalcAdjustAsset* const asset = FindAsset(Adjusts.AssetID, true))
    asset->AddAdjustList(std::move(Adjusts.lstAdjusts), Adjusts.nChecksum);
}

std::vector<TAssetIdentifier> TCalcAdjustManager::ChangeAdjustView(const TAdjustView& view) {
  std::vector<TAssetIdentifier> different;
  // Stores the new view and compares it with the old one in a single step.
  if (std::exchange(m_View, view) == view) return different;
  for (const auto& [AssetID, asset] : m_dicAssets) {
    // Asked of each asset, since some may still have an older view: if the view changes and
    // changes back before the caller has got to an asset, that asset needs nothing.
    if (asset->View() != view) different.push_back(AssetID);
  }
  LogKestro(
      RecordText("TCalcAdjustManager.ChangeAdjustView: Dividends=", view.bAdjusts, " Splits=", view.bSplits));
  return different;
}

int32_t TCalcAdjustManager::GetAdjustFactor(const TDataSerieIdentifier& a_DataSerieID) const {
  using enum TDataSerieLevel;
  constexpr int32_t kOriginal = 1, kNoEvents = 2;  // then dividends, splits, both
  switch (a_DataSerieID.Level) {
    case PointFigure:
      return a_DataSerieID.Factor;
    case Day:
      // A daily series with an offset of up to 1 has the code for original values, whatever the
      // view.
      if (a_DataSerieID.Offset <= 1) return kOriginal;
      break;
    case Week:
    case Month:
    case Year:
    case Volume:
      break;
    default:
      return kOriginal;
  }
  // The flags count as 0 or 1, so the four views give 2, 3, 4 and 5 and no two share a code.
  return kNoEvents + m_View.bAdjusts + 2 * m_View.bSplits;
}

}  // namespace kestro
