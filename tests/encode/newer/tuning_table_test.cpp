#include "encode/newer/settings/tuning_table.h"

#include <gtest/gtest.h>
#include <vector>

namespace mmd::tuning_table_test {
namespace {

/// Numbers of the properties that describe the formats of input and stream.
struct Ids {
    enum Id : uint8_t {
        kInputKind,
        kInputOption,
        kInputDepth,
        kInputFlagA,
        kInputFlagB,
        kInputFlagC,
        kOutputOption,
        kOutputFlagA,
        kOutputFlagC,
        kHasTenBits,
        kCount
    };
};
using enum Ids::Id;
constexpr uint32_t kUnsupported = 99;  // there is no table
constexpr TuningProperties kProperties = TuningProperties::Of<Ids>();

/// Properties with these values, and 0 for all others.
SessionProperties PropertiesWith(const std::vector<std::pair<Ids::Id, int64_t>>& values) {
    static constexpr auto kTable = [] {
        std::array<Property, kCount> table{};
        for (uint8_t id = 0; id < kCount; ++id) table[id] = Range(id, Settable::Always, 0, 0, 15);
        return table;
    }();
    SessionProperties graph({.properties = kTable, .rules = {}});
    for (const auto& [id, value] : values) graph.SetInitial(id, value);
    return graph;
}

/// If the application declares the format of its pictures, the engine converts them to that of the stream by
/// a table, whose number depends on both. Without a declared format, it is table 0. Only engines know what
/// the values and tables mean: these combinations are those for which they have one, and examples of others.
TEST(FormatConversionTable, IsChosenByTheFormatsOfInputAndStream) {
    struct Case {
        std::vector<std::pair<Ids::Id, int64_t>> values;
        uint32_t h264, hevc;  ///< expected tables
    };
    // The engine's kinds 1 to 8 are numbered 4, 5, 6, 1, 2, 3, 7, 8 here. Each row has the properties that
    // aren't 0, and the tables for H.264 and HEVC.
    const Case cases[] = {
        {{}, 0, 0},
        {{{kInputKind, 5}, {kInputOption, 4}}, 1, 1},
        {{{kInputKind, 5}, {kInputFlagB, 1}}, 2, 2},
        {{{kInputKind, 5}, {kInputOption, 2}, {kInputFlagB, 1}}, 0, 0},
        {{{kInputKind, 5}, {kInputFlagB, 1}, {kOutputOption, 4}}, 2, kUnsupported},
        {{{kInputKind, 1}, {kInputOption, 4}, {kInputDepth, 2}}, 6, 6},
        {{{kInputKind, 1}, {kInputOption, 4}, {kInputDepth, 1}}, 3, 3},
        {{{kInputKind, 1}, {kInputOption, 2}, {kInputDepth, 2}}, 3, 3},
        {{{kInputKind, 1}, {kInputOption, 2}, {kInputDepth, 2}, {kOutputOption, 4}, {kOutputFlagA, 1}}, 3, 7},
        {{{kInputKind, 1}, {kOutputOption, 4}, {kHasTenBits, 1}, {kOutputFlagA, 1}}, 2, 11},
        {{{kInputKind, 1}, {kOutputOption, 4}, {kOutputFlagA, 1}}, 2, kUnsupported},
        {{{kInputKind, 1}, {kInputOption, 4}, {kOutputOption, 4}, {kHasTenBits, 1}}, 3, 8},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(testing::Message() << "row " << i);
        const SessionProperties graph = PropertiesWith(cases[i].values);
        EXPECT_EQ(ChooseH264Table(graph, kProperties).value_or(kUnsupported), cases[i].h264);
        EXPECT_EQ(ChooseHevcTable(graph, kProperties).value_or(kUnsupported), cases[i].hevc);
    }
}

}  // namespace
}  // namespace mmd::tuning_table_test
