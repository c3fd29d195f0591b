#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "routing/client/KrellClientU.h"
#include "routing/manager/ManagerWorld.h"
#include "standin/StandInRouting.h"

// The routing manager, the connection and a server, as they work together in a host.
namespace kestro {
namespace {

using standin::OrderPlan;
using test::RunOnThread;

class TOrderWorld {
 public:
  TOrderWorld() {
    // Milliseconds become days with a fraction: 43,200,000 gives 0.5.
    const double today = static_cast<double>(standin::Now()) / 86'400'000;
    SetServerTimeMarker(MakeServerTimeMarker(DateTimeToServerTime(today), CaptureTimeMarker()));
    standin::TrustTestAuthority();
    // The port can be asked for here because Server, a member, is complete before this body runs.
    // The client is made after the arguments are set.
    platform::SetHostArguments(std::vector<std::string>{"-h", "127.0.0.1", std::to_string(Server.Port())});
    CreateLoginManager();
    g_DataFeeder = &m_Feed;
    m_Feed.Client = std::make_unique<TKrellClient>(0, nullptr, TConnectionMode::cmDefault);
    m_Feed.Client->Start();
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    m_Feed.Client->Login(login);
    // An order sent before the login's orders, account and history are in would race with them.
    World.Settle([&] { return Orders() && World.Account() != nullptr && !World.Host.Histories.empty(); });
  }
  ~TOrderWorld() {
    m_Feed.Client.reset();
    DestroyLoginManager();
  }

  // A refused order yields None: ASSERT_TRUE leaves just the lambda, so the caller goes on. The
  // join keeps the captured locals alive for as long as the thread uses them.
  TLocalOrderID Send(int64_t quantity = 100) {
    SendOrderRec order = World.Order(quantity);
    order.AssetID = {"PETR4", 'B', 0};
    TLocalOrderID id = TLocalOrderID::None;
    std::thread([&] {  // of the host
      // Held until the ID has been read, since the order is still the manager's.
      const TRoutingGuard guard(g_RoutingLock);
      const TRoteamentoOrder* const sent = World.Manager->SendOrder(std::move(order));
      ASSERT_TRUE(sent) << TKestroAPIPersistent::LastRoutingError();
      id = sent->KestroID();
    })
        .join();
    return id;
  }
  // Searches everything the host was told, not just the latest state, so New is still found after
  // Filled.
  bool Heard(TLocalOrderID id, TKrellOrderStatus status) const {
    return std::ranges::any_of(World.Host.Orders, [&](const TOrderValues& order) {
      return order.nKestroID == id && order.Status == status;
    });
  }
  // The sum over the account's orders is that of the server, which has them asked for again otherwise.
  bool KnowsAllOrders() {
    // Two logins need two requests of each kind. Counting earlier would mistake a late one for an
    // answer to the sum sent below.
    World.Settle([&] {  // what each login asks for
      const size_t logins = Server.Logins();
      return Server.ReceivedRequests(4).size() >= logins && Server.ReceivedRequests(7).size() >= logins;
    });
    const size_t histories = Server.ReceivedRequests(4).size(), sums = Server.ReceivedRequests(7).size();
    RoteamentoRequestOrderChecksum(m_Feed, {.nBrokerID = test::kBroker, .strAccountID = "ACC1"});
    World.Settle([&] { return Server.ReceivedRequests(7).size() > sums; });
    // The condition never holds, so this waits the full second in which a further request for the
    // history could arrive.
    test::WaitFor([] { return false; }, std::chrono::seconds(1));
    return Server.ReceivedRequests(4).size() == histories;
  }
  bool Orders() { return World.HasAppliedOrders(); }

  // Declared first, hence destroyed last: the world and the feed go while the server still stands.
  standin::RoutingServer Server;
  test::TManagerWorld World;

 private:
  // Passes the manager's requests on to the client. HasKrellClient is already false while the
  // client is being destroyed, as reset clears the pointer first.
  struct TFeed final : test::TIdleDataFeed {
    bool TellKrell(platform::Message request) override { return Client->Request(std::move(request)); }
    bool HasKrellClient() const override { return Client != nullptr; }
    TConnectionState ConnectionStateChanged(const ConnectionStateRec& rec) override {
      return std::exchange(m_State, rec.csState);
    }
    TConnectionState m_State = TConnectionState::csDisconnected;
    std::unique_ptr<TKrellClient> Client;
  } m_Feed;
};

TEST(OrderServer, FillsWhatAHostSends) {
  RunOnThread([] {
    TOrderWorld road;
    const TLocalOrderID id = road.Send();
    road.World.Settle([&] { return road.Heard(id, TKrellOrderStatus::Filled); });
    EXPECT_TRUE(road.Heard(id, TKrellOrderStatus::New));
    const std::vector<standin::OrderRequest> requests = road.Server.Requests();
    ASSERT_EQ(requests.size(), 1u);
    EXPECT_EQ(requests[0].localId, IdValue(id));
    EXPECT_EQ(requests[0].price, 30);
    EXPECT_EQ(requests[0].ticker, "PETR4");
    // Both reports, New and Filled, went into one order.
    EXPECT_EQ(road.World.Account()->OrdersToday().Count(), 1u);
  });
}

// The line is lost before the server's answer comes. The order is sent once, and the next login tells of it.
TEST(OrderServer, TellsAfterwardsWhatBecameOfAnOrder) {
  RunOnThread([] {
    TOrderWorld road;
    // Has to be planned before the order is sent, as it applies to the next one.
    road.Server.PlanNext({.answer = OrderPlan::DropLine});
    const TLocalOrderID id = road.Send();
    // The constructor's login was the first; the second follows the lost line.
    road.World.Settle([&] { return road.Server.Logins() == 2; });
    road.World.Settle([&] {  // another history, of nothing, may come behind it
      return std::ranges::any_of(road.World.Host.Histories, [&](const std::vector<TOrderValues>& orders) {
        return !orders.empty() && orders[0].nKestroID == id;
      });
    });
    const std::string clOrdId = road.Server.Orders().at(0).clOrdId;
    // Filled only now, so the report has to travel over the new line and still find the order by
    // its local ID.
    road.Server.FillOrder(clOrdId, 100, 30);
    road.World.Settle([&] { return road.Heard(id, TKrellOrderStatus::Filled); });
    EXPECT_EQ(road.Server.Requests().size(), 1u);
    EXPECT_EQ(road.World.Account()->OrdersToday().Count(), 1u);
    EXPECT_TRUE(road.KnowsAllOrders());
  });
}

}  // namespace
}  // namespace kestro
