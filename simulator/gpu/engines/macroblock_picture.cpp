#include "simulator/gpu/engines/macroblock_picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace sim {
namespace {

constexpr size_t kSurface = 0, kForwardSurface = 4, kBackwardSurface = 6, kStructure = 17, kIsIntra = 19;
constexpr uint32_t kWholeFrame = 3, kMacroblockSide = 16, kBlockSide = 8, kBlocks = 6;

/// Reads up to the one that is marked as the last. Nothing when the data end before.
std::optional<Block> ReadBlock(ByteView& coefficients) {
    Block block{};
    for (CoefficientRecord record; coefficients.size() >= sizeof record;) {
        std::memcpy(&record, coefficients.data(), sizeof record);
        coefficients = coefficients.subspan(sizeof record);
        const size_t index = record.indexAndEnd >> 1;
        if (index >= block.size()) return {};
        block[index] = record.value;
        if (record.indexAndEnd & 1) return block;
    }
    return {};
}

/// Where a block lies in its plane.
struct BlockPlace {
    size_t plane;
    uint32_t x, y, pitch, rows;
};

BlockPlace PlaceOf(uint32_t block, uint32_t column, uint32_t row, uint32_t width, uint32_t height) {
    if (block < 4) {
        return {0, column * kMacroblockSide + block % 2 * kBlockSide,
                row * kMacroblockSide + block / 2 * kBlockSide, width, height};
    }
    return {block - 3, column * kBlockSide, row * kBlockSide, width / 2, height / 2};
}

/// Samples outside of the picture repeat its edge.
uint8_t SampleAt(const std::vector<uint8_t>& plane, const BlockPlace& place, int x, int y) {
    const auto column = static_cast<uint32_t>(std::clamp(x, 0, static_cast<int>(place.pitch) - 1));
    const auto line = static_cast<uint32_t>(std::clamp(y, 0, static_cast<int>(place.rows) - 1));
    return plane[size_t{line} * place.pitch + column];
}

}  // namespace

const MacroblockPicture::Frame* MacroblockPicture::Find(uint32_t number, const Frame& like) const {
    const auto frame = frames_.find(number);
    const bool fits =
        frame != frames_.end() && frame->second.width == like.width && frame->second.height == like.height;
    return fits ? &frame->second : nullptr;
}

std::optional<PlanarPicture> MacroblockPicture::Decode(const MessageView& message, const Input& input,
                                                       Complaints& complaints) {
    const auto& [parameters, macroblocks, coefficients] = input;
    if (ReadU8(parameters, kStructure) != kWholeFrame) return {};
    const auto wholeBlocks = [](uint32_t side) {
        return (side + kMacroblockSide - 1) / kMacroblockSide * kMacroblockSide;
    };
    Frame frame{wholeBlocks(message.Width()), wholeBlocks(message.Height()), {}};
    const size_t samples = size_t{frame.width} * frame.height;
    frame.planes = {std::vector<uint8_t>(samples), std::vector<uint8_t>(samples / 4),
                    std::vector<uint8_t>(samples / 4)};
    const Frame* const forward = Find(ReadU16(parameters, kForwardSurface), frame);
    const Frame* const backward = Find(ReadU16(parameters, kBackwardSurface), frame);

    const size_t step =
        ReadU8(parameters, kIsIntra) != 0 ? MacroblockRecord::kIntraBytes : MacroblockRecord::kBytes;
    ByteView left = coefficients;
    for (size_t at = 0; at + step <= macroblocks.size(); at += step) {
        MacroblockRecord macroblock;
        std::memcpy(&macroblock, macroblocks.data() + at, step);
        if (Add(macroblock, forward, backward, left, frame)) continue;
        complaints.push_back("macroblock " + std::to_string(at / step) +
                             " fits neither picture nor coefficients");
        return {};
    }
    if (!left.empty()) complaints.push_back("coefficients are left over");
    const auto [stored, isNew] = frames_.insert_or_assign(ReadU16(parameters, kSurface), std::move(frame));
    const Frame& picture = stored->second;
    const uint32_t halfWidth = picture.width / 2, halfHeight = picture.height / 2;
    return PlanarPicture{{{{picture.planes[0].data(), picture.width, picture.width, picture.height},
                           {picture.planes[1].data(), halfWidth, halfWidth, halfHeight},
                           {picture.planes[2].data(), halfWidth, halfWidth, halfHeight}}},
                         8};
}

bool MacroblockPicture::Add(const MacroblockRecord& macroblock, const Frame* forward, const Frame* backward,
                            ByteView& coefficients, Frame& frame) {
    const uint32_t columns = frame.width / kMacroblockSide, rows = frame.height / kMacroblockSide;
    if (macroblock.address >= columns * rows) return false;
    const bool usesForward = macroblock.type & MacroblockRecord::kForward;
    const bool usesBackward = macroblock.type & MacroblockRecord::kBackward;
    if ((usesForward && !forward) || (usesBackward && !backward)) return false;
    for (uint32_t i = 0; i < kBlocks; ++i) {
        const BlockPlace place =
            PlaceOf(i, macroblock.address % columns, macroblock.address / columns, frame.width, frame.height);
        Block difference{};
        if (macroblock.pattern >> (11 - i) & 1) {
            const std::optional<Block> block = ReadBlock(coefficients);
            if (!block) return false;
            difference = InverseTransform(*block);
        }
        const int halfSamples = place.plane == 0 ? 2 : 4;
        for (uint32_t at = 0; at < difference.size(); ++at) {
            const uint32_t x = place.x + at % kBlockSide, y = place.y + at / kBlockSide;
            const auto predict = [&](const Frame& reference, MacroblockRecord::Vector vector) {
                return SampleAt(reference.planes[place.plane], place,
                                static_cast<int>(x) + vector.x / halfSamples,
                                static_cast<int>(y) + vector.y / halfSamples);
            };
            int prediction = 128;
            if (usesForward) prediction = predict(*forward, macroblock.vectors[0]);
            if (usesBackward) {
                const int other = predict(*backward, macroblock.vectors[usesForward]);
                prediction = usesForward ? (prediction + other + 1) / 2 : other;
            }
            const long sample = std::lround(static_cast<float>(prediction) + difference[at]);
            frame.planes[place.plane][size_t{y} * place.pitch + x] =
                static_cast<uint8_t>(std::clamp(sample, 0L, 255L));
        }
    }
    return true;
}

}  // namespace sim
