/*
 * Makes the dates of an order and its trades usable for day arithmetic, changing them in place.
 */
#include "records/OrderDates.h"

#include <cmath>

#include "core/KestroDateUtils.h"
#include "records/KrellOrderRecords.h"

namespace kestro {

bool RepairDates(KrellOrderRec& order) {
  // A validity date must stay below this day number, which is the first one after 31 December
  // 9999.
  constexpr TDateTime kEndOfCalendar = 2'958'466;  // "until cancelled" may be dated in the year 9999
  const auto isPossible = [](TDateTime date) { return date == 0 || IsValidDateValue(date); };
  TDateTime known = 1;  // 0 would say that a closed order is open
  // The last sound date wins, so dtLastUpdate is preferred to dtCloseDate, and that to
  // dtCreationDate.
  for (const TDateTime date : {order.dtCreationDate, order.dtCloseDate, order.dtLastUpdate})
    if (IsValidDateValue(date)) known = date;

  bool isRepaired = false;
  const auto repair = [&](TDateTime& date, bool isSound, TDateTime other) {
    if (isSound) return;
    date = other;
    isRepaired = true;
  };
  for (TDateTime* const date : {&order.dtCreationDate, &order.dtCloseDate, &order.dtLastUpdate})
    repair(*date, isPossible(*date), known);
  for (KrellTradeRec& trade : order.lstTrade) repair(trade.dtDate, isPossible(trade.dtDate), known);
  // Validity falls back to 0, not to a date of the order. NaN fails the comparison too and is
  // replaced.
  repair(order.dtValidityDate, std::abs(order.dtValidityDate) < kEndOfCalendar, 0);
  return isRepaired;
}

}  // namespace kestro
