#!/usr/bin/env python3
"""A small trader in Python, with nothing but the standard library: buys, reads its position, cancels an order, and
loses sight of one for a while.

    KESTRO_USER=me@example.com KESTRO_PASSWORD=... KESTRO_ORDER_PASSWORD=... \\
        python3 trader.py libKestroDLL.so -i HOST PORT

It sends real orders to whatever server it logs in to: "scripts/demo trader python" has one to practise with.
trader.c does the same with the functions that take records.
"""
import atexit
import ctypes
import os
import queue
import struct
import sys
import threading
import time
from ctypes import CFUNCTYPE, Structure, c_double, c_int32, c_int64, c_void_p


def text(value):
    """The library's texts are UTF-16 with a terminating zero."""
    return ctypes.create_string_buffer(value.encode("utf-16-le") + b"\0\0")


def read(pointer):
    size = 0
    while ctypes.string_at(pointer + size, 2) != b"\0\0":
        size += 2
    return ctypes.string_at(pointer, size).decode("utf-16-le")


class Asset(Structure):
    _pack_ = 1
    _fields_ = [("Ticker", c_void_p), ("Exchange", c_void_p), ("Feed", c_int32)]


StateCallback = CFUNCTYPE(None, c_int32, c_int32)
AccountCallback = CFUNCTYPE(None, c_int32, c_void_p, c_void_p, c_void_p)
# Asset; broker, quantity, traded, open, side; price, stop price, average price; local id; type, account, holder, id at
# the server, status, date, message.
OrderCallback = CFUNCTYPE(None, Asset, *[c_int32] * 5, *[c_double] * 3, c_int64, *[c_void_p] * 7)

ready = threading.Event()  # a broker takes orders
accounts = []
reports = queue.Queue()  # of orders: the library's thread only hands them over


# The library calls these for as long as the session lasts.
@StateCallback
def on_state(kind, value):
    if kind == 0 and value != 0:
        print(f"The login or the order password was refused ({value}).", flush=True)
        os._exit(1)
    if kind == 1 and value == 5 and not ready.is_set():
        print("Ready for orders.", flush=True)
        ready.set()
    elif kind == 1 and value == 0 and ready.is_set():
        print("The connection for orders is lost.", flush=True)
        ready.clear()


@AccountCallback
def on_account(broker, _name, account, holder):
    accounts.append((broker, read(account), read(holder)))


@OrderCallback
def on_order(*values):
    reports.put((values[9], read(values[14]), read(values[13]), read(values[16])))


def main():
    library = ctypes.CDLL(sys.argv[1])
    library.SendBuyOrder.argtypes = [c_void_p] * 5 + [c_double, c_int32]
    library.SendBuyOrder.restype = c_int64
    library.GetPosition.restype = c_void_p
    library.FreePointer.argtypes = [c_void_p, c_int32]
    user, login, password = (text(os.environ[name])
                             for name in ("KESTRO_USER", "KESTRO_PASSWORD", "KESTRO_ORDER_PASSWORD"))
    if library.DLLInitializeLogin(user, login, on_state, *[None] * 10) != 0:
        sys.exit("The library could not start.")

    # However the program ends: Python frees the callbacks, and the library would call them still.
    @atexit.register
    def finish():
        library.SetStateCallback(None)  # the last states only say that the session ends
        library.DLLFinalize()

    library.SetOrderChangeCallback(on_order)
    library.SetAccountCallback(on_account)

    ready.wait()
    while library.GetAccount() != 0:  # calls on_account before it returns
        time.sleep(0.01)
    broker, account, holder = accounts[0]
    print(f"Account {account} of {holder} at broker {broker}", flush=True)
    account, broker = text(account), text(str(broker))
    petr4 = text("PETR4"), text("B")

    def buy(quantity, price):
        print(f"Buying {quantity} PETR4 at {price:.2f}", flush=True)
        order = library.SendBuyOrder(account, broker, password, *petr4, price, quantity)
        if order < 0:
            sys.exit(f"Not sent ({order}).")
        return order

    told = {}  # the last status of each order

    def wait_for(order, wanted):
        """Until the order has this status. Answers its id at the server."""
        while told.get(order) != wanted:
            number, status, server_id, message = reports.get()
            if status == told.get(number) or status == "ClientCreated":  # nothing new, or still on its way
                continue
            told[number] = status
            print(f"Order {number}: {status} {message}".rstrip(), flush=True)
            if status in ("Rejected", "OrderNotCreated"):
                sys.exit(1)
        return server_id

    def position():
        """The open quantity and its average price; the header describes the block."""
        block = library.GetPosition(account, broker, *petr4)
        count, size = struct.unpack("<ii", ctypes.string_at(block, 8))
        content = ctypes.string_at(block, size)
        library.FreePointer(block, size)
        at = 12
        for _ in range(3 * count):  # account, holder and ticker
            at += 2 + struct.unpack_from("<H", content, at)[0]
        return struct.unpack_from("<id", content, at) if count else (0, 0)

    def cancel(order, server_id):
        print("Cancelling it", flush=True)
        if library.SendCancelOrder(account, broker, text(server_id), password) != 0:
            sys.exit("Not sent.")
        wait_for(order, "Canceled")

    wait_for(buy(100, 38.51), "Filled")
    while position()[0] == 0:  # follows the fill
        time.sleep(0.01)
    print("Position: {} at {:.2f}".format(*position()), flush=True)

    order = buy(200, 30.00)  # far below the market: stays open
    cancel(order, wait_for(order, "New"))

    order = buy(300, 30.00)  # the demo's server hangs up before it answers this one
    server_id = wait_for(order, "New")
    ready.wait()
    cancel(order, server_id)


if __name__ == "__main__":
    main()
