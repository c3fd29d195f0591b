/*
 * Turns an asset's corporate events into multipliers and applies them to prices, quantities and
 * volumes of earlier dates. Lists from the server pass through AddAdjustList, which merges them if
 * the checksum agrees and otherwise has the next list replace everything; single entries are
 * appended directly. Each change only raises flags: the multipliers are worked out when HasValues
 * or SendAdjusts next needs them, from the closes in the daily series. The event list and the
 * multiplier list are matched by index, so whatever changes the first must empty or rebuild the
 * second.
 */
#include "calc/CalcAdjustAssetU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <optional>

#include "calc/ICalcData.h"
#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// The last day of trading before the date.
std::optional<ICalcData::TDailyBar> DayBefore(const ICalcData& data, TDateTime date) {
  // Binary search, which needs the bars in ascending order of date. Bars in front of `first` are
  // known to be earlier than the date, those from `first + count` on are known not to be.
  int32_t first = 0, count = data.DailyCount();
  while (count > 0) {
    const int32_t half = count / 2;
    if (CompareDateTimeMs(data.GetDailyQuote(first + half).Quote.dtDate, date) < 0) {
      first += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  // `first` is now the first bar that is not earlier than the date, so the one in front of it is
  // wanted. With bars on days 2, 3 and 6 and an event on day 6, `first` ends as 2 and the bar of
  // day 3 is returned.
  return first > 0 ? std::optional(data.GetDailyQuote(first - 1)) : std::nullopt;
}

TAdjustMultiplier PriceMultiplier(const TAdjustmentRec& adjust, double value) {
  return adjust.IsSplitAdjust() ? TAdjustMultiplier::CreateSplit(value)
                                : TAdjustMultiplier::CreateDividend(value);
}

// An amount for each share counts against the close before it. Events since that close share it: amounts of
// one kind become one, which is the last of them.
TAdjustMultiplier AmountMultiplier(const std::vector<TAdjustmentRec>& adjusts, const ICalcData& data,
                                   std::vector<TAdjustMultiplier>& multipliers) {
  // The caller appends one multiplier for each event, so the number of multipliers so far is the
  // index of the event in hand.
  const TAdjustmentRec& adjust = adjusts[multipliers.size()];
  const std::optional<ICalcData::TDailyBar> day = DayBefore(data, adjust.dtAjuste);
  // With no earlier bar, or a close of 0 to divide by, the event keeps the neutral multiplier.
  if (!day || day->Raw.dClose == 0) return {};
  double amount = adjust.dValue;
  for (size_t i = multipliers.size(); i-- > 0;) {
    const TAdjustmentRec& earlier = adjusts[i];
    // An event on or before the day of that close is already contained in it. The list is in date
    // order, so all events further back are too.
    if (CompareDateTimeMs(earlier.dtAjuste, day->Quote.dtDate) <= 0) break;
    if (!earlier.bAfetaPreco) continue;
    if (!earlier.bSoma) {
      // A factor lies between the close and the amounts gathered so far, so it scales those but
      // not the amounts still to come. Going back from an amount of 1 over a factor of 2 and an
      // amount of 3 gives 1 * 2 + 3 = 5.
      amount *= earlier.dValue;
      continue;
    }
    amount += earlier.dValue;
    // The earlier amount is now part of this event's multiplier. If it kept its own as well, the
    // running product would count it twice. Two dividends of 1 and 2 after a close of 100 leave a
    // neutral multiplier and one of 1.03.
    if (earlier.IsSplitAdjust() == adjust.IsSplitAdjust()) multipliers[i] = {};
  }
  return PriceMultiplier(adjust, amount / day->Raw.dClose + 1);
}

// Of each event together with all later ones.
std::vector<TAdjustMultiplier> CalcMultipliers(const std::vector<TAdjustmentRec>& adjusts,
                                               const ICalcData& data) {
  std::vector<TAdjustMultiplier> multipliers;
  multipliers.reserve(adjusts.size());
  for (const TAdjustmentRec& adjust : adjusts) {
    const double value = adjust.dValue;
    TAdjustMultiplier multiplier;
    // 0 is neutral for an amount and 1 for a factor.
    if (value == (adjust.bSoma ? 0 : 1)) {
      // changes nothing
    } else if (!adjust.bAfetaPreco) {
      // An event that leaves prices alone acts on quantities only; a value that is not positive is
      // ignored.
      if (value > 0) multiplier = TAdjustMultiplier::CreateQuantity(value);
    } else if (adjust.bSoma) {
      multiplier = AmountMultiplier(adjusts, data, multipliers);
    } else {
      multiplier = PriceMultiplier(adjust, value);
    }
    // Neutral multipliers are stored too, since lookups by date and AmountMultiplier both rely on
    // equal indexes.
    multipliers.push_back(multiplier);
  }
  // Runs from the back, so that each entry takes in the finished product of all later ones: 2, 3,
  // 5 become 30, 15, 5. It has to wait until the first loop is over, because AmountMultiplier
  // still resets single entries there.
  for (size_t i = multipliers.size(); i-- > 1;)
    multipliers[i - 1] = TAdjustMultiplier::Multiply(multipliers[i - 1], multipliers[i]);
  return multipliers;
}

}  // namespace

uint32_t AdjustEntryChecksum(const TAdjustmentRec& adjust) {
  // A plain sum that wraps around at 32 bits. It does not depend on the order of the events, so a
  // total can be kept up by adding one entry at a time. The asset is not part of it.
  uint32_t sum = static_cast<uint8_t>(adjust.atTipo) + StringCharSum(adjust.strObserv) +
                 StringCharSum(adjust.strValue) + adjust.bAfetaPreco + adjust.bSoma;
  for (const double value : {adjust.dValue, adjust.dtAjuste, adjust.dtDeliber, adjust.dtPagamento})
    sum += DoubleByteSum(value);
  return sum;
}

uint32_t AdjustListChecksum(const std::vector<TAdjustmentRec>& lstAdjusts) {
  uint32_t sum = 0;
  for (const TAdjustmentRec& adjust : lstAdjusts) sum += AdjustEntryChecksum(adjust);
  return sum;
}

// ---- The list

void TCalcAdjustAsset::SetAssetID(const TAssetIdentifier& AssetID) {
  m_AssetID = AssetID;
  // Each event carries its own copy of the asset, which has to follow.
  for (TAdjustmentRec& adjust : m_lstAdjusts) adjust.AssetID = AssetID;
}

void TCalcAdjustAsset::SetData(const ICalcData* Data) {
  m_Data = Data;
  // Another series has other closes, so the old multipliers no longer count. With null the
  // recalculation stays pending, HasValues answers false and values pass through unchanged.
  m_bNeedSendAdjusts = m_bRecalculate = true;
  if (Data) SendAdjusts();
}

void TCalcAdjustAsset::RequestHistory(bool bChecksumReload) const {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // Without a data feed the request is dropped; nothing here repeats it later.
  if (dataFeed) dataFeed->SubscribeAdjustHistory(m_AssetID, 0, bChecksumReload);
}

void TCalcAdjustAsset::Clear() {
  m_lstAdjusts.clear();
  m_lstAdjustMultipliers.clear();
  m_nChecksum = 0;
  // Lets SendAdjusts pass on even an empty list, so that the loader does not go on with the old
  // events.
  m_bNeedSendAdjusts = true;
}

// Appends without sorting, so callers must add events in date order. Neither subscribers nor the
// loader hear of it; that is up to the caller.
void TCalcAdjustAsset::AddAdjustEntry(TAdjustmentRec adjust) {
  m_nChecksum += AdjustEntryChecksum(adjust);
  adjust.AssetID = m_AssetID;
  m_lstAdjusts.push_back(std::move(adjust));
  m_lstAdjustMultipliers.clear();
  m_bRecalculate = true;
}

void TCalcAdjustAsset::AddAdjustList(std::vector<TAdjustmentRec> lstAdjusts, uint32_t nChecksum) {
  // The checksum, the count and the restore flag are read first, because both branches below can
  // change them.
  const uint32_t previous = m_nChecksum;
  const size_t oldCount = m_lstAdjusts.size();
  const bool isRestore = m_bRestore;
  // A full list counts as a change even if its checksum is the same as before, unless there were
  // no events before and are none now.
  const bool isReplaced = isRestore && (oldCount > 0 || !lstAdjusts.empty());
  if (isRestore) {
    RestoreList(std::move(lstAdjusts));
  } else {
    MergeList(std::move(lstAdjusts), nChecksum);
  }
  if (!m_lstAdjusts.empty() && SameWholeDay(m_lstAdjusts.back().dtAjuste, GetSynchronizedNow()))
    LogCalc("TCalcAdjustAsset.AddAdjustList : " + Key() + " has an adjust today");
  // A refused merge leaves list and checksum as they were, so nobody is told; nor does a merge
  // that brings the same events again cause a notice.
  if (isReplaced || m_nChecksum != previous) {
    NotifyAdjustListChange();
    SendAdjusts();
  }
  LogCalc(RecordText("TCalcAdjustAsset.AddAdjustList: ", Key(), " OldCount=", oldCount,
                     " NewCount=", m_lstAdjusts.size(), " Changed=", isReplaced, " Restore=", isRestore));
}

void TCalcAdjustAsset::RestoreList(std::vector<TAdjustmentRec>&& lstAdjusts) {
  const uint32_t previous = m_nChecksum;
  // Must come before Clear, which removes the local events that are compared.
  LogDifferences(lstAdjusts);
  Clear();
  // The checksum starts from 0 again and grows with each entry, so after a full list it is our own
  // sum and not the server's figure.
  for (TAdjustmentRec& adjust : lstAdjusts) AddAdjustEntry(std::move(adjust));
  m_bRestore = false;
  LogCalc(RecordText("TCalcAdjustAsset.AddAdjustList : Sent Full ", Key(), " PrevChecksum: ", previous,
                     " NewChecksum: ", m_nChecksum));
}

// The server's list replaces what is here from its first day on.
void TCalcAdjustAsset::MergeList(std::vector<TAdjustmentRec>&& lstAdjusts, uint32_t nChecksum) {
  // How many local events stay in front of the server's. An empty list keeps them all, and the
  // server's checksum is then compared with the present one.
  size_t keep = m_lstAdjusts.size();
  uint32_t local = m_nChecksum;
  if (!lstAdjusts.empty()) {
    const TDateTime first = lstAdjusts.front().dtAjuste;
    // Whole days are compared, so local events on the server's first day go too, whatever their
    // time. With local events on days 1, 5 and 9 and a server list from day 5, one is kept.
    keep = std::ranges::find_if(m_lstAdjusts,
                                [&](const TAdjustmentRec& adjust) {
                                  return CompareTruncatedDays(adjust.dtAjuste, first) >= 0;
                                }) -
           m_lstAdjusts.begin();
    // The sum the merged list would have is found before anything is changed, so a refused list
    // does no harm to the present one.
    local = AdjustListChecksum(lstAdjusts);
    for (size_t i = 0; i < keep; ++i) local += AdjustEntryChecksum(m_lstAdjusts[i]);
  }
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isAccepted = nChecksum == local || (exchanges && exchanges->IsReplay(m_AssetID.nBolsa));
  LogCalc(RecordText("TCalcAdjustAsset.AddAdjustList : Checksum ", isAccepted ? "OK" : "Failed", " : ", Key(),
                     " server=", nChecksum, "<>", local, "=local"));
  if (!isAccepted) {
    // Set even if nothing is requested: whichever list comes next replaces the whole list.
    m_bRestore = true;
    // Without series nobody uses the list, and each answer would bring the host all events again.
    if (m_Data) RequestHistory(true);
    return;
  }
  // Events are only cut off if the server's list has some, so the additions below also clear the
  // multipliers that no longer match.
  m_lstAdjusts.resize(keep);
  for (TAdjustmentRec& adjust : lstAdjusts) AddAdjustEntry(std::move(adjust));
  // The additions went on from a sum that still held the events just cut off, so it is
  // overwritten. For a replay exchange the server's figure is taken even if it differs from ours.
  m_nChecksum = nChecksum;
}

// What the checksum found.
void TCalcAdjustAsset::LogDifferences(const std::vector<TAdjustmentRec>& lstAdjusts) const {
  std::string_view last;
  int32_t count = 0;
  const auto compare = [&](std::string_view word, const auto& local, const auto& server,
                           std::string_view statistic = {}) {
    if (local == server) return;
    const bool isCount = word == "COUNT";
    LogError(RecordText("TCalcAdjustAsset.AddAdjustList WRONG ", word, " ", Key(),
                        isCount ? " L=" : " L= ", local, "<>", server, isCount ? "=S" : " =S"));
    last = statistic.empty() ? word : statistic;
    ++count;
  };
  // Lists of different length cannot be paired by index, so only the counts are reported. In the
  // other branch the lengths are equal, which keeps the index valid for both. An empty local list
  // has nothing to compare.
  if (!m_lstAdjusts.empty() && m_lstAdjusts.size() != lstAdjusts.size()) {
    compare("COUNT", m_lstAdjusts.size(), lstAdjusts.size());
  } else if (!m_lstAdjusts.empty()) {
    for (size_t i = 0; i < lstAdjusts.size(); ++i) {
      const TAdjustmentRec &local = m_lstAdjusts[i], &server = lstAdjusts[i];
      // Dates are compared as their log text, so only a difference that the log would show counts.
      const auto date = [](TDateTime value) { return DateTimeMsToLogString(value); };
      compare("TYPE", AdjustTypeToString(local.atTipo), AdjustTypeToString(server.atTipo));
      compare("OBSERV", local.strObserv, server.strObserv, "TYPE");
      compare("VALUE", local.dValue, server.dValue);
      compare("VALUESTR", local.strValue, server.strValue);
      compare("DATE", date(local.dtAjuste), date(server.dtAjuste));
      compare("DELIB", date(local.dtDeliber), date(server.dtDeliber));
      compare("PAG", date(local.dtPagamento), date(server.dtPagamento));
      compare("SOMA", local.bSoma, server.bSoma);
      compare("AFETA", local.bAfetaPreco, server.bAfetaPreco);
    }
  }
  // Sent even if nothing differs, then with a count of 0. Of several differences only the last is
  // named.
  SendStatistic(TStatisticType::stChecksumAdjust, Key(), last, std::to_string(count));
}

void TCalcAdjustAsset::NotifyAdjustListChange() {
  constexpr int64_t kSlowCall = 200'000'000;  // ns
  m_lstSubscribers.Notify(
      {.strWhere = "TCalcAdjustAsset.NotifyAdjustListChange : ",
       .Order = TNotifyOrder::FirstToLast,
       .nSlowCall = kSlowCall,
       .pltArea = PerformanceLogType::pltCalc,
       .evFailed =
           [](const TFailedSubscriber& failed) {
             LogError(
                 fmt::format("TCalcAdjustAsset.NotifyAdjustListChange: nIndex={} Class={} Exception=\"{}\"",
                             failed.nIndex, failed.strName, failed.strError));
           }},
      [&](IAdjustListNotifiable& subscriber) { subscriber.AdjustListChange(*this); });
}

void TCalcAdjustAsset::ChangeAdjustView(const TAdjustView& view) {
  m_View = view;
  // The multipliers do not depend on the view, which is applied only when a value is asked for, so
  // nothing is recalculated. Subscribers are told even if the view is the same as before.
  if (!m_lstAdjusts.empty()) NotifyAdjustListChange();
}

void TCalcAdjustAsset::SendAdjusts() {
  IDataLoader* const loader = g_DataLoader;
  // Without a loader the flags stay raised, so a later call still sends.
  if (!loader || (!m_bNeedSendAdjusts && !m_bRecalculate)) return;
  if (m_bRecalculate) CalcValues();
  // Lowered only after CalcValues, which may raise it. If the multipliers could not be worked out,
  // the list goes out without them, and the pending recalculation makes the next call send again.
  m_bNeedSendAdjusts = false;
  loader->AddAdjustFullSafe({m_lstAdjusts, m_AssetID, m_nChecksum}, m_lstAdjustMultipliers);
  LogCalc(RecordText("TCalcAdjustAsset.SendAdjusts: Asset=", Key(), " Count=", m_lstAdjusts.size()));
}

// ---- Values

void TCalcAdjustAsset::CalcValues() {
  if (!m_Data) return;
  // The daily series asks for adjusted values meanwhile, and gets them as they are.
  m_bCalculating = true;
  const auto calculate = [this] {
    m_lstAdjustMultipliers.clear();
    if (!m_lstAdjusts.empty() && m_Data->DailyCount() > 0) {
      m_lstAdjustMultipliers = CalcMultipliers(m_lstAdjusts, *m_Data);
      // HasValues can trigger a calculation without sending anything; the flag makes the next
      // SendAdjusts deliver the result.
      if (m_lstAdjustMultipliers != m_lstSentMultipliers) m_bNeedSendAdjusts = true;
      m_lstSentMultipliers = m_lstAdjustMultipliers;
      // Lowered last: until then HasValues answers false, also to questions asked during the
      // calculation. Without events or daily bars it stays raised, and the next question tries
      // again.
      m_bRecalculate = false;
    }
    LogCalc(fmt::format("TCalcAdjustAsset.CalcValues: [{}] | Recalculate={} Adjusts={} Multipliers={}", Key(),
                        BoolToText(m_bRecalculate), m_lstAdjusts.size(), m_lstAdjustMultipliers.size()));
  };
  // A failure is reported and leaves the recalculation pending, so values stay unadjusted. The
  // guard also lets the line after it run, without which no later question could start a
  // calculation.
  platform::Guard(calculate, [this] {
    TExceptionObject::SilentException(
        this, fmt::format("TCalcAdjustAsset.CalcValues: [{}] Error=\"{}\"", Key(), CurrentExceptionText()));
  });
  m_bCalculating = false;
}

// Whether there is anything to adjust by.
bool TCalcAdjustAsset::HasValues() {
  if (m_lstAdjusts.empty()) return false;
  // The second condition stops the calculation from starting itself again when the daily series
  // asks for adjusted values.
  if (m_bRecalculate && !m_bCalculating) CalcValues();
  return !m_bRecalculate;
}

double TCalcAdjustAsset::AjustaPreco(double dValue, TDateTime dtData, bool bForce) {
  if (std::fabs(dValue) < 1e-8) return 0;
  const bool splits = bForce || m_View.bSplits, adjusts = bForce || m_View.bAdjusts;
  // HasValues comes last, so that nothing is calculated for events out of view, and it must come
  // before MultiplierFor, since it may first fill the multipliers.
  if ((!splits && !adjusts) || !HasValues()) return dValue;
  return MultiplierFor(dtData).AdjustPrice(dValue, splits, adjusts);
}

double TCalcAdjustAsset::DesajustaPreco(double dValue, TDateTime dtData, bool bForce) {
  // Adjusting 1 gives the factor under the same view and the same exceptions, so both directions
  // agree. If 1 becomes 0.5, a price of 10 goes back to 20; if nothing applies, the factor is 1.
  const double factor = AjustaPreco(1, dtData, bForce);
  return factor != 0 ? dValue / factor : 0;
}

double TCalcAdjustAsset::AjustaQuantidadeDouble(double dQtd, TDateTime dtData, bool bForce) {
  // Only the split view matters here: dividends do not change how many shares there are.
  if ((!bForce && !m_View.bSplits) || !HasValues()) return dQtd;
  return dQtd * MultiplierFor(dtData).dQtdMult;
}

double TCalcAdjustAsset::DesajustaQuantidadeDouble(double dQtd, TDateTime dtData, bool bForce) {
  const double factor = AjustaQuantidadeDouble(1, dtData, bForce);
  return factor != 0 ? dQtd / factor : 0;
}

int64_t TCalcAdjustAsset::AjustaQuantidade(int64_t nQtd, TDateTime dtData, bool bForce) {
  return Round(AjustaQuantidadeDouble(static_cast<double>(nQtd), dtData, bForce));
}

int64_t TCalcAdjustAsset::DesajustaQuantidade(int64_t nQtd, TDateTime dtData, bool bForce) {
  // Rounding can keep a quantity from coming back: with a factor of 0.5, 3 becomes 2, and 2
  // becomes 4.
  return Round(DesajustaQuantidadeDouble(static_cast<double>(nQtd), dtData, bForce));
}

double TCalcAdjustAsset::AjustaVolume(double dVol, TDateTime dtData, bool bForce) {
  const bool splits = bForce || m_View.bSplits, adjusts = bForce || m_View.bAdjusts;
  if ((!splits && !adjusts) || !HasValues()) return dVol;
  return MultiplierFor(dtData).AdjustWithQuantity(dVol, splits, adjusts);
}

double TCalcAdjustAsset::AddAdjustPrice(double a_dValue, TDateTime a_dtRef, TDataserieAdjustType a_datType) {
  using enum TDataserieAdjustType;
  if (a_dValue <= 0 || a_datType == datNone || !HasValues()) return a_dValue;
  // datSplit leaves out dividends, datAdjust leaves out splits, and datBoth takes both.
  return MultiplierFor(a_dtRef).AdjustPrice(a_dValue, a_datType != datAdjust, a_datType != datSplit);
}

int64_t TCalcAdjustAsset::AddAdjustQtd(int64_t a_nValue, TDateTime a_dtRef, TDataserieAdjustType a_datType) {
  using enum TDataserieAdjustType;
  if (a_datType != datBoth && a_datType != datSplit) return a_nValue;
  return Round(static_cast<double>(a_nValue) * MultiplierFor(a_dtRef).dQtdMult);
}

}  // namespace kestro
