/*
 * Checks that a call which arrives on the host's thread while that thread waits for the driver
 * gets the same lists as the call it interrupts. The helper answers() hooks the scripted driver at
 * one entry point, posts the same question back to the host's thread from there, and returns the
 * inner and the outer answer for comparison. The tests apply it to tables, to the lists of one
 * table, to connection parameters and to explorer nodes.
 */
#include <tvplatform/thread.h>
#include <tvqe/explorer.h>

#include <functional>
#include <semaphore>

#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

// A host's thread that waits for the driver runs what was posted to it, which may ask for the same.
struct CallsWithinCalls : TablesTest {
  CallsWithinCalls() {
    Owned<DbParameterInfo> parameter;
    setText(parameter->name, u"From");
    Owned<DbIndexInfo> index;
    setText(index->name, u"ById");
    // Orders has exactly one field, one parameter and one index, the count that GiveTheSameLists
    // expects. Both tables share the qualifier sales, so the explorer shows one qualifier with two
    // tables.
    driver->tables = {{u"Orders", {{u"Id", QEInt32sValue}}, {}, 1, {}, {parameter}, {index}, {}, {u"sales"}},
                      {u"Lines", {{u"No", QEInt32sValue}}, {}, 1, {}, {}, {}, {}, {u"sales"}}};
    driver->connectionParameters = {parameter};
  }

  // What `ask` answers, and before, in the middle of that, during the driver's call.
  template <class Ask>
  auto answers(std::string_view entryPoint, const Ask& ask) {
    decltype(ask()) inner{};
    std::binary_semaphore hasBegun{0};
    bool isFirst = true;
    driver->onCall = [&, host = currentThreadId()](std::string_view called) {
      // The name is compared first, so isFirst is used up only at the chosen entry point. The
      // inner call may reach it too and then passes without posting again.
      if (called != entryPoint || !std::exchange(isFirst, false)) return;
      ASSERT_TRUE(postToThread(host, [&] {
        // The driver blocks in acquire() until this release. An inner question that needs the
        // driver would otherwise wait forever.
        hasBegun.release();
        inner = ask();
      }));
      hasBegun.acquire();
    };
    auto outer = ask();
    // The callback refers to locals of this function and has to go before they do.
    driver->onCall = nullptr;
    EXPECT_FALSE(isFirst) << entryPoint;
    return std::pair(inner, outer);
  }
};

TEST_F(CallsWithinCalls, ListTablesOnce) {
  for (const char* entryPoint : {"DbFetchTableList", "DbCheckValidAlias"}) {
    for (const bool innerTakesOne : {false, true}) {
      SCOPED_TRACE(testing::Message() << entryPoint << innerTakesOne);
      tables()->Refresh();
      bool isInner = false;
      answers(entryPoint, [&] {
        // The outer call runs first and finds false; the one within it finds true and may look up
        // a single table.
        if (std::exchange(isInner, true) && innerTakesOne) return table(u"Lines") != nullptr;
        return names(tables()).size() == 2;
      });
      EXPECT_EQ(names(tables()).size(), 2u);
    }
  }
  for (const char* entryPoint : {"DbFetchTableInfoEx", "DbCheckValidAlias"}) {
    SCOPED_TRACE(entryPoint);
    tables()->Refresh();
    const auto [inner, outer] = answers(entryPoint, [&] { return table(u"Lines"); });
    EXPECT_TRUE(inner);
    EXPECT_EQ(inner, outer);
    EXPECT_EQ(names(tables()).size(), 2u);
  }
}

// Else what the inner call was given would belong to nothing.
TEST_F(CallsWithinCalls, GiveTheSameLists) {
  const auto orders = table(u"Orders");
  const auto expectSame = [&](const char* entryPoint, const auto& owner, auto getter) {
    SCOPED_TRACE(entryPoint);
    const auto [inner, outer] = answers(entryPoint, [&] { return ask(owner.get(), getter); });
    EXPECT_EQ(inner, outer);
    EXPECT_EQ(ask(inner.get(), &std::remove_cvref_t<decltype(*inner.get())>::get_Count), 1);
  };
  expectSame("DbFetchTableFields", orders, &IQETable::get_Fields);
  expectSame("DbFetchTableParameters", orders, &IQETable::get_Parameters);
  expectSame("DbFetchTableIndexes", orders, &IQETable::get_Indexes);
  expectSame("DbGetConnectionParameters", connection, &IQEConnection::get_ConnectionParameters);
}

TEST_F(CallsWithinCalls, ListNodesOnce) {
  const auto explorer = ask(session.get(), &IQESession::get_DatabaseExplorer);
  auto node = ask(explorer.get(), &IQEExplorer::get_CurrentConnections);
  const auto children = [&] { return ask(node.get(), &IQEExplorerNode::get_ChildNodes); };
  node = itemsOf<IQEExplorerNode>(children().get())[0];
  for (const std::int32_t expected : {1, 2}) {  // the connection's one qualifier, and that one's tables
    const auto [inner, outer] = answers("DbFetchTableList", children);
    EXPECT_EQ(inner, outer);
    ASSERT_EQ(ask(outer.get(), &IQEExplorerNodes::get_Count), expected);
    node = itemsOf<IQEExplorerNode>(outer.get())[0];
  }
}

}  // namespace
}  // namespace tv
