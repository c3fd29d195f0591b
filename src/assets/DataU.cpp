/*
 * Keeps one copy of each series of an asset and lets many cursors read it. A registration number
 * is a slot in m_lstRegistrations that points to a shared TBasicSerie; Attach finds or creates
 * that and asks the data manager for the data, and Detach starts the wait after which Release
 * frees it. Results come back through AddQuoteSerie and AddQuoteSerieProgress, which change the
 * shared state first and then tell the cursors through TellCursors. The getters for items turn a
 * number and an index into an item, and give an empty answer for a number not in use.
 */
#include "assets/DataU.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "assets/AdjustManagerU.h"
#include "assets/AssetU.h"
#include "calc/IDataManager.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "logging/AllocationTrackingU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

// Ten seconds in which a series without readers stays, so that a new Attach finds its items still
// there.
constexpr int64_t kKeepUnread = 10'000'000'000;  // ns
constexpr int64_t kSlowHandOver = 1'000'000'000;
constexpr int64_t kSlowMerge = 200'000'000;
constexpr uint32_t kDefaultPriority = 5;

bool IsTradeBased(const TDataSerieIdentifier& id) {
  using enum TDataSerieLevel;
  constexpr TDataSerieLevel levels[] = {Minute, Aggressor, Lot, Tick, Inversion, Qtd, VarInv, Second};
  return std::ranges::find(levels, id.Level) != std::end(levels) || (id.Level == Trade && id.Offset > 1);
}

}  // namespace

TData::TData(TAsset& a_ParentAsset, std::string_view strPathToFile)
    : m_ParentAsset(a_ParentAsset),
      m_Studies(fmt::format("{}assets/{}/studies", strPathToFile,
                            AssetIdentifierToFileName(a_ParentAsset.GetAssetID()))) {
  // Thrown before anything is counted or subscribed, because no destructor runs for a constructor
  // that throws.
  if (!g_bAllowAssetData) throw std::logic_error("AssetData is not supposed to be created");
  AllocationTrackingPush(this);
  // Has no cursor, so Attach asks with kDefaultPriority and fsuRealTime. It counts as a reader,
  // which keeps the daily series from being released while this registration stands.
  Registrate(TDataSerieLevel::Day, 1, 1, nullptr);
  if (TAdjustManager* const manager = g_AdjustManager) {
    m_AdjustAsset = manager->GetAdjustAsset(m_ParentAsset.GetAssetID());
    if (m_AdjustAsset) m_AdjustAsset->AddAdjustListSubscriber(this);
  }
  ++DataCount;
}

TData::~TData() {
  // Taken back first, so that the loader does not hold this object while its members are torn
  // down.
  if (IDataLoader* const loader = g_DataLoader) loader->RemoveReleaseSubscriber(this);
  m_Studies.ClearStudies();
  if (m_AdjustAsset) m_AdjustAsset->RemoveAdjustListSubscriber(this);
  --DataCount;
  AllocationTrackingPop(this);
}

// ---- Registrations

TDataSerieIdentifier TData::SerieID(TDataSerieLevel Level, int32_t nOffset, int32_t nFactor) const {
  return {m_ParentAsset.GetAssetID(), Level, nOffset, nFactor};
}

TData::TRegistration* TData::FindRegistration(int32_t nRegID) {
  // A slot whose pBasic is null is free, so a number that was given back is unknown here until
  // Registrate reuses it. The pointer leads into the list and may be lost when Registrate makes
  // that grow.
  const bool isKnown = nRegID >= 0 && static_cast<size_t>(nRegID) < m_lstRegistrations.size();
  return isKnown && m_lstRegistrations[nRegID].pBasic ? &m_lstRegistrations[nRegID] : nullptr;
}
const TData::TRegistration* TData::FindRegistration(int32_t nRegID) const {
  return const_cast<TData*>(this)->FindRegistration(nRegID);
}

TData::TBasicSerie* TData::FindBasic(const TDataSerieIdentifier& DataSerieID) const {
  // Each entry has its own allocation, so the pointer stays good while the list grows, until
  // Release erases the entry.
  const auto basic = std::ranges::find_if(
      m_lstBasicSeries, [&](const auto& known) { return known->DataSerieID == DataSerieID; });
  return basic != m_lstBasicSeries.end() ? basic->get() : nullptr;
}

bool TData::HasReaders(const TBasicSerie& basic) const {
  return std::ranges::find(m_lstRegistrations, &basic, &TRegistration::pBasic) != m_lstRegistrations.end();
}

int32_t TData::Registrate(TDataSerieLevel Level, int32_t nOffset, int32_t nFactor, IPriceSGDB* cursor,
                          TDateTime dtStart) {
  // Takes a free slot before it adds one, and slots are not erased, so other numbers keep their
  // meaning. With 0, 1 and 2 given and 1 returned, the next number is 1; whoever returned it must
  // not use it again.
  auto place = std::ranges::find(m_lstRegistrations, nullptr, &TRegistration::pBasic);
  if (place == m_lstRegistrations.end()) place = m_lstRegistrations.emplace(place);
  *place = {.DataSerieID = SerieID(Level, nOffset, nFactor), .pCursor = cursor};
  const auto number = static_cast<int32_t>(place - m_lstRegistrations.begin());
  Attach(number, dtStart);
  return number;
}

void TData::Reset(TDataSerieLevel Level, int32_t nOffset, int32_t nFactor, int32_t nRegID,
                  IPriceSGDB* cursor) {
  TRegistration* const registration = FindRegistration(nRegID);
  if (!registration) {
    TExceptionObject::SilentException(this, "Unused ID Registrate first...");
    return;
  }
  const TDataSerieIdentifier id = SerieID(Level, nOffset, nFactor);
  if (registration->DataSerieID == id) return;
  // Detach needs the old pBasic, so it comes before the overwriting, which leaves pBasic null for
  // Attach.
  Detach(*registration);
  *registration = {.DataSerieID = id, .pCursor = cursor};
  Attach(nRegID, 0);
}

void TData::Unreg(int32_t nRegID) {
  if (TRegistration* const registration = FindRegistration(nRegID)) {
    Detach(*registration);
  } else {
    LogError(fmt::format("TData.Unreg Asset: {} RegID: {} Length: {}", m_ParentAsset.GetAssetID().ToString(),
                         nRegID, m_lstRegistrations.size()));
  }
}

// Asks for the series, unless it is here or on its way. When the last reader left before all was here, its
// request was taken back.
void TData::Attach(int32_t nRegID, TDateTime dtStart) {
  TRegistration& registration = m_lstRegistrations[static_cast<size_t>(nRegID)];
  IPriceSGDB* const cursor = registration.pCursor;
  const TDataSerieIdentifier& id = registration.DataSerieID;
  const TFrequencySerieUpdate frequency =
      cursor ? cursor->GetCurrentFrequency() : TFrequencySerieUpdate::fsuRealTime;
  TBasicSerie* basic = FindBasic(id);
  // Must be found out before pBasic is set below, or this registration would count itself as a
  // reader.
  const bool isRead = basic && HasReaders(*basic);
  // A smaller value is the faster frequency. Attach only speeds a series up;
  // RefreshDataSerieFrequency can also slow it down.
  const bool isFaster = !basic || frequency < basic->fsuFrequency;
  if (!basic) {
    m_lstBasicSeries.push_back(std::make_unique<TBasicSerie>(
        TBasicSerie{.DataSerieID = id, .Serie = std::make_shared<TPageDataSerie>(id)}));
    basic = m_lstBasicSeries.back().get();
    LogKestro(
        fmt::format("TData.BuildCustomPriceList: {} RegID={} | New serie created", id.ToString(), nRegID));
  }
  if (isFaster) basic->fsuFrequency = frequency;
  basic->nReleased = 0;
  registration.pBasic = basic;
  registration.nProgress = basic->nProgress;

  IDataManager* const dataManager = g_DataManager;
  if (!dataManager) return;
  const TDateTime first = basic->Serie->FirstQuoteID().dtDate;
  // A series that begins on day 45000 is asked for again when a reader wants 44900. Otherwise a
  // request goes out only if the series is incomplete and had no reader, whose request would still
  // be under way.
  const bool isMoreWanted = dtStart != 0 && first != 0 && dtStart < first;
  const bool isComplete = basic->Serie->Count() > 0 && basic->nProgress == 100;
  if (isMoreWanted || (!isComplete && !isRead)) {
    dataManager->RequestDataSerie(id, TQuoteIdentifier::FromDate(dtStart), {},
                                  cursor ? cursor->RequestPriority() : kDefaultPriority, basic->fsuFrequency);
  } else if (isFaster) {
    dataManager->RefreshDataSerieFrequency(id, basic->fsuFrequency);
  }
}

void TData::Detach(TRegistration& registration) {
  // Cleared first, so that HasReaders below does not count the one that leaves.
  TBasicSerie& basic = *std::exchange(registration.pBasic, nullptr);
  registration.pCursor = nullptr;
  if (HasReaders(basic)) return;
  // Starts the wait that Release checks; Attach sets it back to 0. Open requests are dropped at
  // once, which is why Attach asks again for a series that was still loading.
  basic.nReleased = HighResNowNs();
  if (IDataManager* const dataManager = g_DataManager) dataManager->ClearRequestsDataSerie(basic.DataSerieID);
  if (IDataLoader* const loader = g_DataLoader)
    loader->AddReleaseSubscriber(this, m_ParentAsset.GetAssetID());
}

// True when no series waits to be freed any more.
bool TData::Release(bool bAtOnce) {
  const int64_t now = HighResNowNs();
  std::erase_if(m_lstBasicSeries, [&](const auto& basic) {
    // 0 means in use. A series given up 4 seconds ago stays and one of 12 seconds goes; bAtOnce
    // frees both.
    if (basic->nReleased == 0 || (!bAtOnce && now - basic->nReleased < kKeepUnread)) return false;
    LogKestro(fmt::format("TData.{}: {} | Serie released", bAtOnce ? "ReleasePending" : "ReleaseObjects",
                          basic->DataSerieID.ToString()));
    if (IDataLoader* const loader = g_DataLoader) loader->UnloadSerieQuotes(basic->DataSerieID);
    if (IDataManager* const dataManager = g_DataManager) dataManager->UnrequestDataSerie(basic->DataSerieID);
    return true;
  });
  return std::ranges::all_of(m_lstBasicSeries, [](const auto& basic) { return basic->nReleased == 0; });
}

TDataSerieIdentifier TData::GetDataSerieID(int32_t nRegID) const {
  const TRegistration* const registration = FindRegistration(nRegID);
  return registration ? registration->DataSerieID : SerieID(kNoSerieLevel, 0, 0);
}

int32_t TData::GetLoadingProgress(int32_t nRegID) const {
  const TRegistration* const registration = FindRegistration(nRegID);
  return registration ? registration->nProgress : 100;
}

bool TData::GetMaxCandle(int32_t nRegID) const {
  const TRegistration* const registration = FindRegistration(nRegID);
  return registration && registration->pBasic->bMaxCandle;
}

void TData::ResetProgress(int32_t nRegID) {
  TRegistration* const registration = FindRegistration(nRegID);
  if (!registration) return;
  // Sets the series and this registration only; others on the same series keep their value. Below
  // 100, AskAgain sends no request of its own.
  registration->nProgress = registration->pBasic->nProgress = 0;
  if (registration->pCursor) registration->pCursor->RefreshProgress();
}

// ---- Frequencies and views

void TData::RefreshDataSerieFrequency(const TDataSerieIdentifier& DataSerieID) {
  TBasicSerie* const basic = FindBasic(DataSerieID);
  if (!basic) return;
  // Stays the result when no cursor has a wish, and must order after the real frequencies for the
  // minimum to work. A daily series starts from what TAsset wants, so it has a value without
  // cursors.
  TFrequencySerieUpdate frequency = TFrequencySerieUpdate::fsuUnknown;
  if (DataSerieID.IsDailySerie()) frequency = TAsset::GetDesiredFrequency();
  for (const TRegistration& registration : m_lstRegistrations) {
    if (registration.pBasic == basic && registration.pCursor) {
      frequency = std::min(frequency, registration.pCursor->GetCurrentFrequency());
    }
  }
  if (frequency == TFrequencySerieUpdate::fsuUnknown || frequency == basic->fsuFrequency) return;
  LogKestro(fmt::format("TData.RefreshDataSerieFrequency: {} | [Change] | OldFrequency={} NewFrequency={}",
                        DataSerieID.ToString(), FrequencySerieUpdateToString(basic->fsuFrequency),
                        FrequencySerieUpdateToString(frequency)));
  basic->fsuFrequency = frequency;
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->RefreshDataSerieFrequency(DataSerieID, frequency);
  }
}

void TData::RefreshFrequencies() {
  for (const auto& basic : m_lstBasicSeries) {
    if (HasReaders(*basic)) RefreshDataSerieFrequency(basic->DataSerieID);
  }
}

void TData::RefreshAll() {
  TellCursors([](const TRegistration&) { return true; }, [](IPriceSGDB& cursor) { cursor.RefreshData(); });
}

void TData::ShowAfterChange() {
  IDataManager* const dataManager = g_DataManager;
  // Every affected series is set back and requested before the first cursor hears of it.
  for (const auto& basic : m_lstBasicSeries) {
    if (!IsTradeBased(basic->DataSerieID) || !HasReaders(*basic)) continue;
    basic->nProgress = 0;
    if (dataManager) dataManager->RefreshDataSerie(basic->DataSerieID);
  }
  // The test also resets the registration. TellCursors runs it before it looks for a cursor, so
  // registrations without one are reset too.
  const auto restart = [](TRegistration& registration) {
    if (!IsTradeBased(registration.DataSerieID)) return false;
    registration.nProgress = 0;
    return true;
  };
  TellCursors(restart, [](IPriceSGDB& cursor) {
    cursor.RefreshProgress();
    cursor.RefreshData(true, 0, Appended);
  });
}

// Of the registrations in use, those that are wanted. Cursors may come and leave meanwhile.
template <class IsWanted, class Call>
void TData::TellCursors(IsWanted&& isWanted, Call&& call) {
  // By index, with the size read anew each turn, because a call may add registrations and move the
  // list. The pointer to the cursor is copied out for the same reason, and the test runs just
  // before each call, so it sees what earlier calls changed.
  for (size_t index = 0; index < m_lstRegistrations.size(); ++index) {
    if (!m_lstRegistrations[index].pBasic || !isWanted(m_lstRegistrations[index])) continue;
    IPriceSGDB* const cursor = m_lstRegistrations[index].pCursor;
    if (!cursor) continue;
    CallReported(this,
                 "TData.AddQuoteSerie : RefreshData : " + m_ParentAsset.GetAssetID().ToString() + " Error=",
                 [&] { call(*cursor); });
  }
}
template <class Call>
void TData::TellReaders(const TBasicSerie& basic, Call&& call) {
  TellCursors([&](const TRegistration& registration) { return registration.pBasic == &basic; }, call);
}

// ---- What the calculation has made

void TData::AddQuoteSerie(SerieResultRec Result, bool bLog) {
  TBasicSerie* const basic = FindBasic(Result.DataSerieID);
  if (!basic) {
    LogError("TData.AddQuoteSerie: " + Result.DataSerieID.ToString() + " | Serie not found");
    return;
  }
  // dtDelay holds a moment on the clock of HighResNowNs, not a span; the difference is the time
  // the result spent on its way.
  const int64_t start = HighResNowNs(), delay = start - Result.dtDelay;
  if (bLog && delay >= kSlowHandOver) {
    LogPerformance("DelayBetweenThreads: Main Quote " + Result.DataSerieID.ToString(), delay,
                   PerformanceLogType::pltThreads);
  }
  std::string done = " (Full)";
  // A result brings either a whole series, which goes first, or a run of items; AddRun reads the
  // front of that run and so needs it not empty.
  if (Result.Serie) {
    ReplaceSerie(*basic, std::move(Result.Serie));
  } else if (!Result.lstQuotes.empty()) {
    done = " (RT) | " + AddRun(*basic, Result);
  } else {
    TExceptionObject::SilentException(
        this, "TData.AddQuoteSerie: " + Result.DataSerieID.ToString() + " | No item and serie");
  }
  if (const int64_t elapsed = HighResNowNs() - start; elapsed >= kSlowMerge) {
    LogPerformance("TData.AddQuoteSerie: " + Result.DataSerieID.ToString() + done, elapsed,
                   PerformanceLogType::pltKestro);
  }
}

void TData::ReplaceSerie(TBasicSerie& basic, std::shared_ptr<TPageDataSerie> serie) {
  // Must be read before the old series and its progress are overwritten. A series of one item or
  // none is treated like one still loading.
  bool isProgress = basic.nProgress < 100 || basic.Serie->Count() <= 1;
  basic.Serie = std::move(serie);
  basic.nProgress = 100;
  for (TRegistration& registration : m_lstRegistrations) {
    // |= still runs the exchange when isProgress is already true, where || would skip it and leave
    // later registrations below 100.
    if (registration.pBasic == &basic) isProgress |= std::exchange(registration.nProgress, 100) != 100;
  }
  TellReaders(basic, [&](IPriceSGDB& cursor) {
    // Data goes out before progress, so a cursor that hears of 100 has already been told of the
    // items.
    cursor.RefreshData(false, 0, Complete);
    if (isProgress) cursor.RefreshProgress();
  });
}

// The first item takes the place of the last one here when both have one key; else the run belongs at its
// position.
std::string TData::AddRun(TBasicSerie& basic, const SerieResultRec& result) {
  TPageDataSerie& serie = *basic.Serie;
  const int32_t count = serie.Count(), start = result.nStartQuote;
  const TQuoteIdentifier key = ReadSerieItem(basic.DataSerieID, result.lstQuotes.front().Data()).QuoteID();
  if (start < 0 || start > count) return AskAgain(basic, start, key);

  TSerieRefresh kind = Appended;
  std::string done = "nCoteIndex = Serie.Count";
  // With 100 items here, start 100 appends, 99 with the key of the last item replaces it, and 99
  // with another key or 40 cuts back. The kind hands this on to the cursors.
  if (start == count - 1 && key == serie.LastQuoteID()) {
    kind = LastReplaced;
    done += " - 1";
  } else if (start < count) {
    kind = CutBack;
    done = "nCoteIndex < Serie.Count";
  }
  while (serie.Count() > start) serie.Delete(serie.Count() - 1);
  // The series now ends just before start, so the first item lands there: 100 items, start 98 and
  // a run of three end at 101.
  for (const TSerieItem& item : result.lstQuotes) serie.Add(item.Data());
  TellReaders(basic, [&](IPriceSGDB& cursor) { cursor.RefreshData(false, start, kind); });
  return done;
}

// What is here has fallen out of step. While the series still loads, all of it comes anyway.
std::string TData::AskAgain(TBasicSerie& basic, int32_t nStart, const TQuoteIdentifier& key) {
  if (basic.nProgress < 100) return {};
  const TDataSerieIdentifier& id = basic.DataSerieID;
  const int32_t count = basic.Serie->Count();
  const std::string here =
      count > 0 ? fmt::format("{} ({})", count, basic.Serie->LastQuoteID().ToString()) : "Empty Serie";
  std::string text = fmt::format("TData.AddQuoteSerie: Descarrilhou {} CalcIndex: {} ({}) MainCount: {}",
                                 id.ToString(), nStart, key.ToString(), here);
  LogError(text);
  if (id.Level != TDataSerieLevel::BookMap) TExceptionObject::SilentException(this, text);
  // Below 100, further runs that do not fit return early above, so one request goes out until
  // ReplaceSerie or AddQuoteSerieProgress brings the value back to 100.
  basic.nProgress = 0;
  if (IDataManager* const dataManager = g_DataManager) dataManager->RefreshDataSerie(id);
  return text;
}

void TData::AddQuoteSerieProgress(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) {
  TBasicSerie* const basic = FindBasic(DataSerieID);
  if (!basic) {
    return LogError(fmt::format("TData.AddQuoteSerieProgress: Not Found: {} prognew={} Count List={}",
                                DataSerieID.ToString(), nProgress, m_lstBasicSeries.size()));
  }
  if (nProgress < 0 || nProgress > 100) {
    return LogError(fmt::format("TData.AddQuoteSerieProgress: Progreso invalido: {} prognew={} progatual={}",
                                DataSerieID.ToString(), nProgress, basic->nProgress));
  }
  if (std::exchange(basic->nProgress, nProgress) == nProgress) return;
  const auto change = [&](TRegistration& registration) {
    if (registration.pBasic != basic || registration.nProgress == nProgress) return false;
    // 0, 50 and 100 become 20, 60 and 100.
    registration.nProgress = static_cast<int32_t>(Round(nProgress * 0.8)) + 20;  // a fifth for the request
    return true;
  };
  TellCursors(change, [](IPriceSGDB& cursor) { cursor.RefreshProgress(); });
}

void TData::AddSerieConsistent(const TDataSerieIdentifier& DataSerieID, bool bConsistent) {
  const TBasicSerie* const basic = FindBasic(DataSerieID);
  // Not kept: a cursor that registers later does not hear of it. bMaxCandle below is the reverse,
  // kept for GetMaxCandle without telling a cursor.
  if (basic) TellReaders(*basic, [&](IPriceSGDB& cursor) { cursor.RefreshConsistency(bConsistent); });
}

void TData::AddSerieMaxCandle(const TDataSerieIdentifier& DataSerieID, bool bMaxCandle) {
  if (TBasicSerie* const basic = FindBasic(DataSerieID)) basic->bMaxCandle = bMaxCandle;
}

// ---- Items

int32_t TData::GetCount(int32_t nRegID) const {
  const TRegistration* const registration = FindRegistration(nRegID);
  return registration ? registration->pBasic->Serie->Count() : 0;
}

// Brings the index into the series. Null when that has no items.
const TData::TRegistration* TData::FindItem(std::string_view getter, int32_t& nIndex, int32_t nRegID) const {
  // Only a number outside the list is reported. It goes on to GetCount, which gives 0, as for a
  // free slot, so both end in null.
  if (nRegID < 0 || static_cast<size_t>(nRegID) >= m_lstRegistrations.size()) {
    TExceptionObject::SilentException(
        this, fmt::format("RegID overflow or underflow for TData.{}({},{},{}): Limit {}", getter,
                          m_ParentAsset.GetAssetID().ToString(), nIndex, nRegID, m_lstRegistrations.size()));
  }
  const int32_t count = GetCount(nRegID);
  if (count == 0) return nullptr;
  // Changes the caller's variable, so the getters read at the corrected index: of 100 items, -3
  // gives the first and 200 the last. clamp needs count above 0, hence the return before it.
  nIndex = std::clamp(nIndex, 0, count - 1);
  return FindRegistration(nRegID);
}

TSerieValues TData::GetValues(int32_t nIndex, int32_t nRegID, bool bConsiderAdjust) {
  const TRegistration* const registration = FindItem("GetValues", nIndex, nRegID);
  const void* const item = registration ? registration->pBasic->Serie->GetItem(nIndex) : nullptr;
  if (!item) return {};
  TSerieValues values = ReadSerieItem(registration->DataSerieID, item);
  // The flag is the condition under which AjustaDado adjusts a price.
  if (bConsiderAdjust && m_AdjustAsset) values.Adjust(*m_AdjustAsset, !m_ParentAsset.IsRerize());
  return values;
}

double TData::GetQuantidadeExtended(int32_t nIndex, int32_t nRegID, bool bConsiderAdjust) {
  // Read without adjustment, since AjustaQuantidadeDouble below would otherwise work on an
  // adjusted quantity.
  const TSerieValues values = GetValues(nIndex, nRegID, false);
  const auto quantity = static_cast<double>(values.nQtd);
  return bConsiderAdjust && m_AdjustAsset ? m_AdjustAsset->AjustaQuantidadeDouble(quantity, values.dtDate)
                                          : quantity;
}

TQuoteIdentifier TData::GetQuoteID(int32_t nIndex, int32_t nRegID) {
  const TRegistration* const registration = FindItem("GetQuoteID", nIndex, nRegID);
  if (!registration) return {};
  const TQuoteIdentifier id = registration->pBasic->Serie->GetQuoteID(nIndex);
  if (id == TQuoteIdentifier()) {
    LogError(fmt::format("TData.GetQuoteID Item is nil AssetID={} nIndice={} nRegId={}",
                         m_ParentAsset.GetAssetID().ToString(), nIndex, nRegID));
  }
  return id;
}

const BMCotacao* TData::GetBookMapCote(int32_t nIndex, int32_t nRegID) {
  const TRegistration* const registration = FindItem("GetBookMapCote", nIndex, nRegID);
  // The level decides the type of the items, so it is checked before one is read as BMCotacao. The
  // pointer leads into the series and must not be kept past its next change.
  if (!registration || registration->DataSerieID.Level != TDataSerieLevel::BookMap) return nullptr;
  return registration->pBasic->Serie->GetItem<BMCotacao>(nIndex);
}

const QuoteRec* TData::GetLastCotation(int32_t nRegID) const {
  const TRegistration* const registration = FindRegistration(nRegID);
  // Last gives an untyped pointer; the cast holds only for series with candle items.
  const bool hasCandles = registration && registration->DataSerieID.HasCandleItems();
  return hasCandles ? static_cast<const QuoteRec*>(registration->pBasic->Serie->Last()) : nullptr;
}

bool TData::IndexOf(int32_t nRegID, const TQuoteIdentifier& QuoteID, int32_t& nIndex) {
  nIndex = 0;
  const TRegistration* const registration = FindRegistration(nRegID);
  return registration && registration->pBasic->Serie->Find(QuoteID.dtDate, QuoteID.nQuoteNumber, nIndex);
}

double TData::AjustaDado(double fValue, TDateTime dtData) {
  return m_AdjustAsset && !m_ParentAsset.IsRerize() ? m_AdjustAsset->AjustaPreco(fValue, dtData) : fValue;
}

}  // namespace kestro
