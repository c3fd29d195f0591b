#pragma once

// Ticker information, books, trades and events as the market-data link carries them.
#include "records/AgentTradeRecords.h"
#include "records/BookRecords.h"
#include "records/CorporateEventRecords.h"
#include "records/CurrencyTable.h"
#include "records/MarketRequestRecords.h"
#include "records/TickerInfoRecords.h"
