#include "encode/newer/settings/tuning_table.h"

#include <gtest/gtest.h>
#include <vector>

namespace mmd::tuning_table_test {
namespace {

enum Id : uint8_t {
    kUsage,
    kSelect,
    kDepth,
    kFirst,
    kSecond,
    kThird,
    kOutputSelect,
    kOutputFlag,
    kLast,
    kOutputDepth,
    kCount
};
constexpr uint32_t kUnsupported = 99;

constexpr TuningProperties kProperties{.usage = kUsage,
                                       .select = kSelect,
                                       .depth = kDepth,
                                       .firstFlag = kFirst,
                                       .secondFlag = kSecond,
                                       .thirdFlag = kThird,
                                       .outputSelect = kOutputSelect,
                                       .outputFlag = kOutputFlag,
                                       .lastFlag = kLast,
                                       .outputDepth = kOutputDepth,
                                       .choose = ChooseHevcTable};

SessionProperties GraphWith(const std::vector<std::pair<Id, int64_t>>& values) {
    static constexpr auto kTable = [] {
        std::array<Property, kCount> table{};
        for (uint8_t id = 0; id < kCount; ++id) table[id] = Range(id, Settable::Always, 0, 0, 15);
        return table;
    }();
    SessionProperties graph({.properties = kTable, .rules = {}});
    for (const auto& [id, value] : values) graph.SetInitial(id, value);
    return graph;
}

TEST(TuningTable, IsChosenByTheKindOfPictures) {
    struct Case {
        std::vector<std::pair<Id, int64_t>> values;
        uint32_t h264, hevc;
    };
    // The engine's own kinds 1 to 8 are 4, 5, 6, 1, 2, 3, 7, 8 here.
    const Case cases[] = {
        {{}, 0, 0},
        {{{kUsage, 5}, {kSelect, 4}}, 1, 1},
        {{{kUsage, 5}, {kSecond, 1}}, 2, 2},
        {{{kUsage, 5}, {kSelect, 2}, {kSecond, 1}}, 0, 0},
        {{{kUsage, 5}, {kSecond, 1}, {kOutputSelect, 4}}, 2, kUnsupported},
        {{{kUsage, 1}, {kSelect, 4}, {kDepth, 2}}, 6, 6},
        {{{kUsage, 1}, {kSelect, 4}, {kDepth, 1}}, 3, 3},
        {{{kUsage, 1}, {kSelect, 2}, {kDepth, 2}}, 3, 3},
        {{{kUsage, 1}, {kSelect, 2}, {kDepth, 2}, {kOutputSelect, 4}, {kLast, 1}}, 3, 7},
        {{{kUsage, 1}, {kOutputSelect, 4}, {kOutputDepth, 1}, {kLast, 1}}, 2, 11},
        {{{kUsage, 1}, {kOutputSelect, 4}, {kLast, 1}}, 2, kUnsupported},
        {{{kUsage, 1}, {kSelect, 4}, {kOutputSelect, 4}, {kOutputDepth, 1}}, 3, 8},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(i);
        const SessionProperties graph = GraphWith(cases[i].values);
        EXPECT_EQ(ChooseH264Table(graph, kProperties).value_or(kUnsupported), cases[i].h264);
        EXPECT_EQ(ChooseHevcTable(graph, kProperties).value_or(kUnsupported), cases[i].hevc);
    }
}

}  // namespace
}  // namespace mmd::tuning_table_test
