#pragma once

// Market data, its series, and the requests and results around them.
#include "records/AssetDataTypesU.h"
#include "records/AssetDisplay.h"
#include "records/DataSerieRecords.h"
#include "records/FileRecords.h"
#include "records/LoginRecords.h"
#include "records/MarketCodes.h"
#include "records/MarketDataRecords.h"
#include "records/NoticeRecords.h"
#include "records/ReplayRecords.h"
#include "records/SerieItems.h"
#include "records/StudyRecords.h"
