#include "encode/first/settings/encoder_caps.h"

#include <algorithm>
#include <bit>
#include <initializer_list>
#include <span>

#include "module/adapter_info.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

constexpr uint32_t kFirstFamily = 110;

struct LargestSizes {
    uint32_t width, height;              // of the full mode
    uint32_t layersWidth, layersHeight;  // of the one with layers
};

LargestSizes LargestSizesOf(uint32_t family) {
    if (family < 130) return {1920, 1920, 1920, 1920};
    if (family < 141) return {4096, 2160, 1920, 1920};
    return {4096, 4096, 4096, 4096};
}

void PutCapsWords(EncoderCaps::Block& block, size_t offset, std::initializer_list<uint32_t> words) {
    for (const uint32_t word : words) {
        Put(std::span(block), offset, word);
        offset += sizeof word;
    }
}

constexpr uint32_t kMaxBitrate = 100'000'000;

/// Profiles and levels lie at the same place for all modes that have them.
void PutProfiles(EncoderCaps::Block& block, std::span<const uint32_t> levels) {
    PutCapsWords(block, kProfilesCaps, {3, 66, 77, 100});
    PutCapsWords(block, kLevelsCaps, {static_cast<uint32_t>(levels.size())});
    for (size_t i = 0; i < levels.size(); ++i) PutCapsWords(block, kLevelsCaps + 4 * (i + 1), {levels[i]});
}

constexpr std::array<uint32_t, 16> kCapsLevels{10, 11, 12, 13, 20, 21, 22, 30,
                                               31, 32, 40, 41, 42, 50, 51, 52};

std::span<const uint32_t> LevelsFor(bool hasLevel52) {
    return std::span(kCapsLevels).first(kCapsLevels.size() - (hasLevel52 ? 0 : 1));
}

}  // namespace

EncoderCaps::EncoderCaps(const AdapterInfo& info)
    : isFirst_(info.GetFamilyId() == kFirstFamily), hasLevel52_(info.GetFamilyId() >= 130) {
    const LargestSizes largest = LargestSizesOf(info.GetFamilyId());
    FillFull(largest.width, largest.height);
    FillLayers(largest.layersWidth, largest.layersHeight);
    FillOthers();
}

void EncoderCaps::FillFull(uint32_t maxWidth, uint32_t maxHeight) {
    Block& block = blocks_[static_cast<size_t>(EncodeMode::Full)];
    PutCapsWords(block, kMaxWidthCaps, {maxWidth, 64, maxHeight, 64, kMaxBitrate});
    if (isFirst_) {
        PutCapsWords(block, kStructuresCaps, {1, 1});
    } else {
        PutCapsWords(block, kStructuresCaps, {2, 1, 4});
    }
    PutProfiles(block, LevelsFor(hasLevel52_));
    block[kBFramesCaps] = std::byte{!isFirst_};
    block[169] = std::byte{1};
    PutCapsWords(block, kMethodsCaps, {5, 0, 3, 4, 5, 6});
    PutCapsWords(block, kThroughputCaps, {70000, 721050, 70000, 616680, 70000, 326700});
    block[kWirelessCaps] = std::byte{!isFirst_};
}

void EncoderCaps::FillLayers(uint32_t maxWidth, uint32_t maxHeight) {
    Block& block = blocks_[static_cast<size_t>(EncodeMode::Layers)];
    PutCapsWords(block, kMaxWidthCaps, {maxWidth, 64, maxHeight, 64, kMaxBitrate});
    PutCapsWords(block, kStructuresCaps, {1, 1});
    PutProfiles(block, LevelsFor(hasLevel52_));
    PutCapsWords(block, kHighestLayerCaps, {3, 0, 0, 256});
    PutCapsWords(block, kLayerMethodsCaps, {5, 0, 3, 4, 5, 6});
    PutCapsWords(block, kLayerThroughputCaps, {70000, 721050, 70000, 616680, 70000, 326700});
}

void EncoderCaps::FillOthers() {
    Block& entropy = blocks_[static_cast<size_t>(EncodeMode::Entropy)];
    entropy[0] = std::byte{1};
    PutCapsWords(entropy, 4, {16});

    Block& display = blocks_[static_cast<size_t>(EncodeMode::Display)];
    PutCapsWords(display, kMaxWidthCaps, {1920, 640, 1088, 480, kMaxBitrate});
    PutCapsWords(display, kStructuresCaps, {1, 1});
    PutProfiles(display, std::array<uint32_t, 6>{30, 31, 32, 40, 41, 42});
    display[kBFramesCaps] = std::byte{1};
    PutCapsWords(display, kMethodsCaps, {6, 0, 3, 1, 5, 4, 6});
    PutCapsWords(display, kStreamKindsCaps, {3, 0, 1, 2});
}

const EncoderCaps::Block& EncoderCaps::BlockFor(uint32_t modes) const {
    modes &= kAllModes;
    return blocks_[modes == 0 ? 0 : static_cast<size_t>(std::countr_zero(modes))];
}

size_t EncoderCaps::LookupLimits(size_t row, std::span<uint32_t> out) {
    constexpr size_t kRows = 5;
    if (row >= kRows) {
        TracePoint(TraceCategory::Encoding);
        return 0;
    }
    const std::array limits{0u, static_cast<uint32_t>(row) + 1};
    if (!out.data()) return limits.size();
    const size_t count = std::min(limits.size(), out.size());
    std::copy_n(limits.begin(), count, out.begin());
    return count;
}

uint32_t EncoderCaps::AlignHeight16(uint32_t height, bool field) const {
    return static_cast<uint32_t>(AlignUp(field ? height / 2 : height, 16));
}

uint32_t EncoderCaps::AlignHeight2(uint32_t height, bool field) const {
    return static_cast<uint32_t>(AlignUp(field ? height / 2 : height, isFirst_ ? 16 : 2));
}

uint32_t EncoderCaps::AlignWidth8(uint32_t width) const {
    return static_cast<uint32_t>(AlignUp(width, isFirst_ ? 16 : 8));
}

bool IsListed(const EncoderCaps::Block& caps, size_t list, uint32_t value) {
    for (uint32_t i = 1; i <= At<uint32_t>(caps, list); ++i) {
        if (At<uint32_t>(caps, list + 4 * i) == value) return true;
    }
    return false;
}

}  // namespace mmd::first
