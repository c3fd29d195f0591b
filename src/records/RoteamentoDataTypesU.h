#pragma once

// The records of the routing manager, its accounts and positions.
#include "records/AccountDescription.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
