#include "videoproc/features/stabilize/logo_overlay.h"

#include <algorithm>
#include <string>
#include <vector>

#include "gpu/instruments/perf_scope.h"
#include "mmd/logo_file.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "services/settings.h"
#include "services/trace.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/passes/pass_rows.h"

namespace mmd {
namespace {

/// Reads the file with the logos from the system's folder, or else from the driver's. Empty if there is none.
/// A setting chooses between two sets of logos, each in a file of its own.
std::vector<std::byte> ReadLogoFile(const AdapterCore& adapter) {
    constexpr uint64_t kMost = 16 << 20;
    const bool isVersion1 = adapter.GetSettings().GetValue(Setting::CameraShakeDisplayLogoVersion) == 1;
    const std::string name = isVersion1 ? kOtherLogoFile : kPlainLogoFile;
    std::optional<platform::File> file =
        platform::File::Open(platform::PathOf(platform::Place::System) + name, platform::Mode::Read);
    if (!file)
        file = platform::File::Open(std::string(adapter.Info().GetDriverDirectory()) + name,
                                    platform::Mode::Read);
    if (!file || file->Size() > kMost) return {};
    std::vector<std::byte> bytes(file->Size());
    if (file->Read(bytes) < bytes.size()) return {};
    ScrambleLogo(bytes);  // the file is scrambled; doing so again gives the original
    return bytes;
}

/// Blends the logo over NV12. The shader writes even rows, odd rows and chroma at once, for two pixels each.
Status BlendLogo(VideoSurface& target, const VideoSurface& logo, const SurfaceRect& place, float alpha) {
    const auto plane = [&](PlaneRole role, size_t index) {
        SurfaceView* const view = target.GetPlane(role);
        return view ? view->GetPlaneResource(index) : nullptr;
    };
    const HwSurface *const luma = plane(PlaneRole::Frame, 0), *const chroma = plane(PlaneRole::Frame, 1),
                           *const even = plane(PlaneRole::TopField, 0),
                           *const odd = plane(PlaneRole::BottomField, 0);
    if (!luma || !chroma || !even || !odd) return Status::NotSupported;
    const std::array toRgb = CscMatrix(ColorConversion::Bt709ToRgb).Rows(),
                     toYuv = CscMatrix(ColorConversion::RgbToBt709).Rows();
    const auto pixelSize = [](uint32_t size) { return 1 / static_cast<float>(size); };
    const HwSurface& logoPlane = *logo.MainPlane();
    // Numbers of the shader's constants. A matrix has one for each row, from this number on.
    enum : uint32_t { kToRgb = 3, kToYuv = 10, kPixelSize = 13, kLogoPixelSize = 14 };
    ConstantList constants = FloatConstants({{1, alpha}});  // number 0; the shader expects the 1
    const auto add = [&](uint32_t index, const std::array<float, 4>& value) {
        constants.push_back({index, std::bit_cast<std::array<uint32_t, 4>>(value)});
    };
    for (uint32_t i = 0; i < toYuv.size(); ++i) {
        add(kToRgb + i, toRgb[i]);
        add(kToYuv + i, toYuv[i]);
    }
    add(kPixelSize, {pixelSize(luma->width), pixelSize(luma->height)});
    add(kLogoPixelSize, {pixelSize(logoPlane.width), pixelSize(logoPlane.height)});
    add(9, {0, 1});  // the shader expects this, too
    return RunPass(target.Device(), passes::kBlendLogo,
                   {.targets = {even, odd, chroma},
                    .images = {luma, chroma, &logoPlane},
                    .to = {place.left, place.top / 2, place.right, place.bottom / 2},
                    .from = place,
                    .constants = constants});
}

}  // namespace

/// Returns the rectangle of the logo: in the corner of the setting, farther inside in higher pictures.
SurfaceRect PlaceLogo(const Settings& settings, const std::array<uint32_t, 2>& picture,
                      const std::array<uint32_t, 2>& logo) {
    constexpr uint32_t kFullHeight = 1080, kTopRight = 1, kBottomRight = 2, kBottomLeft = 3;
    uint32_t edge = std::max(std::min(picture[1], kFullHeight) *
                                 settings.GetValue(Setting::CameraShakeDispEdgeSizeMax) / kFullHeight,
                             settings.GetValue(Setting::CameraShakeDispEdgeSizeMin));
    edge += edge % 2;  // so that the logo begins with a whole chroma sample
    const uint32_t corner = settings.GetValue(Setting::CameraShakeDispCorner);
    const auto place = [&](size_t axis, bool isFar) {
        const uint32_t space = picture[axis] - std::min(picture[axis], logo[axis] + edge);
        return static_cast<float>(isFar ? space : edge);
    };
    const float left = place(0, corner == kTopRight || corner == kBottomRight);
    const float top = place(1, corner == kBottomRight || corner == kBottomLeft);
    return {left, top, left + static_cast<float>(logo[0]), top + static_cast<float>(logo[1])};
}

/// Returns the logo's alpha: it fades in when the camera begins to shake, stays, and fades out. Then it rests
/// until the camera hasn't shaken for the time of `CameraShakeTimeLogoOFF`.
float LogoClock::Show(const Settings& settings, bool isShaking, uint64_t now) {
    const uint32_t on = settings.GetValue(Setting::CameraShakeTimeLogoON),
                   fadeIn = settings.GetValue(Setting::CameraShakeTimeFadeIn),
                   fadeOut = settings.GetValue(Setting::CameraShakeTimeFadeOut);
    const uint64_t elapsed = now - start_;
    if (state_ != State::Showing) {
        if (isShaking) {
            if (state_ == State::Idle) state_ = State::Showing;
            start_ = now;
        } else if (elapsed > settings.GetValue(Setting::CameraShakeTimeLogoOFF)) {
            state_ = State::Idle;
        }
        return 0;
    }
    if (elapsed >= on) {
        state_ = State::Resting;
        start_ = now;
        return 0;
    }
    const auto time = static_cast<float>(elapsed);
    if (elapsed < fadeIn) return time / static_cast<float>(fadeIn);
    if (fadeOut <= on && elapsed > on - fadeOut)
        return (static_cast<float>(on) - time) / static_cast<float>(fadeOut);
    return 1;
}

bool LogoOverlay::Load() {
    if (isLoaded_ || isMissing_) return isLoaded_;
    const std::vector<std::byte> file = ReadLogoFile(device_.Adapter());
    const Status status = file.empty() ? Status::NotSupported : LoadBitmapSurfaces(device_, logos_, file);
    isLoaded_ = status == Status::Ok;
    isMissing_ = status == Status::NotSupported;  // after other failures, the next picture tries again
    if (!isLoaded_) {
        TraceFailure(TraceCategory::Motion);
        logos_ = {};
    }
    return isLoaded_;
}

/// Draws the logo that fits the height of the picture, while it shows.
Status LogoOverlay::Draw(VideoSurface& target, bool isShaking) {
    constexpr uint32_t kSmallest = 241;                         // lower pictures get no logo
    constexpr std::array<uint32_t, 3> kHeights{360, 480, 720};  // of the highest pictures for logos 0 to 2
    const PerfScope section(device_, perf_section::kLogo);
    const uint32_t height = target.GetHeight();
    // Without a logo, the video is still shown.
    if (height < kSmallest || target.GetFormat() != SurfaceFormat::NV12 || !Load()) return Status::Ok;
    const Settings& settings = SettingsOf(device_);
    const int64_t now = platform::Ticks() / (platform::kTicksPerSecond / 1000);
    const float alpha = clock_.Show(settings, isShaking, static_cast<uint64_t>(now));
    if (alpha <= 0) return Status::Ok;
    const auto index = static_cast<size_t>(std::ranges::lower_bound(kHeights, height) - kHeights.begin());
    const VideoSurface& logo = *logos_[index];
    BlendLogo(target, logo,
              PlaceLogo(settings, {target.GetWidth(), height}, {logo.GetWidth(), logo.GetHeight()}), alpha);
    return Status::Ok;
}

}  // namespace mmd
