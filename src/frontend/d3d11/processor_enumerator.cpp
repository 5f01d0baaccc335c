#include "frontend/d3d11/processor_enumerator.h"

#include <algorithm>
#include <initializer_list>

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/video_processor.h"
#include "module/adapter_core.h"
#include "services/settings.h"
#include "videoproc/compose/frame_facts.h"
#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/frames/caps/processor_caps.h"

namespace mmd {
namespace {

// DXGI format numbers. `kOpaque420` is NV12 that the CPU can't access.
constexpr uint32_t kHalfFloat = 10, kTenBitRgb = 24, kRgba = 28, kRgbaSrgb = 29, kBgra = 87, kBgrx = 88,
                   kTenBitRgbBiased = 89, kBgraSrgb = 91, kNv12 = 103, kP010 = 104, kOpaque420 = 106,
                   kYuy2 = 107;
/// Direct3D 11's bits for ways to make frames.
enum Conversion : uint32_t {
    kFromOneField = 0x2,    ///< deinterlaces each field on its own
    kFromNeighbours = 0x4,  ///< deinterlaces with neighbouring pictures
    kFindsFilm = 0x10,      ///< removes pulldown
    kNewFrames = 0x20,      ///< interpolates frames
};
constexpr uint32_t kAllCadences = 0xFF;  ///< bits for the kinds of pulldown that are recognised
// DXGI colour spaces. 0 is usual RGB; 5 to 9 are YUV of BT.601 and BT.709; 12 and 17 are BT.2020 RGB, with PQ
// and with an SDR transfer function.
constexpr uint32_t kLinear = 1, kFirstYuv = 5, kLastSmallYuv = 9, kPqRgb = 12, kWideRgb = 17, kFirstHlg = 18,
                   kLastHlg = 19;

bool IsIn(uint32_t value, std::initializer_list<uint32_t> all) {
    return std::ranges::find(all, value) != all.end();
}
bool IsRgb8(uint32_t format) { return IsIn(format, {kRgba, kRgbaSrgb, kBgra, kBgrx, kBgraSrgb}); }
bool IsTenBitRgb(uint32_t format) { return format == kTenBitRgb || format == kTenBitRgbBiased; }
/// YUV with 8 bits.
bool IsSmallYuv(uint32_t format) { return IsIn(format, {kNv12, kOpaque420, kYuy2}); }

/// Whether pictures of the format can have the colour space. `knowsHlg`: a setting allows HLG.
bool HasColors(uint32_t format, uint32_t space, bool isOutput, bool knowsHlg) {
    if (format == kHalfFloat) return space == kLinear;
    if (IsTenBitRgb(format)) return IsIn(space, {kPqRgb, kWideRgb}) || (isOutput && space == 0);
    if (IsRgb8(format)) return space == 0;
    if (format == kNv12 || (!isOutput && IsSmallYuv(format)))
        return space >= kFirstYuv && space <= kLastSmallYuv;
    if (format != kP010) return false;
    // 8 and 9 are BT.709; 10, 11 and 15 BT.2020 with an SDR transfer function; 13 and 16 PQ.
    return IsIn(space, {8, 9, 10, 11, 13, 15, 16}) || (knowsHlg && space >= kFirstHlg && space <= kLastHlg);
}

/// Whether both colour spaces have the same colorimetry, so that pictures needn't be tone-mapped.
bool HaveSameColorimetry(uint32_t first, uint32_t second) {
    const auto colorimetryOf = [](uint32_t space) {
        return ProcessorColors{ProcessorColors::Kind::Space, space}
            .Find(/*isYuv=*/false)
            .value_or(PictureColors{})
            .ToColorimetry();
    };
    return colorimetryOf(first).IsLike(colorimetryOf(second));
}

}  // namespace

int64_t ProcessorEnumerator::FrameTime() const {
    // Longer durations would overflow when they are multiplied by the highest frame numbers.
    constexpr int64_t kSecond = 10'000'000, kLongest = 100 * kSecond;
    const auto& [frames, seconds] = content_.outputRate;
    return frames == 0 ? 0 : std::min(seconds * kSecond / frames, kLongest);
}

/// Describes how frames are made, and which pictures a blit should have for them. `index` is a `RateRatio`:
///     0   as many frames as there are pictures, or fields if the video is interlaced
///     1   interpolates: five frames for two pictures
///     2   interpolates: two frames for one picture
DxxRateConversion ProcessorEnumerator::GetRateConversion(uint32_t index) const {
    // Interpolation needs two earlier pictures to find motion, also directly after a seek.
    if (index == 1) return {.pastFrames = 2, .futureFrames = 3, .processor = kNewFrames, .customRates = 1};
    if (index == 2) return {.pastFrames = 2, .futureFrames = 2, .processor = kNewFrames, .customRates = 1};
    // Hosts get the bit here, too, though no frames are new.
    if (content_.frameFormat == 0) return {.processor = kNewFrames};
    const AdapterCore& adapter = device_.Adapter();
    const auto [past, future] = NeighboursFor(BestForFields(adapter));
    DxxRateConversion conversion{.pastFrames = past, .futureFrames = future, .processor = kFromOneField};
    if (past != 0) conversion.processor |= kFromNeighbours;
    const bool findsFilm = future != 0 && CadenceDetector::IsAvailable(device_) &&
                           adapter.Quality().QueryAvailable(VqFeature::Pulldown) != 0;
    if (findsFilm) {
        conversion.processor |= kFindsFilm;
        conversion.telecine = kAllCadences;
    }
    return conversion;
}

bool ProcessorEnumerator::ConvertsHdr() const {
    return FactsOf(ComposedFrame{}, device_).hdrSupport != HdrSupport::None;
}

bool ProcessorEnumerator::TakesTenBits() const { return TakesVideo(device_.Adapter(), SurfaceFormat::P010); }

uint32_t ProcessorEnumerator::GetUses(uint32_t format) const {
    constexpr uint32_t kInput = 1, kBoth = 3;
    if (format == kP010) return TakesTenBits() ? kBoth : 0;
    if (format == kHalfFloat || format == kNv12 || IsTenBitRgb(format) || IsRgb8(format)) return kBoth;
    return IsSmallYuv(format) ? kInput : 0;
}

DxxProcessorCaps ProcessorEnumerator::GetCaps() const {
    constexpr uint32_t kStreams = 16, kColorControls = 15;
    // Direct3D 11's bits for features. `knowsLight`: a setting allows `kHdr`, for HDR metadata.
    constexpr uint32_t kConstriction = 2, kStereo = 0x20, kRotation = 0x40, kAlpha = 0x80, kHdr = 0x800;
    const AdapterCore& adapter = device_.Adapter();
    const bool knowsLight = adapter.GetSettings().GetValue(Setting::DX11HdrSupport) == 1;
    uint32_t conversions = 1;
    if (content_.frameFormat == 0) {  // the video is progressive
        // Frames can be interpolated in two modes. `kPlain` is only for Direct3D 9 compositions, so ask for
        // the other one, which also finds the motion of the whole picture.
        const uint32_t modes = adapter.Quality().QueryAvailable(VqFeature::FrameRateConv);
        if ((modes & FrameRateModes::kGlobalMotion) != 0 && adapter.Panel().GetUserChoices().frameRateConv)
            conversions += 2;  // the interpolating ones
    }
    constexpr uint32_t kLinearLight = 1, kYuvMatrices = 8, kNominalRanges = 16;
    return {.device = kLinearLight | kYuvMatrices | kNominalRanges,
            .features = kConstriction | kStereo | kRotation | kAlpha | (knowsLight ? kHdr : 0),
            .filters = kColorControls,
            .rateConversions = conversions,
            .streams = kStreams,
            .streamStates = kStreams};
}

bool ProcessorEnumerator::Converts(const DxxColorConversion& conversion) const {
    const auto& [from, fromColors, to, toColors, isSupported] = conversion;
    const bool knowsHlg = device_.Adapter().GetSettings().GetValue(Setting::EnableHLGSupport) == 1;
    if ((from == kP010 || to == kP010) && !TakesTenBits()) return false;
    if (!HasColors(from, fromColors, /*isOutput=*/false, knowsHlg) ||
        !HasColors(to, toColors, /*isOutput=*/true, knowsHlg))
        return false;
    if (!ConvertsHdr() && !HaveSameColorimetry(fromColors, toColors)) return false;
    // Processors can do more than these rules say, such as 8-bit video on 10-bit outputs.
    if (from == kP010) return true;
    if (from == kHalfFloat || IsTenBitRgb(from)) return to == kNv12 || to == kP010;
    if (IsSmallYuv(from)) return IsRgb8(to) || to == kNv12;
    return to == kNv12;
}

}  // namespace mmd
