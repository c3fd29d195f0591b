#pragma once

// The records of the routing link.
#include "records/AccountRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/RiskRecords.h"
#include "records/RoutingCodes.h"
#include "records/SubAccountRecords.h"
