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

/// An unused target may be laid out as the settings want it.
void ApplyTilingOverride(const DecodeEnvironment& environment, VideoSurface& target, bool isScaled) {
    constexpr SurfaceFormat kLayouts[] = {SurfaceFormat::NV12, SurfaceFormat::NV12Tiled,
                                          SurfaceFormat::NV12Stacked};
    const uint32_t layouts = isScaled ? 2 : 3;
    const uint32_t choice = SettingsOf(environment).GetValue(Setting::HWWim_OverrideTiling);
    const SurfaceFormat before = target.GetFormat();
    if (choice >= layouts || !IsNv12Layout(before) || before == kLayouts[choice]) return;
    if (!target.HasRoom() || target.IsLocked()) return;

    const auto layOut = [&](SurfaceFormat format) {
        target.DestroyPlaneDescriptors();
        target.SetFormat(format);
        return target.SetupAllocation();
    };
    // Without planes the target would be lost.
    if (layOut(kLayouts[choice]) != Status::Ok) layOut(before);
}

/// How the planes of a picture lie in their surface. The planes of a stacked one are those of its first
/// field, the others those of the second.
struct TargetDescription {
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t tileMode = 0;
    uint32_t tileInfo = 0;
    uint32_t tiledMark = 0;
    uint32_t stackedMark = 0;
    uint32_t lumaTiling = 0;
    uint32_t chromaTiling = 0;
    uint32_t lumaOffset = 0;
    uint32_t otherLumaOffset = 0;
    uint32_t chromaOffset = 0;
    uint32_t otherChromaOffset = 0;
};

/// The sizes of a plane's tiles, in the order of the engine's registers.
uint32_t PackTiling(const HwSurface& plane) {
    const uint32_t word = plane.layoutWordA;
    const auto bits = [word](uint32_t first, uint32_t count) { return word >> first & ((1u << count) - 1); };
    return bits(3, 9) | bits(0, 3) << 9 | bits(20, 5) << 12 | bits(12, 4) << 17 | bits(25, 3) << 20;
}

TargetDescription Describe(const DecodeEnvironment& environment, VideoSurface& target) {
    const DecodeCaps& caps = environment.caps;
    const bool isTiled = target.GetFormat() == SurfaceFormat::NV12Tiled;
    const bool isStacked = target.GetFormat() == SurfaceFormat::NV12Stacked;
    const SurfaceView* const view = target.GetPlane(isStacked ? PlaneRole::TopField : PlaneRole::Frame);
    const HwSurface* const luma = view ? view->GetPlaneResource(0) : nullptr;
    const HwSurface* const chroma = view ? view->GetPlaneResource(1) : nullptr;
    TargetDescription description{.stackedMark = isStacked};
    if (!luma) return description;

    bool hasTiles = isTiled || isStacked;
    if (caps.Has(DecodeFeature::SwizzleModes)) {
        description.tileInfo = luma->GetHostSwizzleMode();
        hasTiles = hasTiles || description.tileInfo != 0;
    } else {
        hasTiles = hasTiles || luma->GetHostTileMode() != 0;
        description.tiledMark = hasTiles ? 4 : 0;
    }
    if (hasTiles) description.tileMode = caps.GetTileMode();

    const bool countsDwords = (isTiled && description.tileMode == kEngineTiling.mode) ||
                              (isStacked && description.tileMode != kPlainTiling.mode);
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
        const SurfaceView& other = *target.GetPlane(PlaneRole::BottomField);
        description.otherLumaOffset = static_cast<uint32_t>(other.GetPlaneResource(0)->offset);
        description.otherChromaOffset = static_cast<uint32_t>(other.GetPlaneResource(1)->offset);
    }
    return description;
}

void ApplyPitchOverride(const DecodeEnvironment& environment, TargetDescription& description) {
    const uint32_t pitch = SettingsOf(environment).GetValue(Setting::WimTilePitch);
    if (pitch != 0) description.lumaPitch = pitch;
}

}  // namespace

void WriteTargetDescription(const DecodeEnvironment& environment, VideoSurface& target, bool isShort,
                            DecodeMessage& message) {
    ApplyTilingOverride(environment, target, false);
    TargetDescription description = Describe(environment, target);
    if (target.GetFormat() == SurfaceFormat::NV12Tiled) {
        if (isShort && description.tileMode == kEngineTiling.mode) description.chromaPitch = 0;
        if (isShort && description.tileMode != kEngineTiling.mode) description.tileInfo = 0;
        ApplyPitchOverride(environment, description);
    }
    message.Set(Field::LumaPitch, description.lumaPitch);
    message.Set(Field::ChromaPitch, description.chromaPitch);
    message.Set(Field::TileMode, description.tileMode);
    message.Set(Field::TileInfo, description.tileInfo);
    message.Set(Field::TiledMark, description.tiledMark);
    message.Set(Field::StackedMark, description.stackedMark);
    message.Set(Field::LumaTiling, description.lumaTiling);
    message.Set(Field::ChromaTiling, description.chromaTiling);
    message.Set(Field::LumaOffset, description.lumaOffset);
    message.Set(Field::WholeLumaOffset, description.otherLumaOffset);
    message.Set(Field::ChromaOffset, description.chromaOffset);
    message.Set(Field::WholeChromaOffset, description.otherChromaOffset);
}

Status WriteScaledTargetDescription(const DecodeEnvironment& environment, VideoSurface& target,
                                    DecodeMessage& message) {
    ApplyTilingOverride(environment, target, true);
    if (target.GetFormat() == SurfaceFormat::NV12Stacked) return Status::Failed;
    TargetDescription description = Describe(environment, target);
    if (target.GetFormat() == SurfaceFormat::NV12Tiled) {
        if (description.tileMode == kEngineTiling.mode) description.lumaPitch = description.chromaPitch = 0;
        ApplyPitchOverride(environment, description);
    }
    message.Set(Field::ScaledTarget,
                {description.lumaPitch, description.chromaPitch, description.tileMode, description.tiledMark,
                 description.stackedMark, description.lumaOffset, description.otherLumaOffset,
                 description.chromaOffset, description.otherChromaOffset, description.lumaTiling});
    message.Set(Field::ScaledTileInfo, description.tileInfo);
    message.Set(Field::ScaledChromaTiling, description.chromaTiling);
    return Status::Ok;
}

}  // namespace mmd
