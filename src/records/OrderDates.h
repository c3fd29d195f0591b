#pragma once

namespace kestro {

struct KrellOrderRec;

// Days are counted from the dates of orders. One that can't be gives way to another one of the order; answers
// whether there was such a date.
bool RepairDates(KrellOrderRec& order);

}  // namespace kestro
