#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mmd/extension_records.h"
#include "simulator/host/dx9_device.h"
#include "simulator/player/frame.h"
#include "simulator/player/video_blitter.h"

/// A Direct3D 9 media player: the library's video processor shows its film in a window, which is a surface.
/// Throws if the library refuses a call.
class Player {
public:
    struct Size {
        uint32_t width = 0, height = 0;
        constexpr mmd::HostRect Whole() const { return {0, 0, int32_t(width), int32_t(height)}; }
    };
    /// Brightness, contrast, hue and saturation, in steps of 1/65536.
    using Colors = std::array<int32_t, 4>;

    static constexpr Size kUsual{640, 360};  ///< of the films and, by default, of the window

    explicit Player(sim::Dx9Device& device, const mmd::Guid& processor = mmd::processor::kProgressive,
                    Size window = kUsual);
    Player(const Player&) = delete;
    Player& operator=(const Player&) = delete;
    ~Player();

    /// Shows the film's next picture, which fills the window.
    void Show(const sim::Frame& picture, const Colors& colors = {});
    /// Passes on the next picture of interlaced video, top field first, and shows both fields of the one
    /// before: the deinterlacer needs the neighbours on both sides.
    void ShowFields(const sim::Frame& picture);
    /// Shows surfaces of the caller: the film's picture first, then subtitles.
    void Show(std::span<mmd::HostVideoSample> samples, const Colors& colors = {});

    sim::SurfaceView Window() { return device_.View(window_); }

private:
    mmd::HostVideoSample Upload(const sim::Frame& picture, mmd::HostSampleFormat format);
    void Blit(std::span<const mmd::HostVideoSample> samples, int64_t time, const Colors& colors);

    sim::Dx9Device& device_;
    const Size windowSize_;
    const sim::SurfaceHandle window_;
    sim::VideoBlitter blitter_;
    std::array<sim::SurfaceHandle, 3> pictures_;
    std::array<mmd::HostVideoSample, 3> fields_{};
    int64_t count_ = 0;  ///< pictures shown or passed on so far
};
