#include <gtest/gtest.h>
#include <memory>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_query.h"
#include "simulator/host/testbed.h"

namespace mmd::dxx_services_test {
namespace {

using Table = DxxFunctionTable;

TEST(Direct3D11EventList, ReturnsTheFullCountWhenTheRecordHoldsFewerEvents) {
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    constexpr uint32_t kSizeForFour = 24, kUnchanged = 9;  // size and count come before the events
    DxxEventList list{.size = kSizeForFour,
                      .events = {kUnchanged, kUnchanged, kUnchanged, kUnchanged, kUnchanged}};
    EXPECT_EQ(device.Call(&Table::GetSupportedEvents, nullptr, &list), 0u);
    EXPECT_EQ(list.size, kSizeForFour);
    EXPECT_EQ(list.count, 5u);
    EXPECT_EQ(list.events, (std::array{1u, 2u, 5u, 6u, kUnchanged}))
        << "the record has no space for the fifth";
}

/// One more query is begun than there are slots. `EndQuery` returns how many other queries still run, or 0 if
/// the query hasn't begun.
TEST(Direct3D11Queries, AreRefusedWhileAllSlotsAreInUse) {
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    QuerySlots& slots = device.Library()->Get<QuerySlots>();
    std::vector<Ticket> queries;
    for (size_t i = 0; i <= QuerySlots::kSlots; ++i) {
        queries.push_back(device.Library()->Hosted().Add(std::make_unique<DxxQuery>(slots)));
        device.Call(&Table::BeginQuery, queries.back());
    }
    uint32_t isDone = 7;  // not an answer
    // Succeeds, and sets `isDone`, only for a query that has ended.
    const auto ask = [&](Ticket query) {
        const DxxQueryData data{.query = query, .result = &isDone};
        return device.Call(&Table::GetQueryData, &data, nullptr);
    };
    EXPECT_NE(ask(queries[0]), 0u) << "it still runs";
    EXPECT_EQ(device.Call(&Table::EndQuery, queries.back()), 0u) << "one too many: it never began";
    EXPECT_EQ(device.Call(&Table::EndQuery, queries[0]), QuerySlots::kSlots - 1);
    EXPECT_EQ(device.Call(&Table::EndQuery, queries[0]), 0u) << "a second time";
    EXPECT_EQ(ask(queries[0]), 0u);
    EXPECT_EQ(isDone, 1u);
    device.Call(&Table::DestroyQuery, queries[0]);
    device.Call(&Table::BeginQuery, queries.back());
    EXPECT_EQ(device.Call(&Table::EndQuery, queries.back()), QuerySlots::kSlots - 1) << "in the free slot";
}

}  // namespace
}  // namespace mmd::dxx_services_test
