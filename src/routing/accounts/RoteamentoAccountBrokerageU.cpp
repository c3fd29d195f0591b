// What a broker charges an account. The tables are settings that other software of the user writes: they are
// read here and never changed. Beside them lies when positions were closed, which that software reads.
#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TextUtilsU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

// Loads the brokerage tables of an account from the registry and keeps two closing dates there
// that the accounts share. LoadFromReg tidies up, clears the old tables and reads either the
// Rerize table or the Bovespa, BMF and Tallowmere ones; after that it merges the stored dates into
// the account. SaveToReg goes the other way, for the dates alone. Both rely on ReadLastClosings,
// which also carries a closing over into the earlier month when a new one begins.
constexpr uint8_t kMarrowickExchange = 82;

std::string BrokerageKey() { return RegistryPaths().strRoteamentoKey + "Brokerage"; }

// A missing value reads as "0", so an absent amount counts as zero and needs no case of its own.
std::string ReadText(const RegistryKey& key, std::string_view name, std::string_view missing = "0") {
  const auto value = key.Read(name);
  return std::string(value ? std::string_view(value->data) : missing);
}
double ReadNumber(const RegistryKey& key, std::string_view name) {
  return SettingToNumber(ReadText(key, name));
}
Currency ReadMoney(const RegistryKey& key, std::string_view name) {
  return Currency::FromDouble(ReadNumber(key, name));
}
// Dots are taken for group separators: "1.234" gives 1234. Text that is no number gives 0.
int32_t ReadInteger(std::string_view text) { return TextToInt32(ReplaceAll(text, ".", "")).value_or(0); }

// "5/3/2024"; nothing for a text that is no date.
std::optional<TDateTime> ReadStart(const RegistryKey& key) {
  // A missing start reads as "0", which has one part and so gives nothing. The parts are day,
  // month and year, handed on in reverse.
  const std::vector<std::string> parts = SplitText(ReadText(key, "Start"), '/');
  if (parts.size() != 3) return std::nullopt;
  return TryMakeDateTime(ReadInteger(parts[2]), ReadInteger(parts[1]), ReadInteger(parts[0]));
}

// Each key below holds one entry. An entry that is damaged, says nothing or repeats a type is left out.
TBrokerageTable ReadTable(const RegistryKey& key, bool isStockExchange) {
  TBrokerageTable table;
  int32_t position = 0;
  for (const std::string& name : key.Subkeys()) {
    const RegistryKey section = key.Subkey(name);
    // Without a type the place among the keys stands in for it: 0 for the first, 1 for the second.
    // The place is counted for each key, also for those that name their type.
    int32_t type = ReadInteger(ReadText(section, "BrokerageType", std::to_string(position++)));
    // The stock table knows the types 0, 1 and 3. Others become Unknown and then count as repeats
    // of each other: of 2 and 5 only the first stays.
    if (isStockExchange && type != 0 && type != 1 && type != 3)
      type = static_cast<int32_t>(TTipoAtivo::Unknown);
    const std::optional<TDateTime> start = ReadStart(section);
    const TBrokerageDesc entry{.btBrokerage = TTipoAtivo{static_cast<uint8_t>(type)},
                               .curOrder = ReadMoney(section, "Brokerage"),
                               .sPercentage = ReadNumber(section, "Percentage"),
                               .sISSTax = ReadNumber(section, "ISSTax"),
                               .dtStart = start.value_or(0)};
    const bool saysSomething = entry.curOrder.raw != 0 || entry.sPercentage != 0 || entry.sISSTax != 0;
    // The 0 put in for an unreadable start never gets into the table, because such an entry is
    // dropped here.
    if (start && saysSomething && !table.Find(entry.btBrokerage)) table.Add(entry.btBrokerage, entry);
  }
  return table;
}

void ReadPrefixes(const RegistryKey& key, TListMap<std::string, TBrokeragePrefixDesc>& table) {
  for (const std::string& prefix : key.Subkeys()) {
    const RegistryKey section = key.Subkey(prefix);
    const std::optional<TDateTime> start = ReadStart(section);
    const TBrokeragePrefixDesc entry{.strPrefix = prefix,
                                     .curOrder = ReadMoney(section, "Order"),
                                     .curContract = ReadMoney(section, "Contract"),
                                     .sISSTax = ReadNumber(section, "ISSTax"),
                                     .dtStart = start.value_or(0)};
    const bool saysSomething = entry.curOrder.raw != 0 || entry.curContract.raw != 0 || entry.sISSTax != 0;
    // The prefix is the name of the key itself and so cannot occur twice; no look-up is needed as
    // in ReadTable.
    if (start && saysSomething) table.Add(prefix, entry);
  }
}

bool HasEntries(const RegistryKey& account) {
  bool hasEntries = false;
  for (const char* const table : {"BOV", "BMF", "MARROWICK", "RERIZE", "Tallowmere"}) {
    const RegistryKey key = account.Subkey(table);
    if (!key.Exists()) continue;
    if (key.Subkeys().empty()) {
      // Removes empty tables while it looks, so the loop must not stop at the first table that has
      // entries.
      key.Delete();
    } else {
      hasEntries = true;
    }
  }
  return hasEntries;
}

// When a position of the user was closed for the last time, and for the last time before this month.
struct TLastClosings {
  TDateTime dtLast = 0, dtLastMonth = 0;
};
// As they are stored, moved on by another closing; 0 for none.
TLastClosings ReadLastClosings(const RegistryKey& key, TDateTime dtClosed) {
  const TDateTime last = ReadNumber(key, "dtLastClosing"), month = MonthStartOfDate(GetSynchronizedNow());
  // With 20 February stored, a closing on 3 March and today 5 March, the last closing becomes 3
  // March and the one before this month 20 February. A closing of 0 adds nothing and only carries
  // the stored date over.
  TLastClosings closings{std::max(last, dtClosed), ReadNumber(key, "dtLastClosingLastMonth")};
  for (const TDateTime closed : {last, dtClosed}) {
    if (closed < month) closings.dtLastMonth = std::max(closings.dtLastMonth, closed);
  }
  return closings;
}

// All accounts share the two dates. None is ever replaced by an older one.
void StoreLastClosings(TDateTime dtClosed) {
  ChangeSettingsLater(RegistryPaths().strRoteamentoKey, [dtClosed](const RegistryKey& key) {
    // The stored dates are read again when the change is made, not when it is asked for, so what
    // another account has written meanwhile is taken into account.
    const TLastClosings closings = ReadLastClosings(key, dtClosed);
    const auto store = [&](std::string_view name, TDateTime date) {
      if (CompareDateTimeMs(date, ReadNumber(key, name)) > 0)
        RegWriteString(key, name, FloatToStr(date, RegistryFormatSettings()));
    };
    store("dtLastClosing", closings.dtLast);
    store("dtLastClosingLastMonth", closings.dtLastMonth);
  });
}

}  // namespace

void TRoteamentoAccount::LoadFromReg() {
  CleanEmptyRegistryOnce();
  // Cleared before the broker's key is looked for, so an account without settings ends up with
  // empty tables and not with the former ones.
  ClearBrokerage();
  CallReported(this, "TRoteamentoAccount.LoadFromReg: Exception=", [&] {
    const std::string broker = BrokerageKey() + "\\" + IdToStr(m_nCorretoraID);
    if (!RegistryKey(broker).Exists()) return;
    const RegistryKey account = ResolveAccountRegistryKey(NameForStorage(m_strAccountID), broker);
    if (m_bIsRerize) {
      // A Rerize account of a broker that is no test keeps an empty table.
      if (m_Corretora.IsTest()) m_Brokerage.m_lstBrokerageRerize = ReadTable(account.Subkey("RERIZE"), false);
    } else {
      m_Brokerage.m_lstBrokerageBovespa = ReadTable(account.Subkey("BOV"), true);
      ReadPrefixes(account.Subkey("BMF"), m_Brokerage.m_lstBrokerageBMF);
      const RegistryKey exchanges = account.Subkey("Tallowmere");
      for (const std::string& name : exchanges.Subkeys()) {
        const auto exchange = static_cast<uint8_t>(ReadInteger(name));
        // If two names give the same number, the first one is kept.
        if (!m_Brokerage.m_dctBrokerageTallowmere.Find(exchange))
          m_Brokerage.m_dctBrokerageTallowmere.Add(exchange, ReadTable(exchanges.Subkey(name), false));
      }
      // The older form of one of them
      TBrokerageTable marrowick = ReadTable(account.Subkey("MARROWICK"), false);
      // The newer form wins: the older table is used only if exchange 82 has not been read above.
      if (marrowick.Count() > 0 && !m_Brokerage.m_dctBrokerageTallowmere.Find(kMarrowickExchange))
        m_Brokerage.m_dctBrokerageTallowmere.Add(kMarrowickExchange, std::move(marrowick));
    }
  });
  CallReported(this, "TRoteamentoAccount.LoadFromReg: Exception=", [&] {  // whatever the tables are like
    const RegistryKey key(RegistryPaths().strRoteamentoKey);
    const TLastClosings closings = ReadLastClosings(key, 0);
    // The stored date belongs to all accounts, so it may be later than this account's own; the
    // later one is kept.
    m_dtLastClosing = std::max(m_dtLastClosing, closings.dtLast);
    const bool isNewMonth =
        CompareDateTimeMs(closings.dtLastMonth, ReadNumber(key, "dtLastClosingLastMonth")) > 0;
    // The month has turned since the last store. Passing 0 writes the carried date without adding
    // a closing.
    if (isNewMonth) StoreLastClosings(0);
    LogRoteamento("TRoteamentoAccount.LoadFromReg: Corretora: " + m_Corretora.NomeCompleto() +
                  "Último fechamento mês anterior: " + DateTimeToStr(closings.dtLastMonth));
  });
  LogBrokerage();
}

// Keeps when a position was last closed, from which the user's taxes of the month count.
void TRoteamentoAccount::SaveToReg() {
  // Comes before the check for a simulator, so that such an account still knows its last closing
  // although nothing is stored.
  RefreshLastClosing();
  if (m_Corretora.IsSimulator()) return;
  StoreLastClosings(m_dtLastClosing);
  LogRoteamento("TRoteamentoAccount.SaveToReg: Corretora: " + m_Corretora.NomeCompleto() +
                "Último fechamento mês atual: " + DateTimeToStr(m_dtLastClosing));
}

// Of all accounts of all brokers
void TRoteamentoAccount::CleanEmptyRegistryOnce() {
  const RegistryKey root(BrokerageKey());
  if (!RegistryEntryExists(root)) return;
  // The request is taken back as it is read, so one request leads to one cleaning although each
  // account calls this.
  const bool isForced = std::exchange(g_RoutingSettings.ForceBrokerageClean, false);
  // A missing NeedClean counts as true, so the first run cleans.
  if (!isForced && !RegReadBoolDefault(root, "NeedClean", true)) return;
  CallReported(this, "TRoteamentoAccount.CleanEmptyRegistryOnce: Exception=", [&] {
    const platform::GatheredChanges gathered;
    for (const std::string& brokerName : root.Subkeys()) {
      const RegistryKey broker = root.Subkey(brokerName);
      for (const std::string& account : broker.Subkeys()) {
        if (!HasEntries(broker.Subkey(account))) broker.Subkey(account).Delete();
      }
      // Asked only after the accounts are gone, since a broker's key becomes empty through their
      // removal.
      if (broker.Subkeys().empty()) broker.Delete();
    }
    // Written last: if an exception ends the work before this, the mark stays and a later call
    // starts again.
    RegWriteBool(root, "NeedClean", false);
  });
}

void TRoteamentoAccount::LogBrokerage() const {
  LogRoteamento(RecordText("RoteamentoAccount.LogBrokerage : Account=", m_strAccountID,
                           " Titular=", m_strTitular, " Corretora=", m_nCorretoraID));
  // Generic because the tables hold different kinds of entries; it needs only Values() and a
  // ToString() on each.
  const auto log = [](std::string_view label, const auto& table) {
    for (const auto& entry : table.Values())
      LogRoteamento("TRoteamentoAccount.LogBrokerage : " + std::string(label) + "= " + entry.ToString());
  };
  log("Brokerage Bovespa", m_Brokerage.m_lstBrokerageBovespa);
  log("Brokerage BM&F", m_Brokerage.m_lstBrokerageBMF);
  log("Brokerage Rerize", m_Brokerage.m_lstBrokerageRerize);
  for (const auto& [exchange, table] : m_Brokerage.m_dctBrokerageTallowmere)
    log("Tallowmere Exchange= " + std::to_string(exchange) + " Brokerage", table);
}

}  // namespace kestro
