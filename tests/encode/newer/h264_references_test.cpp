#include "encode/newer/pictures/h264_references.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <optional>
#include <vector>

#include "encode/film.h"

namespace mmd::h264_references_test {
namespace {

/// A decoder's DPB. It finds the reference of a picture as the standard says, from the slice header alone.
class Decoder {
public:
    explicit Decoder(const H264ReferenceSettings& settings)
        : frames_(settings.referenceFrames), numbers_(1u << H264Frames::FrameNumberBits(settings)) {}

    /// The picture that a predicted one refers to: the long-term reference or the short-term one that its
    /// slice header names, or else the latest short-term reference.
    std::optional<uint32_t> ReferenceOf(const H264SliceHeader& slice) const {
        const auto isWanted = [&](const Kept& kept) {
            if (slice.longTermReference) return kept.longTerm == slice.longTermReference;
            return !kept.longTerm && AgeOf(kept, slice) == slice.shortTermReference + 1;
        };
        const bool takesLatest = !slice.longTermReference && slice.shortTermReference == 0;
        const auto found = takesLatest ? Latest(slice) : std::ranges::find_if(kept_, isWanted);
        return found == kept_.end() ? std::nullopt : std::optional(found->picture);
    }
    /// Adds a picture. Returns false if it needs space that the DPB doesn't have, or a long-term index that
    /// the stream doesn't allow.
    bool Take(uint32_t picture, const H264SliceHeader& slice) {
        // An IDR picture empties the DPB.
        if (slice.isIdr) kept_.clear();
        if (slice.isIdr) nextNumber_ = 0;
        // Lost pictures take up space, too: those whose frame_num is missing.
        for (; nextNumber_ < slice.frameNumber; ++nextNumber_) Keep({picture, nextNumber_, {}});
        if (!slice.isReference) return true;
        ++nextNumber_;
        if (slice.isIdr || !slice.longTermIndex) {
            longTermLimit_ = slice.isIdr ? 1 : longTermLimit_;  // an IDR picture may only have index 0
            return Keep({picture, slice.frameNumber, slice.longTermIndex});
        }
        // The picture becomes a long-term reference. It replaces the one with its index, and the header may
        // drop a short-term reference to make space.
        longTermLimit_ = slice.longTermLimit;
        std::erase_if(kept_, [&](const Kept& kept) {
            if (kept.longTerm) return kept.longTerm == slice.longTermIndex;
            return slice.forgotten && AgeOf(kept, slice) == *slice.forgotten + 1;
        });
        kept_.push_back({picture, slice.frameNumber, slice.longTermIndex});
        return kept_.size() <= frames_ && *slice.longTermIndex < longTermLimit_;
    }

private:
    struct Kept {
        uint32_t picture, number;
        std::optional<uint32_t> longTerm;
    };

    /// Adds a picture, if necessary in place of the oldest one.
    bool Keep(const Kept& picture) {
        if (kept_.size() == frames_) {
            const auto oldest = std::ranges::find_if(kept_, [](const Kept& kept) { return !kept.longTerm; });
            if (oldest == kept_.end()) return false;
            kept_.erase(oldest);
        }
        kept_.push_back(picture);
        return true;
    }
    /// Slice headers have only the lowest bits of frame_num.
    uint32_t AgeOf(const Kept& kept, const H264SliceHeader& slice) const {
        return (slice.frameNumber - kept.number) % numbers_;
    }
    /// The latest short-term reference, to which pictures refer by default.
    std::vector<Kept>::const_iterator Latest(const H264SliceHeader& slice) const {
        auto latest = kept_.end();
        for (auto kept = kept_.begin(); kept != kept_.end(); ++kept) {
            if (!kept->longTerm && (latest == kept_.end() || AgeOf(*kept, slice) < AgeOf(*latest, slice)))
                latest = kept;
        }
        return latest;
    }

    const size_t frames_;
    const uint32_t numbers_;
    uint32_t nextNumber_ = 0, longTermLimit_ = 0;
    std::vector<Kept> kept_;
};

/// Random streams with random requests for each picture. Decoders must still have the picture that another
/// one refers to, and space for each new reference. `dice.Up(n)` is a number from 0 to n, and
/// `dice.Chance(p)` is true in p percent of its calls.
TEST(H264References, AreStillInTheDecodersDpb) {
    // The references that so many temporal layers need.
    constexpr std::array<uint32_t, 5> kOfLayers{0, 1, 1, 2, 4};
    const auto [first, end] = encode_test::RandomSeeds(5000);
    for (uint32_t seed = first; seed < end; ++seed) {
        encode_test::Dice dice(seed);
        H264ReferenceSettings settings;
        settings.temporalLayers = 1 + dice.Up(3);
        settings.longTermCount = dice.Chance(70) ? dice.Up(6) : 0;
        settings.referenceFrames = kOfLayers[settings.temporalLayers] + settings.longTermCount + dice.Up(6);
        settings.keepsLongTerm = dice.Chance(50);
        settings.refresh.period = dice.Chance(50) ? 0 : 3 + dice.Up(60);
        // No intra refresh, or one cycle in each period, or one cycle after another.
        settings.refresh.intraRefreshMode = dice.Chance(80) ? 0 : 1 + dice.Up(1);
        settings.refresh.columns = 20;
        H264Frames frames(settings, /*activeLayers=*/1 + dice.Up(settings.temporalLayers - 1));
        Decoder decoder(settings);
        std::array<uint32_t, 17> places{};  // the picture in each buffer of the engine
        // Requests may mark or use long-term references, change the number of layers, or ask for a picture
        // type.
        H264PictureRequest request{.activeLayers = 1 + dice.Up(settings.temporalLayers - 1)};
        for (uint32_t picture = 0; picture < 100; ++picture) {
            request.marksLongTerm = settings.longTermCount != 0 && dice.Chance(15);
            request.longTermIndex = request.marksLongTerm ? dice.Up(settings.longTermCount - 1) : 0;
            request.longTermMask = dice.Up(0xFFFF);
            request.dropsReferences = dice.Chance(10);
            // The other types can't become long-term references.
            using Type = H264PictureRequest::Type;
            const Type last = request.marksLongTerm ? Type::kPredicted : Type::kOtherPredictedToo;
            request.type = dice.Chance(80) ? Type::kAutomatic : dice.Up(last);
            if (dice.Chance(10)) request.activeLayers = 1 + dice.Up(settings.temporalLayers - 1);
            const std::optional<H264Picture> next = frames.Next(request);
            ASSERT_TRUE(next);
            // A predicted picture: the engine reads one of its buffers, and a decoder must find the same
            // picture.
            if (next->type != 0) {
                const uint32_t expected = places[static_cast<size_t>(next->reference.place)];
                ASSERT_EQ(decoder.ReferenceOf(next->slice), expected)
                    << "picture " << picture << " of session " << seed;
            }
            ASSERT_TRUE(decoder.Take(picture, next->slice))
                << "picture " << picture << " of session " << seed;
            places[next->place] = picture;
        }
    }
}

/// After a loss, a picture may refer to both long-term references. The latest one is the most similar.
TEST(H264References, AreTheLatestLongTermPictureAfterALoss) {
    for (const uint32_t latest : {0u, 1u}) {
        H264Frames frames(
            {.referenceFrames = 4, .temporalLayers = 1, .longTermCount = 2, .keepsLongTerm = true},
            /*activeLayers=*/1);
        for (int i = 0; i < 2; ++i) ASSERT_TRUE(frames.Next({}));  // the first ones fill both indices
        constexpr uint32_t kBoth = 3;  // a mask with a bit for each long-term index
        for (const uint32_t index : {1 - latest, latest})
            ASSERT_TRUE(frames.Next({.marksLongTerm = true, .longTermIndex = index, .longTermMask = kBoth}));
        const auto next = frames.Next({.dropsReferences = true, .longTermMask = kBoth});
        ASSERT_TRUE(next);
        EXPECT_EQ(next->slice.longTermReference, latest);
    }
}

/// A decoder has lost the first picture with long-term index 1. The next one with this index replaces nothing
/// there, so a strict decoder would find one reference too many.
TEST(H264References, FitIntoTheDpbOfDecodersThatLostALongTermPicture) {
    // The references that so many temporal layers need.
    constexpr std::array<uint32_t, 5> kOfLayers{0, 1, 1, 2, 4};
    for (const uint32_t layers : {1u, 2u, 3u, 4u}) {
        SCOPED_TRACE(testing::Message() << layers << " layers");
        const H264ReferenceSettings settings{
            .referenceFrames = kOfLayers[layers] + 2, .temporalLayers = layers, .longTermCount = 2};
        H264Frames frames(settings, layers);
        Decoder decoder(settings);
        for (uint32_t picture = 0; picture < 60; ++picture) {
            const auto next =
                frames.Next({.activeLayers = layers, .marksLongTerm = picture % 16 == 0, .longTermIndex = 1});
            ASSERT_TRUE(next);
            // The first picture with this index is lost. The next one gets it from picture 16 on.
            const bool isLost = next->longTermIndex == 1 && picture < 16;
            EXPECT_TRUE(isLost || decoder.Take(picture, next->slice)) << "picture " << picture;
        }
    }
}

/// Pairs fields as a decoder with two reference frames does, and expects the application's frames.
class FieldDecoder {
public:
    struct Coded {
        H264SliceHeader slice;
        uint32_t frame;                     ///< the application's frame
        std::optional<uint32_t> reference;  ///< picture order count of the reference field
    };

    void Take(const Coded& coded) {
        // The second field of a frame has the same frame_num and the other parity.
        const H264SliceHeader& slice = coded.slice;
        const size_t parity = slice.field == H264SliceHeader::Field::Bottom ? 1 : 0;
        const bool isSecond = !slice.isIdr && !frames_.empty() && !frames_[0].orders[parity] &&
                              frames_[0].number == slice.frameNumber;
        EXPECT_EQ(isSecond, !frames_.empty() && frames_[0].frame == coded.frame);
        if (!isSecond) {
            EXPECT_EQ(slice.frameNumber, slice.isIdr ? 0 : frames_.at(0).number + 1);
            if (slice.isIdr) frames_.clear();
        }
        const std::optional idrId = slice.isIdr ? std::optional(slice.idrId) : std::nullopt;
        EXPECT_TRUE(!idrId || idrId != idrId_) << "two successive IDR pictures with the same idr_pic_id";
        idrId_ = idrId;
        // A field refers to the latest one with its parity, or else to the other field of its frame.
        if (coded.reference) {
            EXPECT_EQ(coded.reference, Latest(parity) ? Latest(parity) : Latest(1 - parity));
        }
        if (!isSecond) frames_.insert(frames_.begin(), {coded.frame, slice.frameNumber, {}});
        frames_[0].orders[parity] = slice.orderCount;
        if (frames_.size() > 2) frames_.pop_back();
    }

private:
    struct Frame {
        uint32_t frame, number;
        std::array<std::optional<uint32_t>, 2> orders;  ///< picture order counts of its fields
    };

    /// Picture order count of the latest field with this parity.
    std::optional<uint32_t> Latest(size_t parity) const {
        for (const Frame& frame : frames_) {
            if (frame.orders[parity]) return frame.orders[parity];
        }
        return {};
    }

    std::vector<Frame> frames_;      ///< the latest one first
    std::optional<uint32_t> idrId_;  ///< idr_pic_id of the last field, if it was an IDR one
};

/// Fields with random types, of which some are lost or left out. Decoders must combine the two fields of a
/// frame, and no others.
TEST(H264FieldPairs, ConsistOfTheTwoFieldsOfOneFrame) {
    using enum H264SliceHeader::Field;
    const auto [first, end] = encode_test::RandomSeeds(2000);
    for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        encode_test::Dice dice(seed);
        H264Fields fields({.refresh = {.byPictureNumber = dice.Chance(20),
                                       .period = dice.Chance(50) ? 0 : dice.Up(9),
                                       .numberPeriod = 1 + dice.Up(9)}});
        FieldDecoder decoder;
        std::vector<FieldDecoder::Coded> waiting;
        const bool isBottomFirst = dice.Chance(50);
        uint32_t leftOut = 0;
        for (uint32_t i = 0; i < 100; ++i) {
            if (i > leftOut + 1 && dice.Chance(3)) {  // the application leaves out a field
                leftOut = i;
                continue;
            }
            // A missing first field isn't noticed until the next frame, which has to be an IDR one.
            const bool lackedFirst = i % 2 == 0 && i == leftOut + 2;
            using Type = H264PictureRequest::Type;
            const uint32_t type = lackedFirst       ? Type::kIdr
                                  : dice.Chance(80) ? Type::kAutomatic
                                                    : dice.Up(Type::kOtherPredictedToo);
            const auto next = fields.Next(
                {.type = type, .frameNumber = i / 2, .field = (i % 2 != 0) == isBottomFirst ? Top : Bottom});
            ASSERT_TRUE(next);
            EXPECT_TRUE(next->slice.isIdr || type != H264PictureRequest::kIdr || i % 2 != 0);
            waiting.push_back({next->slice, i / 2, {}});
            // Predicted fields have a reference.
            if (next->type != 0) waiting.back().reference = next->reference.orderCount;
            // Several fields are coded at once, or lost, after which the stream restarts.
            if (dice.Chance(30)) continue;
            if (dice.Chance(10)) {
                fields.RestartStream();
            } else {
                for (const FieldDecoder::Coded& coded : waiting) decoder.Take(coded);
            }
            waiting.clear();
        }
    }
}

/// The third frame begins with the bottom field. Its first field becomes an IDR picture, although the
/// application requests one for both fields.
TEST(H264FieldPairs, RestartWithAnIdrPictureWhenTheFieldOrderChanges) {
    using enum H264SliceHeader::Field;
    H264Fields fields({});
    std::vector<std::pair<bool, uint32_t>> coded;  // whether it is an IDR picture, and frame_num
    for (const auto field : {Top, Bottom, Top, Bottom, Bottom, Top, Bottom, Top}) {
        const bool wantsIdr = coded.size() / 2 == 2;  // both fields of the third frame
        const auto next = fields.Next({.type = wantsIdr ? H264PictureRequest::kIdr : 0u, .field = field});
        coded.emplace_back(next->slice.isIdr, next->slice.frameNumber);
    }
    const std::vector<std::pair<bool, uint32_t>> expected{{true, 0}, {false, 0}, {false, 1}, {false, 1},
                                                          {true, 0}, {false, 0}, {false, 1}, {false, 1}};
    EXPECT_EQ(coded, expected);
}

/// Each picture of a cycle refreshes a band of columns. With a loop filter, bands overlap by one column,
/// which the filter would damage otherwise.
TEST(H264IntraRefresh, CoversEachColumnOncePerCycle) {
    for (const uint32_t columns : {7u, 20u, 120u, 121u, 255u}) {
        for (uint32_t period = 1; period <= 12; ++period) {
            // Periods are counted by the application's picture numbers; there is no loop filter between
            // columns.
            enum Flag : uint32_t { kByNumber = 1, kUnfiltered = 2 };
            for (const uint32_t flags : {0u, 1u, 2u, 3u}) {
                SCOPED_TRACE(testing::Message()
                             << columns << " columns in " << period << " pictures, flags " << flags);
                const H264ReferenceSettings settings{
                    .refresh = {.byPictureNumber = (flags & kByNumber) != 0,
                                .period = 30,
                                .numberPeriod = 5,
                                .intraRefreshMode = RefreshSchedule::kAlways,
                                .intraRefreshLength = period,
                                .columns = columns,
                                .refreshesNextColumn = (flags & kUnfiltered) == 0}};
                H264Frames frames(settings, /*activeLayers=*/1);
                uint32_t number = 0;
                for (int i = 0; i < 2; ++i) {                            // two successive cycles
                    std::vector<std::array<uint32_t, 3>> cycle(period);  // the band of each picture
                    for (auto& band : cycle) band = frames.Next({.frameNumber = number++})->refresh;
                    ASSERT_TRUE(
                        encode_test::CoverOnce(cycle, columns, settings.refresh.refreshesNextColumn ? 1 : 0));
                }
            }
        }
    }
}

/// Successive intra refresh cycles need no IDR picture between them, also if upper layers don't take part.
/// Only a period that is longer than a cycle begins with one.
TEST(H264IntraRefresh, NeedsNoIdrPictureBetweenSuccessiveCycles) {
    constexpr uint32_t kPeriod = 8;
    for (const uint32_t layers : {1u, 2u, 3u}) {
        for (const uint32_t length : {kPeriod - 1, kPeriod, kPeriod + 1}) {
            SCOPED_TRACE(testing::Message() << layers << " layers, cycles of " << length << " pictures");
            H264Frames frames({.referenceFrames = 2,
                               .temporalLayers = layers,
                               .refresh = {.period = kPeriod,
                                           .intraRefreshMode = RefreshSchedule::kAlways,
                                           .intraRefreshLength = length,
                                           .layerStep = 1u << (layers - 1),  // to the next of the lowest
                                           .columns = 20}},
                              layers);
            for (uint32_t i = 0; i < 4 * kPeriod; ++i) {
                const bool isIdr = length < kPeriod ? i % kPeriod == 0 : i == 0;
                EXPECT_EQ(frames.Next({.activeLayers = layers})->slice.isIdr, isIdr) << "picture " << i;
            }
        }
    }
}

/// A cycle takes four pictures of the lowest layer. Its recovery point counts frame_num until the last of
/// them. When all three layers are active, the lowest one has every fourth picture, and every second
/// frame_num.
TEST(H264IntraRefresh, CountsRecoveryPointsInTheFrameNumbersOfAllActiveLayers) {
    H264Frames frames({.referenceFrames = 2,
                       .temporalLayers = 3,
                       .refresh = {.intraRefreshMode = RefreshSchedule::kAlways,
                                   .intraRefreshLength = 4,
                                   .layerStep = 4,
                                   .columns = 20}},
                      /*activeLayers=*/1);
    std::vector<std::optional<uint32_t>> recoveryPoints;  // recovery_frame_cnt
    for (uint32_t i = 0; i <= 8; ++i)
        recoveryPoints.push_back(frames.Next({.activeLayers = i < 8 ? 1u : 3u})->recoveryFrameCount);
    // To the last of four pictures, frame_num rises by 3 * 1 or 3 * 2.
    EXPECT_EQ(recoveryPoints[4], 3u) << "the second cycle, with one layer";
    EXPECT_EQ(recoveryPoints[8], 6u) << "the third cycle, with three layers";
}

/// If intra refresh replaces IDR pictures, each period begins with one cycle, however pictures are counted.
TEST(H264IntraRefresh, RunsOneCycleInEachPeriod) {
    constexpr uint32_t kPeriod = 30, kCycle = 8, kColumns = 120;  // pictures, and columns of macroblocks
    for (const bool byPictureNumber : {false, true}) {
        SCOPED_TRACE(byPictureNumber ? "the application numbers pictures" : "pictures are counted");
        H264Frames frames({.refresh = {.byPictureNumber = byPictureNumber,
                                       .period = kPeriod,
                                       .numberPeriod = kPeriod,
                                       .intraRefreshMode = RefreshSchedule::kOncePerPeriod,
                                       .intraRefreshLength = kCycle,
                                       .columns = kColumns}},
                          /*activeLayers=*/1);
        std::vector<std::array<uint32_t, 3>> bands;
        for (uint32_t i = 0; i < 3 * kPeriod; ++i) bands.push_back(frames.Next({.frameNumber = i})->refresh);
        for (uint32_t begin = 0; begin < bands.size(); begin += kPeriod) {
            EXPECT_TRUE(
                encode_test::CoverOnce(std::span(bands).subspan(begin, kCycle), kColumns, /*overlap=*/1));
            // After the cycle, the mode in the band is 0: no columns are refreshed.
            for (uint32_t i = kCycle; i < kPeriod; ++i)
                EXPECT_EQ(bands[begin + i][0], 0u) << "picture " << begin + i;
        }
    }
}

}  // namespace
}  // namespace mmd::h264_references_test
