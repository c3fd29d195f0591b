// What an account keeps between two runs: its orders of today, its trades and its sub-accounts.

#include <algorithm>
#include <span>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/ShortText.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

// Writes an account to files and reads it back. SaveAccount puts the orders into a section of a
// writer that the caller shares among accounts, while trades and sub-accounts become finished
// bytes in queued writes that no longer need the account. LoadFromFile reads sub-accounts, orders
// and trades, each under its own error report, and hands the trades to the position; newer file
// forms are preferred to older ones. Orders that close a position also have a small file of their
// own, which is rewritten whenever their set changes. LoadClosingOrders has to run after the other
// orders are loaded, as it adds only those that are lacking.
constexpr std::string_view kFolder = "roteamento/";
// Readers tell layouts apart by these numbers. Version 4 of the orders added the checksum, the
// missed day and one byte per order behind the orders; version 3 of the trades added the transfer
// flag. Another change of layout needs a new number and a branch in the reader.
constexpr int32_t kOrdersVersion = 4, kTradesVersion = 3;
constexpr uint8_t kSubAccountsVersion = 2;
constexpr size_t kBlock = 8'192;  // of the oldest files of orders

// Under these names the logs know who reads a file.
constexpr std::string_view kReader = "TRoteamentoAccount.LoadOrdersFromFileV2",
                           kOldReader = "TRoteamentoAccount.LoadOrdersFromFileV1",
                           kTradesReader = "TRoteamentoAccount.LoadTradesFromFile";

// Those of which a file says so many; it may say anything.
template <class Read>
void ReadRecords(TBinaryReader& reader, int32_t count, Read&& read) {
  // A negative count reads nothing, and a count of 1000 before the bytes of three records ends
  // after the third. The callback must consume its whole record, or the next one starts in the
  // wrong place.
  for (; count > 0 && reader.Remaining() > 0; --count) read();
}

// A file that is absent and one that is empty look the same to the caller: both give an empty
// string.
std::string ReadFileIfExists(const std::string& path) {
  return platform::FileExists(path) ? platform::ReadWholeFile(path) : std::string();
}

// The fields come in the order in which SaveAccount writes them, and both must change together.
// Where the file has no transfer flag, the trade keeps its default.
PositionTradeRec ReadTrade(TBinaryReader& reader, bool hasTransfer) {
  PositionTradeRec trade;
  trade.strAccID = ReadShortText(reader);
  trade.strClOrdID = ReadShortText(reader);
  trade.AssetID = StrToAssetIdentifier(ReadShortText(reader));
  trade.dtDate = reader.ReadDouble();
  trade.nQtd = reader.ReadInt64();
  trade.dPrice = reader.ReadDouble();
  trade.Side = TKrellOrderSide{reader.ReadByte()};
  trade.nWalletID = reader.ReadInt64();
  if (hasTransfer) trade.bIsTransfer = reader.ReadBoolean();
  return trade;
}

// Runs from the queued write, after SaveAccount has returned, so it gets all it needs as
// arguments. A failed write is reported and logged as an error instead of reaching whoever runs
// the queue.
void WriteTrades(const std::string& path, const std::string& content, size_t count) {
  LogRoteamento(
      RecordText("TRoteamentoAccount.SaveTrades Start : strPath=", path, " nVersion=", kTradesVersion));
  const bool isWritten = CallReported(nullptr, "TRoteamentoAccount.SaveTradesToFile: Exception=", [&] {
    platform::WriteWholeFile(path, content);
  });
  LogRoteamento(RecordText("TRoteamentoAccount.SaveTrades ", isWritten ? "End" : "Error",
                           " : nTotalTradesCount=", count, " nSavedTradesCount=", count,
                           " nMemoryStreamSize=", content.size(), " strPath=", path,
                           isWritten ? " " + GetFileTimesText(path) + " " : ""));
}

// ---- What the logs say of files that are read

void LogFile(std::string_view reader, std::string_view start, const std::string& path, size_t size) {
  LogRoteamento(
      RecordText(reader, start, ": strPath=", path, " ", GetFileTimesText(path), " FileSize=", size));
}

// A failure, unless there was nothing in it.
void TellOtherVersion(TSender sender, std::string_view reader, const std::string& version, size_t size) {
  // A trades file with nothing but its version and its count has 4 + 4 = 8 bytes, so a size up to
  // that is no loss. The orders reader passes only what remains behind the version and the holder.
  constexpr size_t kNothing = 8;
  if (size > kNothing) {
    TExceptionObject::SilentException(sender,
                                      RecordText(reader, ": Different version ERROR nVersion=", version));
  } else {
    LogRoteamento(RecordText(reader, " File Without Trades : nVersion=", version));
  }
}

std::string AccountText(const TRoteamentoAccount& account) {
  return RecordText("Corretora=", account.CorretoraName(), " BrokerID=", account.CorretoraID(),
                    " Conta=", account.AccountID());
}

std::string StoredOrderText(const TRoteamentoAccount& account, const TRoteamentoOrder& order) {
  return RecordText(AccountText(account), " ClOrdID=", order.ClOrdID(), " MessageID=", order.MessageID(),
                    " KestroID=", order.KestroID());
}

void LogLoadedOrder(std::string_view reader, const TRoteamentoAccount& account, const TRoteamentoOrder& order,
                    std::string_view end = {}) {
  // Tested before the text is built, which would otherwise cost several strings for each order.
  if (!g_bLogRotOptional) return;
  LogRotOptional(RecordText(reader, " : ", StoredOrderText(account, order), " LastUpdate=",
                            DateToLogString(order.LastUpdate()), " Brokerage=", order.Brokerage(), end));
}

}  // namespace

// ---- Writing

void TRoteamentoAccount::SaveAccount(TSectionedBinaryWriter& writer,
                                     std::vector<std::function<void()>>& lstWrites) const {
  if (!m_bCanSave || m_Corretora.IsMocked()) return;
  // LoadOrdersFromStreamV2 starts at the version, so whoever splits these sections has to read the
  // broker and the account first.
  writer.BeginSection();
  writer.Write(IdValue(m_nCorretoraID));
  WriteShortText(writer, m_strAccountID);
  writer.Write(kOrdersVersion);
  WriteShortText(writer, m_strTitular);
  // Collected first, because the count precedes the orders and the same sequence is needed again
  // for the bytes at the end.
  std::vector<const TRoteamentoOrder*> orders;
  for (const TRoteamentoOrder& order : m_lstOrdersToday.Orders()) orders.push_back(&order);
  for (const TRoteamentoOrder& order : m_lstOrdersHistory.Orders()) {
    // Of the history only what IsKept accepts is written: orders that have just traded, and those
    // that expired unreported within the last days.
    if (IsKept(order)) orders.push_back(&order);
  }
  writer.Write(static_cast<int32_t>(orders.size()));
  for (const TRoteamentoOrder* const order : orders) order->ToStream(writer);
  writer.Write(m_lstOrdersToday.Checksum());
  // Zero would mean "not told" to ClearOldOrdersAfterLoad, which would then guess the day from the
  // orders. So where nothing was missed, today is written.
  writer.Write(m_Days.MissedSince() != 0 ? m_Days.MissedSince() : m_Days.Today());
  // One byte per order, in the sequence of the orders above; the reader pairs them by position
  // alone. They stand last so that the layout before them stays as older versions had it.
  for (const TRoteamentoOrder* const order : orders) writer.Write(static_cast<uint8_t>(order->IsReported()));
  writer.EndSection();

  if (!m_lstTrades.empty()) {
    TBinaryWriter trades;
    trades.Write(kTradesVersion);
    trades.Write(static_cast<int32_t>(m_lstTrades.size()));
    for (const PositionTradeRec& trade : m_lstTrades) {
      WriteShortText(trades, trade.strAccID);
      WriteShortText(trades, trade.strClOrdID);
      WriteShortText(trades, trade.AssetID.ToString());
      trades.Write(trade.dtDate);
      trades.Write(trade.nQtd);
      trades.Write(trade.dPrice);
      trades.Write(static_cast<uint8_t>(trade.Side));
      trades.Write(trade.nWalletID);
      trades.Write(static_cast<uint8_t>(trade.bIsTransfer));
    }
    // The bytes, the path and the count are captured by value. The write may therefore run later,
    // while the account goes on changing.
    lstWrites.push_back([path = AccountFileName(kFolder, "v2.tr"), content = trades.TakeBytes(),
                         count = m_lstTrades.size()] { WriteTrades(path, content, count); });
  }
  // A list that is not known to be valid is not written, nor is an empty one; what an earlier run
  // stored then stays.
  if (HasSubAccounts() && m_bValidSubAccounts && m_dctSubAccounts.Count() > 0) {
    TBinaryWriter subAccounts;
    subAccounts.Write(kSubAccountsVersion);
    subAccounts.Write(static_cast<int32_t>(m_dctSubAccounts.Count()));
    for (const auto& subAccount : m_dctSubAccounts.Values()) {
      WriteShortText(subAccounts, subAccount->SubAccountID());
      WriteShortText(subAccounts, subAccount->SubTitular());
      subAccounts.Write(static_cast<uint8_t>(subAccount->Habilitado()));
      subAccounts.Write(subAccount->SubAccountPlanoID());
      subAccounts.Write(uint8_t{0});  // risk rules of the server, which it has none of
    }
    lstWrites.push_back([path = AccountFileName(kFolder, ".sac"), content = subAccounts.TakeBytes(),
                         count = m_dctSubAccounts.Count()] {
      LogKestro(RecordText("TRoteamentoAccount.SaveSubAccountsToFile: Saving ", count,
                           " SubAccounts to file ", path));
      platform::WriteWholeFile(path, content);
    });
  }
}

// ---- Reading

void TRoteamentoAccount::LoadFromFile(bool bLoadOrders) {
  if (m_Corretora.IsMocked()) return;
  if (HasSubAccounts())
    CallReported(
        this, "TRoteamentoAccount.LoadSubAccountsFromFile: Exception=", [&] { LoadSubAccountsFromFile(); });
  if (bLoadOrders)
    CallReported(this, "TRoteamentoAccount.LoadOrdersFromFile: Exception=", [&] { LoadOrdersFromFile(); });
  // The trade readers only append, so the list is emptied here, whether or not there is a file to
  // read.
  m_lstTrades.clear();
  CallReported(this, "TRoteamentoAccount.LoadTradesFromFile: Exception=", [&] { LoadTradesFromFile(); });
  if (!m_Position) return;
  // The position has its own history of trades: without clearing it first, a second load would
  // count each trade twice.
  m_Position->ClearHistoryTrades("TRoteamentoAccount.LoadTradesFromFile");
  m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.LoadTradesFromFile");
}

void TRoteamentoAccount::LoadSubAccountsFromFile() {
  const std::string path = AccountFileName(kFolder, ".sac"), content = ReadFileIfExists(path);
  if (content.empty()) return;
  TBinaryReader reader(content);
  const uint8_t version = reader.ReadByte();
  const int32_t count = reader.ReadInteger();
  LogKestro(RecordText("TRoteamentoAccount.LoadSubAccountsFromFile: Loading ", count,
                       " SubAccounts from file ", path));
  size_t added = 0;
  ReadRecords(reader, count, [&] {
    std::string id = ReadShortText(reader), holder = ReadShortText(reader);
    const bool isEnabled = reader.ReadBoolean();
    const int32_t plan = reader.ReadInteger();
    // Version 2 has one more byte per record. It is skipped, but has to be consumed to reach the
    // next ID.
    if (version >= 2) reader.ReadByte();
    // Checked only after all fields have been read, so that a skipped record does not shift those
    // behind it. Of two records with the same ID the first one counts.
    if (id.empty() || GetSubAccountByID(id)) {
      LogRoteamento(RecordText("TRoteamentoAccount.LoadSubAccountsFromFile : CorretoraID", CorretoraName(),
                               " AccountID=", m_strAccountID, " SubAccountID=", id));
      return;
    }
    AddSubAccount(
        std::make_unique<TRoteamentoSubAccount>(*this, std::move(id), std::move(holder), isEnabled, plan));
    ++added;
  });
  LogKestro(RecordText("TRoteamentoAccount.PopulateDictionaryWithLoadedSubAccountsFromFile Count=", added));
}

void TRoteamentoAccount::LoadTradesFromFile() {
  platform::DeleteFile(AccountFileName(kFolder, ".trd"));  // of a form that nobody reads any more
  const std::string path = AccountFileName(kFolder, "v2.tr");
  // The older form is read only where the newer file does not exist; a newer file that is empty
  // does not bring the older one back.
  platform::FileExists(path) ? LoadTradesFromFileV2(path)
                             : LoadTradesFromFileV1(AccountFileName(kFolder, ".tr"));
}

void TRoteamentoAccount::LoadTradesFromFileV1(const std::string& strPath) {
  const std::string step = RecordText(kTradesReader, "V1");
  LogRoteamento(step + " Start : strPath=" + strPath);
  const std::string content = ReadFileIfExists(strPath);
  if (content.empty()) return;
  // Declared outside the guarded part, so that the last log line can set the number promised
  // against the number read. Trades read before a failure stay in the list.
  int32_t count = 0;
  const bool isSound = CallReported(this, step + ": ", [&] {
    TBinaryReader reader(content);
    // This form has its version in a single byte, while the newer one uses a whole integer;
    // neither reader can read the other's file.
    if (const uint8_t version = reader.ReadByte(); version != 1) {
      return TExceptionObject::SilentException(
          this, RecordText(step, ": Different version ERROR nVersion=", version));
    }
    count = reader.ReadInteger();
    ReadRecords(reader, count, [&] { m_lstTrades.push_back(ReadTrade(reader, false)); });
  });
  LogRoteamento(RecordText(step, isSound ? " End" : " Error", " : nTradeTotal=", count,
                           " nTradeCount=", m_lstTrades.size(), " strPath=", strPath));
}

void TRoteamentoAccount::LoadTradesFromFileV2(const std::string& strPath) {
  const std::string content = platform::ReadWholeFile(strPath);
  LogFile(kTradesReader, " Start ", strPath, content.size());
  if (content.empty()) return LogRotOptional(RecordText(kTradesReader, " : EmptyFile Path=", strPath));
  TBinaryReader reader(content);
  // Stays -1 if even the version could not be read, which the error line below then shows.
  int32_t version = -1;
  const bool isSound = CallReported(this, RecordText(kTradesReader, "V2: "), [&] {
    version = reader.ReadInteger();
    if (version != 2 && version != 3) {
      return TellOtherVersion(this, kTradesReader,
                              RecordText(version, " FileStream.Size=", content.size(),
                                         " FileStream.Position=", reader.Position(), " strPath=", strPath),
                              content.size());
    }
    const int32_t count = reader.ReadInteger();
    // Version 2 and version 3 differ only in the transfer flag at the end of each record.
    ReadRecords(reader, count, [&] { m_lstTrades.push_back(ReadTrade(reader, version == 3)); });
    LogRoteamento(RecordText(kTradesReader, "V", version, " : nTradeTotal=", count,
                             " nTradeCount=", m_lstTrades.size()));
  });
  LogRoteamento(RecordText(kTradesReader, isSound ? " End" : " Error",
                           " : FileStream.Position=", reader.Position(), " FileStream.Size=", content.size(),
                           isSound ? "" : " nVersion=" + std::to_string(version), " strPath=", strPath));
}

// ---- Orders

bool TRoteamentoAccount::LoadOrdersFromStreamV2(std::string_view section) {
  // Reset before anything is read: whatever goes wrong later, the list holds only orders from this
  // section, and a zero day lets ClearOldOrdersAfterLoad work one out.
  m_lstOrdersToday.Clear();
  m_Days.SetMissedSince(0);
  const bool isSound = CallReported(this, RecordText(kReader, ": "), [&] {
    TBinaryReader reader(section);
    const int32_t version = reader.ReadInteger();
    std::string holder = ReadShortText(reader);
    const auto place = [&] {
      return RecordText(version, " FileStream.Size=", section.size(),
                        " FileStream.Position=", reader.Position());
    };
    if (version < 2) return TellOtherVersion(this, kReader, place(), reader.Remaining());
    TakeHolder(kReader, std::move(holder));
    const int32_t count = reader.ReadInteger();
    const bool areNamed = count <= 1'000;  // in the log
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText(kReader, " : nOrderTotal=", count, " nVersion=", place()));
      if (!areNamed)
        LogRotOptional(RecordText(kReader, " : ", AccountText(*this), " Log omitido pois é muito extenso"));
    }
    // The bytes that say which orders were reported follow behind the last order, so the orders
    // are remembered here in the sequence of the file.
    std::vector<TRoteamentoOrder*> orders;
    ReadRecords(reader, count, [&] {
      orders.push_back(&m_lstOrdersToday.Add(std::make_unique<TRoteamentoOrder>(*this, reader)));
      if (areNamed) LogLoadedOrder("TRoteamentoAccount.LoadOrdersFromStreamV2", *this, *orders.back());
    });
    // This leaves only the guarded part: older sections end here, and the clearing below still
    // runs for them.
    if (version < 4) return;
    reader.ReadCardinal();  // the checksum
    m_Days.SetMissedSince(reader.ReadInt64());
    for (TRoteamentoOrder* const order : orders) {
      // If the bytes run out early, the remaining orders stay as they were read. With five orders
      // and three bytes, the last two are not touched.
      if (reader.Remaining() == 0) return;
      if (!reader.ReadBoolean()) TOrderList::Update(*order, [&] { order->SetUnlisted(); });
    }
  });
  // Also after a failure: orders that were read until then still have to be sorted by day and
  // reach the positions.
  ClearOldOrdersAfterLoad(kReader);
  return isSound;
}

// ---- Orders that close a position

void TRoteamentoAccount::KeepClosingOrders() {
  // m_strClosingIDs has no value until LoadClosingOrders has run. Writing before that would
  // overwrite the file of the previous run before it was read.
  if (m_Corretora.IsMocked() || !m_strClosingIDs) return;
  std::string ids;
  TSectionedBinaryWriter writer;
  writer.BeginSection();
  for (const TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    if (!order.IsClosing() || order.IsMissing()) continue;
    // Only the set of orders and their IDs are compared. A new ClOrdID, or an order that comes or
    // goes, causes a write; a fill that changes neither does not.
    ids += IdToStr(order.KestroID()) + " " + order.ClOrdID() + "\n";
    order.ToStream(writer);
  }
  writer.EndSection();
  if (m_strClosingIDs == ids) return;
  m_strClosingIDs = std::move(ids);
  // One write where the file lies takes microseconds, and a new file in its place milliseconds.
  const auto write = [path = AccountFileName(kFolder, ".closing"), bytes = writer.TakeBytes()] {
    CallReported(nullptr, "TRoteamentoAccount.KeepClosingOrders: Exception=", [&] {
      platform::CreateFolders(path.substr(0, path.rfind('/')));
      // The file is overwritten from its start and not shortened. If 900 bytes replace 1500, the
      // last 600 are old ones, and only the length at the head of the section keeps the reader out
      // of them.
      platform::File(path, platform::File::Access::Update).WriteAt(0, std::as_bytes(std::span(bytes)));
    });
  };
  // Before the order leaves: the program may be killed at any moment. No host waits for it.
  if (!platform::PostTask(g_nRoutingThreadID, write)) write();
}

// The other file may be older, or lack them.
void TRoteamentoAccount::LoadClosingOrders() {
  std::vector<TRoteamentoOrder*> added;
  // Given a value even if the file turns out to be unreadable, since this is what allows
  // KeepClosingOrders to write from now on.
  m_strClosingIDs.emplace();
  CallReported(this, "TRoteamentoAccount.LoadClosingOrders: Exception=", [&] {
    // This is no list of ids: what is left of them is written anew.
    m_strClosingIDs = ReadFileIfExists(AccountFileName(kFolder, ".closing"));
    if (m_strClosingIDs->empty()) return;
    TSectionedBinaryReader file(*m_strClosingIDs);
    // A statement of its own, because BeginRead moves the position that the next line uses: the
    // orders begin behind the length.
    const auto size = static_cast<size_t>(file.BeginRead());  // behind it lies what was longer before
    for (TBinaryReader reader(std::string_view(*m_strClosingIDs).substr(file.Position(), size));
         reader.Remaining() > 0;) {
      auto order = std::make_unique<TRoteamentoOrder>(*this, reader);
      // The order was read in full before this test, so dropping a known one leaves the reader at
      // the next. The copy already in the list wins.
      if (!GetOrder(order->ClOrdID(), order->KestroID()))
        added.push_back(&m_lstOrdersToday.Add(std::move(order)));
    }
  });
  // Outside the guarded part, so that orders added before a failure count in the positions as
  // well. Those with fills join m_lstLastTraded whatever their age, unlike in KeepLastTraded.
  for (TRoteamentoOrder* const order : added) {
    if (order->TradedQtd() != 0) m_lstLastTraded.push_back(order->GetKrellOrderRec());
    UpdatePositions(*order, {}, true);
  }
  // Until here m_strClosingIDs holds the raw bytes of the file, which differ from any list of IDs
  // made from the same orders. So a file that had content is rewritten with what is still open,
  // even if that is nothing.
  KeepClosingOrders();
}

void TRoteamentoAccount::TakeHolder(std::string_view strReader, std::string strTitular) {
  if (strTitular == m_strTitular) return;
  LogRotOptional(
      RecordText(strReader, ": Change name | Old Titular=", m_strTitular, " | New Titular=", strTitular));
  SetNomeTitular(std::move(strTitular));
}

void TRoteamentoAccount::LoadOrdersFromFile() {
  const std::string path = AccountFileName(kFolder, "V2.accd");
  platform::FileExists(path) ? LoadOrdersFromFileV2(path)
                             : LoadOrdersFromFileV1(AccountFileName(kFolder, ".accd"));
}

void TRoteamentoAccount::LoadOrdersFromFileV2(const std::string& strPath) {
  const std::string content = platform::ReadWholeFile(strPath);
  LogFile(kReader, "", strPath, content.size());
  if (content.empty()) return LogRotOptional(RecordText(kReader, " : EmptyFile Path=", strPath));
  // The whole file is a single section here, without the broker and the account in front.
  if (!LoadOrdersFromStreamV2(content))
    LogRoteamento(RecordText(kReader, " Error : nVersion=-1 strPath=", strPath));
}

void TRoteamentoAccount::LoadOrdersFromFileV1(const std::string& strPath) {
  const std::string content = ReadFileIfExists(strPath);
  // Each block is parsed by itself, so damage in one costs only the rest of that block. A file of
  // 20000 bytes gives blocks at 0, 8192 and 16384, the last with 3616 bytes.
  for (size_t start = 0; start < content.size(); start += kBlock) {
    std::string_view block = std::string_view(content).substr(start, kBlock);
    CallReported(this, RecordText(kOldReader, ": "), [&] {
      if (start == 0) {
        TBinaryReader reader(block);
        reader.ReadInteger();  // says nothing
        const int32_t length = reader.ReadInteger();
        // A negative length would become a huge one in the cast to size_t below.
        if (length < 0) throw EStreamError("Invalid length of the holder");
        TakeHolder(kOldReader, TextFromAnsi(reader.ReadBytes(static_cast<size_t>(length))));
        // Only the first block has the holder in front. Without cutting it off, the loop over
        // packets would not find the byte 2 at the start.
        block.remove_prefix(reader.Position());
      }
      LoadOrdersFromBlock(block);
    });
  }
  ClearOldOrdersAfterLoad(kOldReader);
}

// A packet is the byte 2, its length, what it holds, that itself, and the byte 3.
void TRoteamentoAccount::LoadOrdersFromBlock(std::string_view block) {
  // Kind 2 has no name here: such a packet is skipped by its length, like executions without an
  // order before them.
  enum class TPacket : uint8_t { Order, End, Executions = 3 };
  // One byte in front, two for the length, one for the kind and one at the end. A packet of length
  // 20 thus holds 15 bytes, from index 4 to 18, with the byte 3 at index 19.
  constexpr size_t kFrame = 5;
  // Executions belong to the order packet before them in the same block; the link does not reach
  // across blocks.
  TRoteamentoOrder* last = nullptr;
  while (block.size() >= 7 && block[0] == 2) {
    TBinaryReader head(block.substr(1));
    const size_t length = head.ReadWord();
    const TPacket kind{head.ReadByte()};
    // A length below the frame would wrap around in the subtraction below, and one beyond the
    // block would read past it. After a damaged packet the start of the next is unknown, so the
    // rest of the block is given up.
    if (length < kFrame || length > block.size() || block[length - 1] != 3 || kind == TPacket::End) return;
    const std::string_view payload = block.substr(4, length - kFrame);
    if (kind == TPacket::Order) {
      last = &m_lstOrdersToday.Add(std::make_unique<TRoteamentoOrder>(*this, payload));
      LogLoadedOrder(kOldReader, *this, *last);
    } else if (kind == TPacket::Executions && last) {
      TOrderList::Update(*last, [&] { last->FromStreamExecution(payload); });
      LogLoadedOrder(kOldReader, *this, *last, " ExtensionPackage");
    }
    block.remove_prefix(length);
  }
}

// Those that may have traded last: the server has not told its time yet.
void TRoteamentoAccount::KeepLastTraded() {
  // Dates count in days, and a day has 1440 minutes.
  constexpr TDateTime kMinute = 1 / 1'440.0;
  // The newest change of any order stands in for the clock. If that is 10:00:00, an order with
  // fills last changed at 9:59:30 is taken, and one from 9:58:50 is not.
  TDateTime last = 0;
  for (const TRoteamentoOrder& order : m_lstOrdersToday.Orders()) last = std::max(last, order.LastUpdate());
  for (const TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (order.TradedQtd() != 0 && order.LastUpdate() > last - kMinute)
      m_lstLastTraded.push_back(order.GetKrellOrderRec());
  }
}

// Orders that were closed on an earlier day belong to the history, most of which the server has. Where a file
// doesn't say from when on those that are open may have changed, it was at the last change of any order.
void TRoteamentoAccount::ClearOldOrdersAfterLoad(std::string_view strReader) {
  // Has to come before the removal below: an order that traded last may itself be closed on an
  // earlier day and leave the list.
  KeepLastTraded();
  int64_t last = 0;
  std::vector<TRoteamentoOrder*> old;
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    // Only orders that the server has reported tell up to when it was heard; without any, the day
    // stays 0.
    if (order.IsReported()) last = std::max(last, DayOf(order.LastUpdate()));
    // Only collected here, since removing an order would change the list that the loop is walking
    // through.
    if (order.IsClosed() && DayOf(order.CloseDate()) < m_Days.Today()) old.push_back(&order);
  }
  if (m_Days.MissedSince() == 0) m_Days.SetMissedSince(last);
  for (TRoteamentoOrder* const order : old) {
    if (IsKept(*order)) {
      m_lstOrdersHistory.Add(TOrderList::Remove(*order));
      continue;
    }
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText(strReader, " : REMOVE ", StoredOrderText(*this, *order),
                                " CreateDate=", DateToLogString(order->Date())));
    }
    // Remove hands over the ownership, and as nobody takes it, the order is destroyed here. The
    // log line above must therefore come first.
    TOrderList::Remove(*order);
  }
  // Only after the removal, so that orders of earlier days do not count in the positions.
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) UpdatePositions(order, {}, true);
}

}  // namespace kestro
