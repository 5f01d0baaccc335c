#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "gpu/video_surface.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

namespace mmd::encoder_surfaces_test {
namespace {

constexpr uint32_t kInputFormats[] = {sim::kNv12,     sim::kArgb8888, sim::kXrgb8888, sim::kRgb565,
                                      sim::kAbgr8888, sim::kYv12,     sim::kYuy2,     sim::kUyvy,
                                      sim::kAyuv,     sim::kP010,     sim::kBytes};

/// Surfaces of all formats and layouts, as applications and decoders leave them.
std::vector<sim::SurfaceHandle> SurfacesOfAllKinds(sim::Dx9Device& device) {
    std::vector<sim::SurfaceHandle> surfaces;
    for (const uint32_t format : kInputFormats) {
        const auto surface = device.CreateSurface({.width = 320, .height = 240, .format = format});
        if (surface.resource != 0) surfaces.push_back(surface);
    }
    for (const SurfaceFormat layout : {SurfaceFormat::NV12Tiled, SurfaceFormat::NV12Stacked}) {
        surfaces.push_back(
            device.CreateSurface({.width = 320, .height = 240, .use = sim::Use::DecodeTarget}));
        VideoSurface* const target = Find<VideoSurface>(device.Facts(surfaces.back()).library);
        if (!target) continue;
        target->DestroyPlanes();
        target->SetFormat(layout);
        target->SetupAllocation();
    }
    return surfaces;
}

/// The first setting decides whether the library copies pictures for the encode engine ("1"), and the second
/// one lets it tile decode targets. A refused surface must not affect the next picture.
TEST(EncoderInput, OfAnySurfaceFormatIsEncodedOrRefused) {
    for (const char* copies : {"0", "1"}) {
        sim::Testbed bed({.settings = {{"QorEnableYUVCopy", copies}, {"HWWim_OverrideTiling", "1"}}});
        bed.onProblem = [](const std::string&) {};  // problems of refused surfaces are allowed
        sim::Dx9Device& device = bed.OpenDx9();
        const auto surfaces = SurfacesOfAllKinds(device);
        sim::VideoEncoder encoder(device, {.width = 320, .height = 240});
        for (const sim::SurfaceHandle& surface : surfaces) {
            const VideoSurface* const picture = Find<VideoSurface>(device.Facts(surface).library);
            if (!picture) continue;
            SCOPED_TRACE(GetSurfaceFormatName(picture->GetFormat()));
            const bool isTaken = encoder.Encode(surface) == 0;
            EXPECT_EQ(encoder.Take().size(), isTaken ? 1u : 0u);
        }
        EXPECT_EQ(encoder.Encode(surfaces[0]), 0u);
        EXPECT_EQ(encoder.Take().size(), 1u);
    }
}

}  // namespace
}  // namespace mmd::encoder_surfaces_test
