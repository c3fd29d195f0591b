#pragma once

// The records of wallets and copy trading.
#include "records/CopySubAccountRecords.h"
#include "records/WalletCodes.h"
#include "records/WalletRecords.h"
