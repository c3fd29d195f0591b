/*
 * Turns baskets into the bytes of their file and back. Orders pass through the Transfer templates,
 * which run with a TFieldWriter when saving and with a TFieldReader when loading, so the sequence
 * of their calls is the file format for both directions. The manager's constructor loads the
 * current file, or else the one of the first programs, whose layout has a reader of its own. Every
 * order read ends in AddStored, which puts it into its basket. Changes set a flag in the manager,
 * and its destructor saves when the flag is set.
 */
#include <algorithm>
#include <type_traits>
#include <utility>

#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "records/TestTickersU.h"
#include "routing/manager/OrderBasketU.h"

// Each basket has two parts in the file: a section with its name and orders, and behind that, with a section
// for each order, what was added to them later.
namespace kestro {
namespace {

// A file version above 0 says that a second part follows the orders of a basket. A block version
// of 3 says that this part holds more of an order than the wallet id.
constexpr uint8_t kFileVersion = 1, kBlockVersion = 3;

// Go through the fields of an order in their order, to read or to write them.
struct TFieldReader {
  TBinaryReader& Reader;
  template <class T>
  void operator()(T& value) const {
    // The type of the field chooses how many bytes are taken, so changing the type of a field in
    // the record, or the underlying type of an enum, changes the format too and shifts everything
    // read behind it.
    if constexpr (std::is_same_v<T, std::string>) {
      value = Reader.ReadString();
    } else if constexpr (std::is_same_v<T, bool>) {
      value = Reader.ReadBoolean();
    } else if constexpr (std::is_enum_v<T>) {
      value = T{Reader.Read<std::underlying_type_t<T>>()};
    } else {
      value = Reader.Read<T>();
    }
  }
};
struct TFieldWriter {
  TBinaryWriter& Writer;
  template <class T>
  void operator()(const T& value) const {
    // Enums are written as their underlying type, the same that TFieldReader takes back. Strings
    // and booleans need no case here, since the overloads of Write tell them apart.
    if constexpr (std::is_enum_v<T>) {
      Writer.Write(static_cast<std::underlying_type_t<T>>(value));
    } else {
      Writer.Write(value);
    }
  }
};

// Ids of 64 bits are stored with 32.
template <class Stream, class T>
void TransferLow32(const Stream& stream, T& value) {
  // Serves both directions. When writing, the stream takes `low` and leaves it alone; when
  // reading, it replaces it. The value is cut in both: 4294967301, which is 2^32 + 5, becomes 5
  // even in the record that is being written, so writers must pass a copy.
  auto low = static_cast<int32_t>(value);
  stream(low);
  value = static_cast<T>(low);
}

// Moving, adding or removing a line here makes stored files unreadable, as nothing in the bytes
// names a field. New fields belong in TransferDetails, whose sections have a length of their own.
template <class Stream>
void TransferOrder(const Stream& stream, BasketOrdersRec& order) {
  stream(order.nItemID);
  stream(order.Qtd);
  for (double* const value : {&order.Price, &order.dLossPrice, &order.dStopPrice, &order.dGainPrice,
                              &order.dStopGainPrice, &order.Total}) {
    stream(*value);
  }
  TransferLow32(stream, order.MessageID);
  stream(order.AccDesc.nCorretoraID);
  stream(order.TipoOrdem);
  stream(order.Side);
  stream(order.TipoStop);
  stream(order.Validade);
  // Stored as a boolean, so a strategy other than DayTrade comes back as Normal. When reading, the
  // first value of `isDayTrade` doesn't matter, since the stream overwrites it.
  bool isDayTrade = order.Strategy == TKrellTradeStrategy::DayTrade;
  stream(isDayTrade);
  order.Strategy = isDayTrade ? TKrellTradeStrategy::DayTrade : TKrellTradeStrategy::Normal;
  stream(order.MessageResult);
  stream(order.Status);
  stream(order.bNewOrder);
  stream(order.bValidOrder);
  for (std::string* const text :
       {&order.AccDesc.strTitular, &order.strAgent, &order.AssetID.strTicker, &order.AccDesc.strAccountID,
        &order.AccDesc.strSubAccountID, &order.ClOrdID, &order.strValidateMsg}) {
    stream(*text);
  }
  stream(order.AssetID.nBolsa);
  stream(order.AssetID.ftFeed);
  stream(order.dtValidityDate);
  stream(order.strStrategy);
  stream(order.sotBestOffer);
}

// Goes behind the wallet id in the section of an order. Both accounts are written even when the
// order is no cross order; they are empty then.
template <class Stream>
void TransferDetails(const Stream& stream, BasketOrdersRec& order) {
  for (TAccountDescription* const account : {&order.AccBuyer, &order.AccSeller}) {
    stream(account->nCorretoraID);
    TransferLow32(stream, account->nWalletID);
    stream(account->strTitular);
    stream(account->strAccountID);
    stream(account->strSubAccountID);
  }
  stream(order.strOperatorID);
  stream(order.strDeskID);
  stream(order.strMemoID);
}

int32_t ReadCount(TBinaryReader& reader) {
  const int32_t count = reader.ReadInteger();
  // Callers turn the count into size_t, where -1 would become the largest number there is.
  if (count < 0) throw EStreamError("Invalid count");
  return count;
}

// The next section by itself, so that nothing is read beyond its end.
TBinaryReader ReadSection(TSectionedBinaryReader& reader) {
  // The bytes are taken out first, then the outer reader is moved past the section. What a section
  // holds beyond the fields known here is thereby skipped, and the next read starts at what
  // follows it.
  const auto length = static_cast<size_t>(reader.BeginRead());
  const TBinaryReader section(reader.ReadBytes(length), TTextEncoding::Utf16);
  reader.SkipCurrent();
  return section;
}

std::string CountText(const std::string& name, size_t count, std::string_view blank = "") {
  return RecordText(name, blank, "(", count, ")");
}
void AddToList(std::string& list, const std::string& text) { list += (list.empty() ? "" : ", ") + text; }

}  // namespace

// ---- A basket

void TOrderBasket::ToStream(TSectionedBinaryWriter& writer) const {
  // Each loop works on copies of the orders, because the Transfer functions also change what they
  // write: ids are cut to 32 bits and the strategy is reduced to two values.
  const TFieldWriter fields{writer};
  writer.BeginSection();
  writer.Write(m_strName);
  writer.Write(kBlockVersion);
  writer.Write(static_cast<int32_t>(m_lstOrders.size()));
  for (BasketOrdersRec order : m_lstOrders) TransferOrder(fields, order);
  writer.EndSection();

  // The second part starts outside the section just ended, with a version and a count of its own.
  // It repeats the orders in the same sequence, since FromStreamV3 matches them by position alone.
  writer.Write(kBlockVersion);
  writer.Write(static_cast<int32_t>(m_lstOrders.size()));
  for (BasketOrdersRec order : m_lstOrders) {
    writer.BeginSection();
    TransferLow32(fields, order.AccDesc.nWalletID);
    TransferDetails(fields, order);
    writer.EndSection();
  }
}

void TOrderBasket::AddStored(BasketOrdersRec Order) {
  // The exchange of a test ticker is replaced before AddOrder, which uses the complete id to
  // follow the quotes of the asset.
  if (const auto exchange = GetTestTickerExchange(Order.AssetID.strTicker)) Order.AssetID.nBolsa = *exchange;
  AddOrder(std::move(Order));
}

void TOrderBasket::FromStreamV2(TBinaryReader& reader) {
  // The name stands before this byte and must have been read by the caller, who needs it to create
  // the basket.
  reader.ReadByte();  // the version of the block
  for (int32_t count = ReadCount(reader); count > 0; --count) {
    BasketOrdersRec order;
    TransferOrder(TFieldReader{reader}, order);
    AddStored(std::move(order));
  }
}

void TOrderBasket::FromStreamV3(TSectionedBinaryReader& reader) {
  const uint8_t version = reader.ReadByte();
  const int32_t count = ReadCount(reader);
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    // Details without an order mean damage, and the exception ends the loading. Fewer details than
    // orders are accepted: the remaining orders keep their defaults. The basket must hold just the
    // orders of FromStreamV2, or the positions don't match.
    if (i >= m_lstOrders.size()) throw EStreamError("More details than orders");
    TBinaryReader section = ReadSection(reader);
    const TFieldReader fields{section};
    TransferLow32(fields, m_lstOrders[i].AccDesc.nWalletID);
    // Blocks of another version give only the wallet id. The test is for equality, so with a
    // higher kBlockVersion the details of files already stored with 3 would be passed over unless
    // 3 is still accepted here.
    if (version == kBlockVersion) TransferDetails(fields, m_lstOrders[i]);
  }
}

void TOrderBasket::FromStream(TBinaryReader& reader) {
  const TFieldReader fields{reader};
  // Differs from TransferOrder in more than its ANSI texts with 16-bit lengths: the count has 16
  // bits, the exchange is a text, and three integers are read into `unused` just to get past them.
  // Strategy name and best offer exist from version 1 on.
  const uint8_t version = reader.ReadByte();
  for (uint16_t count = reader.ReadWord(); count > 0; --count) {
    BasketOrdersRec order;
    int32_t unused = 0, message = 0;
    fields(order.nItemID);
    fields(unused);
    fields(order.Qtd);
    for (double* const value : {&order.Price, &order.dLossPrice, &order.dStopPrice, &order.dGainPrice,
                                &order.dStopGainPrice, &order.Total}) {
      fields(*value);
    }
    fields(message);
    order.MessageID = TMessageID{message};
    fields(unused);
    fields(order.AccDesc.nCorretoraID);
    fields(unused);
    fields(order.TipoOrdem);
    fields(order.Side);
    fields(order.TipoStop);
    fields(order.Validade);
    order.Strategy = reader.ReadByte() == 1 ? TKrellTradeStrategy::DayTrade : TKrellTradeStrategy::Normal;
    fields(order.MessageResult);
    fields(order.Status);
    fields(order.bNewOrder);
    fields(order.bValidOrder);
    std::string exchange;
    for (std::string* const text :
         {&order.AccDesc.strTitular, &order.strAgent, &order.AssetID.strTicker, &order.AccDesc.strAccountID,
          &order.AccDesc.strSubAccountID, &order.ClOrdID, &order.strValidateMsg, &exchange}) {
      *text = TextFromAnsi(reader.ReadBytes(reader.ReadWord()));
    }
    order.AssetID.nBolsa = StrToExchange(exchange);
    fields(order.AssetID.ftFeed);
    fields(order.dtValidityDate);
    if (version > 0) {
      order.strStrategy = TextFromAnsi(reader.ReadBytes(reader.ReadWord()));
      fields(order.sotBestOffer);
    }
    AddStored(std::move(order));
  }
}

// ---- All baskets

TOrderBasketManager::TOrderBasketManager() : m_File("BasketsData2.datd") {
  // The old file is looked at only while there is no new one, so its baskets can't come in a
  // second time after the first save.
  if (m_File.Exists()) {
    LoadAllBasketsFromFileV2();
  } else {
    LoadAllBasketsFromFileV1();
  }
  // AddBasket has set the flag while loading. Without this, merely opening and closing would
  // rewrite the file.
  m_bChanged = false;
}

TOrderBasketManager::~TOrderBasketManager() {
  if (m_bChanged) SaveAllBasketsToFile();
}

TOrderBasket& TOrderBasketManager::AddBasket(std::string strName) {
  m_bChanged = true;
  // The basket keeps a callback that holds `this`, which is why the manager can't be copied. Being
  // allocated one by one, baskets stay where they are when the list grows, so the returned
  // reference remains good.
  return *m_lstBaskets.emplace_back(
      std::make_unique<TOrderBasket>(std::move(strName), [this] { m_bChanged = true; }));
}

void TOrderBasketManager::SaveAllBasketsToFile() {
  const std::string& path = m_File.Path();
  CallReported(this, "TOrderBasketManager.SaveAllBasketsToFile: Path=" + path + " Error=", [&] {
    // The whole file is built in memory first. When a basket fails to be written, Save is not
    // reached and the stored file stays as it was.
    TSectionedBinaryWriter writer(TTextEncoding::Utf16);
    writer.Write(kFileVersion);
    writer.Write(static_cast<int32_t>(m_lstBaskets.size()));
    std::string names;
    for (const auto& basket : m_lstBaskets) {
      basket->ToStream(writer);
      AddToList(names, CountText(basket->Name(), basket->Orders().size(), " "));
    }
    m_File.Save(writer.Bytes());
    LogKestro(RecordText("TOrderBasketManager.SaveAllBasketsToFile: Path=", path,
                         " BasketCount=", m_lstBaskets.size(), " Baskets=", names));
  });
}

// What was read before damage stays.
void TOrderBasketManager::LoadAllBasketsFromFileV2() {
  const std::string where = "TOrderBasketManager.LoadAllBasketsFromFileV2: ", path = m_File.Path();
  LogKestro(where + "Path=" + path + " " + GetFileTimesText(path));
  // Counts the baskets that were read to their end. It is raised after both parts, so a basket
  // that fails halfway is in the list but not in this number.
  size_t whole = 0;
  const bool isSound = CallReported(this, where + "Path=" + path + " Error=", [&] {
    const std::string bytes = m_File.Read();
    TSectionedBinaryReader reader(bytes, TTextEncoding::Utf16);
    const uint8_t version = reader.ReadByte();
    const int32_t count = ReadCount(reader);
    std::string names;
    for (; whole < static_cast<size_t>(count); ++whole) {
      TBinaryReader section = ReadSection(reader);
      TOrderBasket& basket = AddBasket(section.ReadString());
      basket.FromStreamV2(section);
      if (version > 0) basket.FromStreamV3(reader);
      AddToList(names, CountText(basket.Name(), basket.Orders().size()));
    }
    LogKestro(RecordText(where, "Loaded BasketCount=", count, " Baskets=", names));
  });
  if (isSound) return;
  // Drops the basket in which reading stopped. With damage in the details of the second of three,
  // the list holds two, `whole` is 1, and the first one remains.
  m_lstBaskets.resize(whole);
  m_File.KeepOld();
}

// Records of the first programs: their length between two markers, with the name of their basket. One basket
// may take several. What is none is skipped byte by byte.
void TOrderBasketManager::LoadAllBasketsFromFileV1() {
  constexpr uint8_t start = 2, end = 3;
  // The 8 fixed bytes are the start marker (1), the length (4), the length of the name (2) and the
  // end marker (1). The length counts the entire record: 100 with a name of 5 bytes leaves 87 for
  // the orders.
  constexpr size_t fixedSize = 8, mostSize = 4096;
  TUserFile oldFile("BasketsData.datd");
  const std::string path =
      oldFile.Exists() ? oldFile.Path() : GetModuleFolder() + "roteamento/BasketsData.datd";
  if (!platform::FileExists(path)) return;
  LogKestro("TOrderBasketManager.LoadAllBasketsFromFileV1: Path=" + path + " " + GetFileTimesText(path));

  const std::string where = "TOrderBasketManager.LoadAllBasketsFromFile : CORRUPTED BUFFER : ";
  const std::string bytes = platform::ReadWholeFile(path);
  bool isDamaged = false;
  // At least 8 bytes remain in each round, so the 7 bytes of the header can be read before
  // anything is checked. The order of the checks matters: the length must be known to be in range
  // before the end marker is looked up with it.
  for (size_t position = 0; position + fixedSize <= bytes.size();) {
    TBinaryReader record(std::string_view(bytes).substr(position, mostSize));
    const bool isStart = record.ReadByte() == start;
    const size_t size = record.ReadCardinal(), nameSize = record.ReadWord();
    std::string error;
    if (!isStart) {
      error = "Does Not Start With STX";
    } else if (size > mostSize || size < fixedSize + nameSize) {
      error = RecordText("Incorrect Length=", size);
    } else if (position + size > bytes.size()) {
      error = RecordText("Not Enought Data Length=", position + size, " Buffer size=", bytes.size());
    } else if (static_cast<uint8_t>(bytes[position + size - 1]) != end) {
      error = "Does Not End With ETX";
    }
    if (!error.empty()) {
      // Logs the first error of a damaged stretch, not one for each byte skipped. The next sound
      // record clears the flag.
      if (!std::exchange(isDamaged, true)) LogError(where + error);
      ++position;
      continue;
    }
    isDamaged = false;
    // Moved on before the orders are read, so that an error inside them costs the rest of this
    // record and the loop goes on with the next.
    position += size;
    const std::string name = TextFromAnsi(record.ReadBytes(nameSize));
    TOrderBasket& basket =
        !m_lstBaskets.empty() && m_lstBaskets.back()->Name() == name ? *m_lstBaskets.back() : AddBasket(name);
    CallReported(this, where, [&] {
      TBinaryReader orders(record.ReadBytes(size - fixedSize - nameSize));
      basket.FromStream(orders);
    });
  }
}

}  // namespace kestro
