#!/usr/bin/env python3
"""A small host in Python, with nothing but the standard library: logs in and prints the trades of a ticker.

    KESTRO_USER=me@example.com KESTRO_PASSWORD=... python3 host.py libKestroDLL.so PETR4 B -i HOST PORT

HOST and PORT are those of the login server. README.md has other ways to name it.
"""
import atexit
import ctypes
import os
import signal
import sys
from ctypes import CFUNCTYPE, POINTER, Structure, byref, c_double, c_int32, c_int64, c_uint8, c_uint16, c_uint32, c_void_p


def text(value):
    """The library's texts are UTF-16 with a terminating zero."""
    return ctypes.create_string_buffer(value.encode("utf-16-le") + b"\0\0")


class Asset(Structure):
    _fields_ = [("Version", c_uint8), ("Ticker", c_void_p), ("Exchange", c_void_p), ("FeedType", c_uint8)]


class Trade(Structure):
    _fields_ = [("Version", c_uint8), ("Date", c_uint16 * 8), ("Number", c_uint32), ("Price", c_double),
                ("Quantity", c_int64), ("Volume", c_double), ("BuyAgent", c_int32), ("SellAgent", c_int32),
                ("Type", c_uint8)]


StateCallback = CFUNCTYPE(None, c_int32, c_int32)
PlainCallback = CFUNCTYPE(None)
TradeCallback = CFUNCTYPE(None, Asset, c_void_p, c_uint32)


def main():
    library = ctypes.CDLL(sys.argv[1])
    ticker, exchange = text(sys.argv[2]), text(sys.argv[3])
    library.TranslateTrade.argtypes = [c_void_p, POINTER(Trade)]

    # Keep the callbacks: the library calls them for as long as the session lasts.
    @StateCallback
    def on_state(kind, value):
        print(("Login", "Order routing", "Market data")[kind], value, flush=True)

    @PlainCallback
    def on_ready():
        print("Ready.", flush=True)
        library.SubscribeTicker(ticker, exchange)

    @TradeCallback
    def on_trade(_asset, handle, _flags):
        trade = Trade()
        library.TranslateTrade(handle, byref(trade))
        print(f"Trade {trade.Quantity} at {trade.Price:.2f}", flush=True)

    nothing = [None] * 7
    user, password = text(os.environ["KESTRO_USER"]), text(os.environ["KESTRO_PASSWORD"])
    if library.DLLInitializeMarketLogin(user, password, on_state, *nothing) != 0:
        sys.exit("The library could not start.")

    # However the program ends. Python frees callbacks that nobody holds, and the library would call them still.
    @atexit.register
    def finish(_held=(on_state, on_ready, on_trade)):
        library.SetStateCallback(None)  # the last states only say that the session ends
        library.DLLFinalize()

    library.SetInitializedAfterLoginCallback(on_ready)
    library.SetTradeCallbackV2(on_trade)
    signal.sigwait({signal.SIGINT, signal.SIGTERM})


if __name__ == "__main__":
    signal.pthread_sigmask(signal.SIG_BLOCK, {signal.SIGINT, signal.SIGTERM})
    main()
