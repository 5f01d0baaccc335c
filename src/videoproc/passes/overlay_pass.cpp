/*
 * Draws a rectangle of a video picture into a target in one pass, together with an overlay picture
 * that the same shader samples. `RunOverlayPass` binds the shader, then lets `BindPictures` attach
 * luma, chroma and overlay as textures 0 to 2. It sets the colour matrix and gamma as one group of
 * constants and the corners from `Corners` as the other, and draws a quad. A failure to bind the
 * shader or to set constants ends the pass before the target is bound.
 */
#include "videoproc/passes/overlay_pass.h"

#include <algorithm>
#include <bit>

#include "gpu/command_scope.h"
#include "gpu/hw_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"

namespace mmd {
namespace {

// The bits of the floats stay as they are, with no conversion to integers: 1.0f is stored as
// 0x3F800000, not as 1.
ConstantRegister ToRegister(uint32_t index, const std::array<float, 4>& value) {
    return {index, std::bit_cast<std::array<uint32_t, 4>>(value)};
}

/// A place in units of the picture's size. `texel` is 0.5 for the middle of the first one.
std::array<float, 2> PlaceIn(const SampledPicture& picture, float x, float y, float texel) {
    // A width or height of 0 counts as 1, so that the division stays finite.
    return {(x + texel) / static_cast<float>(std::max(picture.width, 1u)),
            (y + texel) / static_cast<float>(std::max(picture.height, 1u))};
}

constexpr uint32_t kToBorder = 6, kSmooth = 1;

void BindPictures(const OverlayWork& work) {
    using enum ComponentSelect;
    constexpr std::array<float, 4> kTransparent{};
    const auto byte = [&](uint32_t index) {
        return static_cast<float>(work.borderColor >> 8 * index & 255) / 256;
    };
    // Luma lies in bits 16 to 23 of `borderColor` and the two chroma values below it: 0x108040
    // gives luma from 0x10 and chroma from 0x80, then 0x40.
    const std::array<float, 4> luma{byte(2), byte(2), byte(2), byte(2)};
    const std::array<float, 4> chroma{byte(1), byte(0), byte(1), byte(0)};
    work.luma.BindTexture(0, {.selects = {X, Zero, Zero, Zero},
                              .format = work.luma.format,
                              .addressMode = kToBorder,
                              .filter = kSmooth,
                              .borderColor = &luma,
                              .width = work.video.width,
                              .height = work.video.height});
    work.chroma.BindTexture(1, {.selects = {X, Y, Zero, Zero},
                                .format = work.chroma.format,
                                .addressMode = kToBorder,
                                .filter = kSmooth,
                                .borderColor = &chroma,
                                .width = work.chromaSize[0],
                                .height = work.chromaSize[1]});
    // The selects swap the first and third channels, and the border has an alpha of 0.
    work.overlay.BindTexture(2, {.selects = {Z, Y, X, W},
                                 .format = work.overlay.format,
                                 .addressMode = kToBorder,
                                 .borderColor = &kTransparent,
                                 .width = work.over.width,
                                 .height = work.over.height});
}

/// The corners' positions in two records, then the places of each corner in both pictures.
std::array<ConstantRegister, 6> Corners(const OverlayWork& work) {
    const auto& [left, top, right, bottom] = work.to;
    const SurfaceRect &video = work.video.from, &over = work.over.from;
    std::array<ConstantRegister, 6> records{ToRegister(0, {left, top, right, top}),
                                            ToRegister(1, {right, bottom, left, bottom})};
    for (uint32_t i = 0; i < 4; ++i) {
        // Corners run clockwise from the top left, in the order of the positions above: `i` = 2 is
        // right and bottom, 3 is left and bottom.
        const bool isRight = i == 1 || i == 2, isBottom = i >= 2;
        const auto [u, v] = PlaceIn(work.video, isRight ? video.right : video.left,
                                    isBottom ? video.bottom : video.top, 0.5f);
        const auto [s, t] =
            PlaceIn(work.over, isRight ? over.right : over.left, isBottom ? over.bottom : over.top, 0);
        // Luma and chroma share `u` and `v`, which works at different plane sizes because they are
        // shares of the picture, not pixels.
        records[2 + i] = ToRegister(2 + i, {u, v, s, t});
    }
    return records;
}

}  // namespace

Status RunOverlayPass(GpuDevice& device, const OverlayWork& work) {
    auto& shaders = device.Get<ShaderLibrary>();
    const CommandScope scope(device);
    Status status = shaders.BindShader(Shader::VideoWithOverlay);
    if (status != Status::Ok) return status;
    if (work.gamma != 1) scope->TagPass(pass_tag::kGamma);
    BindPictures(work);
    const ConstantRegister constants[] = {ToRegister(0, work.toRgb[0]), ToRegister(1, work.toRgb[1]),
                                          ToRegister(2, work.toRgb[2]), ToRegister(3, {work.gamma})};
    status = shaders.SetShaderConstants(constants, Corners(work));
    if (status != Status::Ok) return status;
    work.target.BindRenderTarget(0, work.target.format, NumberKind::UnsignedNormalized, ChannelOrder::Bgra);
    status = shaders.DrawQuad();
    // This also runs if the draw failed, whose status is returned afterwards.
    work.target.SyncCaches(*scope);
    return status;
}

}  // namespace mmd
