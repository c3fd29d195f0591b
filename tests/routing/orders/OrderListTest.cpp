#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "OrderAccount.h"
#include "core/KestroDateUtils.h"
#include "routing/orders/OrderListU.h"
#include "routing/orders/OrderSnapshotU.h"

namespace kestro {
namespace {

constexpr TDateTime kMorning = 45'000.5;

KrellOrderRec Report(std::string clOrdID, int64_t localID, int64_t messageID, int64_t second, bool closed) {
  KrellOrderRec report;
  report.AssetID = {"PETR4", 'B', 0};
  report.strClOrdID = std::move(clOrdID);
  report.nKestroID = TLocalOrderID{localID};
  report.nMessageID = TMessageID{messageID};
  report.dtLastUpdate = AddSecondsTo(kMorning, second);
  report.dtCloseDate = closed ? report.dtLastUpdate : 0;
  report.nEventID = second;
  return report;
}

class OrderList : public testing::Test {
 protected:
  TRoteamentoOrder& Add(const KrellOrderRec& report) {
    return m_List.Add(std::make_unique<TRoteamentoOrder>(m_Account, report));
  }
  TRoteamentoOrder& AddLocal(int64_t localID, int64_t messageID) {
    const KrellNewOrderRec request{.nMessageID = TMessageID{messageID},
                                   .nKestroID = TLocalOrderID{localID},
                                   .AssetID = {"PETR4", 'B', 0}};
    return m_List.Add(std::make_unique<TRoteamentoOrder>(m_Account, request, false));
  }
  TRoteamentoOrder* Find(std::string_view clOrdID, int64_t messageID, int64_t localID) {
    return m_List.Find(clOrdID, TMessageID{messageID}, TLocalOrderID{localID});
  }

  test::TOrderAccount m_Account;
  TOrderList m_List;
};

// Ids repeat: each program counts its messages anew each day, and may give a local id that another one gave.
TEST_F(OrderList, FindsTheOrderThatIsMeant) {
  TRoteamentoOrder& old = Add(Report("A", 10, 1, 0, true));
  TRoteamentoOrder& inFlight = AddLocal(20, 1);
  TRoteamentoOrder& foreign = Add(Report("B", -1, 2, 5, false));
  TRoteamentoOrder& unnamed = Add(Report("", -1, 3, 6, false));
  struct {
    const char* clOrdID;
    int64_t messageID, localID;
    TRoteamentoOrder* expected;          // of a report about PETR4
    TRoteamentoOrder* other = expected;  // about an asset that none of these trades
  } const cases[] = {
      {"A", 1, 10, &old},  // a fill of the older order, whose message id is that of the one in flight
      {"A", -1, -1, &old},
      {"A", 1, 20, &old},                // what the server calls A is A
      {"Z", -1, 10, nullptr},            // and what it calls Z is not
      {"N", 1, 20, &inFlight},           // its first report
      {"N", -1, 20, &inFlight},          //
      {"N", 7, 20, &inFlight, nullptr},  // after a change, or of another program
      {"N", 1, -1, nullptr},             // who has no local id was not sent with one
      {"N", 1, 30, nullptr},             // both have a local id, and these differ
      {"N", 3, -1, &unnamed},            //
      {"N", 3, 40, nullptr},             //
      {"", -1, 10, &old},                //
      {"", 2, -1, &foreign},             //
      {"B", 1, 20, &foreign},            //
      {"", -1, -1, nullptr},             //
      {"", 0, 0, nullptr},               // ids that nobody was given
  };
  for (const auto& [clOrdID, messageID, localID, expected, other] : cases) {
    SCOPED_TRACE(testing::Message() << clOrdID << ' ' << messageID << ' ' << localID);
    KrellOrderRec report = Report(clOrdID, localID, messageID, 9, false);
    EXPECT_EQ(m_List.Find(report), expected);
    report.AssetID.strTicker = "VALE3";
    EXPECT_EQ(m_List.Find(report), other);
  }
  // What was over before that order began cannot be it.
  KrellOrderRec later = Report("", 10, -1, 9, false);
  later.dtCreationDate = kMorning + 1;
  EXPECT_EQ(m_List.Find(later), nullptr);
  later.strClOrdID = "A";
  EXPECT_EQ(m_List.Find(later), &old);
}

// Against a plain list that is sorted and summed up anew each time.
TEST_F(OrderList, StaysInOrderWhateverHappens) {
  std::mt19937 random(1);
  const auto pick = [&](int64_t below) {
    return static_cast<int64_t>(random() % static_cast<uint32_t>(below));
  };
  std::vector<TRoteamentoOrder*> model;  // as it should stand
  const auto place = [&](TRoteamentoOrder* order) {
    std::erase(model, order);
    const auto mayFollow = [&](const TRoteamentoOrder* before) {
      return order->IsClosed() == before->IsClosed() ? order->LastUpdate() >= before->LastUpdate()
                                                     : !order->IsClosed();
    };
    auto at = model.end();
    while (at != model.begin() && !mayFollow(*(at - 1))) --at;
    model.insert(at, order);
  };
  int64_t lastID = 0;
  for (int step = 0; step < 5'000; ++step) {
    const int64_t action = pick(10);
    if (model.empty() || action < 3) {
      ++lastID;
      place(action == 0
                ? &AddLocal(lastID, lastID)
                : &Add(Report("C" + std::to_string(lastID), lastID, lastID, pick(3'000), pick(2) == 0)));
    } else if (action < 9) {
      TRoteamentoOrder* const order = model[static_cast<size_t>(pick(static_cast<int64_t>(model.size())))];
      const std::string id = order->ClOrdID().empty() ? "L" + IdToStr(order->KestroID()) : order->ClOrdID();
      TOrderList::Update(*order, [&] {
        if (pick(4) == 0) {
          order->AddCancel(TMessageID{++lastID});
        } else {
          order->UpdateOrder(Report(id, IdValue(order->KestroID()), lastID, pick(3'000), pick(2) == 0));
        }
      });
      place(order);
    } else {
      TRoteamentoOrder* const order = model[static_cast<size_t>(pick(static_cast<int64_t>(model.size())))];
      std::erase(model, order);
      TOrderList::Remove(*order);
    }
    if (step % 50 != 0) continue;
    std::vector<TRoteamentoOrder*> orders;
    uint32_t checksum = 0;
    for (TRoteamentoOrder& order : m_List.Orders()) {
      orders.push_back(&order);
      checksum += order.Checksum();
      ASSERT_EQ(Find(order.ClOrdID(), -1, IdValue(order.KestroID())), &order);
    }
    ASSERT_EQ(orders, model) << step;
    ASSERT_EQ(m_List.Checksum(), checksum);
    ASSERT_EQ(m_List.UnansweredCount(),
              static_cast<size_t>(std::ranges::count_if(model, &TRoteamentoOrder::IsUnanswered)));
    ASSERT_EQ(std::ranges::distance(m_List.OpenOrders()),
              std::ranges::count_if(model, [](const auto* order) { return !order->IsClosed(); }));
  }
}

// What happens between two of its steps: orders end, which puts them before the open ones, or come, or go.
TEST_F(OrderList, IsCopiedAsItWasThoughOthersChangeItMeanwhile) {
  std::mt19937 random(2);
  int64_t lastID = 0;
  const auto add = [&] {
    const int64_t id = ++lastID;
    Add(Report("C" + std::to_string(id), id, id, static_cast<int64_t>(random() % 100), random() % 2 == 0));
  };
  const auto change = [&] {
    const int64_t id = lastID - static_cast<int64_t>(random() % 30);
    TRoteamentoOrder* const order = Find("", -1, id);
    if (random() % 3 == 0) {
      add();
    } else if (order && random() % 4 == 0) {
      TOrderList::Remove(*order);
    } else if (order) {
      KrellOrderRec report = Report(order->ClOrdID(), id, id, 200 + lastID, random() % 2 == 0);
      report.nQtd = order->Qtd() + 1;
      TOrderList::Update(*order, [&] { order->UpdateOrder(report); });
    }
  };
  using TLine = std::pair<std::string, int64_t>;
  for (int round = 0; round < 100; ++round) {
    m_List.Clear();
    for (int i = 0; i < 20; ++i) add();
    std::vector<TLine> expected, copied;
    for (const TRoteamentoOrder& order : m_List.Orders()) expected.emplace_back(order.ClOrdID(), order.Qtd());
    TOrderSnapshot snapshot({&m_List});
    while (snapshot.CopyNext()) {
      if (random() % 2 == 0) change();
    }
    for (const TOrderValues& order : snapshot.TakeOrders()) copied.emplace_back(order.strClOrdID, order.nQtd);
    ASSERT_EQ(copied, expected) << round;
  }
  TOrderSnapshot lost({&m_List});
  EXPECT_TRUE(lost.CopyNext());
  m_List.Clear();
  EXPECT_FALSE(lost.CopyNext());
  EXPECT_TRUE(lost.IsLost());
}

}  // namespace
}  // namespace kestro
