#include "videoproc/blit/blit_debug_text.h"

#include <array>
#include <cstdio>
#include <string>
#include <string_view>

#include "capability/engine/stream_descriptions.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/process.h"
#include "power/frame_rate_tracker.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"
#include "videoproc/scaling/debug_text.h"

namespace mmd {
namespace {

/// Returns the colours of a video whose HDR description is missing: SDR, with the matrix that the application
/// names or, without one, that usual for its size.
PictureColors UsualColors(const BlitParams& params) {
    PictureColors colors = PictureColors::UsualFor(*params.Current().surface);
    const TransferMatrix told = params.CurrentMatrix();
    if (told == TransferMatrix::Bt601) colors.matrix = PictureColors::Matrix::Bt601;
    if (told == TransferMatrix::Bt709) colors.matrix = PictureColors::Matrix::Bt709;
    if (told == TransferMatrix::Bt2020) colors.matrix = PictureColors::Matrix::Bt2020;
    colors.isStudio = params.format.range == RgbRange::Studio;
    return colors;
}

/// Returns matrix, transfer function and range as text. Both lists are in the order of their enumerations, in
/// which BT.601 and BT.709 also stand for full-range YUV ("JFIF" and the last "BT709").
std::string NamesOf(const PictureColors& colors) {
    constexpr std::array kSpaces{"BT601", "BT709", "JFIF", "BT2020", "BT709"};
    constexpr std::array kCurves{"Gamma_22", "PQ_2084", "Gamma_10", "Gamma_HLG"};
    const auto curve = static_cast<size_t>(colors.curve);
    return std::string(kSpaces[static_cast<size_t>(colors.matrix)]) + ", " +
           (curve < kCurves.size() ? kCurves[curve] : "?") + ", " + (colors.isStudio ? "Studio" : "Full");
}

/// Writes lines of text below each other, from 100 pixels below the target's top.
class Lines {
public:
    explicit Lines(VideoSurface& target) : target_(target) {}

    template <typename... Values>
    void Add(const char* format, Values... values) {
        std::array<char, 256> text{};
        std::snprintf(text.data(), text.size(), format, values...);
        Add(std::string_view(text.data()));
    }
    void Add(std::string_view text) {
        DrawDebugText(target_, text, {.x = 10, .y = y_});
        y_ += 15;
    }
    void AddPicture(const char* name, const SurfaceRect& rect, SurfaceFormat format,
                    const PictureColors& colors) {
        std::array<char, 96> text{};
        std::snprintf(text.data(), text.size(), "%s: (%d, %d, %d, %d), ", name, static_cast<int>(rect.left),
                      static_cast<int>(rect.top), static_cast<int>(rect.right),
                      static_cast<int>(rect.bottom));
        Add(text.data() + std::string(GetSurfaceFormatName(format)) + ", " + NamesOf(colors));
    }
    void AddMetadata(const char* name, const char* none, const std::optional<HdrMetadata>& metadata) {
        if (!metadata) return Add(std::string_view(none));
        const auto& [red, green, blue, white] = metadata->primaries;
        Add("%s metadata: maxLumina=%.2f, minLumina=%.5f", name, double{metadata->range.most},
            double{metadata->range.least});
        Add("     whitePoint : (%.5f, %.5f), Primary(RGB) : ((%.5f, %.5f), (%.5f, %.5f), (%.5f, %.5f))",
            double{white[0]}, double{white[1]}, double{red[0]}, double{red[1]}, double{green[0]},
            double{green[1]}, double{blue[0]}, double{blue[1]});
    }

private:
    VideoSurface& target_;
    uint32_t y_ = 100;
};

/// Writes the measured frame rate, and the nominal one that the capability engine calculates with.
void ShowFrameRate(VideoSurface& target) {
    GpuDevice& device = target.Device();
    std::array<char, 64> text{};
    std::snprintf(text.data(), text.size(), "%6.3f fps {{{%u cadence}}} FPS",
                  double{device.Get<FrameRateTracker>().FramesPerSecond()}, CadenceRateOf(device));
    DrawDebugText(target, text.data(), {.foreground = 0xEEEEEEEE});
}

}  // namespace

void ShowBlit(VideoSurface& target, const BlitParams& params) {
    GpuDevice& device = target.Device();
    if (!ShowsDebugText(device)) return;
    const Settings& settings = SettingsOf(device);
    if (static_cast<int32_t>(settings.GetValue(Setting::FrameRateEstimatePrint)) > 0) ShowFrameRate(target);
    const int64_t level =
        TweaksOf(device).GetInt64("DebugText", settings.GetValue(Setting::EnableVisualizer));
    if (level == 0) return;  // 1: what follows; 2 and more: also the HDR metadata

    Lines lines(target);
    lines.Add("Q700VideoProcess::Blt");  // a heading that stays, as readers may look for it
    lines.Add("NumOfVideoStreams : %u", static_cast<unsigned>(params.pictures.size()));
    PictureColors colors;
    if (!params.pictures.empty()) {
        const BlitSample& sample = params.Current();
        colors = params.hdr.source.value_or(UsualColors(params));
        lines.Add(sample.format.IsInterlaced() ? "Interlaced content." : "Progressive content.");
        lines.AddPicture("Source     ", sample.source, sample.surface->GetFormat(), colors);
    }
    lines.AddPicture("Destination", params.target, target.GetFormat(), params.hdr.target.value_or(colors));
    if (InfoOf(device).Hardware().hasSwizzleModes && target.MainPlane())
        lines.Add("VP SwizzleMode: " + std::string(GetSwizzleModeName(target.MainPlane()->swizzleMode)));
    const platform::ProcessInfo process = platform::CurrentProcess();
    lines.Add("Process : " + std::to_string(process.id) + ", " + process.imagePath);
    if (level <= 1) return;
    lines.AddMetadata("Stream", "No stream metadata!", params.hdr.stream);
    lines.AddMetadata("display", "No display metadata!", params.hdr.display);
}

}  // namespace mmd
