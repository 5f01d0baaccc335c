/*
 * Composes the same layers on a target of each tested format and on an ARGB8888 surface, with a
 * static gamma set in the host's settings. It then prints the brightness read from one pixel of
 * the target beside the value calculated from the same pixel of the RGB surface. Only the status
 * of each composition is asserted; the brightness has to be compared by reading the output.
 */
#include <gtest/gtest.h>
#include <iostream>
#include "videoproc/device/vp_device.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/device/frame_bed.h"
#include "capability/cap_manager_strategy.h"
#include "capability/engine/stream_descriptions.h"
#include "module/adapter_core.h"
namespace mmd::read8d {
namespace {
TEST(Read8d, Gamma) {
  for (const sim::Chip& chip : {sim::kChip125, sim::kChip130, sim::kChip146}) {
    FrameBed bed(sim::HostDescription{.chip = chip, .settings = {{"CmMode_StaticGamma", "1"}, {"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}}});
    StreamDescriptor d; d.streamCount = 1; d.main = d.streams[0] = {1920, 1080, SurfaceFormat::NV12};
    // The stream is described to the device before the output curve is read from it.
    bed.device.Adapter().Strategy().SetStreamInfoDX9(bed.device, d);
    const OutputCurve curve = GetOutputCurve(bed.device);
    std::cout << chip.family << " exponent " << curve.exponent << " " << curve.slope << "\n";
    VideoSurface& rgb = bed.Keep(bed.Make(64, 48, SurfaceFormat::ARGB8888));
    VideoSurface& video = bed.Video(80), &second = bed.Video(60);
    VideoSurface& plane = bed.Plane({60, 60, 60}, 255);
    const PixelRect all{0, 0, 64, 48};
    // Layers point to surfaces that the bed keeps, so the bed must outlive the lists. Only videos
    // get a matrix to RGB.
    const auto add = [&](VideoSurface& s, uint8_t alpha) {
        PcomLayer l{.kind = PcomLayer::KindOf(s), .surface = &s, .source = WholeRect(s), .destination = all, .alpha = alpha};
        if (l.kind == PcomLayer::Kind::Video) l.matrix = CscMatrix(ColorConversion::Bt709ToRgb);
        return l;
    };
    const std::vector<std::vector<PcomLayer>> lists{
        {add(video, 255)}, {add(plane, 255)}, {add(video, 255), add(plane, 100)}, {add(video, 255), add(second, 100)},
        {add(video, 255), add(plane, 10), add(plane, 10)}, {add(video, 255), add(plane, 10), add(plane, 10), add(plane, 10)}};
    for (const auto f : {SurfaceFormat::NV12, SurfaceFormat::AYUV8888, SurfaceFormat::RGB2101010}) {
      if (f == SurfaceFormat::AYUV8888 && chip.family > 142) continue;
      VideoSurface& target = bed.Keep(bed.Make(64, 48, f));
      for (const auto& list : lists) {
        PcomVpDevice device(bed.device);
        EXPECT_EQ(device.Compose(list, target), Status::Ok);
        EXPECT_EQ(device.Compose(list, rgb), Status::Ok);
        const auto r = bed.PixelAt(rgb, 20, 20);
        const auto row = bed.Row(target, 0, 20);
        // Joins four bytes, lowest first, from offset 80, which is pixel 20 at four bytes each.
        // The modulo keeps the start inside shorter NV12 rows, where the result isn't used.
        uint32_t v = 0; for (int i = 3; i >= 0; --i) v = v << 8 | std::to_integer<uint32_t>(row[size_t(80 % row.size() + size_t(i))]);
        // The bytes are weighted as blue, green, red. A grey of 100 gives 100, printed below as 16
        // + 100 * 219 / 255 = 101.9.
        const float y = 0.0722f * float(r[0]) + 0.7152f * float(r[1]) + 0.2126f * float(r[2]);
        const float got = f == SurfaceFormat::NV12 ? float(std::to_integer<int>(row[20])) : f == SurfaceFormat::AYUV8888 ? float(v >> 20 & 1023) / 4 : 16 + float(v >> 20 & 1023) / 4 * 219 / 255;
        std::cout << GetSurfaceFormatName(f) << " " << list.size() << ": got " << got << " want " << 16 + y * 219 / 255 << "\n";
      }
    }
  }
}
}
}
