/*
 * Takes the server's calendar answers apart and posts them to the window g_CalendarManagerHandle.
 * The Read functions turn a frame into records, CollectCalendar gathers these in m_Collected under
 * the request id, and the Process methods post the whole list once the last frame is there and
 * then call RequestDone. While frames are still due, or when one cannot be read, they return
 * without either. If the server stops halfway, PostWhatCameOfCalendar hands over the events or
 * countries gathered so far.
 */
#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "info/SefiraProtocolDecoderU.h"
#include "records/RecordText.h"

// The calendars: events, countries, categories and coins. Their answers come one or a few records to a frame.
namespace kestro {
namespace {

std::vector<uint8_t> ReadCategoryIDs(TProtocolFieldDecoder& fields) {
  // A count byte comes first, then one byte for each id. The copy is unsigned, so a char of -56
  // becomes id 200.
  const std::string_view ids = fields.GetBytes(fields.GetByteFromBuffer());
  return {ids.begin(), ids.end()};
}

void ReadEconomicEvent(TProtocolFieldDecoder& fields, std::vector<EconCalendarEventRec>& events) {
  // The record joins the list before its fields are read. If the frame turns out too short,
  // CollectCalendar throws the half-filled record away with the list.
  EconCalendarEventRec& event = events.emplace_back();
  event.dtDate = fields.GetDateTimeFromBuffer();
  event.bCanConvertDate = fields.GetByteFromBuffer() != 0;
  event.nRelevance = fields.GetByteFromBuffer();
  event.strCountry = fields.GetStringFromBufferUTF8();
  event.strEvent = fields.GetStringFromBufferUTF8();
  event.strActual = fields.GetStringFromBufferUTF8();
  event.strPrevious = fields.GetStringFromBufferUTF8();
  event.strTEForecast = fields.GetStringFromBufferUTF8();
  event.strForecast = fields.GetStringFromBufferUTF8();
  const uint8_t feeling = fields.GetByteFromBuffer();
  // Values other than 0, 1 and 2 count as 1, so a 7 becomes 1.
  event.efFeeling = feeling <= 2 ? feeling : 1;
  const std::string period = fields.GetStringFromBufferUTF8();
  // The period comes after the figures in the frame, so it joins the name only here: "CPI" and
  // "Mar" give "CPI (Mar)".
  if (!period.empty()) event.strEvent += " (" + period + ")";
  event.lstCategoriesIDs = ReadCategoryIDs(fields);
  // Without the flag the date stays as the server sent it.
  if (event.bCanConvertDate) event.dtDate = TTimeZone::ToLocalTime(event.dtDate);
}

void ReadCryptoEvent(TProtocolFieldDecoder& fields, std::vector<CryptoCalendarEventRec>& events) {
  const auto flag = [&] { return fields.GetByteFromBuffer() != 0; };
  CryptoCalendarEventRec& event = events.emplace_back();
  event.nVersion = fields.GetByteFromBuffer();
  event.dtCreation = fields.GetDateTimeFromBuffer();
  event.dtDate = fields.GetDateTimeFromBuffer();
  event.bCanOccurBefore = flag();
  event.bConfirmed = flag();
  event.nID = fields.GetInt64FromBuffer2();
  event.strTitle = fields.GetStringFromBufferUTF8();
  event.strDescription = fields.GetStringFromBufferUTF8();
  event.strProof = fields.GetStringFromBufferUTF8();
  event.strSource = fields.GetStringFromBufferUTF8();
  event.strOSource = fields.GetStringFromBufferUTF8();
  event.sConfidence = fields.GetDoubleFromBuffer();
  event.nVotes = fields.GetSimpleIntegerFromBuffer();
  event.bIsHot = flag();
  event.nHotIndex = fields.GetSimpleIntegerFromBuffer();
  event.bIsTrending = flag();
  event.nTrendingIndex = fields.GetSimpleIntegerFromBuffer();
  event.bIsSignificant = flag();
  event.nSignificantIndex = fields.GetSimpleIntegerFromBuffer();
  event.strCoins = fields.GetStringFromBufferUTF8();
  event.lstCategoriesIDs = ReadCategoryIDs(fields);
  // No flag gives 1, one gives 2 and two give 3. All three would give 4, which is cut to 3.
  event.nRelevance = std::min(1 + event.bIsHot + event.bIsTrending + event.bIsSignificant, 3);
}

void ReadCountry(TProtocolFieldDecoder& fields, std::vector<EconCalendarCountryRec>& countries) {
  EconCalendarCountryRec& country = countries.emplace_back();
  // The code has a fixed length of 2, unlike the names after it.
  country.strCode = fields.GetCharacters(2);
  country.strPTName = fields.GetStringFromBufferUTF8();
  country.strENName = fields.GetStringFromBufferUTF8();
}

void ReadCategory(TProtocolFieldDecoder& fields, std::vector<CalendarCategoryRec>& categories) {
  CalendarCategoryRec& category = categories.emplace_back();
  category.nID = fields.GetByteFromBuffer();
  category.strName = fields.GetStringFromBufferUTF8();
}

void ReadCategories(TProtocolFieldDecoder& fields, std::vector<CalendarCategoryRec>& categories) {
  // Failed ends the loop at the first category that cannot be read, so a large count in a short
  // frame does not fill the list with empty records.
  for (int count = fields.GetByteFromBuffer(); count > 0 && !fields.Failed(); --count)
    ReadCategory(fields, categories);
}

void ReadCoins(TProtocolFieldDecoder& fields, std::vector<CalendarCryptoRec>& coins) {
  // The count is a word here, not a byte as for categories, so a frame may announce up to 65,535
  // coins.
  for (int count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    CalendarCryptoRec& coin = coins.emplace_back();
    coin.strCoinID = fields.GetText8();
    coin.strName = fields.GetText8();
    coin.strSymbol = fields.GetText8();
    coin.nRank = fields.GetSimpleWordFromBuffer();
  }
}

template <class T>
void PostToCalendar(uint32_t message, T record, int64_t calendarID = 0) {
  // The record goes into the message by unique_ptr. The calendarID stays 0 for economic events,
  // whose record holds lstCalendarID itself.
  SafePostMessage(g_CalendarManagerHandle, message, std::make_unique<T>(std::move(record)), 0, calendarID);
}

}  // namespace

template <class T>
std::optional<std::vector<T>> TSefiraProtocolDecoder::CollectCalendar(TAnswer& answer,
                                                                      void (*read)(TProtocolFieldDecoder&,
                                                                                   std::vector<T>&)) {
  // A single byte left is an empty last frame even if that byte is 0. Otherwise the reader would
  // run past the end and fail the frame.
  const bool hasRecords =
      answer.fields.RemainingSize() > 1;  // else nothing follows the flag, whatever it says
  const bool last = !hasRecords || answer.fields.GetByteFromBuffer() != 0;
  std::vector<T> records;
  if (hasRecords) read(answer.fields, records);
  // A broken frame adds nothing, while the records of earlier frames stay collected under the
  // request id.
  if (answer.fields.Failed()) return std::nullopt;
  // The subject of the key stays empty, so the request id alone tells answers with the same type
  // of record apart.
  return m_Collected.Add<T>({answer.nRequestID}, last, std::move(records));
}

void TSefiraProtocolDecoder::ProcessCalendarEvents(TAnswer& answer) {
  // The data kept with the request, not the frame, decides whether economic or crypto events are
  // read.
  if (auto* const request = answer.Data<CalendarEventsRec>()) {
    auto events = CollectCalendar<EconCalendarEventRec>(answer, ReadEconomicEvent);
    if (!events) return;
    // An empty answer is posted like any other, but it has no last event to log.
    if (!events->empty()) {
      const EconCalendarEventRec& last = events->back();
      m_InfoClientProcessor.Log(RecordText(
          "TSefiraProtocolDecoder.ProcessEconomicCalendarMessage: Country: ", last.strCountry,
          " | Event: ", last.strEvent, " | Date: ", DateTimeToStr(last.dtDate), " | Actual: ", last.strActual,
          " | Previous: ", last.strPrevious, " | CanConvertDate: ", last.bCanConvertDate));
    }
    PostToCalendar(WM_ECONCALENDAR_EVENTS, EconCalendarEvents{std::move(*events), request->lstCalendarID});
  } else if (const auto* const crypto = answer.Data<CryptoCalendarEventsRec>()) {
    auto events = CollectCalendar<CryptoCalendarEventRec>(answer, ReadCryptoEvent);
    if (!events) return;
    m_InfoClientProcessor.Log(RecordText("TSefiraProtocolDecoder.ProcessCryptoCalendarEvents: Count: ",
                                         events->size(), " | RequestID: ", answer.nRequestID));
    PostToCalendar(WM_CRYPTOCALENDAR_EVENTS, std::move(*events), crypto->nCalendarID);
  } else {
    // The request is of neither kind: the frame stays unread and RequestDone is not called.
    return;
  }
  // Comes after the post, which still takes the calendar ids from the request.
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessEconomicCalendarCountries(TAnswer& answer) {
  // Nobody waits for more any longer: whatever this frame holds, it ends the list.
  auto countries = answer.pRequest ? CollectCalendar<EconCalendarCountryRec>(answer, ReadCountry)
                                   : m_Collected.Add<EconCalendarCountryRec>({answer.nRequestID}, true, {});
  // Without a request Add is told that this frame is the last, so there is a list to post. If
  // three countries were gathered under the id, those three go out, with calendar id 0.
  if (!countries) return;
  m_InfoClientProcessor.Log(
      "TSefiraProtocolDecoder.ProcessEconomicCalendarCountries: Lista de países já esta atualizada");
  const auto* const request = answer.Data<CalendarCountriesListRec>();
  PostToCalendar(WM_ECONCALENDAR_COUNTRIES_LIST, std::move(*countries), request ? request->nCalendarID : 0);
  RequestDone(answer.nRequestID);
}

// T follows from the reader that is passed in, and it selects the list in m_Collected.
template <class T>
void TSefiraProtocolDecoder::ProcessCalendarList(TAnswer& answer, uint32_t message,
                                                 void (*read)(TProtocolFieldDecoder&, std::vector<T>&)) {
  auto records = CollectCalendar<T>(answer, read);
  if (!records) return;
  PostToCalendar(message, std::move(*records));
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessCalendarCategories(TAnswer& answer) {
  ProcessCalendarList(answer, WM_CALENDAR_CATEGORIES, ReadCategories);
}
// Both category lists gather CalendarCategoryRec, so the request id alone keeps them apart. A
// frame holds one category here, while ProcessCalendarCategories expects a count first.
void TSefiraProtocolDecoder::ProcessCryptoCalendarCategories(TAnswer& answer) {
  ProcessCalendarList(answer, WM_CRYPTOCALENDAR_CATEGORIES, ReadCategory);
}
void TSefiraProtocolDecoder::ProcessCalendarCryptoList(TAnswer& answer) {
  ProcessCalendarList(answer, WM_CRYPTOCALENDAR_CRYPTOS_LIST, ReadCoins);
}

// The server gave up in the middle: the calendar gets what there is.
void TSefiraProtocolDecoder::PostWhatCameOfCalendar(const TAnswer& answer) {
  const int32_t id = answer.nRequestID;
  // Take removes the records from m_Collected and gives an empty list if none came, which is
  // posted as well. Requests for categories or coins get no message here.
  if (const auto* const events = answer.Data<CalendarEventsRec>()) {
    PostToCalendar(WM_ECONCALENDAR_EVENTS,
                   EconCalendarEvents{m_Collected.Take<EconCalendarEventRec>({id}), events->lstCalendarID});
  } else if (const auto* const crypto = answer.Data<CryptoCalendarEventsRec>()) {
    PostToCalendar(WM_CRYPTOCALENDAR_EVENTS, m_Collected.Take<CryptoCalendarEventRec>({id}),
                   crypto->nCalendarID);
  } else if (const auto* const countries = answer.Data<CalendarCountriesListRec>()) {
    PostToCalendar(WM_ECONCALENDAR_COUNTRIES_LIST, m_Collected.Take<EconCalendarCountryRec>({id}),
                   countries->nCalendarID);
  }
}

}  // namespace kestro
