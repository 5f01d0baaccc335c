#include "videoproc/blit/demo_logo.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <mutex>
#include <utility>
#include <vector>

#include "capability/app_detector.h"
#include "gpu/surface_lock.h"
#include "mmd/logo_file.h"
#include "module/device_base.h"
#include "platform/files.h"
#include "services/bitmap_head.h"
#include "services/bytes.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// The logo's file: headers, then a bitmap of 24 bits a pixel, with unpadded rows from the bottom up.
struct DemoBitmap {
    static constexpr size_t kHeaders = BitmapHead::kHeaders;

    std::vector<std::byte> file;
    uint32_t width = 0;
    uint32_t height = 0;

    /// Returns false if there is no such file, or another kind of bitmap.
    bool Read() {
        constexpr uint64_t kMostBytes = 16 << 20;
        constexpr int32_t kMostPixels = 4096;
        auto source = platform::File::Open(platform::PathOf(platform::Place::System) + kDemoLogoFile,
                                           platform::Mode::Read);
        if (!source || source->Size() > kMostBytes) return false;
        file.resize(source->Size());
        if (file.size() <= kHeaders || source->Read(file) < file.size()) return false;
        const auto head = At<BitmapHead>(file, BitmapHead::kOffset);
        if (head.bits != 24 || head.width <= 0 || head.height <= 0 || head.width > kMostPixels ||
            head.height > kMostPixels)
            return false;
        width = static_cast<uint32_t>(head.width);
        height = static_cast<uint32_t>(head.height);
        return file.size() - kHeaders >= size_t{3} * width * height;
    }
    const std::byte* Row(uint32_t row) const {
        return &file[kHeaders + size_t{3} * width * (height - 1 - row)];
    }
};

/// Returns the logo's format for a target; `Invalid`: it can't be drawn there. For NV12 it stays RGB, and
/// each blit converts it, as hosts don't make NV12 surfaces with odd widths.
SurfaceFormat FormFor(SurfaceFormat target) {
    using enum SurfaceFormat;
    switch (target) {
        case XRGB8888:
        case ARGB8888:
        case NV12: return XRGB8888;
        case YUY2:
        case AYUV8888: return target;
        default: return Invalid;
    }
}

/// Writes pixel `x` of a row in this format. `color`: blue, green and red.
void PutPixel(std::byte* row, uint32_t x, const std::byte* color, SurfaceFormat format,
              const CscMatrix& toYuv) {
    if (format == SurfaceFormat::XRGB8888) {
        std::memcpy(row + size_t{4} * x, color, 3);
        return;
    }
    const auto part = [color](size_t i) { return std::to_integer<uint32_t>(color[i]); };
    // `ConvertPacked` rounds, so that black gets a Y of 16, though the matrix returns slightly less.
    const uint32_t yuv = toYuv.ConvertPacked(part(2) << 16 | part(1) << 8 | part(0));
    const std::byte y{static_cast<uint8_t>(yuv >> 16)}, u{static_cast<uint8_t>(yuv >> 8)},
        v{static_cast<uint8_t>(yuv)};
    if (format == SurfaceFormat::AYUV8888) {
        const std::array pixel{v, u, y, std::byte{0xFF}};
        std::ranges::copy(pixel, row + size_t{4} * x);
        return;
    }
    // YUY2: two pixels share U and V, which are those of the right one here, as it is written last.
    std::byte* const pair = row + size_t{4} * (x / 2);
    pair[x % 2 * 2] = y;
    pair[1] = u;
    pair[3] = v;
}

}  // namespace

/// Returns the logo in a format for this target; null if there is none. Reads it from its file at first.
VideoSurface* DemoLogo::FindFor(const VideoSurface& target) {
    const SurfaceFormat format = FormFor(target.GetFormat());
    const std::scoped_lock turn(device_.GraphicsLock());  // several threads may show videos
    if (format == SurfaceFormat::Invalid || isMissing_) return nullptr;
    const auto known =
        std::ranges::find_if(logos_, [&](const OwnedSurface& logo) { return logo->GetFormat() == format; });
    if (known != logos_.end()) return known->get();
    DemoBitmap bitmap;
    isMissing_ = !bitmap.Read();
    OwnedSurface logo;
    if (isMissing_ ||
        CreateSurface(device_, logo, bitmap.width, bitmap.height, format, kWrittenByCpu) != Status::Ok)
        return nullptr;
    SurfaceLock lock(*logo, VideoSurface::kWriteOnly);
    if (lock.Result() != Status::Ok) return nullptr;
    const CscMatrix toYuv(ColorConversion::RgbToBt601);
    const HwSurface& plane = *logo->MainPlane();
    const size_t rowBytes = size_t{plane.pitch} * plane.bytesPerElement;
    for (uint32_t y = 0; y < bitmap.height; ++y)
        for (uint32_t x = 0; x < bitmap.width; ++x)
            PutPixel(plane.cpuAddress + y * rowBytes, x, bitmap.Row(y) + size_t{3} * x, format, toYuv);
    return logos_.emplace_back(std::move(logo)).get();
}

/// Draws the logo, and a line in the middle of `area`: a demo mode shows the video without features to the
/// left of the line, and with them to the right.
Status DemoLogo::Draw(VideoSurface& target, const SurfaceRect& area) {
    // Width of the line, and the width of an area below which the logo shrinks to a quarter of it, in pixels.
    constexpr float kLine = 2, kLeastWidth = 640, kShare = 0.25f;
    constexpr uint32_t kLineColor = 0xFF000FF0;  // alpha, Y, U, V: a dark red
    const float width = area.right - area.left, middle = std::floor(width / 2 + area.left);
    // The line isn't a part of the video, so it gets no colour controls.
    const uint32_t color = IsRgb(target.GetFormat())
                               ? CscMatrix(ColorConversion::FullBt601ToRgb).ConvertPacked(kLineColor)
                               : kLineColor;
    const Status status = FillSurfaceRect(target, {middle, area.top, middle + kLine, area.bottom}, color);
    // A frame around the right half says that the application has settings of its own.
    if (device_.Get<AppDetector>().IsProfileApplied()) {
        for (const SurfaceRect& line : {SurfaceRect{middle, area.top, area.right, area.top + kLine},
                                        SurfaceRect{area.right - kLine, area.top, area.right, area.bottom},
                                        SurfaceRect{middle, area.bottom - kLine, area.right, area.bottom}})
            FillSurfaceRect(target, line, color);
    }
    VideoSurface* const logo = status == Status::Ok ? FindFor(target) : nullptr;
    if (!logo) return status;
    const auto logoWidth = static_cast<float>(logo->GetWidth());
    const float drawn = width >= kLeastWidth ? logoWidth : width * kShare;
    const float height = drawn / logoWidth * static_cast<float>(logo->GetHeight());
    // If this fails, the video is shown without a logo.
    BlitSurface(target, *logo, {area.right - drawn, area.top, area.right, area.top + height},
                WholeRect(*logo));
    return Status::Ok;
}

}  // namespace mmd
