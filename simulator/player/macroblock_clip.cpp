/*
 * Encodes frames into the buffers of an application that parses MPEG-2 itself. MakeMacroblockClip
 * walks the frames in decoding order, and Code splits each into macroblocks, has FindBest choose a
 * prediction, and passes what remains through the transform into coefficient records. Predictions
 * come from the source frames, not from decoded ones, so rounding errors of a decoder aren't
 * compensated. ForVc1 relies on the order in which MakeMacroblockClip stores the buffers.
 */
#include "simulator/player/macroblock_clip.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "mmd/decoder_names.h"
#include "mmd/mpeg2_records.h"
#include "simulator/bitstream/block_transform.h"
#include "simulator/gpu/engines/macroblock_records.h"

namespace sim {
namespace {

constexpr VideoStream kMacroblocks{.profile = mmd::profile::kMpeg2Idct};
constexpr mmd::Guid kVc1Macroblocks = mmd::profile::kVc1Idct;
constexpr int kSide = 16;

// Copies the object as it lies in memory. `size` may cut off the end of a record but must not
// exceed sizeof(Item).
template <typename Item>
void Append(ByteList& bytes, const Item& item, size_t size = sizeof(Item)) {
    const std::span all = std::as_bytes(std::span(&item, 1));
    bytes.insert(bytes.end(), all.begin(), all.begin() + static_cast<ptrdiff_t>(size));
}

// Positions outside the plane give the nearest edge sample. This lets vectors point outside a
// reference, and fills macroblocks that extend past the right or bottom edge. Planes 1 and 2 have
// half the width and height.
int SampleOf(const Frame& frame, size_t plane, int x, int y) {
    const int width = static_cast<int>(frame.width) / (plane == 0 ? 1 : 2);
    const int height = static_cast<int>(frame.height) / (plane == 0 ? 1 : 2);
    const int at = std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1);
    return frame.planes[plane][static_cast<size_t>(at)];
}

/// How a macroblock is predicted; without any frame it is intra-coded.
struct Prediction {
    const Frame* forward = nullptr;
    const Frame* backward = nullptr;
    /// In luma samples; even, so that chroma vectors are whole samples.
    MacroblockRecord::Vector vector{};

    int At(size_t plane, int x, int y) const {
        const int scale = plane == 0 ? 1 : 2;
        const auto sample = [&](const Frame& frame) {
            return SampleOf(frame, plane, x + vector.x / scale, y + vector.y / scale);
        };
        // The mean of two references is rounded up: 100 and 101 give 101. Without a reference, 128
        // is subtracted from every sample of an intra block.
        if (forward && backward) return (sample(*forward) + sample(*backward) + 1) / 2;
        return forward ? sample(*forward) : backward ? sample(*backward) : 128;
    }
};

// Tries every even vector from -6 to 6 in both directions, 49 in all, and keeps the one with the
// smallest sum of absolute luma differences. Chroma isn't compared; it just follows the vector.
// Without a forward frame, the result has no reference at all, even if a backward one is given.
Prediction FindBest(const Frame& frame, int left, int top, const Frame* forward, const Frame* backward) {
    constexpr int kReach = 6, kStep = 2;
    Prediction best;
    int least = std::numeric_limits<int>::max();
    const auto attempt = [&](const Prediction& prediction) {
        int difference = 0;
        for (int y = top; y < top + kSide; ++y) {
            for (int x = left; x < left + kSide; ++x) {
                difference += std::abs(SampleOf(frame, 0, x, y) - prediction.At(0, x, y));
            }
        }
        // On a tie the earlier candidate stays. The first one is always below the initial maximum,
        // so a picture with a forward frame never gets a macroblock without a reference.
        if (difference < least) {
            least = difference;
            best = prediction;
        }
    };
    if (!forward) return best;
    for (int y = -kReach; y <= kReach; y += kStep) {
        for (int x = -kReach; x <= kReach; x += kStep) {
            const MacroblockRecord::Vector vector{static_cast<int16_t>(x), static_cast<int16_t>(y)};
            attempt({forward, nullptr, vector});
            if (!backward) continue;
            attempt({nullptr, backward, vector});
            attempt({forward, backward, vector});
        }
    }
    return best;
}

/// Appends the coefficients of a block that aren't 0, with the last one marked. Returns their number.
uint8_t AppendBlock(ByteList& coefficients, const Block& block) {
    uint8_t count = 0;
    for (size_t i = 0; i < block.size(); ++i) {
        // Rounding to whole numbers is where the encoding loses precision: 0.4 becomes 0 and is
        // dropped.
        const auto value = static_cast<int16_t>(std::lround(block[i]));
        if (value == 0) continue;
        // The position is shifted to keep its lowest bit free for the end mark: position 5 is
        // stored as 10, or as 11 if it is the last one.
        Append(coefficients, CoefficientRecord{static_cast<uint16_t>(i << 1), value});
        ++count;
    }
    // Sets the lowest bit in the first byte of the last record, which is the low byte of the
    // position in little-endian order. Without the check, an empty block would reach into the
    // block before it, or before the start of the list.
    if (count > 0) coefficients[coefficients.size() - sizeof(CoefficientRecord)] |= std::byte{1};
    return count;
}

struct Macroblocks {
    ByteList records, coefficients;
    uint32_t count = 0;
};

Macroblocks Code(const Frame& frame, const Frame* forward, const Frame* backward) {
    // Partly covered macroblocks count as well: a width of 100 gives 115 / 16 = 7 columns.
    const int columns = (static_cast<int>(frame.width) + kSide - 1) / kSide;
    const int rows = (static_cast<int>(frame.height) + kSide - 1) / kSide;
    Macroblocks all;
    for (int i = 0; i < columns * rows; ++i) {
        const int left = i % columns * kSide, top = i / columns * kSide;
        const Prediction prediction = FindBest(frame, left, top, forward, backward);
        // The offset of the coefficients counts units of 4 bytes, and has to be taken before the
        // blocks below append theirs: after 40 bytes it is 10.
        MacroblockRecord record{.address = static_cast<uint16_t>(i),
                                .type = MacroblockRecord::kRowByRow,
                                .coefficients = static_cast<uint32_t>(all.coefficients.size() / 4)};
        if (!forward) record.type |= MacroblockRecord::kIntra;
        if (prediction.forward) record.type |= MacroblockRecord::kForward;
        if (prediction.backward) record.type |= MacroblockRecord::kBackward;
        // The search counts whole samples, the record half samples: -6 becomes -12. Both
        // directions get the same vector because FindBest tries them with a common one.
        const MacroblockRecord::Vector inHalves{static_cast<int16_t>(2 * prediction.vector.x),
                                                static_cast<int16_t>(2 * prediction.vector.y)};
        record.vectors = {inHalves, inHalves};
        for (int part = 0; part < 6; ++part) {
            // Parts 0 to 3 are the luma blocks, row by row, and parts 4 and 5 the blocks of planes
            // 1 and 2. Part 3 starts 8 samples to the right and 8 below the corner.
            const size_t plane = part < 4 ? 0 : static_cast<size_t>(part - 3);
            const int x0 = plane == 0 ? left + part % 2 * 8 : left / 2;
            const int y0 = plane == 0 ? top + part / 2 * 8 : top / 2;
            Block difference;
            for (int at = 0; at < 64; ++at) {
                const int x = x0 + at % 8, y = y0 + at / 8;
                difference[static_cast<size_t>(at)] =
                    static_cast<float>(SampleOf(frame, plane, x, y) - prediction.At(plane, x, y));
            }
            record.counts[static_cast<size_t>(part)] = AppendBlock(all.coefficients, Transform(difference));
            if (record.counts[static_cast<size_t>(part)] > 0) {
                // The first block has the highest bit: part 0 sets bit 11, part 5 sets bit 6.
                record.pattern = static_cast<uint16_t>(record.pattern | 1 << (11 - part));
            }
        }
        // The choice depends on the picture, not on the macroblock, so all records of a picture
        // have the same length.
        Append(all.records, record, forward ? MacroblockRecord::kBytes : MacroblockRecord::kIntraBytes);
        ++all.count;
    }
    return all;
}

}  // namespace

// Needs at least one frame, since the first is coded unconditionally.
Clip MakeMacroblockClip(const std::vector<Frame>& frames) {
    Clip clip{kMacroblocks, {}, {}};
    constexpr uint32_t kBetween = 2;  // surface of B pictures
    const auto add = [&](size_t shown, uint32_t surface, std::optional<size_t> forward,
                         std::optional<size_t> backward) {
        const Frame& frame = frames[shown];
        const auto reference = [&](const std::optional<size_t>& of) { return of ? &frames[*of] : nullptr; };
        const auto surfaceOf = [](const std::optional<size_t>& of) {
            // References are frames with even indices, which alternate between surfaces 0 and 1:
            // frame 4 is in surface 0, frame 6 in surface 1. This must match the surfaces assigned
            // in the loop below.
            return of ? static_cast<uint16_t>(*of / 2 % 2) : mmd::HostMpeg2Parameters::kNoPicture;
        };
        const Macroblocks macroblocks = Code(frame, reference(forward), reference(backward));
        const mmd::HostMpeg2Parameters parameters{
            .picture = static_cast<uint16_t>(surface),
            .forwardReference = surfaceOf(forward),
            .backwardReference = surfaceOf(backward),
            .widthInMacroblocksMinus1 = static_cast<uint16_t>((frame.width + kSide - 1) / kSide - 1),
            .heightInMacroblocksMinus1 = static_cast<uint16_t>((frame.height + kSide - 1) / kSide - 1),
            .isIntra = !forward,
            .hasBackwardPrediction = backward.has_value()};
        ByteList bytes;
        Append(bytes, parameters);
        clip.pictures.push_back({PlannedPicture{.shown = shown, .surface = surface},
                                 frame.width,
                                 frame.height,
                                 frame.width,
                                 frame.height,
                                 {{BufferKind::Parameters, bytes},
                                  {BufferKind::Macroblocks, macroblocks.records, macroblocks.count},
                                  {BufferKind::Residual, macroblocks.coefficients}}});
    };
    add(0, 0, {}, {});
    // Each reference is coded before the B picture that is shown ahead of it: five frames are
    // decoded as 0, 2, 1, 4, 3. The new reference replaces the one before the last, so both that
    // the B picture needs are still there.
    for (size_t next = 2; next < frames.size(); next += 2) {
        add(next, static_cast<uint32_t>(next / 2 % 2), next - 2, {});
        add(next - 1, kBetween, next - 2, next);
    }
    const std::vector<PlannedPicture> places(clip.pictures.begin(), clip.pictures.end());
    clip.order = OrderOf(places);
    return clip;
}

Clip ForVc1(Clip macroblocks) {
    constexpr size_t kDeblockingBytes = 6;  // of a macroblock
    macroblocks.stream.profile = kVc1Macroblocks;
    for (Clip::Picture& picture : macroblocks.pictures) {
        // The second buffer holds the macroblocks, as MakeMacroblockClip stores them, and knows
        // their number. 99 macroblocks get 594 bytes.
        const uint32_t count = picture.buffers[1].macroblocks;
        picture.buffers.push_back({BufferKind::Deblocking, ByteList(kDeblockingBytes * count, std::byte{1})});
    }
    return macroblocks;
}

}  // namespace sim
