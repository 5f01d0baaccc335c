#include <gtest/gtest.h>
#include <set>
#include <string>

#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/film_bed.h"

namespace mmd::cadence_test {
namespace {

/// A history that ends with `fields`, with unclear fields ('x') before them.
CadenceHistory HistoryOf(std::string_view fields) {
    CadenceHistory history;
    history.fill('x');
    std::ranges::copy(fields, history.end() - static_cast<ptrdiff_t>(fields.size()));
    return history;
}
std::string Repeated(std::string_view cycle, size_t fields) {
    std::string all;
    for (size_t i = 0; i < fields; ++i) all += cycle[i % cycle.size()];
    return all;
}

TEST(CadencePatterns, FindCycleAndRun) {
    EXPECT_EQ(MatchCadence(HistoryOf("")), CadenceMatch{});
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pn", 24))), (CadenceMatch{1, 1, 24}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("np", 24))), (CadenceMatch{1, 2, 24}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 30))), (CadenceMatch{2, 1, 30}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 127))).runLength, 100u);
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("nooop", 20))), (CadenceMatch{6, 2, 20}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 14))), CadenceMatch{});
}

TEST(CadencePatterns, GoOnFromKnownWindowsAlone) {
    // Collects the windows of the cycles after which 'p' may follow, and those after which 'n' may.
    constexpr std::string_view kCycles[] = {"pn",           "pnopn", "pnpnpnpnoo", "pnpnopnopn",
                                            "pnpnopnpnpno", "pnooo", "pnoooopnoo", "pnoooooopnooooo"};
    std::set<std::string> previous, next;
    for (const std::string_view cycle : kCycles)
        for (size_t start = 0; start < cycle.size(); ++start) {
            const std::string all = Repeated(cycle, 60).substr(start, 15);
            const CadenceHistory history = HistoryOf(all);
            if (AcceptsPreviousSymbol(history, 'p')) previous.insert(all.substr(5));
            if (AcceptsNextSymbol(history, 'n')) next.insert(all.substr(5));
            EXPECT_FALSE(AcceptsRepeatSymbol(history, 'x') || AcceptsPreviousSymbol(history, 'n'));
        }
    EXPECT_EQ(previous.size(), 18u);
    EXPECT_EQ(next.size(), 18u);
    EXPECT_TRUE(AcceptsRepeatSymbol(HistoryOf("pnpnpnpnpn"), 'o'));
    EXPECT_FALSE(AcceptsRepeatSymbol(HistoryOf("pnpnpnpnp"), 'o'));
}

TEST(CadenceDetector, WeavesFilmToTheBit) {
    for (const auto& [chip, grain] : {std::pair{sim::kChip110, 0.0f},
                                      {sim::kChip130, 120.0f},
                                      {sim::kChip141, 0.0f},
                                      {sim::kChip143, 120.0f}}) {
        FilmBed bed(chip);
        bed.grain = grain;
        CadenceDetector detector(bed.device);
        const OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
        std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
        int woven = 0, wrong = 0, locked = 0;
        constexpr int kFields = 250;
        for (int field = 2; field < kFields; ++field) {
            const FieldWindow window =
                FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
            detector.Detect(window);
            const bool isLocked = detector.Match().runLength == kLongestRun;
            locked += isLocked ? 1 : 0;
            if (isLocked && detector.Partner() != FilmPartner::None) {
                ++woven;
                EXPECT_EQ(detector.WeaveFields(*frame, window), Status::Ok);
                wrong +=
                    bed.Likeness(*frame, *bed.Pan({FilmPictureOf(field), FilmPictureOf(field)})) < 99 ? 1 : 0;
            }
            if (field % 2 == 0) continue;
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = bed.Pair(field / 2 + 2);
        }
        EXPECT_GT(locked, 100) << chip.family;
        EXPECT_EQ(woven, locked);
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(detector.Match().type, kCadence32);
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

/// After missing or unmeasured fields, fields of different pictures must never be woven.
TEST(CadenceDetector, WeavesNothingWrongAfterGaps) {
    for (const int skipped : {0, 1, 4})
        for (const int gap : {121, 123}) {
            SCOPED_TRACE(testing::Message() << skipped << " skipped at " << gap);
            FilmBed bed(sim::kChip130);
            CadenceDetector detector(bed.device);
            const OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
            std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
            int woven = 0;
            for (int field = 2; field < 170; ++field) {
                const FieldWindow window = FieldBed::Around(
                    {pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
                if (field == gap && skipped == 0) bed.bed.faults.Fail(sim::Callback::LockAllocation);
                if (field < gap || field >= gap + skipped) detector.Detect(window);
                bed.bed.faults = {};
                if (field >= gap + skipped && detector.WeaveFields(*frame, window) == Status::Ok) {
                    ++woven;
                    const int time = FilmPictureOf(field);
                    EXPECT_EQ(bed.Likeness(*frame, *bed.Pan({time, time})), 99) << field;
                }
                if (field % 2 == 0) continue;
                std::ranges::rotate(pictures, pictures.begin() + 1);
                pictures[2] = bed.Pair(field / 2 + 2);
            }
            EXPECT_GT(woven, 20);
        }
}

/// A late GPU returns its measurements late, but each for a single field.
TEST(CadenceDetector, KnowsFilmsWhileTheGpuLags) {
    FilmBed bed(sim::kChip130);
    CadenceDetector detector(bed.device);
    std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
    std::vector<std::pair<OwnedSurface, int>> woven;
    for (int field = 2; field < 170; ++field) {
        if (field % 10 == 0) bed.bed.gpu.Hold();
        const FieldWindow window =
            FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
        detector.Detect(window);
        OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
        if (detector.WeaveFields(*frame, window) == Status::Ok)
            woven.emplace_back(std::move(frame), FilmPictureOf(field));
        if (field % 10 == 4) bed.bed.gpu.Release();
        if (field % 2 == 0) continue;
        std::ranges::rotate(pictures, pictures.begin() + 1);
        pictures[2] = bed.Pair(field / 2 + 2);
    }
    bed.device.MainWriter()->SubmitCommitted();
    bed.bed.gpu.Release();
    EXPECT_GT(woven.size(), 50u);
    for (const auto& [frame, time] : woven) EXPECT_EQ(bed.Likeness(*frame, *bed.Pan({time, time})), 99);
}

TEST(CadenceDetector, LeavesVideoAlone) {
    for (const float speed : {7.0f, 0.7f}) {
        FilmBed bed(sim::kChip130);
        bed.grain = 20;
        bed.speed = speed;
        CadenceDetector detector(bed.device);
        const auto film = [&](int index) { return bed.Pan({2 * index, 2 * index + 1}); };
        std::array<OwnedSurface, 3> pictures{film(0), film(1), film(2)};
        for (int i = 3; i < 32; ++i) {
            for (const bool isOdd : {false, true})
                detector.Detect(
                    FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd));
            EXPECT_EQ(detector.Match().type, 0u);
            EXPECT_EQ(detector.Partner(), FilmPartner::None);
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = film(i);
        }
    }
}

}  // namespace
}  // namespace mmd::cadence_test
