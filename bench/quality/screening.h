#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bench/quality/use_cases.h"
#include "gpu/video_surface.h"
#include "mmd/event_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/frame.h"
#include "videoproc/blit/video_process.h"

namespace quality {

/// Writes a picture to an NV12 surface.
void Write(const sim::Frame& picture, const sim::SurfaceView& view);

/// Shows a film through the library's video processor on a simulated computer of its own, and reads back the
/// result. It calls the processor directly; `Application` goes through Direct3D.
class Screening {
public:
    struct Size {
        uint32_t width = 0, height = 0;
    };

    /// With `isWindow` the target is an RGB window, where the user's colour settings apply, too.
    Screening(const sim::Chip& chip, const Settings& settings, Size film, Size shown, bool isWindow = false);
    Screening(const Screening&) = delete;
    Screening& operator=(const Screening&) = delete;
    ~Screening();

    /// Changes a setting in the control panel, as the user would.
    void Choose(const char* row, const sim::UserChoice& choice);
    /// Whether the control panel offers this setting on this GPU, with all of the given choices.
    bool Offers(const char* row, uint32_t choices = 0);
    /// Changes settings that the control panel lacks; the host passes them on by another way.
    void Choose(const mmd::HostVideoSettings& choices);
    /// Adds the film's next picture.
    void Add(const sim::Frame& picture);
    /// Shows the last picture. With `rates`, frame rate conversion may show an interpolated picture between
    /// earlier ones.
    sim::Frame Show(const mmd::RateConversion& rates = {});
    /// Deinterlaces one field of the last picture but one, whose successor is then known.
    sim::Frame ShowField(bool isSecond);

private:
    sim::SurfaceView View(const mmd::VideoSurface& surface);
    sim::Frame Blit(mmd::BlitParams params);
    mmd::BlitSample SampleOf(int64_t picture, mmd::HostSampleFormat fields) const;

    const UseCases useCases_;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    mmd::GpuDevice& device_ = *dx9_.Library();
    const Size shown_;
    const bool isWindow_;
    std::array<mmd::OwnedSurface, 8> pictures_;
    mmd::OwnedSurface target_;
    mmd::VideoProcess process_{device_};
    int64_t count_ = 0;  ///< of pictures
};

/// Converts an RGB window's contents to BT.601 video.
sim::Frame ReadWindow(const sim::SurfaceView& window, Screening::Size size);

}  // namespace quality
