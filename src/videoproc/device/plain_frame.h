#pragma once

#include <array>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/device/vp_device.h"
#include "videoproc/features/hdr/hdr_blit.h"

namespace mmd {

/// Frames for bright displays where no program composes plain pictures in their light: they come together as
/// for a plain display, and one more pass brings the whole frame to its output.
class PlainFrame {
public:
    explicit PlainFrame(MmdDeviceBase& device) : device_(device) {}

    /// Videos alone are converted one by one, and bright ones would lose their light.
    static bool IsWanted(const PcomFrame& frame);
    /// What is to be composed in place of the frame and its streams. Without bright light, these may still
    /// have wide colours, all the same ones.
    Status Begin(PcomFrame& frame, std::span<PcomStream> streams,
                 const PictureColors& colors = PictureColors{PictureColors::Matrix::Bt709});
    /// Shows it on the outputs of the frame.
    Status Finish(const PcomFrame& frame);

private:
    MmdDeviceBase& device_;
    std::optional<HdrBlit> light_;
    std::array<OwnedSurface, 2> pictures_;  ///< by eye
    PictureColors colors_;                  ///< that they have
};

}  // namespace mmd
