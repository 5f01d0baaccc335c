// Tells the decode engine where the planes of its target lie in memory, and in which order their pixels are.

#include "decode/decode_target.h"

#include "decode/decode_caps.h"
#include "decode/decode_message.h"
#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

using Field = DecodeMessage::Field;

const Settings& SettingsOf(const DecodeEnvironment& environment) { return SettingsOf(environment.device); }

/// Gives an NV12 target the layout that a setting chooses. The target keeps its layout if the setting isn't
/// set, if the target's memory doesn't fit others, or if the CPU has locked it.
void ApplyTilingOverride(const DecodeEnvironment& environment, VideoSurface& target, bool isScaled) {
    // By `DecodeCaps::TargetLayout`.
    constexpr SurfaceFormat kLayouts[] = {SurfaceFormat::NV12, SurfaceFormat::NV12Tiled,
                                          SurfaceFormat::NV12Stacked};
    // The engine can't scale into stacked targets.
    const uint32_t lastChoice = isScaled ? DecodeCaps::kTiledTarget : DecodeCaps::kStackedTarget;
    const uint32_t choice = SettingsOf(environment).GetValue(Setting::HWWim_OverrideTiling);
    const SurfaceFormat before = target.GetFormat();
    const bool isSet = choice <= lastChoice;  // else it is `kNotSet`, which is larger than any choice
    if (!isSet || !IsNv12Layout(before) || before == kLayouts[choice]) return;
    if (!target.AllowsOwnLayout() || target.IsLocked()) return;

    const auto layOut = [&](SurfaceFormat format) {
        target.DestroyPlanes();
        target.SetFormat(format);
        return target.SetupAllocation();
    };
    // If the new layout fails, restore the old one: a target without planes is of no use.
    if (layOut(kLayouts[choice]) != Status::Ok) layOut(before);
}

/// How a target's planes lie in memory, in the engine's terms. A stacked target (`NV12Stacked`) has the top
/// field first, then the bottom field.
struct TargetDescription {
    // In elements of the plane, or in dwords for the engine's own tiling.
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t tileMode = 0;     ///< `TargetTiling::mode`; 0: linear
    uint32_t swizzleMode = 0;  ///< on GPUs that have swizzle modes
    uint32_t tiledMark = 0;    ///< 4 for a tiled target, on GPUs without them
    uint32_t stackedMark = 0;  ///< 1 for a stacked target
    // Codes for the shape of tiles (`PackTiling`); 0 except for `NV12Tiled` and `NV12Stacked`.
    uint32_t lumaTiling = 0;
    uint32_t chromaTiling = 0;
    // In bytes, from the beginning of the surface. Only stacked targets have those of the bottom field.
    uint32_t lumaOffset = 0;
    uint32_t bottomLumaOffset = 0;
    uint32_t chromaOffset = 0;
    uint32_t bottomChromaOffset = 0;
};

/// Puts the codes for the shape of a plane's tiles in the order that the engine expects.
uint32_t PackTiling(const HwSurface& plane) {
    const uint32_t word = plane.layoutWordA;
    const auto bits = [word](uint32_t first, uint32_t count) { return word >> first & ((1u << count) - 1); };
    const uint32_t bankCount = bits(0, 3), bankShape = bits(3, 9), splitSize = bits(12, 4);
    const uint32_t pipes = bits(20, 5), tileType = bits(25, 3);
    // `splitSize` is at most 6, so it doesn't reach into `tileType`.
    return bankShape | bankCount << 9 | pipes << 12 | splitSize << 17 | tileType << 20;
}

/// Sets how a target is tiled. `hasTiles` says that its format is a tiled one; hosts may tile others, too.
void DescribeTiling(const DecodeCaps& caps, const HwSurface& luma, bool hasTiles,
                    TargetDescription& description) {
    if (caps.Has(DecodeFeature::SwizzleModes)) {
        description.swizzleMode = luma.GetHostSwizzleMode();
        hasTiles = hasTiles || description.swizzleMode != 0;
    } else {
        hasTiles = hasTiles || luma.GetHostTileMode() != 0;
        description.tiledMark = hasTiles ? 4 : 0;
    }
    if (hasTiles) description.tileMode = caps.GetTiling().mode;
}

/// Describes a target. If it has no memory yet, all but `stackedMark` is 0.
TargetDescription Describe(const DecodeEnvironment& environment, VideoSurface& target) {
    const bool isTiled = target.GetFormat() == SurfaceFormat::NV12Tiled;
    const bool isStacked = target.GetFormat() == SurfaceFormat::NV12Stacked;
    const SurfaceView* const view = target.GetPlane(isStacked ? PlaneRole::TopField : PlaneRole::Frame);
    const HwSurface* const luma = view ? view->GetPlaneResource(0) : nullptr;
    const HwSurface* const chroma = view ? view->GetPlaneResource(1) : nullptr;
    TargetDescription description{.stackedMark = isStacked};
    if (!luma) return description;
    DescribeTiling(environment.caps, *luma, isTiled || isStacked, description);

    // Pitches are in dwords with the engine's own tiling, and in elements with the shared one. With other
    // modes, which a setting can choose, only stacked targets have pitches in dwords.
    const bool countsDwords = (isTiled && description.tileMode == kEngineTiling.mode) ||
                              (isStacked && description.tileMode != kSharedTiling.mode);
    const auto pitchOf = [&](const HwSurface& plane) {
        return countsDwords ? plane.GetPitchInFormat(HwFormat::R8G8B8A8) : plane.pitch;
    };
    description.lumaPitch = pitchOf(*luma);
    description.lumaOffset = static_cast<uint32_t>(luma->offset);
    if (!chroma) return description;
    description.chromaPitch = pitchOf(*chroma);
    description.chromaOffset = static_cast<uint32_t>(chroma->offset);
    if (isTiled || isStacked) {
        description.lumaTiling = PackTiling(*luma);
        description.chromaTiling = PackTiling(*chroma);
    }
    if (isStacked) {
        const SurfaceView& bottom = *target.GetPlane(PlaneRole::BottomField);
        description.bottomLumaOffset = static_cast<uint32_t>(bottom.GetPlaneResource(0)->offset);
        description.bottomChromaOffset = static_cast<uint32_t>(bottom.GetPlaneResource(1)->offset);
    }
    return description;
}

/// Replaces the pitch of luma by that of a setting, if there is one.
void ApplyPitchOverride(const DecodeEnvironment& environment, TargetDescription& description) {
    const uint32_t pitch = SettingsOf(environment).GetValue(Setting::WimTilePitch);
    if (pitch != 0) description.lumaPitch = pitch;
}

}  // namespace

void WriteTargetDescription(const DecodeEnvironment& environment, VideoSurface& target, bool omitsOneValue,
                            DecodeMessage& message) {
    ApplyTilingOverride(environment, target, /*isScaled=*/false);
    TargetDescription description = Describe(environment, target);
    if (target.GetFormat() == SurfaceFormat::NV12Tiled) {
        const bool isEngineTiling = description.tileMode == kEngineTiling.mode;
        if (omitsOneValue && isEngineTiling) description.chromaPitch = 0;
        if (omitsOneValue && !isEngineTiling) description.swizzleMode = 0;
        ApplyPitchOverride(environment, description);
    }
    message.Set(Field::LumaPitch, description.lumaPitch);
    message.Set(Field::ChromaPitch, description.chromaPitch);
    message.Set(Field::TileMode, description.tileMode);
    message.Set(Field::TileInfo, description.swizzleMode);
    message.Set(Field::TiledMark, description.tiledMark);
    message.Set(Field::StackedMark, description.stackedMark);
    message.Set(Field::LumaTiling, description.lumaTiling);
    message.Set(Field::ChromaTiling, description.chromaTiling);
    message.Set(Field::LumaOffset, description.lumaOffset);
    message.Set(Field::BottomLumaOffset, description.bottomLumaOffset);
    message.Set(Field::ChromaOffset, description.chromaOffset);
    message.Set(Field::BottomChromaOffset, description.bottomChromaOffset);
}

Status WriteScaledTargetDescription(const DecodeEnvironment& environment, VideoSurface& target,
                                    DecodeMessage& message) {
    ApplyTilingOverride(environment, target, /*isScaled=*/true);
    if (target.GetFormat() == SurfaceFormat::NV12Stacked) return Status::Failed;
    TargetDescription description = Describe(environment, target);
    if (target.GetFormat() == SurfaceFormat::NV12Tiled) {
        // When the engine scales into its own tiling, it expects no pitches.
        if (description.tileMode == kEngineTiling.mode) description.lumaPitch = description.chromaPitch = 0;
        ApplyPitchOverride(environment, description);
    }
    message.Set(Field::ScaledTarget,
                {description.lumaPitch, description.chromaPitch, description.tileMode, description.tiledMark,
                 description.stackedMark, description.lumaOffset, description.bottomLumaOffset,
                 description.chromaOffset, description.bottomChromaOffset, description.lumaTiling});
    message.Set(Field::ScaledTileInfo, description.swizzleMode);
    message.Set(Field::ScaledChromaTiling, description.chromaTiling);
    return Status::Ok;
}

}  // namespace mmd
