/*
 * Composes one to three layers on an RGB surface, where the video has PQ light in BT.2020 and the
 * planes and output have the usual light in BT.709. For each chip it prints which kernels with ids
 * from 110 to 139 exist, then how the layers are grouped into steps and the resulting pixel value.
 * Only the status is asserted.
 */
#include <gtest/gtest.h>
#include <iostream>
#include "videoproc/device/vp_device.h"
#include "videoproc/launchers/kernel_compositor.h"
#include "videoproc/device/frame_bed.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
namespace mmd::read8g {
namespace {
TEST(Read8g, Light) {
  for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146}) {
    FrameBed bed(sim::HostDescription{.chip = chip});
    for (uint32_t id = 110; id < 140; ++id) std::cout << (bed.device.Get<KernelLibrary>().Has(id) ? std::to_string(id) + " " : "");
    std::cout << "\n";
    VideoSurface& rgb = bed.Keep(bed.Make(64, 48, SurfaceFormat::ARGB8888));
    VideoSurface& video = bed.Video(100, SurfaceFormat::P010);
    VideoSurface& plane = bed.Plane({60, 60, 60}, 0);
    const PixelRect all{0, 0, 64, 48};
    const PictureLight plain{programs::LightCurve::Usual, Gamut::Bt709}, pq{programs::LightCurve::Pq, Gamut::Bt2020};
    const auto add = [&](VideoSurface& s) {
        PcomLayer l{.kind = PcomLayer::KindOf(s), .surface = &s, .source = WholeRect(s), .destination = all, .light = plain};
        // The comma puts both assignments under the condition, so a plane keeps the light of the
        // output.
        if (l.kind == PcomLayer::Kind::Video) l.matrix = CscMatrix(ColorConversion::Bt2020ToRgb), l.light = pq;
        return l;
    };
    const std::vector<std::vector<PcomLayer>> lists{{add(video)}, {add(video), add(plane)}, {add(video), add(plane), add(plane)}};
      for (const auto& list : lists) {
        PcomVpDevice device(bed.device);
        EXPECT_EQ(device.Compose(list, rgb, {.light = plain}), Status::Ok);
        const auto compositor = MakeCompositor(bed.device, true);
        // The steps are made from the same layers and output light as the composition above, and
        // serve only to print how many inputs each one takes.
        for (const auto& step : MakeComposeSteps(list, {rgb, nullptr, {.light = plain}}, *compositor)) std::cout << " step of " << step.inputs.size();
        std::cout << ": " << list.size() << ": got " << bed.PixelAt(rgb, 20, 20)[0] << "\n";
      }
  }
}
}
}
