#include "decode/decode_target.h"

#include "decode/decode_caps.h"
#include "decode/decode_message.h"
#include "gpu/video_surface.h"

namespace mmd {
namespace {

using Field = DecodeMessage::Field;

/// How the planes of a picture lie in their surface.
struct TargetDescription {
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t tileMode = 0;
    uint32_t tileInfo = 0;
    uint32_t tiledMark = 0;
    uint32_t lumaOffset = 0;
    uint32_t chromaOffset = 0;
};

TargetDescription Describe(const DecodeCaps& caps, VideoSurface& target) {
    TargetDescription description;
    SurfaceView* const frame = target.GetPlane(PlaneRole::Frame);
    const HwSurface* const luma = frame ? frame->GetPlaneResource(0) : nullptr;
    if (!luma) return description;
    bool isTiled = false;
    if (caps.Has(DecodeFeature::SwizzleModes)) {
        description.tileInfo = luma->GetHostSwizzleMode();
        isTiled = description.tileInfo != 0;
    } else {
        isTiled = luma->GetHostTileMode() != 0;
        description.tiledMark = isTiled ? 4 : 0;
    }
    description.tileMode = isTiled ? caps.GetTileMode() : 0;
    description.lumaPitch = luma->pitch;
    description.lumaOffset = static_cast<uint32_t>(luma->offset);
    if (const HwSurface* const chroma = frame->GetPlaneResource(1)) {
        description.chromaPitch = chroma->pitch;
        description.chromaOffset = static_cast<uint32_t>(chroma->offset);
    }
    return description;
}

}  // namespace

void WriteTargetDescription(const DecodeEnvironment& environment, VideoSurface& target, bool /*isShort*/,
                            DecodeMessage& message) {
    const TargetDescription description = Describe(environment.caps, target);
    message.Set(Field::LumaPitch, description.lumaPitch);
    message.Set(Field::ChromaPitch, description.chromaPitch);
    message.Set(Field::TileMode, description.tileMode);
    message.Set(Field::TileInfo, description.tileInfo);
    message.Set(Field::TiledMark, description.tiledMark);
    message.Set(Field::LumaOffset, description.lumaOffset);
    message.Set(Field::ChromaOffset, description.chromaOffset);
}

void WriteScaledTargetDescription(const DecodeEnvironment& environment, VideoSurface& target,
                                  DecodeMessage& message) {
    const TargetDescription description = Describe(environment.caps, target);
    message.Set(Field::ScaledTarget,
                {description.lumaPitch, description.chromaPitch, description.tileMode, description.tiledMark,
                 0, description.lumaOffset, 0, description.chromaOffset, 0, 0});
    message.Set(Field::ScaledTileInfo, description.tileInfo);
}

}  // namespace mmd
