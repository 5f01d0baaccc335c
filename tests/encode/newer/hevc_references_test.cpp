#include "encode/newer/pictures/hevc_references.h"

#include <array>
#include <gtest/gtest.h>
#include <vector>

#include "encode/film.h"

namespace mmd::hevc_references_test {
namespace {

/// Each picture of a cycle refreshes a band of columns. With a loop filter, bands overlap by one column,
/// which the filter would damage otherwise.
TEST(HevcIntraRefresh, CoversEachColumnOncePerCycle) {
    /// Flags of a case: periods are counted by the application's picture numbers, there is no loop filter
    /// between columns, and the decode engine's own interface is used.
    enum Flag : uint32_t { kByNumber = 1, kUnfiltered = 2, kOwnInterface = 4, kCases = 8 };
    for (const uint32_t columns : {2u, 5u, 30u, 31u, 64u}) {
        for (uint32_t period = 1; period <= 12; ++period) {
            for (uint32_t flags = 0; flags < kCases; ++flags) {
                SCOPED_TRACE(testing::Message()
                             << columns << " columns in " << period << " pictures, flags " << flags);
                const HevcReferenceSettings settings{
                    .isInterface106 = (flags & kOwnInterface) != 0,
                    .refresh = {.byPictureNumber = (flags & kByNumber) != 0,
                                .period = 30,
                                .numberPeriod = 30,
                                .intraRefreshMode = RefreshSchedule::kAlways,
                                .intraRefreshLength = period,
                                .columns = columns,
                                .refreshesNextColumn = (flags & kUnfiltered) == 0}};
                const uint32_t overlap = settings.refresh.refreshesNextColumn ? 1 : 0;
                HevcReferences references(settings);
                for (int i = 0; i < 2; ++i) {                    // two successive cycles
                    std::vector<std::array<uint32_t, 3>> cycle;  // the band of each picture
                    for (uint32_t picture = 0; picture < period; ++picture) {
                        HevcPicture decided;
                        ASSERT_EQ(references.Decide({}, decided), Status::Ok);
                        cycle.push_back(decided.refresh);
                    }
                    ASSERT_TRUE(encode_test::CoverOnce(cycle, columns, overlap));
                }
            }
        }
    }
}

/// If intra refresh replaces intra pictures, a cycle is completed even if the period is shorter.
TEST(HevcIntraRefresh, CompletesOneCycleInEachPeriod) {
    constexpr uint32_t kCycle = 8, kColumns = 30;  // pictures, and columns of blocks
    for (const uint32_t period : {3u, 30u}) {
        SCOPED_TRACE(testing::Message() << "period of " << period << " pictures");
        HevcReferences references({.refresh = {.byPictureNumber = true,
                                               .numberPeriod = period,
                                               .intraRefreshMode = RefreshSchedule::kOncePerPeriod,
                                               .intraRefreshLength = kCycle,
                                               .columns = kColumns}});
        std::vector<std::array<uint32_t, 3>> bands;
        for (uint32_t i = 0; i < 90; ++i) {  // three of the longer periods
            HevcPictureRequest request;
            request.number = i;
            HevcPicture decided;
            ASSERT_EQ(references.Decide(request, decided), Status::Ok);
            bands.push_back(decided.refresh);
        }
        // Cycles begin at multiples of the period: with one of 3 pictures, the next such picture after a
        // cycle of 8.
        const uint32_t distance = std::max(period, 9u);
        for (uint32_t begin = 0; begin < bands.size(); begin += distance) {
            EXPECT_TRUE(
                encode_test::CoverOnce(std::span(bands).subspan(begin, kCycle), kColumns, /*overlap=*/1));
            const uint32_t modeAfterCycle = bands[begin + kCycle][0];
            EXPECT_EQ(modeAfterCycle, 0u) << "intra refresh pauses after the cycle";
        }
    }
}

}  // namespace
}  // namespace mmd::hevc_references_test
