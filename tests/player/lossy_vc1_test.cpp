#include <algorithm>
#include <array>
#include <cstdlib>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <vector>

#include "player/film.h"
#include "simulator/player/clip_file.h"

// Plays a VC-1 stream whose packets were lost, arrived twice, or have wrong bits.

namespace mmd::lossy_vc1_test {
namespace {

using sim::ByteList;
using sim::ByteView;
using sim::Frame;

/// Moves the picture by `step` samples. The clip's predicted pictures only move others, or mix them.
Frame Move(const Frame& frame, int step) {
    Frame moved = frame;
    const auto width = static_cast<int>(frame.width);
    for (int i = 0; i < static_cast<int>(frame.planes[0].size()); ++i) {
        const int x = i % width;
        moved.planes[0][static_cast<size_t>(i)] =
            frame.planes[0][static_cast<size_t>(i - x + std::clamp(x + step, 0, width - 1))];
    }
    return moved;
}
/// The mean of two pictures, as of a B picture.
Frame Mean(Frame one, const Frame& other) {
    std::ranges::transform(one.planes[0], other.planes[0], one.planes[0].begin(),
                           [](int a, int b) { return static_cast<uint16_t>((a + b + 1) / 2); });
    return one;
}

/// The kinds of pictures in the clip: intra pictures, predicted ones, which move the last reference by two
/// samples, and B pictures between two references.
enum class Kind { Whole, Moved, Between };

/// Calculates what a correct decoder shows. Keeps the reference pictures, without a value for those that are
/// damaged.
class Viewer {
public:
    /// Decodes a picture into `shown`. Returns false for pictures whose references are missing.
    bool Take(Kind kind, const Frame& whole, bool isDamaged) {
        if (kind == Kind::Between) {
            if (anchors_.size() < 2) return false;
            const Anchor &older = anchors_[anchors_.size() - 2], &newer = anchors_.back();
            // A B picture lies halfway. If the newer reference has moved by two samples, both references are
            // moved by one towards each other.
            const int half = newer.isMoved ? 1 : 0;
            shown = {};
            if (older.frame && newer.frame && !isDamaged)
                shown = Mean(Move(*older.frame, half), Move(*newer.frame, -half));
            return true;
        }
        if (kind == Kind::Moved && anchors_.empty()) return false;
        // Intra pictures are as coded, and predicted ones depend on the last reference.
        const std::optional<Frame> last = anchors_.empty() ? std::nullopt : anchors_.back().frame;
        shown = kind == Kind::Whole ? std::optional(whole) : last ? std::optional(Move(*last, 2)) : last;
        if (isDamaged) shown.reset();
        anchors_.push_back({shown, kind == Kind::Moved});
        return true;
    }

    std::optional<Frame> shown;  ///< the last picture; empty if it is damaged

private:
    /// A reference picture.
    struct Anchor {
        std::optional<Frame> frame;  ///< empty if the picture, or one that it depends on, is damaged
        bool isMoved = false;        ///< against the reference picture before it
    };
    std::vector<Anchor> anchors_;
};

/// Each round loses, repeats and damages other packets. MMD_RANDOM_SESSIONS is the number of rounds, if it is
/// set.
TEST(LossyVc1Decoding, IsCorrectForPicturesWithIntactReferences) {
    const char* const wanted = std::getenv("MMD_RANDOM_SESSIONS");
    const uint32_t rounds = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 12;
    const char* const name = "vc1_blocks.vc1";
    const TestVideo& video = TestVideo::Get(name);
    const ByteList stream = sim::LoadClip(name);
    const std::vector<ByteView> packets = sim::SplitPackets(stream);
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    for (uint32_t round = 0; round < rounds; ++round) {
        SCOPED_TRACE(round);
        std::mt19937 random(round);
        const auto chance = [&](uint32_t percent) { return random() % 100 < percent; };
        ByteList arrived;
        std::vector<std::optional<Frame>> expected;
        Viewer viewer;
        for (size_t i = 0; i < packets.size(); ++i) {
            // Intra and predicted pictures alternate, each after the first with a B picture between it and
            // the last one. In output order, they have the even numbers: packets 0, 1, 2, 3 and 4 have the
            // pictures 0, 2, 1, 4 and 3. `number` is that of the packet's reference picture, or, for a B
            // picture, that of the one after it.
            const size_t number = (i + 1) / 2 * 2;
            const Kind kind = i != 0 && i % 2 == 0 ? Kind::Between
                              : number % 4 == 0    ? Kind::Whole
                                                   : Kind::Moved;
            if (chance(10)) continue;  // the packet is lost
            for (int copies = chance(10) ? 2 : 1; copies > 0; --copies) {
                ByteList packet(packets[i].begin(), packets[i].end());
                const bool isDamaged = chance(10);
                constexpr size_t kTypes = 5;  // size of the header with the picture types, which stays intact
                if (isDamaged)
                    packet[kTypes + random() % (packet.size() - kTypes)] ^= std::byte(1u << random() % 8);
                const auto size = static_cast<uint32_t>(packet.size());
                const auto bytes = std::as_bytes(std::span(&size, 1));
                arrived.insert(arrived.end(), bytes.begin(), bytes.end());
                arrived.insert(arrived.end(), packet.begin(), packet.end());
                if (viewer.Take(kind, video.frames[std::min(number, video.frames.size() - 1)], isDamaged))
                    expected.push_back(viewer.shown);
            }
        }
        // Play what has arrived. Damaged pictures may look like anything.
        const sim::Clip clip = sim::OpenClip(name, arrived);
        ASSERT_EQ(clip.pictures.size(), expected.size());
        sim::ClipPlayer player(device, clip);
        for (size_t i = 0; player.HasNext(); ++i) {
            const sim::Clip::Picture& picture = player.Next();
            ASSERT_EQ(player.DecodeNext(), 0u);
            if (!expected[i]) continue;
            ASSERT_LE(GetLargestDifference(player.Read(picture), *expected[i]), video.mayDiffer) << i;
        }
        bed.gpu.TakeFaults();
    }
}

}  // namespace
}  // namespace mmd::lossy_vc1_test
