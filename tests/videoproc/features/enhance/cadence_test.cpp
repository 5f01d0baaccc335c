#include <gtest/gtest.h>
#include <set>
#include <string>

#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/film_bed.h"

namespace mmd::cadence_test {
namespace {

constexpr float kIdentical = 99;  // `Psnr` of equal pictures, in dB

// Pulldown makes two or more fields of each film picture. A symbol says which neighbours of a field show the
// same film picture: 'p' the previous field, 'n' the next one, 'o' both; 'x' is unknown.

/// A history that ends with the symbols `fields`; those before them are unknown.
CadenceHistory HistoryOf(std::string_view fields) {
    CadenceHistory history;
    history.fill('x');
    std::ranges::copy(fields, history.end() - static_cast<ptrdiff_t>(fields.size()));
    return history;
}
/// The first `fields` symbols of a cycle that repeats.
std::string Repeated(std::string_view cycle, size_t fields) {
    std::string all;
    for (size_t i = 0; i < fields; ++i) all += cycle[i % cycle.size()];
    return all;
}

TEST(PulldownPatterns, AreFoundInFieldHistoriesWithTheirTypeAndPhase) {
    constexpr uint32_t k22 = 1, k32 = 2, k55 = 6;  // types of 2:2, 3:2 and 5:5 pulldown
    // A cycle counts once 15 (3:2), 16 (2:2) or 20 fields (5:5) have followed it. Expected are its type, the
    // position of the next field in it, from 1 on, and how many fields have followed it, up to 100.
    EXPECT_EQ(MatchCadence(HistoryOf("")), CadenceMatch{});
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pn", 24))), (CadenceMatch{k22, 1, 24}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("np", 24))), (CadenceMatch{k22, 2, 24}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 30))), (CadenceMatch{k32, 1, 30}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 127))).runLength, 100u);
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("nooop", 20))), (CadenceMatch{k55, 2, 20}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 14))), CadenceMatch{});
}

TEST(PulldownPatterns, AcceptOnlyFieldsThatContinueAKnownCycle) {
    // Of all ten successive symbols that the cycles have, collects those after which 'p' may follow, and
    // those after which 'n' may.
    constexpr std::string_view kCycles[] = {"pn",           "pnopn", "pnpnpnpnoo", "pnpnopnopn",
                                            "pnpnopnpnpno", "pnooo", "pnoooopnoo", "pnoooooopnooooo"};
    constexpr size_t kHistory = 15, kCompared = 10;  // symbols
    std::set<std::string> previous, next;
    for (const std::string_view cycle : kCycles)
        for (size_t start = 0; start < cycle.size(); ++start) {
            const std::string all = Repeated(cycle, 60).substr(start, kHistory);
            const CadenceHistory history = HistoryOf(all);
            if (AcceptsPreviousSymbol(history, 'p')) previous.insert(all.substr(kHistory - kCompared));
            if (AcceptsNextSymbol(history, 'n')) next.insert(all.substr(kHistory - kCompared));
            EXPECT_FALSE(AcceptsRepeatSymbol(history, 'x') || AcceptsPreviousSymbol(history, 'n'));
        }
    // In the cycles above, 18 different sequences of ten symbols come before a 'p', and as many before an
    // 'n'.
    EXPECT_EQ(previous.size(), 18u);
    EXPECT_EQ(next.size(), 18u);
    // After ten fields of 2:2 pulldown, a repeated field may begin another cycle; nine aren't enough.
    EXPECT_TRUE(AcceptsRepeatSymbol(HistoryOf("pnpnpnpnpn"), 'o'));
    EXPECT_FALSE(AcceptsRepeatSymbol(HistoryOf("pnpnpnpnp"), 'o'));
}

TEST(PulldownDetector, RestoresTheOriginalFilmPicturesBitExactly) {
    // The pulldown is known for certain after `kLongestRun` (100) fields. Enough must follow these.
    constexpr int kFields = 250;
    for (const auto& [chip, grain] : {std::pair{sim::kChip110, 0.0f},
                                      {sim::kChip130, 120.0f},
                                      {sim::kChip141, 0.0f},
                                      {sim::kChip143, 120.0f}}) {
        FilmBed bed(chip);
        bed.grain = grain;
        CadenceDetector detector(bed.device);
        const OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
        std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
        // Fields while the pulldown is known for certain, those of them that were woven, and those woven
        // wrongly.
        int locked = 0, woven = 0, wrong = 0;
        for (int field = 2; field < kFields; ++field) {
            const FieldWindow window =
                FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
            detector.Detect(window);
            const bool isLocked = detector.Match().runLength == kLongestRun;
            locked += isLocked ? 1 : 0;
            // The field is woven with its partner, the neighbour that shows the same film picture. The result
            // must be that picture.
            if (isLocked && detector.Partner() != FilmPartner::None) {
                ++woven;
                EXPECT_EQ(detector.WeaveFields(*frame, window), Status::Ok);
                wrong += bed.Psnr(*frame, *bed.Pan({FilmPictureOf(field), FilmPictureOf(field)})) < kIdentical
                             ? 1
                             : 0;
            }
            if (field % 2 == 0) continue;
            // After the second field of a picture, the next picture follows.
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = bed.Pair(field / 2 + 2);
        }
        EXPECT_GT(locked, 100) << "GPU " << chip.family;
        EXPECT_EQ(woven, locked);
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(detector.Match().type, kCadence32);
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

/// Some fields are skipped, or the GPU's measurement of one is lost. The position in the pulldown cycle may
/// then be wrong, which would weave fields of different film pictures.
TEST(PulldownDetector, NeverWeavesFieldsOfDifferentPicturesAfterSkippedFields) {
    for (const int skipped : {0, 1, 4})     // 0: the host refuses to read a measurement
        for (const int gap : {121, 123}) {  // different positions in the cycle of five fields
            SCOPED_TRACE(testing::Message() << skipped << " fields skipped, from field " << gap);
            FilmBed bed(sim::kChip130);
            CadenceDetector detector(bed.device);
            const OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
            std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
            int woven = 0;
            for (int field = 2; field < 170; ++field) {
                const FieldWindow window = FieldBed::Around(
                    {pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
                // The detector gets all fields except for the skipped ones.
                if (field == gap && skipped == 0) bed.bed.faults.Fail(sim::Callback::LockAllocation);
                if (field < gap || field >= gap + skipped) detector.Detect(window);
                bed.bed.faults = {};
                // What is woven after the gap must be a picture of the film.
                if (field >= gap + skipped && detector.WeaveFields(*frame, window) == Status::Ok) {
                    ++woven;
                    const int time = FilmPictureOf(field);
                    EXPECT_EQ(bed.Psnr(*frame, *bed.Pan({time, time})), kIdentical) << "field " << field;
                }
                if (field % 2 == 0) continue;
                std::ranges::rotate(pictures, pictures.begin() + 1);
                pictures[2] = bed.Pair(field / 2 + 2);
            }
            EXPECT_GT(woven, 20);  // weaving resumes in the 45 to 50 fields that are left
        }
}

/// A late GPU also returns late how much the fields differ. No measurement may count for a wrong field.
TEST(PulldownDetector, RestoresFilmPicturesWhileTheGpuLags) {
    FilmBed bed(sim::kChip130);
    CadenceDetector detector(bed.device);
    std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
    std::vector<std::pair<OwnedSurface, int>> woven;
    for (int field = 2; field < 170; ++field) {
        // The GPU stops for five of ten fields, and then catches up.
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
    // The frames are compared once the GPU has drawn them all.
    bed.device.MainWriter()->SubmitCommitted();
    bed.bed.gpu.Release();
    EXPECT_GT(woven.size(), 50u);
    for (const auto& [frame, time] : woven) EXPECT_EQ(bed.Psnr(*frame, *bed.Pan({time, time})), kIdentical);
}

TEST(PulldownDetector, FindsNoFilmInInterlacedVideo) {
    constexpr uint32_t kNone = 0;             // type of the pulldown
    for (const float speed : {7.0f, 0.7f}) {  // in pixels from field to field
        FilmBed bed(sim::kChip130);
        bed.grain = 20;
        bed.speed = speed;
        CadenceDetector detector(bed.device);
        const auto video = [&](int index) { return bed.Pan({2 * index, 2 * index + 1}); };
        std::array<OwnedSurface, 3> pictures{video(0), video(1), video(2)};
        for (int i = 3; i < 32; ++i) {
            for (const bool isOdd : {false, true})
                detector.Detect(
                    FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd));
            EXPECT_EQ(detector.Match().type, kNone);
            EXPECT_EQ(detector.Partner(), FilmPartner::None);
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = video(i);
        }
    }
}

}  // namespace
}  // namespace mmd::cadence_test
