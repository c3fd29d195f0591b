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

constexpr std::string_view kFolder = "roteamento/";
constexpr int32_t kOrdersVersion = 4, kTradesVersion = 3;
constexpr uint8_t kSubAccountsVersion = 2;
constexpr size_t kBlock = 8'192;  // of the oldest files of orders

// Those of which a file says so many; it may say anything.
template <class Read>
void ReadRecords(TBinaryReader& reader, int32_t count, Read&& read) {
  for (; count > 0 && reader.Remaining() > 0; --count) read();
}

std::string ReadFileIfExists(const std::string& path) {
  return platform::FileExists(path) ? platform::ReadWholeFile(path) : std::string();
}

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

}  // namespace

// ---- Writing

void TRoteamentoAccount::SaveAccount(TSectionedBinaryWriter& writer, std::vector<TFileCopy>& lstFiles) const {
  if (!m_bCanSave || m_Corretora.IsMocked()) return;
  writer.BeginSection();
  writer.Write(IdValue(m_nCorretoraID));
  WriteShortText(writer, m_strAccountID);
  writer.Write(kOrdersVersion);
  WriteShortText(writer, m_strTitular);
  std::vector<const TRoteamentoOrder*> orders;
  for (const TRoteamentoOrder& order : m_lstOrdersToday.Orders()) orders.push_back(&order);
  for (const TRoteamentoOrder& order : m_lstOrdersHistory.Orders()) {
    if (IsKept(order)) orders.push_back(&order);
  }
  writer.Write(static_cast<int32_t>(orders.size()));
  for (const TRoteamentoOrder* const order : orders) order->ToStream(writer);
  writer.Write(m_lstOrdersToday.Checksum());
  writer.Write(m_Days.MissedSince() != 0 ? m_Days.MissedSince() : m_Days.Today());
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
    lstFiles.push_back({AccountFileName(kFolder, "v2.tr"), trades.TakeBytes()});
  }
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
    lstFiles.push_back({AccountFileName(kFolder, ".sac"), subAccounts.TakeBytes()});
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
  m_lstTrades.clear();
  CallReported(this, "TRoteamentoAccount.LoadTradesFromFile: Exception=", [&] { LoadTradesFromFile(); });
  if (!m_Position) return;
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
  ReadRecords(reader, count, [&] {
    std::string id = ReadShortText(reader), holder = ReadShortText(reader);
    const bool isEnabled = reader.ReadBoolean();
    const int32_t plan = reader.ReadInteger();
    if (version >= 2) reader.ReadByte();
    if (id.empty() || GetSubAccountByID(id)) {
      LogRoteamento(RecordText("TRoteamentoAccount.LoadSubAccountsFromFile : CorretoraID", CorretoraName(),
                               " AccountID=", m_strAccountID, " SubAccountID=", id));
      return;
    }
    AddSubAccount(
        std::make_unique<TRoteamentoSubAccount>(*this, std::move(id), std::move(holder), isEnabled, plan));
  });
}

void TRoteamentoAccount::LoadTradesFromFile() {
  platform::DeleteFile(AccountFileName(kFolder, ".trd"));  // of a form that nobody reads any more
  const std::string path = AccountFileName(kFolder, "v2.tr"), older = AccountFileName(kFolder, ".tr");
  const bool isOlder = !platform::FileExists(path);
  const std::string content = ReadFileIfExists(isOlder ? older : path);
  LogRoteamento(RecordText("TRoteamentoAccount.LoadTradesFromFile Start : strPath=", isOlder ? older : path,
                           " FileSize=", content.size()));
  if (content.empty()) return;
  TBinaryReader reader(content);
  const int32_t version = isOlder ? reader.ReadByte() : reader.ReadInteger();
  if (isOlder ? version != 1 : version != 2 && version != 3) {
    TExceptionObject::SilentException(
        this, RecordText("TRoteamentoAccount.LoadTradesFromFile: Different version ERROR nVersion=", version,
                         " FileStream.Size=", content.size(), " strPath=", isOlder ? older : path));
    return;
  }
  const int32_t count = reader.ReadInteger();
  ReadRecords(reader, count, [&] { m_lstTrades.push_back(ReadTrade(reader, version == 3)); });
  LogRoteamento(RecordText("TRoteamentoAccount.LoadTradesFromFileV", version, " : nTradeTotal=", count,
                           " nTradeCount=", m_lstTrades.size()));
}

// ---- Orders

bool TRoteamentoAccount::LoadOrdersFromStreamV2(std::string_view section) {
  m_lstOrdersToday.Clear();
  m_Days.SetMissedSince(0);
  const bool isSound = CallReported(this, "TRoteamentoAccount.LoadOrdersFromFileV2: ", [&] {
    TBinaryReader reader(section);
    const int32_t version = reader.ReadInteger();
    std::string holder = ReadShortText(reader);
    if (version < 2) {
      LogRoteamento(
          RecordText("TRoteamentoAccount.LoadOrdersFromFileV2 File Without Trades : nVersion=", version,
                     " FileStream.Size=", section.size(), " FileStream.Position=", reader.Position()));
      return;
    }
    TakeHolder(std::move(holder));
    const int32_t count = reader.ReadInteger();
    LogRotOptional(RecordText("TRoteamentoAccount.LoadOrdersFromFileV2 : nOrderTotal=", count,
                              " nVersion=", version, " FileStream.Size=", section.size(),
                              " FileStream.Position=", reader.Position()));
    std::vector<TRoteamentoOrder*> orders;
    ReadRecords(reader, count, [&] {
      orders.push_back(&m_lstOrdersToday.Add(std::make_unique<TRoteamentoOrder>(*this, reader)));
    });
    if (version < 4) return;
    reader.ReadCardinal();  // the checksum
    m_Days.SetMissedSince(reader.ReadInt64());
    for (TRoteamentoOrder* const order : orders) {
      if (reader.Remaining() == 0) return;
      if (!reader.ReadBoolean()) TOrderList::Update(*order, [&] { order->SetUnlisted(); });
    }
  });
  ClearOldOrdersAfterLoad();
  return isSound;
}

// ---- Orders that close a position

void TRoteamentoAccount::KeepClosingOrders() {
  if (m_Corretora.IsMocked() || !m_strClosingIDs) return;
  std::string ids;
  TSectionedBinaryWriter writer;
  writer.BeginSection();
  for (const TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    if (!order.IsClosing() || order.IsMissing()) continue;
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
      platform::File(path, platform::File::Access::Update).WriteAt(0, std::as_bytes(std::span(bytes)));
    });
  };
  // Before the order leaves: the program may be killed at any moment. No host waits for it.
  if (!platform::PostTask(g_nRoutingThreadID, write)) write();
}

// The other file may be older, or lack them.
void TRoteamentoAccount::LoadClosingOrders() {
  std::vector<TRoteamentoOrder*> added;
  m_strClosingIDs.emplace();
  CallReported(this, "TRoteamentoAccount.LoadClosingOrders: Exception=", [&] {
    // This is no list of ids: what is left of them is written anew.
    m_strClosingIDs = ReadFileIfExists(AccountFileName(kFolder, ".closing"));
    if (m_strClosingIDs->empty()) return;
    TSectionedBinaryReader file(*m_strClosingIDs);
    const auto size = static_cast<size_t>(file.BeginRead());  // behind it lies what was longer before
    for (TBinaryReader reader(std::string_view(*m_strClosingIDs).substr(file.Position(), size));
         reader.Remaining() > 0;) {
      auto order = std::make_unique<TRoteamentoOrder>(*this, reader);
      if (!GetOrder(order->ClOrdID(), order->KestroID()))
        added.push_back(&m_lstOrdersToday.Add(std::move(order)));
    }
  });
  for (TRoteamentoOrder* const order : added) {
    if (order->TradedQtd() != 0) m_lstLastTraded.push_back(order->GetKrellOrderRec());
    UpdatePositions(*order, {}, true);
  }
  KeepClosingOrders();
}

void TRoteamentoAccount::TakeHolder(std::string strTitular) {
  if (strTitular == m_strTitular) return;
  LogRotOptional("TRoteamentoAccount.LoadOrdersFromFileV2: Change name | Old Titular=" + m_strTitular +
                 " | New Titular=" + strTitular);
  SetNomeTitular(std::move(strTitular));
}

void TRoteamentoAccount::LoadOrdersFromFile() {
  const std::string path = AccountFileName(kFolder, "V2.accd");
  if (platform::FileExists(path)) {
    if (const std::string content = platform::ReadWholeFile(path); !content.empty())
      LoadOrdersFromStreamV2(content);
    return;
  }
  const std::string content = ReadFileIfExists(AccountFileName(kFolder, ".accd"));
  for (size_t start = 0; start < content.size(); start += kBlock) {
    std::string_view block = std::string_view(content).substr(start, kBlock);
    CallReported(this, "TRoteamentoAccount.LoadOrdersFromFileV1: ", [&] {
      if (start == 0) {
        TBinaryReader reader(block);
        reader.ReadInteger();  // says nothing
        const int32_t length = reader.ReadInteger();
        if (length < 0) throw EStreamError("Invalid length of the holder");
        TakeHolder(TextFromAnsi(reader.ReadBytes(static_cast<size_t>(length))));
        block.remove_prefix(reader.Position());
      }
      LoadOrdersFromBlock(block);
    });
  }
  ClearOldOrdersAfterLoad();
}

// A packet is the byte 2, its length, what it holds, that itself, and the byte 3.
void TRoteamentoAccount::LoadOrdersFromBlock(std::string_view block) {
  enum class TPacket : uint8_t { Order, End, Executions = 3 };
  constexpr size_t kFrame = 5;
  TRoteamentoOrder* last = nullptr;
  while (block.size() >= 7 && block[0] == 2) {
    TBinaryReader head(block.substr(1));
    const size_t length = head.ReadWord();
    const TPacket kind{head.ReadByte()};
    if (length < kFrame || length > block.size() || block[length - 1] != 3 || kind == TPacket::End) return;
    const std::string_view payload = block.substr(4, length - kFrame);
    if (kind == TPacket::Order) {
      last = &m_lstOrdersToday.Add(std::make_unique<TRoteamentoOrder>(*this, payload));
    } else if (kind == TPacket::Executions && last) {
      TOrderList::Update(*last, [&] { last->FromStreamExecution(payload); });
    }
    block.remove_prefix(length);
  }
}

// Those that may have traded last: the server has not told its time yet.
void TRoteamentoAccount::KeepLastTraded() {
  constexpr TDateTime kMinute = 1 / 1'440.0;
  TDateTime last = 0;
  for (const TRoteamentoOrder& order : m_lstOrdersToday.Orders()) last = std::max(last, order.LastUpdate());
  for (const TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (order.TradedQtd() != 0 && order.LastUpdate() > last - kMinute)
      m_lstLastTraded.push_back(order.GetKrellOrderRec());
  }
}

// Orders that were closed on an earlier day belong to the history, most of which the server has. Where a file
// doesn't say from when on those that are open may have changed, it was at the last change of any order.
void TRoteamentoAccount::ClearOldOrdersAfterLoad() {
  KeepLastTraded();
  int64_t last = 0;
  std::vector<TRoteamentoOrder*> old;
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (order.IsReported()) last = std::max(last, DayOf(order.LastUpdate()));
    if (order.IsClosed() && DayOf(order.CloseDate()) < m_Days.Today()) old.push_back(&order);
  }
  if (m_Days.MissedSince() == 0) m_Days.SetMissedSince(last);
  for (TRoteamentoOrder* const order : old) {
    if (IsKept(*order)) {
      m_lstOrdersHistory.Add(TOrderList::Remove(*order));
      continue;
    }
    if (g_bLogRotOptional)
      LogRotOptional("TRoteamentoAccount.LoadOrdersFromFileV2 : REMOVE " + order->ToStringShort());
    TOrderList::Remove(*order);
  }
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) UpdatePositions(order, {}, true);
}

}  // namespace kestro
