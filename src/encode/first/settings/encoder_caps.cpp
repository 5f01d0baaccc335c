#include "encode/first/settings/encoder_caps.h"

#include <algorithm>
#include <span>

#include "module/adapter_info.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

constexpr uint32_t kFirstFamily = 110;  // the oldest GPUs with this engine, as `AdapterInfo` numbers families

/// The largest pictures by mode, in pixels.
struct LargestSizes {
    uint32_t width, height;              // EncodeMode::Full
    uint32_t layersWidth, layersHeight;  // EncodeMode::Layers
};

LargestSizes LargestSizesOf(uint32_t family) {
    if (family < 130) return {1920, 1920, 1920, 1920};
    if (family < 141) return {4096, 2160, 1920, 1920};
    return {4096, 4096, 4096, 4096};
}

constexpr uint32_t kHighestBitrate = 100'000'000;
constexpr std::array<uint32_t, 3> kProfiles{66, 77, 100};
constexpr std::array<uint32_t, 16> kLevels{10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52};
constexpr std::array<uint32_t, 6> kDisplayLevels{30, 31, 32, 40, 41, 42};
constexpr std::array<uint32_t, 2> kStructures{1, 4};        // frames, fields
constexpr std::array<uint32_t, 5> kMethods{0, 3, 4, 5, 6};  // `engine::Rates::Method`s of rate control
constexpr std::array<uint32_t, 6> kDisplayMethods{0, 3, 1, 5, 4, 6};
constexpr std::array<uint32_t, 3> kStreamKinds{0, 1, 2};  // of output, for what a display shows
/// Clock in 10 kHz, and macroblocks a second at that clock: for the fastest, medium and best quality.
constexpr std::array<ModeCaps::Throughput, 3> kThroughputs{
    {{70000, 721050}, {70000, 616680}, {70000, 326700}}};

}  // namespace

EncoderCaps::EncoderCaps(const AdapterInfo& info) : isFirst_(info.GetFamilyId() == kFirstFamily) {
    const LargestSizes largest = LargestSizesOf(info.GetFamilyId());
    const bool hasLevel52 = info.GetFamilyId() >= 130;
    constexpr std::span kFrames = std::span(kStructures).first<1>();
    const ModeCaps streams{.leastWidth = 64,
                           .leastHeight = 64,
                           .highestBitrate = kHighestBitrate,
                           .structures = kFrames,
                           .profiles = kProfiles,
                           .levels = std::span(kLevels).first(kLevels.size() - (hasLevel52 ? 0 : 1)),
                           .methods = kMethods,
                           .mostReferences = 16,
                           .leastReferences = 1,
                           .throughputs = kThroughputs};

    ModeCaps& full = modes_[static_cast<size_t>(EncodeMode::Full)] = streams;
    full.mostWidth = largest.width;
    full.mostHeight = largest.height;
    if (!isFirst_) full.structures = kStructures;  // the oldest engine has no fields
    full.hasBFrames = full.hasDisplays = !isFirst_;

    ModeCaps& layers = modes_[static_cast<size_t>(EncodeMode::Layers)] = streams;
    layers.mostWidth = largest.layersWidth;
    layers.mostHeight = largest.layersHeight;
    layers.highestLayer = 3;

    modes_[static_cast<size_t>(EncodeMode::Display)] = {.mostWidth = 1920,
                                                        .leastWidth = 640,
                                                        .mostHeight = 1088,
                                                        .leastHeight = 480,
                                                        .highestBitrate = kHighestBitrate,
                                                        .structures = kFrames,
                                                        .profiles = kProfiles,
                                                        .levels = kDisplayLevels,
                                                        .methods = kDisplayMethods,
                                                        .hasBFrames = true,  // isn't read: sessions have none
                                                        .streamKinds = kStreamKinds};
}

/// Each of the five limits has two values: 0 and its number. What they limit isn't known.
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

}  // namespace mmd::first
