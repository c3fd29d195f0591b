/*
 * Stores a broker's settings, accounts and orders and brings them back. TransferFile walks the
 * fields of the broker file for reader and writer alike, so both directions share one layout.
 * LoadFromFile leaves the accounts it finds in a list, from which
 * PopulateDictionaryWithLoadedAccountsFromFile adds them and hands them their stored orders
 * through LoadAccount. Saving takes two steps: SaveBroker turns the present state into finished
 * bytes and queues the writes, and WriteBrokerFiles carries them out.
 */
#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <type_traits>
#include <utility>

#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "net/LoginManagerU.h"
#include "platform/Files.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/orders/ShortText.h"
#include "routing/rules/RoutingAssets.h"

// Two files for each broker: what it is, with the list of its accounts, and the orders of today of all
// accounts of one user.
namespace kestro {
namespace {

// The writer puts this number first in the file, and LoadFromFile leaves a file with a higher one
// unread. A new field needs a higher number here and a Since call with that number.
constexpr int32_t kVersion = 14;

std::string RoutingFile(std::string_view name) {
  return GetModuleFolder() + "roteamento/" + std::string(name);
}
// Goes through the fields of the broker file in their order, to read or to write them. What an older version
// lacks gets its default.
class TBrokerFileReader {
 public:
  explicit TBrokerFileReader(std::string_view bytes) : m_Reader(bytes) {}

  int32_t nVersion = 0;

  // The type of a field decides its form on disk, so changing the type changes the format. A
  // string is a four-byte length and then its ANSI bytes: "abc" takes seven bytes.
  template <class T>
  void operator()(T& value) {
    if constexpr (std::is_same_v<T, std::string>) {
      const auto size = m_Reader.Read<uint32_t>();
      value = TextFromAnsi(m_Reader.ReadBytes(size));
    } else if constexpr (std::is_same_v<T, bool>) {
      value = m_Reader.ReadBoolean();
    } else if constexpr (std::is_enum_v<T>) {
      value = T{m_Reader.Read<std::underlying_type_t<T>>()};
    } else {
      value = m_Reader.Read<T>();
    }
  }
  // The number is the first version that has the field. With a file of version 9, Since(8, ...)
  // reads it, while Since(10, ...) reads nothing and takes the default.
  template <class T>
  void Since(int32_t version, T& value, std::type_identity_t<T> missing) {
    if (nVersion >= version) {
      (*this)(value);
    } else {
      value = std::move(missing);
    }
  }
  // Each element takes at least one byte: a count that cannot be ends with the file.
  template <class Count, class T, class Transfer>
  void List(std::vector<T>& list, Transfer&& transfer) {
    list.clear();
    // The element joins the list before its fields are read, so a read that throws leaves a
    // half-filled one at the end. A zero or negative count gives an empty list.
    for (auto count = static_cast<int64_t>(m_Reader.Read<Count>()); count > 0; --count)
      transfer(list.emplace_back());
  }

 private:
  TBinaryReader m_Reader;
};

class TBrokerFileWriter {
 public:
  static constexpr int32_t nVersion = kVersion;

  template <class T>
  void operator()(const T& value) {
    if constexpr (std::is_same_v<T, std::string>) {
      const std::string bytes = AnsiFromText(value);
      m_Writer.Write(static_cast<int32_t>(bytes.size()));
      m_Writer.WriteBytes(bytes);
    } else if constexpr (std::is_enum_v<T>) {
      m_Writer.Write(static_cast<std::underlying_type_t<T>>(value));
    } else {
      m_Writer.Write(value);
    }
  }
  template <class T>
  void Since(int32_t, const T& value, const std::type_identity_t<T>&) {
    (*this)(value);
  }
  template <class Count, class T, class Transfer>
  void List(std::vector<T>& list, Transfer&& transfer) {
    // The loop runs to the converted count, not to list.size(), so the elements written agree with
    // the count in front of them even where Count is as narrow as uint8_t.
    const auto count = static_cast<Count>(list.size());
    m_Writer.Write(count);
    for (size_t i = 0; i < static_cast<size_t>(count); ++i) transfer(list[i]);
  }

  std::string TakeBytes() { return m_Writer.TakeBytes(); }

 private:
  TBinaryWriter m_Writer;
};

template <class Stream>
void TransferPermission(Stream& stream, BrokerPermissionRec& permission) {
  if (stream.nVersion < 2) {
    std::string exchange;
    stream(exchange);
    permission.PermissionGroup = GetBrokerPermissionGroup(StrToExchange(exchange));
  } else {
    stream(permission.PermissionGroup);
  }
  stream(permission.bEditStop);
  stream(permission.bHasIceberg);
  // A strategy takes four bytes whatever the width of its enum. The lambda serves both directions:
  // the writer sends wide, the reader overwrites it, and the last line stores it back.
  stream.template List<int32_t>(permission.arStrategyType, [&](TKrellTradeStrategy& type) {
    auto wide = static_cast<int32_t>(type);
    stream(wide);
    type = static_cast<TKrellTradeStrategy>(wide);
  });
  stream.template List<int32_t>(permission.arValidateType, stream);
  stream.template List<int32_t>(permission.arOrderType, stream);
  stream.Since(10, permission.bHasFinancial, false);
  stream.Since(11, permission.bHasCrossMatch, false);
}

template <class Stream>
void TransferAccount(Stream& stream, AccountDesc& account) {
  stream(account.strContaID);
  stream(account.utUserType);
  if (stream.nVersion > 3) {
    stream(account.pcCurrency);
    // Exchanges go to disk by name. For the reader the name made from the fresh element is
    // replaced by the one in the file, and an empty name turns into 0, which the erase below
    // removes.
    stream.template List<uint8_t>(account.lstAllowExchange, [&](uint8_t& exchange) {
      std::string text = ExchangeToStr(exchange);
      stream(text);
      exchange = text.empty() ? uint8_t{0} : StrToExchange(text);
    });
    std::erase(account.lstAllowExchange, 0);
  } else {
    account.pcCurrency = GetDefaultPriceCurrency();
  }
  // The writer puts false and the reader drops what it reads, but the field must stay: without it
  // whatever follows in a file of version 7 or later would be read out of step.
  bool isServerRiskActive = false;  // the server tells it anew
  stream.Since(7, isServerRiskActive, false);
}

// What the accounts file holds of each account, as far as the file is sound. False: not all of it is.
using TSections = std::unordered_map<std::string, std::string>;
// Maps an account ID to the bytes behind it, which stay undecoded until LoadAccount needs them. If
// two sections name the same account, the later one wins.
bool ReadSections(std::string_view file, TBrokerID broker, TSections& sections) {
  const std::string context = "TCorretora.LoadAccountsFromFile: Broker=" + IdToStr(broker) + " Exception=";
  bool isWhole = true;
  TSectionedBinaryReader reader(file);
  while (reader.Remaining() > 0) {
    const auto size = static_cast<size_t>(reader.BeginRead());
    const std::string_view bytes = file.substr(reader.Position(), size);
    // A section that fails is reported and the loop goes on, as the bounds of the next one come
    // from the outer reader. With a short-circuiting && in place of &= the sections after a
    // failure would not be read at all.
    isWhole &= CallReported(nullptr, context, [&] {
      TBinaryReader section(bytes);
      section.ReadInteger();  // the broker
      const std::string account = TextFromAnsi(section.ReadBytes(section.ReadWord()));
      sections[account] = bytes.substr(section.Position());
    });
    reader.SkipCurrent();
  }
  return isWhole;
}

// Whoever looks for lost orders finds what was on disk, though the next save replaces it.
void KeepBrokenFile(const std::string& path) {
  const std::string folder = GetModuleFolder() + "ProfileHistory/CorretoraError/";
  const platform::CalendarTime now = SplitDateTime(Now());
  const std::string time = fmt::format("{:02}-{:02}-{:04}_{:02}-{:02}-{:02}", int{now.wDay}, int{now.wMonth},
                                       int{now.wYear}, int{now.wHour}, int{now.wMinute}, int{now.wSecond});
  platform::CreateFolders(folder);
  std::error_code ignored;
  // The name goes down to the second, so a second copy of the same file within that second
  // replaces the first. A path without a slash is taken whole: npos + 1 is 0. An error here is
  // dropped, and loading goes on.
  std::filesystem::copy_file(
      platform::NativePath(path),
      platform::NativePath(folder + "CorretoraError_" + time + "_" + path.substr(path.rfind('/') + 1)),
      std::filesystem::copy_options::overwrite_existing, ignored);
}

// Nothing is written yet. The closure owns the path and the bytes, so it may run later, when the
// broker has changed again.
std::function<void()> FileWrite(TBrokerID broker, std::string path, std::string content) {
  return [broker, path = std::move(path), content = std::move(content)] {
    CallReported(nullptr, "TCorretora.SaveToFile: Broker=" + IdToStr(broker) + " ERROR=", [&] {
      platform::WriteWholeFile(path, content);
    });
  };
}

}  // namespace

// The hash of the user identifier gives users separate order files. The broker file has no such
// part in its name, so users share it.
std::string TCorretora::AccountsFile(TBrokerID nBrokerID) {
  return RoutingFile(IdToStr(nBrokerID) + "_" + MD5HexLower(GetUserIdentifier()) + ".accsd");
}

// The order of the lines is the format, so none may be moved. Where the default is the field
// itself, as with bScheduleEnabled, a file from before version 5 leaves the value as it was.
template <class Stream>
void TCorretora::TransferFile(Stream& stream, std::vector<AccountDesc>& lstAccounts) {
  stream(m_nProtocolVersion);
  stream(m_strNome);
  stream(m_strNomeCompleto);
  stream(m_Definition.nAgentID);
  stream(m_Definition.batAccessType);
  stream.Since(5, m_Definition.bScheduleEnabled, m_Definition.bScheduleEnabled);
  stream.Since(6, m_Definition.bRiskThermometerEnabled, false);
  stream.Since(3, m_Definition.bHasSwing, false);
  stream(m_BackOffice.bHasBackOffice);
  stream(m_BackOffice.bHasNotas);
  stream(m_BackOffice.bHasExtratoCC);
  stream(m_BackOffice.bHasBalance);
  stream(m_BackOffice.bHasProventos);
  stream(m_BackOffice.bHasRelCorretagem);
  stream.Since(1, m_Definition.bHasOCOSupport, false);
  stream.Since(1, m_Definition.bAssumeControl, false);
  stream.Since(7, m_Definition.bServerDelvane, false);
  stream.Since(8, m_Definition.mtMarginAllowed, TMarginType::mtNone);
  stream.Since(8, m_Definition.pmPositionAllowed, TPositionMode{255});
  stream.Since(9, m_Definition.bAuthenticatePasswd, true);
  stream.template List<int32_t>(m_lstPermission, [&](auto& item) { TransferPermission(stream, item); });
  stream.template List<int32_t>(lstAccounts, [&](auto& item) { TransferAccount(stream, item); });
  stream.Since(12, m_dtLastConsistent, 0);
  stream.Since(13, m_Definition.nKrellAgentID, m_Definition.nKrellAgentID);
  stream.Since(13, m_bHasRealTimeBalance, false);
  stream.Since(13, m_Definition.bHasRealTimeMargin, false);
  stream.Since(14, m_BackOffice.bTestBroker, false);
  stream.Since(14, m_BackOffice.strLogoURL, {});
  stream.Since(14, m_BackOffice.bHasRendaFixa, false);
}

void TCorretora::LoadFromFile() {
  const std::string path = RoutingFile("Broker_" + IdToStr(m_nCorretoraID) + ".broker"),
                    oldPath = RoutingFile("Broker_" + IdToStr(m_nCorretoraID) + ".brkd");
  if (platform::FileExists(oldPath) && !platform::FileExists(path)) {
    std::error_code ignored;
    std::filesystem::rename(platform::NativePath(oldPath), platform::NativePath(path), ignored);
  }
  if (!platform::FileExists(path)) {
    LogRoteamento("TCorretora.LoadFromFile: File does not exist File=" + path);
    return;
  }
  const int64_t start = HighResNowNs();
  const bool isWhole = platform::Guard(
      [&] {
        const std::string bytes = platform::ReadWholeFile(path);
        if (bytes.size() < 5) {
          LogError(
              RecordText("TCorretora.LoadFromFile: Size is too small, load skipped. Size=", bytes.size()));
          return;
        }
        TBrokerFileReader reader(bytes);
        reader(reader.nVersion);
        if (reader.nVersion > kVersion || reader.nVersion < 0) return;
        TransferFile(reader, m_lstAccountsLoadedFromFile);
        LogRoteamento(RecordText(
            "TCorretora.LoadFromFile : nVersion=", reader.nVersion, " Corretora=", m_strNome, " CorretoraID=",
            m_nCorretoraID, " BrokerID=", m_nCorretoraID, " AccessType=", m_Definition.batAccessType,
            " IsTest=", IsTest(), " HasOCOSupport=", m_Definition.bHasOCOSupport,
            " HasSwing=", m_Definition.bHasSwing, " AssumeControl=", m_Definition.bAssumeControl,
            " HasThermometer=", m_Definition.bRiskThermometerEnabled,
            " AuthPasswd=", m_Definition.bAuthenticatePasswd, " HasBackOffice=", m_BackOffice.bHasBackOffice,
            m_BackOffice.ServicesText(), " HasServerDelvane=", m_Definition.bServerDelvane,
            " MarginType=", MarginTypeToString(m_Definition.mtMarginAllowed),
            " PositionMode=", PositionModeToString(m_Definition.pmPositionAllowed),
            " Permissions=", PermissionsToString(), m_BackOffice.BrokerText()));
      },
      [&] {
        LogRoteamento(
            RecordText("TCorretora.LoadFromFile : File=", path, " Exception=", CurrentExceptionText()));
      });
  // Of the last account only a part may be there.
  if (!isWhole && !m_lstAccountsLoadedFromFile.empty()) m_lstAccountsLoadedFromFile.pop_back();
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed > 1'000'000'000) {
    // The nSize in this line counts accounts, not bytes.
    LogPerformance(RecordText("TCorretora.LoadFromFile : nSize=", m_lstAccountsLoadedFromFile.size()),
                   elapsed, PerformanceLogType::pltKestro);
  }
}

void TCorretora::LoadStoredOrders() {
  // The flag is set before the read, so a load that fails is not tried again. LoadAccount and
  // KeepStoredOrders both call this, and whichever comes first does the work.
  if (std::exchange(m_bHasStoredOrders, true)) return;
  const std::string& path = m_strAccountsFile;
  if (!platform::FileExists(path)) {
    LogKestro("TCorretora.LoadAccountsFromFile: File " + path + " does not exist");
    m_bReadsOldFiles = true;
    return;
  }
  LogKestro("TCorretora.LoadAccountsFromFile: Loading accounts from file " + path);
  bool isWhole = false;
  // isSound tells that the read ran to its end, isWhole that each section could be read too. One
  // bad section gives true and false: the file is copied, but m_bReadsOldFiles stays off. Sections
  // read before an exception remain in the map.
  const bool isSound = CallReported(
      this, "TCorretora.LoadAccountsFromFile: Broker=" + IdToStr(m_nCorretoraID) + " ERROR=", [&] {
        const std::string file = platform::ReadWholeFile(path);
        m_nStoredSize = file.size();
        LogKestro(RecordText("TCorretora.LoadAccountFileOffsets ", path, " BrokerID=", m_nCorretoraID,
                             " FileSize=", m_nStoredSize));
        if (file.empty()) LogError("TCorretora.LoadAccountsFromFile: File is empty " + path);
        isWhole = ReadSections(file, m_nCorretoraID, m_dctStoredOrders);
      });
  m_bReadsOldFiles = !isSound;
  if (!isWhole) KeepBrokenAccountsFile();
}

// Once is enough, however much of it is broken.
void TCorretora::KeepBrokenAccountsFile() {
  if (!std::exchange(m_bIsBrokenFileKept, true)) KeepBrokenFile(m_strAccountsFile);
}

// Taking the section out of the map keeps KeepStoredOrders from writing it a second time. The
// result says whether there was a section, so a damaged one still counts.
bool TCorretora::LoadAccount(TRoteamentoAccount& Account) {
  LoadStoredOrders();
  const auto stored = m_dctStoredOrders.extract(Account.AccountID());
  Account.LoadFromFile(m_bReadsOldFiles && !stored);
  if (stored && !Account.LoadOrdersFromStreamV2(stored.mapped())) {
    LogError(Format("TCorretora.LoadAccountOrdersFromFile: Could not load account %s from file. Error=%s",
                    Account.AccountID(), "damaged"));
    KeepBrokenAccountsFile();
  }
  Account.LoadClosingOrders();
  return !stored.empty();
}

void TCorretora::PopulateDictionaryWithLoadedAccountsFromFile() {
  const std::vector<AccountDesc> accounts = std::exchange(m_lstAccountsLoadedFromFile, {});
  if (accounts.empty()) return;
  size_t loaded = 0;
  for (const AccountDesc& account : accounts) {
    // A skipped account does not add to loaded. Of three accounts with one already known, two at
    // most are counted, and if the orders file was sound the mismatch below is logged.
    if (account.strContaID.empty() || GetAccountByID(account.strContaID)) continue;
    CallReported(this, "TCorretora.LoadAccountsFromFile: Broker=" + IdToStr(m_nCorretoraID) + " Exception=",
                 [&] { loaded += LoadAccount(AddAccount(account)); });
  }
  if (m_bReadsOldFiles) return;
  if (loaded != accounts.size()) {
    LogError(
        Format("TCorretora.LoadAccountsFromFile: Broker=%d Mismatch on loaded accounts %d in broker file "
               "vs %d orders file.",
               IdValue(m_nCorretoraID), accounts.size(), loaded));
  }
  LogKestro(Format("TCorretora.LoadAccountsFromFile: Loaded %d accounts from file", loaded));
}

// ---- Saving

void TCorretora::SaveBroker(std::vector<std::function<void()>>& lstWrites) {
  // This holds back the broker file alone; the orders file has its own conditions below.
  if (m_bCanSave) {
    std::vector<AccountDesc> accounts;
    for (const auto& account : m_dctAccounts.Values()) {
      accounts.push_back({.strContaID = account->AccountID(),
                          .utUserType = account->UserType(),
                          .pcCurrency = account->CurrencyID(),
                          .lstAllowExchange = account->AllowExchanges()});
    }
    TBrokerFileWriter writer;
    writer(kVersion);
    TransferFile(writer, accounts);
    lstWrites.push_back(FileWrite(
        m_nCorretoraID, RoutingFile("Broker_" + IdToStr(m_nCorretoraID) + ".broker"), writer.TakeBytes()));
  }
  // Without accounts and before the server's list there is nothing new to store. After the list,
  // no accounts is a valid state, and the file is written without sections.
  if (IsMocked() || (m_dctAccounts.Count() == 0 && !m_bHasListed)) return;
  TSectionedBinaryWriter sections(TTextEncoding::Utf16);
  std::vector<std::function<void()>> others;
  for (const auto& account : m_dctAccounts.Values()) {
    if (!account->CanSave()) continue;
    account->SaveAccount(sections, others);
    account->SaveToReg();
  }
  if (!m_bHasListed) KeepStoredOrders(sections);
  lstWrites.push_back(
      [path = m_strAccountsFile, write = FileWrite(m_nCorretoraID, m_strAccountsFile, sections.TakeBytes())] {
        LogKestro("TCorretora.SaveAccountsToFile: Creating file " + path + ".temp");
        LogKestro("TCorretora.SaveAccountsToFile: Flushing " + path);
        write();
      });
  std::ranges::move(others, std::back_inserter(lstWrites));
}

// Until the server has listed its accounts any that are stored may be among them.
void TCorretora::KeepStoredOrders(TSectionedBinaryWriter& writer) {
  // The file is about to be replaced, so it must have been read by now, or its remaining sections
  // would be lost.
  LoadStoredOrders();
  for (const auto& [account, orders] : m_dctStoredOrders) {
    // A second section under the same ID would win over the fresh one at the next load.
    if (GetAccountByID(account)) continue;
    // Broker, account, then the bytes as they were read: the order in which ReadSections takes
    // them.
    writer.BeginSection();
    writer.Write(IdValue(m_nCorretoraID));
    WriteShortText(writer, account);
    writer.WriteBytes(orders);
    writer.EndSection();
  }
}

// The writes run in the order they were queued, and one that fails is reported without stopping
// the next. An empty name gives the folder itself.
void WriteBrokerFiles(const std::vector<std::function<void()>>& lstWrites) {
  platform::CreateFolders(RoutingFile({}));
  for (const auto& write : lstWrites) CallReported(nullptr, "TCorretora.SaveToFile: ERROR=", write);
}

}  // namespace kestro
