/* KestroDLL: exchange market data and order routing for trading programs.
 *
 * Plain C, for Linux on x86-64 and i386; compiles as C11 and as C++11.
 *
 * A session
 *   1. SetErrorCallback, SetInitializedCallback, SetServerAndPort: allowed at any time.
 *   2. DLLInitializeLogin (or DLLInitializeMarketLogin, without order routing) starts the library and
 *      returns at once. Set the remaining callbacks right after it.
 *   3. The state callback reports (0, 0) when the login is accepted; the callback of
 *      SetInitializedAfterLoginCallback follows when everything is ready.
 *      Subscribe from then on. Market data connects with the first subscription: don't wait for its state.
 *   4. DLLFinalize ends the session and returns when every thread of the library has ended. Call it before
 *      the next try after a refused login, too. It waits for a callback that is under way: where callbacks
 *      run on the main thread, as in Node.js, call it on another one.
 *
 * Threads
 *   Callbacks arrive one at a time on a thread of the library. Return quickly, and let no exception out.
 *   Keep each function that you set, and all that it uses, as long as the session: Python and Java throw away
 *   a callback object that only the library knows.
 *   On the thread that called the library arrive the error callback, the last states of DLLFinalize, and what
 *   GetAccount, GetOrder, GetOrderKestroID, GetOrders and the enumerations tell: perhaps while the library's
 *   thread is in another callback.
 *   A callback must not wait until another thread has called DLLFinalize, which waits for the callback: in
 *   Java, System.exit does so when a shutdown hook ends the session.
 *   The library's threads block signals, and so do programs that a callback starts, unless it unblocks them.
 *   Call nothing of the library in a signal handler: it hangs when the signal has interrupted another call.
 *   Wait for the signal with sigwait, and end the session from there.
 *   Fork before you start the library: in a process that was forked from a running session its functions
 *   fail.
 *
 * Texts
 *   UTF-16 with a terminating zero (char16_t, never wchar_t). What a callback receives, texts and records
 *   alike, is valid until the callback returns: copy what you keep. What you hand in is read during the
 *   call only.
 *
 * Dates
 *   Texts read "18/12/2026 09:05:07.042", always 23 characters. Times are those of the servers, as
 *   GetServerClock tells them, not those of this computer.
 *
 * Exchanges
 *   "B" stocks and options of B3, "F" its futures, "E" economic figures, "D" currencies, "M" CME, "N" Nasdaq,
 *   "Y" NYSE, "X" Dow Jones. Your login says which of them you get.
 */
#ifndef KESTRODLL_H
#define KESTRODLL_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#else
#include <uchar.h>
#endif

#define KESTRO_API __attribute__((visibility("default")))
#ifdef __i386__
#define KCALL __attribute__((stdcall))
#else
#define KCALL
#endif

/* ---- Result codes ---- */

/* Functions return one of these in 32 bits. Those that send an order return the order's local id instead,
 * which is positive, or one of these codes widened to 64 bits. */
enum {
  BX_OK = 0,
  BX_INTERNAL_ERROR = INT32_MIN + 0x01,  /* something failed inside; the log has the text */
  BX_NOT_INITIALIZED = INT32_MIN + 0x02, /* no session, or its start has not finished */
  BX_INVALID_ARGS = INT32_MIN + 0x03,    /* a required argument is missing or malformed */
  BX_WAITING_SERVER = INT32_MIN + 0x04,  /* asked of the server just now: call again later */
  BX_OUT_OF_RANGE = INT32_MIN + 0x09,    /* an order type, a side or a date interval that is not allowed */
  BX_MARKET_ONLY = INT32_MIN + 0x0A, /* needs order routing, which comes with an accepted login, and never in
                                        a session for market data */
  BX_NOT_FOUND = INT32_MIN + 0x0C,   /* no such broker, account, sub-account, order or position */
  BX_VERSION_NOT_SUPPORTED = INT32_MIN + 0x0D, /* the record's Version is newer than this library */
  BX_NO_PASSWORD = INT32_MIN + 0x1C,           /* the order password is empty or blank */
  BX_INVALID_TICKER = INT32_MIN + 0x1F,        /* the server does not know this ticker */
  BX_NOT_MASTER_ACCOUNT = INT32_MIN + 0x20,    /* a sub-account where a master account is needed */

  /* No function returns these. */
  BX_NO_LOGIN = INT32_MIN + 0x05,
  BX_PASSWORD_HASH_SHA1 = INT32_MIN + 0x07,
  BX_PASSWORD_HASH_MD5 = INT32_MIN + 0x08,
  BX_NO_POSITION = INT32_MIN + 0x0B,
  BX_OCO_NO_RULES = INT32_MIN + 0x0E,
  BX_EXCHANGE_UNKNOWN = INT32_MIN + 0x0F,
  BX_NO_OCO_DEFINED = INT32_MIN + 0x10,
  BX_INVALID_SERIE = INT32_MIN + 0x11,
  BX_NOT_HARD_LOGOUT = INT32_MIN + 0x13,
  BX_SERIE_NO_HISTORY = INT32_MIN + 0x14,
  BX_ASSET_NO_DATA = INT32_MIN + 0x15,
  BX_SERIE_NO_DATA = INT32_MIN + 0x16,
  BX_HAS_STRATEGY_RUNNING = INT32_MIN + 0x17,
  BX_SERIE_NO_MORE_HISTORY = INT32_MIN + 0x18,
  BX_SERIE_MAX_COUNT = INT32_MIN + 0x19,
  BX_DUPLICATE_RESOURCE = INT32_MIN + 0x1A,
  BX_NO_USER = INT32_MIN + 0x1D,
  BX_FILE_ALREADY_EXISTS = INT32_MIN + 0x1E
};

/* ---- Records ---- */

/* 64-bit fields start at multiples of 8 on i386 too, which the compiler has to be told. Records with a
 * Version: set it to 0 unless a higher one is described. */
typedef int64_t KestroInt64 __attribute__((aligned(8)));
typedef double KestroDouble __attribute__((aligned(8)));

typedef struct SYSTEMTIME {
  uint16_t wYear;
  uint16_t wMonth;
  uint16_t wDayOfWeek; /* 0 is Sunday */
  uint16_t wDay;
  uint16_t wHour;
  uint16_t wMinute;
  uint16_t wSecond;
  uint16_t wMilliseconds;
} SYSTEMTIME;

/* An asset, as most callbacks name it. Packed: 20 bytes, on i386 12. */
typedef struct __attribute__((packed)) TAssetIDRec {
  const char16_t *pchTicker;
  const char16_t *pchBolsa; /* the exchange: one character such as "B", or a decimal number */
  int32_t nFeed;            /* 0 is the ordinary feed */
} TAssetIDRec;

/* An asset. Handed in, blanks around the ticker and its letter case do not matter, and the feed is always 0.
 */
typedef struct TConnectorAssetIdentifier {
  uint8_t Version;
  const char16_t *Ticker;
  const char16_t *Exchange; /* one character such as "B", or a decimal number */
  uint8_t FeedType;
} TConnectorAssetIdentifier;

/* An account at a broker, or one of its sub-accounts. */
typedef struct TConnectorAccountIdentifier {
  uint8_t Version;
  int32_t BrokerID;
  const char16_t *AccountID;
  const char16_t *SubAccountID; /* null or empty for the account itself */
  KestroInt64 Reserved;         /* 0 */
} TConnectorAccountIdentifier;

/* An order: by its local id, as the functions that send orders return it, or by the id of the routing server,
 * which is empty until the server has taken the order. One that was not sent through this library may have no
 * local id: 0 or less. */
typedef struct TConnectorOrderIdentifier {
  uint8_t Version;
  KestroInt64 LocalOrderID;
  const char16_t *ClOrderID;
} TConnectorOrderIdentifier;

/* A text of the routing server, or why the library itself has refused an order, a change, a cancellation or
 * the closing of a position. */
typedef struct TKrellResult {
  uint8_t Version;
  int32_t BrokerID;    /* -1 when no broker is concerned */
  uint8_t MessageType; /* as the server sent it; 0 for errors found by the library */
  uint8_t Severity;    /* likewise */
  const char16_t *Message;
} TKrellResult;
typedef const TKrellResult *PKrellResult;

/* A trade. */
typedef struct TConnectorTrade {
  uint8_t Version;
  SYSTEMTIME TradeDate;
  uint32_t TradeNumber;
  KestroDouble Price;
  KestroInt64 Quantity;
  KestroDouble Volume; /* in money */
  int32_t BuyAgent;
  int32_t SellAgent;
  uint8_t TradeType; /* who took the other's offer: 2 the buyer, 3 the seller; 1 cross trade, 4 auction, 5
                        surveillance, 6 ex-pit, 7 exercise of an option, 8 over the counter, 9 term, 10 index,
                        11 securities lending, 12 on behalf, 13 retail liquidity, 32 not known */
} TConnectorTrade;

/* An order. Sides: 1 buy, 2 sell. Types: 1 market, 2 limit, 3 stop, 4 stop limit. Validity: 0 the day, 1
 * until cancelled, 3 immediate or cancel, 4 fill or kill, 6 until ValidityDate.
 *
 * Status, mostly one of these; the names are what the older callbacks tell:
 * - at the exchange: 0 New, 1 PartiallyFilled;
 * - over: 2 Filled, 4 Canceled, 8 Rejected, 12 Expired, 15 PartiallyFilledCanceled, 17
 *   bstPartiallyFilledExpired, 205 CanceledByAdmin; 204 OrderNotCreated, refused or lost before it came to
 *   the exchange;
 * - waiting for an answer, to a change or a cancellation too: 201 KrellCreated, 202 BrokerSent, 203
 *   ClientCreated.
 *
 * AveragePrice is what was paid. Price is the limit, of an order at the market's price the one that it was
 * sent with, which may be far from that. */
typedef struct TConnectorOrder {
  uint8_t Version;
  TConnectorOrderIdentifier OrderID;
  TConnectorAccountIdentifier AccountID;
  TConnectorAssetIdentifier AssetID;
  KestroInt64 Quantity;
  KestroInt64 TradedQuantity;
  KestroInt64 LeavesQuantity; /* still open */
  KestroDouble Price;
  KestroDouble StopPrice;
  KestroDouble AveragePrice;
  uint8_t OrderSide;
  uint8_t OrderType;
  uint8_t OrderStatus;
  uint8_t ValidityType;
  SYSTEMTIME Date;
  SYSTEMTIME LastUpdate;
  SYSTEMTIME CloseDate; /* 30/12/1899 while the order is open */
  SYSTEMTIME ValidityDate;
  const char16_t *TextMessage; /* why it was rejected, and the like */
} TConnectorOrder;
typedef const TConnectorOrder *PConnectorOrder;

/* A new order. Version 1 takes the codes of TConnectorOrder: type 1 market, 2 limit, 4 stop limit; side 1
 * buy, 2 sell. Version 0 counts differently: type 0 limit, 1 stop limit, 2 market; side 0 buy, 1 sell. Leave
 * Price at 0 for a market order, and StopPrice for all but a stop limit. */
typedef struct TConnectorSendOrder {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  TConnectorAssetIdentifier AssetID;
  const char16_t *Password;
  uint8_t OrderType;
  uint8_t OrderSide;
  KestroDouble Price;
  KestroDouble StopPrice;
  KestroInt64 Quantity;
} TConnectorSendOrder;

/* New prices and quantity for an order. -1 leaves a value as it is; a quantity of 0 is refused. */
typedef struct TConnectorChangeOrder {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  TConnectorOrderIdentifier OrderID;
  const char16_t *Password;
  KestroDouble Price;
  KestroDouble StopPrice;
  KestroInt64 Quantity;
} TConnectorChangeOrder;

/* Cancels one order. */
typedef struct TConnectorCancelOrder {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  TConnectorOrderIdentifier OrderID;
  const char16_t *Password;
} TConnectorCancelOrder;

/* Cancels all orders of an account in one asset. */
typedef struct TConnectorCancelOrders {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  TConnectorAssetIdentifier AssetID;
  const char16_t *Password;
} TConnectorCancelOrders;

/* Cancels all orders of an account. */
typedef struct TConnectorCancelAllOrders {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  const char16_t *Password;
} TConnectorCancelAllOrders;

/* Closes the position of an account in one asset: at Price, or at the market's with -1. */
typedef struct TConnectorZeroPosition {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  TConnectorAssetIdentifier AssetID;
  const char16_t *Password;
  KestroDouble Price;
  uint8_t PositionType; /* from Version 1 on: 1 what was opened today, 2 all. Version 0: all */
} TConnectorZeroPosition;

/* An account, with room for its texts. These are not terminated by a zero: the lengths count, and are the
 * full ones even where only the first 100 characters fit. */
typedef struct TConnectorAccountIdentifierOut {
  uint8_t Version;
  int32_t BrokerID;
  char16_t AccountID[100];
  int32_t AccountIDLength;
  char16_t SubAccountID[100];
  int32_t SubAccountIDLength;
  KestroInt64 Reserved;
} TConnectorAccountIdentifierOut;

/* Names and flags of an account. You provide a buffer for each text and its capacity in characters as the
 * length. A text is copied, without a terminating zero, only when it fits. Its length always comes back in
 * place of the capacity: set the capacities before each call. */
typedef struct TConnectorAccountDetails {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  char16_t *BrokerName;
  int32_t BrokerNameLength;
  char16_t *OwnerName;
  int32_t OwnerNameLength;
  char16_t *SubOwnerName;
  int32_t SubOwnerNameLength;
  uint32_t AccountFlags; /* 1: a sub-account; 2: an enabled one */
} TConnectorAccountDetails;

/* The position of an account in one asset. Ask with Version 1 and PositionType 2 for what SendZeroPosition
 * closes: what is held since yesterday is no position of today. */
typedef struct TConnectorTradingAccountPosition {
  uint8_t Version;
  TConnectorAccountIdentifier AccountID;
  TConnectorAssetIdentifier AssetID;
  KestroInt64 OpenQuantity;      /* negative when sold short */
  KestroDouble OpenAveragePrice; /* of a coin held as a guarantee: its worth in reals when it was given */
  uint8_t OpenSide;              /* 1 bought, 2 sold; says nothing while OpenQuantity is 0 */
  KestroDouble DailyAverageSellPrice;
  KestroInt64 DailySellQuantity;
  KestroDouble DailyAverageBuyPrice;
  KestroInt64 DailyBuyQuantity;
  KestroInt64 QuantityD1; /* in custody, settling in one day, two, three */
  KestroInt64 QuantityD2;
  KestroInt64 QuantityD3;
  KestroInt64 QuantityBlocked;
  KestroInt64 QuantityPending;
  KestroInt64 QuantityAlloc;
  KestroInt64 QuantityProvision;
  KestroInt64 Quantity;     /* in custody */
  KestroInt64 QuantityDisp; /* available */
  uint8_t PositionType;     /* from Version 1 on: 1 what was opened today, 2 all. Version 0: today's */
} TConnectorTradingAccountPosition;

/* An order, with buffers that you provide as in TConnectorAccountDetails. ClOrderID alone has no length: it
 * is written over the characters that are there, up to its terminating zero. Blanks make room for it, and
 * stay behind it; any other text is the id of the order that you ask for. Set the capacities before each
 * call. */
typedef struct TConnectorOrderOut {
  uint8_t Version;
  struct {
    uint8_t Version;
    KestroInt64 LocalOrderID;
    char16_t *ClOrderID;
  } OrderID;
  TConnectorAccountIdentifierOut AccountID;
  struct {
    uint8_t Version;
    char16_t *Ticker;
    int32_t TickerLength;
    char16_t *Exchange;
    int32_t ExchangeLength;
    uint8_t FeedType;
  } AssetID;
  KestroInt64 Quantity;
  KestroInt64 TradedQuantity;
  KestroInt64 LeavesQuantity;
  KestroDouble Price;
  KestroDouble StopPrice;
  KestroDouble AveragePrice;
  uint8_t OrderSide;
  uint8_t OrderType;
  uint8_t OrderStatus;
  uint8_t ValidityType;
  SYSTEMTIME Date;
  SYSTEMTIME LastUpdate;
  SYSTEMTIME CloseDate;
  SYSTEMTIME ValidityDate;
  char16_t *TextMessage;
  int32_t TextMessageLength;
} TConnectorOrderOut;

/* ---- Callbacks: the session ---- */

/* A state changed.
 * - nStateType 0, login: 0 accepted, 1 wrong user or password, 2 invalid password, 3 password blocked, 4
 *   password expired, 5 password empty, 200 unknown.
 * - nStateType 1, order routing: 0 disconnected, 1 connecting, 2 connected, 3 not logged in, 4 logged in. Its
 *   brokers and their services come as type 1 too, with 3 disconnected, 4 connecting and 5 ready. None is
 *   named: an order for a broker that is not ready is refused.
 * - nStateType 2, market data: 0 disconnected, 1 connecting, 2 connected, 3 not logged in, 4 logged in.
 * The answer to an order password comes as type 0 too: 0 right, 2 wrong. It says nothing about the login.
 * While no login server answers, or its certificate is refused, nothing is told here: the log has the reason.
 */
typedef void(KCALL *TStateCallback)(int32_t nStateType, int32_t nActResult);
/* The library has started; from now on its functions may be called. Gives the thread that calls back, by the
 * system's id (gettid). */
typedef void(KCALL *TInitializedCallback)(uint32_t nThreadID);
/* Everything that follows an accepted login is ready; subscriptions may start. Comes after every login. */
typedef void(KCALL *TCallback)(void);
/* Why a function has just failed with BX_INTERNAL_ERROR, on the thread that called it. Those for new orders
 * and most that take a record tell it; the others write it to the log alone. */
typedef void(KCALL *TErrorCallback)(const char16_t *pwcError);

/* ---- Callbacks: assets ---- */

/* One asset of an asset list. */
typedef void(KCALL *TAssetListCallback)(TAssetIDRec rAssetID, const char16_t *pwcName);
/* Reference data of an asset. strDate is its expiry date.
 * - stSecurityType: 0 future, 1 spot, 2 option on spot, 3 option on a future, 4 term, 5 stock, 6 option,
 *   7 forward, 8 ETF, 9 index, 10 exercise of an option, 11 unknown, 12 economic figure, 13 several legs,
 *   14 common stock, 15 preferred stock, 16 securities loan, 17 option on an index, 18 rights,
 *   19 corporate fixed income, 255 synthetic.
 * - ssSecuritySubType, among others: 2 index, 3 interest rate, 4 exchange rate, 6 agricultural, 13 mini
 *   contract, 17 unknown, 18 odd lot, 22 real-estate fund, 25 common shares, 26 preferred shares,
 *   40 index that is not traded, 46 depositary receipt, 47 fund, 50 unit. */
typedef void(KCALL *TAssetListInfoCallback)(TAssetIDRec rAssetID, const char16_t *strName,
                                            const char16_t *strDescription, int32_t nMinOrderQtd,
                                            int32_t nMaxOrderQtd, int32_t nLote, int32_t stSecurityType,
                                            int32_t ssSecuritySubType, double sMinPriceIncrement,
                                            double sContractMultiplier, const char16_t *strDate,
                                            const char16_t *strISIN);
/* The same with sector, sub-sector and segment. */
typedef void(KCALL *TAssetListInfoCallbackV2)(TAssetIDRec rAssetID, const char16_t *strName,
                                              const char16_t *strDescription, int32_t nMinOrderQtd,
                                              int32_t nMaxOrderQtd, int32_t nLote, int32_t stSecurityType,
                                              int32_t ssSecuritySubType, double sMinPriceIncrement,
                                              double sContractMultiplier, const char16_t *strDate,
                                              const char16_t *strISIN, const char16_t *strSetor,
                                              const char16_t *strSubSetor, const char16_t *strSegmento);
/* The server refuses a ticker that you subscribed or whose close you asked for, or has no information about
 * one that you requested. So it is with every ticker of an exchange that your login does not have. You also
 * hear of those that you have unsubscribed meanwhile, and of those that the library itself needed, such as the
 * pair of two currencies. */
typedef void(KCALL *TInvalidTickerCallback)(TConnectorAssetIdentifier AssetID);

/* ---- Callbacks: trades and prices ---- */

/* A trade. bIsEdit is 1 when it is older than the last one that you were told: it came late, or corrects the
 * one with its number. For nTradeType see TConnectorTrade. Quantities above 32 bits lose their upper half
 * here and in the other older callbacks. The V2 forms carry them whole, but for those of orders and asset
 * lists.
 */
typedef void(KCALL *TTradeCallback)(TAssetIDRec rAssetID, const char16_t *pwcDate, uint32_t nTradeNumber,
                                    double sPrice, double sVol, int32_t nQtd, int32_t nBuyAgent,
                                    int32_t nSellAgent, int32_t nTradeType, char16_t bIsEdit);
/* A trade of a history that you asked for. */
typedef void(KCALL *THistoryTradeCallback)(TAssetIDRec rAssetID, const char16_t *pwcDate,
                                           uint32_t nTradeNumber, double sPrice, double sVol, int32_t nQtd,
                                           int32_t nBuyAgent, int32_t nSellAgent, int32_t nTradeType);
/* A trade, live or of a history, behind a handle that is valid during the call. Flags: 1 older than the
 * last one (see bIsEdit above), 2 the last one of a history. */
typedef void(KCALL *TConnectorTradeCallback)(TConnectorAssetIdentifier a_Asset, void *a_pTrade,
                                             uint32_t a_nFlags);
/* The values of an asset's day so far. sAjuste is the settlement price; the limits are always 0. */
typedef void(KCALL *TDailyCallback)(TAssetIDRec rAssetID, const char16_t *pwcDate, double sOpen, double sHigh,
                                    double sLow, double sClose, double sVol, double sAjuste, double sMaxLimit,
                                    double sMinLimit, double sVolBuyer, double sVolSeller, int32_t nQtd,
                                    int32_t nNegocios, int32_t nContratosOpen, int32_t nQtdBuyer,
                                    int32_t nQtdSeller, int32_t nNegBuyer, int32_t nNegSeller);
/* The price and quantity at which an auction would close now. Minus infinity: there is no auction. */
typedef void(KCALL *TTheoreticalPriceCallback)(TAssetIDRec rAssetID, double dTheoreticalPrice,
                                               int64_t nTheoreticalQtd);
/* The last price changed. */
typedef void(KCALL *TChangeCotation)(TAssetIDRec rAssetID, const char16_t *pwcDate, uint32_t nTradeNumber,
                                     double sPrice);
/* The trading state changed: 0 open, 1 suspended, 2 frozen, 3 inhibited, 4 auction, 6 closed, 10 closing
 * call, 13 opening call, 14 after market, ... pwcDate is when trading resumes. */
typedef void(KCALL *TChangeStateTicker)(TAssetIDRec rAssetID, const char16_t *pwcDate, int32_t nState);
/* How far a history request has come, in percent. 100 comes once, behind the last trade, and means all: what
 * a server leaves out is asked for again until it comes. No 100 comes when a part of the answer can't be read
 * back from disk: the log tells of it, and you can ask again. */
typedef void(KCALL *TProgressCallback)(TAssetIDRec rAssetID, int32_t nProgress);
/* A corporate event. Its dates: of the adjustment, of the decision, of the payment. */
typedef void(KCALL *TAdjustHistoryCallback)(TAssetIDRec rAssetID, double sValue,
                                            const char16_t *strAdjustType, const char16_t *strObserv,
                                            const char16_t *dtAjuste, const char16_t *dtDeliber,
                                            const char16_t *dtPagamento, int32_t nAffectPrice);
/* The same with flags: 1 changes the price, 2 is added to it and not multiplied. dMult is always -9999. */
typedef void(KCALL *TAdjustHistoryCallbackV2)(TAssetIDRec rAssetID, double sValue,
                                              const char16_t *strAdjustType, const char16_t *strObserv,
                                              const char16_t *dtAjuste, const char16_t *dtDeliber,
                                              const char16_t *dtPagamento, uint32_t nFlags, double dMult);

/* ---- Callbacks: books ---- */

/* Sides: 0 buy, 1 sell. Position 0 is the best one. Actions: 0 add at the position; 1 edit the one there
 * (quantity, count and offer id are changes to add to what you hold); 2 delete it; 3 delete positions 0 to
 * the given one; 4 replace the whole book. A price of minus infinity means an order without a price.
 *
 * Only action 4 carries arrays, from the worst entry to the best; a side without entries, or without further
 * ones, is null or has the count 0. They are yours: give each one back with FreePointer. Nothing in them is
 * aligned. */

/* The best offer of a side. */
typedef void(KCALL *TTinyBookCallback)(TAssetIDRec rAssetID, double sPrice, int32_t nQtd, int32_t nSide);
/* One offer of the book. A whole book comes in calls of at most 610 offers a side. An array holds: int32
 * count, int32 size in bytes, the offers (double price, int32 quantity, int32 agent, int64 offer id, uint16
 * length and characters of the date, one byte each), uint32 flags (1: the side is complete). */
typedef void(KCALL *TOfferBookCallback)(TAssetIDRec rAssetID, int32_t nAction, int32_t nPosition,
                                        int32_t Side, int32_t nQtd, int32_t nAgent, int64_t nOfferID,
                                        double sPrice, char16_t bHasPrice, char16_t bHasQtd,
                                        char16_t bHasDate, char16_t bHasOfferID, char16_t bHasAgent,
                                        const char16_t *pwcDate, void *pArraySell, void *pArrayBuy);
/* The same with quantities of 64 bits, in the arrays too. */
typedef void(KCALL *TOfferBookCallbackV2)(TAssetIDRec rAssetID, int32_t nAction, int32_t nPosition,
                                          int32_t Side, int64_t nQtd, int32_t nAgent, int64_t nOfferID,
                                          double sPrice, char16_t bHasPrice, char16_t bHasQtd,
                                          char16_t bHasDate, char16_t bHasOfferID, char16_t bHasAgent,
                                          const char16_t *pwcDate, void *pArraySell, void *pArrayBuy);
/* All offers at one price. An edit keeps the price and carries 0 for it. An array holds: int32 count, int32
 * size in bytes, the levels (double price, int32 quantity, int32 number of offers). */
typedef void(KCALL *TPriceBookCallback)(TAssetIDRec rAssetID, int32_t nAction, int32_t nPosition,
                                        int32_t Side, int32_t nQtds, int32_t nCount, double sPrice,
                                        void *pArraySell, void *pArrayBuy);
/* The same with 64 bits for quantity and number of offers. The levels of an array are double price, int64
 * quantity, int32 number of offers. */
typedef void(KCALL *TPriceBookCallbackV2)(TAssetIDRec rAssetID, int32_t nAction, int32_t nPosition,
                                          int32_t Side, int64_t nQtds, int64_t nCount, double sPrice,
                                          void *pArraySell, void *pArrayBuy);

/* ---- Callbacks: accounts and orders ---- */

/* Orders that were over before today are told only when you have asked for their day. */

/* An account: broker, the broker's full name, account id, holder. Comes from GetAccount, and whenever a
 * position of the account has changed. */
typedef void(KCALL *TAccountCallback)(int32_t nCorretora, const char16_t *CorretoraNomeCompleto,
                                      const char16_t *AccountID, const char16_t *NomeTitular);
/* An order of an order history: broker (nCorretora), local id (nKestroID), type (u"Limit"), account (Conta),
 * holder (Titular), id at the routing server, status (u"PartiallyFilled"). */
typedef void(KCALL *THistoryCallback)(TAssetIDRec rAssetID, int32_t nCorretora, int32_t nQtd,
                                      int32_t nTradedQtd, int32_t nLeavesQtd, int32_t nSide, double sPrice,
                                      double sStopPrice, double sAvgPrice, int64_t nKestroID,
                                      const char16_t *TipoOrdem, const char16_t *Conta,
                                      const char16_t *Titular, const char16_t *ClOrdID,
                                      const char16_t *Status, const char16_t *Date);
/* The same with validity and all dates. */
typedef void(KCALL *THistoryCallbackV2)(TAssetIDRec rAssetID, int32_t nCorretora, int32_t nQtd,
                                        int32_t nTradedQtd, int32_t nLeavesQtd, int32_t nSide,
                                        int32_t nValidity, double sPrice, double sStopPrice, double sAvgPrice,
                                        int64_t nKestroID, const char16_t *TipoOrdem, const char16_t *Conta,
                                        const char16_t *Titular, const char16_t *ClOrdID,
                                        const char16_t *Status, const char16_t *Date,
                                        const char16_t *LastUpdate, const char16_t *CloseDate,
                                        const char16_t *ValidityDate);
/* An order changed. */
typedef void(KCALL *TOrderChangeCallback)(TAssetIDRec rAssetID, int32_t nCorretora, int32_t nQtd,
                                          int32_t nTradedQtd, int32_t nLeavesQtd, int32_t nSide,
                                          double sPrice, double sStopPrice, double sAvgPrice,
                                          int64_t nKestroID, const char16_t *TipoOrdem, const char16_t *Conta,
                                          const char16_t *Titular, const char16_t *ClOrdID,
                                          const char16_t *Status, const char16_t *Date,
                                          const char16_t *TextMessage);
/* The same with validity and all dates. */
typedef void(KCALL *TOrderChangeCallbackV2)(
    TAssetIDRec rAssetID, int32_t nCorretora, int32_t nQtd, int32_t nTradedQtd, int32_t nLeavesQtd,
    int32_t nSide, int32_t nValidity, double sPrice, double sStopPrice, double sAvgPrice, int64_t nKestroID,
    const char16_t *TipoOrdem, const char16_t *Conta, const char16_t *Titular, const char16_t *ClOrdID,
    const char16_t *Status, const char16_t *Date, const char16_t *LastUpdate, const char16_t *CloseDate,
    const char16_t *ValidityDate, const char16_t *TextMessage);
/* An order changed; ask for its details by its id. These are as of now: after two changes in a row both calls
 * may find the same. Unless the order-history callback is set, it comes for
 * each order of a history too, as the history callbacks do. */
typedef void(KCALL *TConnectorOrderCallback)(TConnectorOrderIdentifier a_OrderID);
/* An order history of an account has arrived, after each login and when you have asked for older days:
 * EnumerateAllOrders has its orders. */
typedef void(KCALL *TConnectorAccountCallback)(TConnectorAccountIdentifier a_AccountID);
/* A text of the routing server, or why the library has refused a request of yours: once for each, about when
 * the function that was called returns. */
typedef void(KCALL *TKrellResultCallback)(PKrellResult Result);
/* One order of an enumeration, on the thread that asked for it. Return 0 to stop. */
typedef int32_t(KCALL *TConnectorEnumerateOrdersProc)(PConnectorOrder a_Order, intptr_t a_Param);

/* ---- Start and stop ---- */

/* Starts a session with market data and order routing, and logs in. Every callback may be null. BX_OK means
 * that the library is starting: the state callback tells how the login went. While a session runs, further
 * calls change nothing. */
KESTRO_API int32_t KCALL
DLLInitializeLogin(const char16_t *pwcUser, const char16_t *pwcPassword, TStateCallback StateCallback,
                   THistoryCallback HistoryCallback, TOrderChangeCallback OrderChangeCallback,
                   TAccountCallback AccountCallback, TTradeCallback TradeCallback,
                   TDailyCallback DailyCallback, TPriceBookCallback PriceBookCallback,
                   TOfferBookCallback OfferBookCallback, THistoryTradeCallback HistoryTradeCallback,
                   TProgressCallback ProgressCallback, TTinyBookCallback TinyBookCallback);
/* The same for market data alone. Functions that need order routing answer BX_MARKET_ONLY, some of the older
 * ones BX_NOT_INITIALIZED or BX_INVALID_ARGS. */
KESTRO_API int32_t KCALL DLLInitializeMarketLogin(
    const char16_t *pwcUser, const char16_t *pwcPassword, TStateCallback StateCallback,
    TTradeCallback TradeCallback, TDailyCallback DailyCallback, TPriceBookCallback PriceBookCallback,
    TOfferBookCallback OfferBookCallback, THistoryTradeCallback HistoryTradeCallback,
    TProgressCallback ProgressCallback, TTinyBookCallback TinyBookCallback);
/* Starts the library without a login, and none can follow: to see whether it runs on a machine. */
KESTRO_API int32_t KCALL InitializeCustom(TStateCallback StateCallback);
/* Ends the session: reports the states (0, 1), (1, 0) and (2, 0) on the calling thread, then waits for every
 * thread of the library. What was accepted leaves first; a server that doesn't take it holds the end up for
 * some seconds. Hold no lock that your callbacks need. They still tell what became of the last orders, and
 * from inside them functions that read still answer; all others return BX_NOT_INITIALIZED by then. Called
 * from a callback it changes nothing and returns BX_INTERNAL_ERROR. Afterwards a new session may start, with
 * its callbacks set again.
 *
 * "Cancel all, then end" is safe while the server answers: the end waits for that, however long it takes, as
 * long as less than 3 s pass between two answers. What a server that is silent for longer has not read by
 * then can be lost, cancellations too. So an order may still be open unless the last status that was told of
 * it is one of those that are over (see TConnectorOrder). The next session's EnumerateAllOrders knows. */
KESTRO_API int32_t KCALL DLLFinalize(void);

/* ---- Market data ---- */

/* Assets are named by ticker and exchange: u"PETR4", u"B". A ticker has at most 10 characters, an exchange at
 * most one; letter case does not matter. BX_NOT_INITIALIZED comes before the library has started,
 * BX_INTERNAL_ERROR before everything is ready, as the callback of SetInitializedAfterLoginCallback tells.
 *
 * BX_OK means that the server is being asked. What you have subscribed is asked for again after each lost
 * connection. A ticker that the server refuses is told by the invalid-ticker callback, and so is one of an
 * exchange that your login does not have. One that the server does not know is then answered with
 * BX_INVALID_TICKER: for the rest of the day, or until the library has logged in to that server anew and
 * asked again for what you have subscribed. While the server is silent no callback comes; the log tells why.
 *
 * These functions never wait, and may be called from callbacks too. */

/* Trades, the best offers, the day's values, the trading state and theoretical prices of an asset. The first
 * thing to come is what is known of the day so far. Trades that were made while the connection was lost don't
 * come by themselves: GetHistoryTrades has them. */
KESTRO_API int32_t KCALL SubscribeTicker(const char16_t *pwcTicker, const char16_t *pwcExchange);
/* Called from a callback, this ends the asset's trades and values at once. Called from another thread, the
 * callback that is about to begin may still come. The same holds for the books. */
KESTRO_API int32_t KCALL UnsubscribeTicker(const char16_t *pwcTicker, const char16_t *pwcExchange);
/* The book by prices: first the whole, then its changes. */
KESTRO_API int32_t KCALL SubscribePriceBook(const char16_t *pwcTicker, const char16_t *pwcExchange);
KESTRO_API int32_t KCALL UnsubscribePriceBook(const char16_t *pwcTicker, const char16_t *pwcExchange);
/* The book by offers: first the whole, then its changes. */
KESTRO_API int32_t KCALL SubscribeOfferBook(const char16_t *pwcTicker, const char16_t *pwcExchange);
KESTRO_API int32_t KCALL UnsubscribeOfferBook(const char16_t *pwcTicker, const char16_t *pwcExchange);
/* The corporate events of an asset, each once. Set one of the adjust-history callbacks first, else the answer
 * is BX_NOT_INITIALIZED. */
KESTRO_API int32_t KCALL SubscribeAdjustHistory(const char16_t *pwcTicker, const char16_t *pwcExchange);
KESTRO_API int32_t KCALL UnsubscribeAdjustHistory(const char16_t *pwcTicker, const char16_t *pwcExchange);

/* All trades from one moment to another, the oldest first, for the history-trade callbacks; the progress
 * callback tells how far the request has come, and 100 once they have all been handed over. Dates are
 * u"18/12/2026" or u"18/12/2026 09:05:07"; without a time they mean midnight, so that from a day to the same
 * day there is nothing. Tickers that begin with WIN or WDO give less than 10 days at a time. Several requests
 * for one ticker may be answered in another order, each whole and followed by its 100. */
KESTRO_API int32_t KCALL GetHistoryTrades(const char16_t *pwcTicker, const char16_t *pwcExchange,
                                          const char16_t *dtDateStart, const char16_t *dtDateEnd);
/* The same from one trade to another: the numbers tell trades of the same time apart. */
KESTRO_API int32_t KCALL GetSerieHistory(const char16_t *pwcTicker, const char16_t *pwcExchange,
                                         const char16_t *dtDateStart, const char16_t *dtDateEnd,
                                         uint32_t nTradeNumberStart, uint32_t nTradeNumberEnd);
/* The reference data of an asset, once, for the asset-list callbacks. Set one of them first, else the answer
 * is BX_NOT_INITIALIZED. */
KESTRO_API int32_t KCALL RequestTickerInfo(const char16_t *pwcTicker, const char16_t *pwcExchange);
/* The last close before today, by the server's clock: after midnight that of the session just ended. 0 for an
 * asset that was never traded. Adjusted for corporate events unless bAdjusted is 0; for those that take
 * effect today once the server has told the closes of the new day, which may be with its first trade.
 * BX_WAITING_SERVER until the server has told a close: ask again a little later. */
KESTRO_API int32_t KCALL GetLastDailyClose(const char16_t *pwcTicker, const char16_t *pwcExchange,
                                           double *pClose, int32_t bAdjusted);

/* The values of a trade, inside the callback that passed its handle. Set Version to 0. */
KESTRO_API int32_t KCALL TranslateTrade(void *a_pTrade, TConnectorTrade *a_Trade);

/* The brokerage firm behind an agent id; the id itself as text when it is not known, and u"Not_Initialized"
 * before the first accepted login. The texts stay valid; never free them. */
KESTRO_API const char16_t *KCALL GetAgentNameByID(int32_t nID);
KESTRO_API const char16_t *KCALL GetAgentShortNameByID(int32_t nID);

/* The time of the market-data server, as far as it is known, in its own time zone: days since 30/12/1899 with
 * the time as their fraction, and its parts. Until a server has told its time, a moment after state (1, 4) or
 * (2, 4), it is this computer's, in this computer's time zone: take no day from it before. */
KESTRO_API int32_t KCALL GetServerClock(double *dtDate, int32_t *nYear, int32_t *nMonth, int32_t *nDay,
                                        int32_t *nHour, int32_t *nMin, int32_t *nSec, int32_t *nMilisec);

/* ---- Orders ---- */

/* These functions check a request, hand it to the connection and return; they never wait for the server. You
 * may call them from any thread, also inside a callback, and hold a lock that your callbacks need.
 *
 * They need an account of a broker that is ready for orders: the state callback says (1, 5), and GetAccount
 * lists the accounts. On a new machine these come a moment after the state: wait until GetAccountCount is
 * positive. broker is the broker's id as text, account the id of the account. The order password
 * goes to the broker as a digest; the broker decides whether it is right, and the answer comes as state (0,
 * 0) or (0, 2). Mind that it is the third argument of some functions and the fourth or fifth of others.
 *
 * A function that sends an order returns its local id, which is positive. The order callbacks carry the same
 * id, and the first may come before the function has returned. The order keeps it in later sessions too, and
 * no other gets the same. A negative answer is one of the BX codes: nothing was sent.
 *
 * BX_INVALID_ARGS stands for most refusals by the library's own checks: an unknown account, a broker that
 * isn't ready, a price that is none, an order type that the broker doesn't offer, no position to close. The
 * routing-result callback and the log have the reason, as a text for your user. What the server or the
 * exchange refuses comes to the order callbacks, as status 204 or 8 with the reason as TextMessage.
 *
 * Prices are those of the exchange. One between two ticks is cut to the tick below, but for the first order
 * in an asset that you have not subscribed, whose ticks are not known yet. A market order takes the price
 * that it finds; a stop-limit order is sent to the book at price once a trade reaches stopPrice. Orders are
 * valid for the day; one that closes a position stays until it is cancelled, where the broker offers that.
 *
 * Quantities are shares or contracts. Coins are counted in steps of the broker, usually 0.00000001, by orders
 * and positions: an order for 1 is the smallest part of a coin. Ticker information, trades and books count
 * them in the asset's own step.
 *
 * An order that has left stays at the exchange when the connection or the program ends. It is never sent a
 * second time. After a reconnection the order callbacks tell what became of it meanwhile, on the next day
 * too. One that the server knows nothing of a minute after it was sent gets status 204: whether to send
 * another is up to you. One whose time is over and that the server lists no more gets status 12. */
KESTRO_API int64_t KCALL SendBuyOrder(const char16_t *account, const char16_t *broker,
                                      const char16_t *password, const char16_t *ticker,
                                      const char16_t *exchange, double price, int32_t quantity);
KESTRO_API int64_t KCALL SendSellOrder(const char16_t *account, const char16_t *broker,
                                       const char16_t *password, const char16_t *ticker,
                                       const char16_t *exchange, double price, int32_t quantity);
KESTRO_API int64_t KCALL SendStopBuyOrder(const char16_t *account, const char16_t *broker,
                                          const char16_t *password, const char16_t *ticker,
                                          const char16_t *exchange, double price, double stopPrice,
                                          int32_t quantity);
KESTRO_API int64_t KCALL SendStopSellOrder(const char16_t *account, const char16_t *broker,
                                           const char16_t *password, const char16_t *ticker,
                                           const char16_t *exchange, double price, double stopPrice,
                                           int32_t quantity);
KESTRO_API int64_t KCALL SendMarketBuyOrder(const char16_t *account, const char16_t *broker,
                                            const char16_t *password, const char16_t *ticker,
                                            const char16_t *exchange, int32_t quantity);
KESTRO_API int64_t KCALL SendMarketSellOrder(const char16_t *account, const char16_t *broker,
                                             const char16_t *password, const char16_t *ticker,
                                             const char16_t *exchange, int32_t quantity);
/* Any of these orders, for sub-accounts too. BX_NOT_FOUND: there is no such account; BX_NO_PASSWORD: the
 * password is blank; BX_OUT_OF_RANGE: a type or side that the record's version doesn't have. */
KESTRO_API int64_t KCALL SendOrder(const TConnectorSendOrder *order);

/* Whether new orders and orders that close a position are day trades, where the broker offers that. Off at
 * the start of a session. */
KESTRO_API int32_t KCALL SetDayTrade(int32_t on);

/* Asks for another price and quantity of an order; the rest stays as it is. BX_OK means that the request has
 * left: the order callbacks tell whether the exchange took it. If not, the order is as it was before, with
 * the reason as TextMessage. clOrdID is the id that the routing server gave the order. For a stop order price
 * is the new stop price, and the limit keeps its distance to it. For an account that there is not this
 * function, SendCancelOrder and SendCancelAllOrders answer BX_NOT_INITIALIZED. */
KESTRO_API int32_t KCALL SendChangeOrder(const char16_t *account, const char16_t *broker,
                                         const char16_t *password, const char16_t *clOrdID, double price,
                                         int32_t quantity);
/* The same with both prices as you give them. Finds the order by its local id too. */
KESTRO_API int32_t KCALL SendChangeOrderV2(const TConnectorChangeOrder *change);

/* Ask for the cancellation of one order, of those of an account in one asset, or of all of an account. BX_OK
 * means that the requests have left; orders that were filled meanwhile stay filled. BX_INVALID_ARGS: there is
 * nothing to cancel, or the request was refused, as while the connection is lost. Then orders stay open, and
 * the routing-result callback tells why.
 *
 * An order can't be cancelled while it has no answer yet, or its last change has none. The functions for
 * several orders answer BX_OK for it all the same, and cancel it as soon as the answer comes; where that
 * can't be done then, the order callbacks tell of the order, with the reason as TextMessage, and it stays
 * open. Those for one order refuse the request: try again once the order callbacks have told of the order. */
KESTRO_API int32_t KCALL SendCancelOrder(const char16_t *account, const char16_t *broker,
                                         const char16_t *clOrdID, const char16_t *password);
KESTRO_API int32_t KCALL SendCancelOrderV2(const TConnectorCancelOrder *cancel);
KESTRO_API int32_t KCALL SendCancelOrders(const char16_t *account, const char16_t *broker,
                                          const char16_t *password, const char16_t *ticker,
                                          const char16_t *exchange);
KESTRO_API int32_t KCALL SendCancelOrdersV2(const TConnectorCancelOrders *cancel);
KESTRO_API int32_t KCALL SendCancelAllOrders(const char16_t *account, const char16_t *broker,
                                             const char16_t *password);
KESTRO_API int32_t KCALL SendCancelAllOrdersV2(const TConnectorCancelAllOrders *cancel);

/* Closes the position of an account in an asset with an order of the opposite side, and returns that order's
 * local id. While such an order works a second one is refused, and any in the moment after a login until the
 * server has told what is held. An account holds what its sub-accounts hold, too: what an order of one closes
 * is left out when the other is closed. Two programs that close the same position at the same moment sell it
 * twice, which no client can prevent. Other orders stay as they are: cancel a stop that protected the
 * position, or it opens a new one.
 *
 * At the market's price that is a market order. Where the broker has none, and in an auction, it is a limit
 * order so far from the last price that it should be filled at once, and refused while no price is known. */
KESTRO_API int64_t KCALL SendZeroPosition(const char16_t *account, const char16_t *broker,
                                          const char16_t *ticker, const char16_t *exchange,
                                          const char16_t *password, double price);
KESTRO_API int64_t KCALL SendZeroPositionAtMarket(const char16_t *account, const char16_t *broker,
                                                  const char16_t *ticker, const char16_t *exchange,
                                                  const char16_t *password);
KESTRO_API int64_t KCALL SendZeroPositionV2(const TConnectorZeroPosition *zero);

/* ---- Accounts and positions ---- */

/* Calls the account callback once for each account, on this thread, before it returns. BX_NOT_FOUND: there is
 * none yet. */
KESTRO_API int32_t KCALL GetAccount(void);

KESTRO_API int32_t KCALL GetAccountCount(void);
/* Fills count elements of your array from startDest on with the accounts from startSource on, and returns how
 * many there were. Set the Version of each element to 0. */
KESTRO_API int32_t KCALL GetAccounts(int32_t startSource, int32_t startDest, int32_t count,
                                     TConnectorAccountIdentifierOut *array);
KESTRO_API int32_t KCALL GetAccountDetails(TConnectorAccountDetails *details);
KESTRO_API int32_t KCALL GetSubAccountCount(const TConnectorAccountIdentifier *master);
KESTRO_API int32_t KCALL GetSubAccounts(const TConnectorAccountIdentifier *master, int32_t startSource,
                                        int32_t startDest, int32_t count,
                                        TConnectorAccountIdentifierOut *array);

/* The position of an account in an asset; BX_NOT_FOUND without one, and until the server has told of it after
 * the login. The account callback tells of each change. A fill is told before the position that contains it;
 * SendZeroPosition counts both. */
KESTRO_API int32_t KCALL GetPositionV2(TConnectorTradingAccountPosition *position);
/* The same, of the day, as a packed block that you give back with FreePointer: int32 number of positions (0
 * or 1), int32 size in bytes, int32 broker; account, holder and ticker, each as uint16 length and bytes
 * (Windows-1252); int32 open quantity, double average price, double average price and int32 quantity of the
 * day's sells, the same of its buys; int32 quantities D+1, D+2, D+3, blocked, pending, allocated,
 * provisioned, in custody, available; uint8 side. Null when an argument is wrong. */
KESTRO_API void *KCALL GetPosition(const char16_t *account, const char16_t *broker, const char16_t *ticker,
                                   const char16_t *exchange);

/* ---- Orders that there are ---- */

/* What earlier sessions and other programs have sent is known once the history of the account has come, a
 * moment after state (1, 5). Don't conclude from a list without an order that there is none before
 * HasOrdersInInterval has answered BX_OK for today.
 *
 * On a new day open orders stay; those that are over, filled ones too, leave. GetOrder, GetOrderKestroID and
 * GetOrderDetails refuse them until you have asked for their day and HasOrdersInInterval answers BX_OK for
 * it. The day is that of GetServerClock. At coin brokers it is that of universal time, in which their orders
 * are dated. */

/* Calls the order-change callbacks for one order, on this thread, before it returns. */
KESTRO_API int32_t KCALL GetOrder(const char16_t *clOrdID);
KESTRO_API int32_t KCALL GetOrderKestroID(int64_t localOrderID);
/* The order with the ids in OrderID. Brokers may give the same ClOrderID: its local id, as the order callback
 * carries it, or broker and account in AccountID then tell which one you mean. */
KESTRO_API int32_t KCALL GetOrderDetails(TConnectorOrderOut *details);

/* Calls the history callbacks for each order of the days from startDate to endDate (dd/mm/yyyy), on this
 * thread. BX_WAITING_SERVER: some days are being fetched; ask again after the order-history callback. */
KESTRO_API int32_t KCALL GetOrders(const char16_t *account, const char16_t *broker, const char16_t *startDate,
                                   const char16_t *endDate);

/* Whether all orders of these days are there: BX_OK, or BX_WAITING_SERVER while they are being fetched. A
 * start of all zeros means twelve months ago; the end may not lie in the future: GetServerClock tells the
 * latest, at coin brokers the universal time. */
KESTRO_API int32_t KCALL HasOrdersInInterval(const TConnectorAccountIdentifier *account,
                                             const SYSTEMTIME *start, const SYSTEMTIME *end);
/* Calls the procedure for each order that was sent or ended between these moments, or is open at the end, on
 * this thread, until it returns 0. An end without a time is the midnight before its day. With another
 * recordVersion than 0 only the ids are filled. Name a sub-account to see its orders alone. */
KESTRO_API int32_t KCALL EnumerateOrdersByInterval(const TConnectorAccountIdentifier *account,
                                                   uint8_t recordVersion, const SYSTEMTIME *start,
                                                   const SYSTEMTIME *end, intptr_t param,
                                                   TConnectorEnumerateOrdersProc procedure);
/* The same for all orders that are there, today's first. */
KESTRO_API int32_t KCALL EnumerateAllOrders(const TConnectorAccountIdentifier *account, uint8_t recordVersion,
                                            intptr_t param, TConnectorEnumerateOrdersProc procedure);

/* ---- Settings ---- */

/* The market-data server of the next session, in place of the library's own choice. An empty server undoes
 * it; with a port that is none (1 to 65535) nothing changes and the answer is BX_INVALID_ARGS. */
KESTRO_API int32_t KCALL SetServerAndPort(const char16_t *pwcServer, const char16_t *pwcPort);
/* The same for order routing. Null stands for the staging server that the settings name, if any. */
KESTRO_API int32_t KCALL SetServerAndPortRoteamento(const char16_t *pwcServer, const char16_t *pwcPort);
/* Whether the logs of the running session hold all details; 0 leaves some out. */
KESTRO_API int32_t KCALL SetEnabledLogToDebug(int32_t bEnabled);
/* Whether the running session wants order histories. Remembered, but nothing heeds it yet. */
KESTRO_API int32_t KCALL SetEnabledHistOrder(int32_t bEnabled);

/* ---- Memory and diagnosis ---- */

/* Gives back a block that the library handed to you, such as the array of a book. Null is allowed; the size
 * is not used. Returns 0. */
KESTRO_API int32_t KCALL FreePointer(void *pBlock, int32_t nSize);
/* Where in the library a code address lies. Valid until the same thread asks again. */
KESTRO_API const char16_t *KCALL GetLocationInfo(void *pCodeAddress);

/* ---- Callback setters ---- */

/* Each replaces one callback; null switches it off. They need a session: before one starts, and after
 * DLLFinalize, they answer BX_NOT_INITIALIZED. The old callback may still be called once. That of
 * SetInitializedAfterLoginCallback is called after each accepted login, and once when it is set later. */
KESTRO_API int32_t KCALL SetStateCallback(TStateCallback Callback);
KESTRO_API int32_t KCALL SetInitializedAfterLoginCallback(TCallback Callback);

KESTRO_API int32_t KCALL SetAssetListCallback(TAssetListCallback Callback);
KESTRO_API int32_t KCALL SetAssetListInfoCallback(TAssetListInfoCallback Callback);
KESTRO_API int32_t KCALL SetAssetListInfoCallbackV2(TAssetListInfoCallbackV2 Callback);
KESTRO_API int32_t KCALL SetInvalidTickerCallback(TInvalidTickerCallback Callback);

KESTRO_API int32_t KCALL SetTradeCallback(TTradeCallback Callback);
KESTRO_API int32_t KCALL SetTradeCallbackV2(TConnectorTradeCallback Callback);
KESTRO_API int32_t KCALL SetHistoryTradeCallback(THistoryTradeCallback Callback);
KESTRO_API int32_t KCALL SetHistoryTradeCallbackV2(TConnectorTradeCallback Callback);
KESTRO_API int32_t KCALL SetDailyCallback(TDailyCallback Callback);
KESTRO_API int32_t KCALL SetTheoreticalPriceCallback(TTheoreticalPriceCallback Callback);
KESTRO_API int32_t KCALL SetChangeCotationCallback(TChangeCotation Callback);
KESTRO_API int32_t KCALL SetChangeStateTickerCallback(TChangeStateTicker Callback);
KESTRO_API int32_t KCALL SetSerieProgressCallback(TProgressCallback Callback);
KESTRO_API int32_t KCALL SetAdjustHistoryCallback(TAdjustHistoryCallback Callback);
KESTRO_API int32_t KCALL SetAdjustHistoryCallbackV2(TAdjustHistoryCallbackV2 Callback);

KESTRO_API int32_t KCALL SetTinyBookCallback(TTinyBookCallback Callback);
KESTRO_API int32_t KCALL SetOfferBookCallback(TOfferBookCallback Callback);
KESTRO_API int32_t KCALL SetOfferBookCallbackV2(TOfferBookCallbackV2 Callback);
KESTRO_API int32_t KCALL SetPriceBookCallback(TPriceBookCallback Callback);
KESTRO_API int32_t KCALL SetPriceBookCallbackV2(TPriceBookCallbackV2 Callback);

KESTRO_API int32_t KCALL SetAccountCallback(TAccountCallback Callback);
KESTRO_API int32_t KCALL SetHistoryCallback(THistoryCallback Callback);
KESTRO_API int32_t KCALL SetHistoryCallbackV2(THistoryCallbackV2 Callback);
KESTRO_API int32_t KCALL SetOrderChangeCallback(TOrderChangeCallback Callback);
KESTRO_API int32_t KCALL SetOrderChangeCallbackV2(TOrderChangeCallbackV2 Callback);
KESTRO_API int32_t KCALL SetOrderCallback(TConnectorOrderCallback Callback);
KESTRO_API int32_t KCALL SetOrderHistoryCallback(TConnectorAccountCallback Callback);
KESTRO_API int32_t KCALL SetKrellResultCallback(TKrellResultCallback Callback);

/* These two work at any time, outlive DLLFinalize and always return BX_OK. */
KESTRO_API int32_t KCALL SetInitializedCallback(TInitializedCallback Callback);
KESTRO_API int32_t KCALL SetErrorCallback(TErrorCallback Callback);

#ifdef __cplusplus
}
#endif

#endif
