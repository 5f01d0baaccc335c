/*
 * Derives what each encode mode can do from the number of the GPU's family alone. The constructor
 * fills the table of modes once, and `QueryModeCaps` later copies entries from it and narrows them
 * by settings. The lists in an entry are spans over constants of this namespace, so copies of an
 * entry stay valid for as long as the program runs. The entropy mode gets no entry of its own and
 * keeps zeros and empty lists. Rounding of sizes depends only on whether the engine is the oldest
 * one.
 */
#include "encode/first/settings/encoder_caps.h"

#include <algorithm>
#include <span>

#include "module/adapter_info.h"
#include "programs/engines/first_encoder/settings.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

using programs::first_encoder::Rates;

// GPU families, as `AdapterInfo` numbers them: the higher, the newer.
constexpr uint32_t kOldestFamily = 110, kFirstWithLevel52 = 130, kFirstWithLargestPictures = 141;

constexpr uint32_t kHighestBitrate = 100'000'000;
constexpr std::array<uint32_t, 3> kProfiles{66, 77, 100};  // Baseline, Main and High
// Level 52 has to stay last: the constructor drops the last element for families without it.
constexpr std::array<uint32_t, 16> kLevels{10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52};
constexpr std::array<uint32_t, 6> kDisplayLevels{30, 31, 32, 40, 41, 42};
// Frames have to stay first, as `kFrames` takes just the first element.
constexpr std::array<uint32_t, 2> kStructures{1, 4};  // frames, fields
// Methods of rate control, in the order in which applications get them.
constexpr std::array<uint32_t, 5> kMethods{Rates::kFixedQp, Rates::kConstant, Rates::kVariable,
                                           Rates::kOtherConstant, Rates::kOtherVariable};
constexpr std::array<uint32_t, 6> kDisplayMethods{Rates::kFixedQp,     Rates::kConstant,
                                                  Rates::kOldConstant, Rates::kOtherConstant,
                                                  Rates::kVariable,    Rates::kOtherVariable};
constexpr std::array<uint32_t, 3> kStreamKinds{0, 1, 2};  // of output, for what a display shows
// `QueryThroughput` scales the numbers below by the ratio of the real clock to this one, so a
// clock of 140'000 doubles them.
constexpr uint32_t kClock = 70'000;                       // 700 MHz, in 10 kHz
constexpr std::array<ModeCaps::Throughput, 3> kThroughputs{
    {{kClock, 721'050}, {kClock, 616'680}, {kClock, 326'700}}};

}  // namespace

EncoderCaps::EncoderCaps(const AdapterInfo& info) : isOldest_(info.GetFamilyId() == kOldestFamily) {
    const bool hasLevel52 = info.GetFamilyId() >= kFirstWithLevel52;
    const bool hasLargestPictures = info.GetFamilyId() >= kFirstWithLargestPictures;
    constexpr std::span kFrames = std::span(kStructures).first<1>();
    // Common to full and layered streams. Sizes still lack their upper limits here, so each mode
    // has to set them below.
    const ModeCaps streams{.leastWidth = 64,
                           .leastHeight = 64,
                           .highestBitrate = kHighestBitrate,
                           .structures = kFrames,
                           .profiles = kProfiles,
                           .levels = std::span(kLevels).first(kLevels.size() - (hasLevel52 ? 0 : 1)),
                           .methods = kMethods,
                           .mostReferences = kMostReferences,
                           .leastReferences = 1,
                           .throughputs = kThroughputs};

    ModeCaps& full = modes_[static_cast<size_t>(EncodeMode::Full)] = streams;
    // Family 120 gets 1920x1920, family 130 gets 4096x2160, and family 141 gets 4096x4096.
    full.mostWidth = hasLevel52 ? 4096 : 1920;
    full.mostHeight = hasLargestPictures ? 4096 : hasLevel52 ? 2160 : 1920;
    if (!isOldest_) full.structures = kStructures;  // the oldest engine has no fields
    full.hasBFrames = full.hasDisplays = !isOldest_;

    // Layered streams keep frames as their only structure and have no B pictures, whatever the
    // family.
    ModeCaps& layers = modes_[static_cast<size_t>(EncodeMode::Layers)] = streams;
    layers.mostWidth = layers.mostHeight = hasLargestPictures ? 4096 : 1920;
    // Layers count from 0, so this allows four; `LimitsFinder::FindLayers` adds the 1.
    layers.highestLayer = 3;

    // The clocks in `throughputs` stay 0 here. `QueryThroughput` divides by them, so it has to
    // keep refusing this mode.
    modes_[static_cast<size_t>(EncodeMode::Display)] = {.mostWidth = 1920,
                                                        .leastWidth = 640,
                                                        .mostHeight = 1088,
                                                        .leastHeight = 480,
                                                        .highestBitrate = kHighestBitrate,
                                                        .structures = kFrames,
                                                        .profiles = kProfiles,
                                                        .levels = kDisplayLevels,
                                                        .methods = kDisplayMethods,
                                                        .streamKinds = kStreamKinds};
}

/// Each of the five limits has two values: 0 and its number.
size_t EncoderCaps::LookupLimits(size_t row, std::span<uint32_t> out) {
    constexpr size_t kRows = 5;
    if (row >= kRows) {
        TraceFailure(TraceCategory::Encoding);
        return 0;
    }
    // Row 2, for example, gives 0 and 3.
    const std::array limits{0u, static_cast<uint32_t>(row) + 1};
    // A null pointer asks for the count. An empty span that has a pointer gets 0 instead, as
    // nothing is copied.
    if (!out.data()) return limits.size();
    const size_t count = std::min(limits.size(), out.size());
    std::copy_n(limits.begin(), count, out.begin());
    return count;
}

uint32_t EncoderCaps::AlignHeight16(uint32_t height, bool field) const {
    // Halving comes before rounding: a height of 1080 gives 1088 for frames, but 544 for fields.
    return static_cast<uint32_t>(AlignUp(field ? height / 2 : height, 16));
}

uint32_t EncoderCaps::AlignHeight2(uint32_t height, bool field) const {
    // A field of a picture with 1080 lines stays at 540, or becomes 544 on the oldest engine.
    return static_cast<uint32_t>(AlignUp(field ? height / 2 : height, isOldest_ ? 16 : 2));
}

uint32_t EncoderCaps::AlignWidth8(uint32_t width) const {
    // A width of 1366 becomes 1368, or 1376 on the oldest engine.
    return static_cast<uint32_t>(AlignUp(width, isOldest_ ? 16 : 8));
}

}  // namespace mmd::first
