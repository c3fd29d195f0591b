/*
 * Lists the numeric codes of wallets and copy trading and turns them into text. Numbers given
 * explicitly leave gaps, and the fallback texts cover codes that fall into them.
 */
#pragma once

#include <cstdint>
#include <string>

#include "records/CodeTable.h"

// The codes of wallets and copy trading.
namespace kestro {

// Code 7 is skipped, so Robot is 6 and SubAccountFollower 8. New types must not shift the ones
// behind them.
KESTRO_CODES(TWalletType, CreatedByUser, SignalAdmin, SignalFollower, AutomatedStrategies, GeneralWallet,
             AccountWallet, Robot, SubAccountFollower = 8, SignalMAM, FollowerMAM, UnknownWallet = 255);
inline std::string WalletTypeToString(TWalletType type) { return CodeToName(type, "UnknownWallet"); }

KESTRO_CODES(TWalletStatus, None, Stopped, Running, Invalid, RequestRun, RequestStop, Copilot,
             RequestRunCopilot, NotAssociated, Unknown = 255);
// The fallback, UnknownState, differs from the listed name Unknown, so an unlisted number can be
// told from code 255.
inline std::string WalletStatusToString(TWalletStatus status) { return CodeToName(status, "UnknownState"); }

// How far a wallet follows a signal.
KESTRO_CODES(TSignalStatus, wssRunning, wssPaused, wssNone, wssPausing, wssStarting, wssPausedByRisk,
             wssWaiting = 201, wssUnknown = 255);
// wssRunning is 0, so a zeroed status reads as running. Set wssNone or wssUnknown where nothing is
// known.
inline std::string SignalStatusToString(TSignalStatus status) { return CodeToName(status); }

// How entries and exits are copied: the order types of the same numbers.
KESTRO_CODES(TCopyOrderStrategy, cosMarket = 1, cosLimit);
inline std::string CopyOrderStrategyToString(TCopyOrderStrategy strategy) { return CodeToName(strategy, ""); }

// Starts at 1, so a zeroed field is no listed kind and its text is empty.
KESTRO_CODES(TFollowType, TradeFollow = 1, CopyInvest, Unknown = 255);
std::string FollowTypeToString(TFollowType type);

KESTRO_CODES(TPlanType, cptFree, cptNeedSigning, cptSigned, cptWaitingList, cptExternalSale,
             cptUnknown = 255);
inline std::string PlanTypeToString(TPlanType type) { return CodeToName(type); }

// CopyActionToString compares by order, so an action added behind caTransfer would get no text.
KESTRO_CODES(TCopyAction, caPlay, caPause, caPauseClose, caUnfollow, caDeleteWallet, caTransfer);
std::string CopyActionToString(TCopyAction action);  // no text for a transfer

KESTRO_CODES(TWalletUpdateType, wutCreated, wutUpdated, wutRemoved, wutRejectedCreation, wutRiskConfig);
KESTRO_CODES(TAssetClassType, actSpot, actFutures);
KESTRO_CODES(TApprovalStatus, asCreated, asValidated, asApproved, asPublished);

}  // namespace kestro
