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

/// Puts a picture on an NV12 surface.
void Write(const sim::Frame& picture, const sim::SurfaceView& view);

/// An application that shows a film with a video processor, on a computer of its own.
class Screening {
public:
    struct Size {
        uint32_t width = 0, height = 0;
    };

    /// In a window of RGB the user's colours count, too.
    Screening(const sim::Chip& chip, const Settings& settings, Size film, Size shown, bool isWindow = false);
    Screening(const Screening&) = delete;
    Screening& operator=(const Screening&) = delete;
    ~Screening();

    /// The user changes a row of the control panel.
    void Choose(const char* row, const sim::UserChoice& choice);
    /// Whether the control panel shows this row for the user to change, with all of these choices.
    bool Offers(const char* row, uint32_t choices = 0);
    /// What no row holds comes from the host.
    void Choose(const mmd::HostVideoSettings& choices);
    /// Hands over the film's next picture.
    void Add(const sim::Frame& picture);
    /// The last one as it is shown, or with `rates` what lies between earlier ones.
    sim::Frame Show(const mmd::RateConversion& rates = {});
    /// One of the fields of the picture before the last one, as a frame.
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

/// What a window of RGB shows, as standard-definition video.
sim::Frame ReadWindow(const sim::SurfaceView& window, Screening::Size size);

}  // namespace quality
