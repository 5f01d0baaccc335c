#pragma once

#include <optional>

#include "gpu/surface_format.h"
#include "videoproc/common/gamut_matrix.h"
#include "videoproc/common/picture_colors.h"
#include "videoproc/features/hdr/transfer_curves.h"

namespace mmd {

class Settings;

/// What a picture was made for, or what a display can show.
struct HdrMetadata {
    ColorPrimaries primaries{};
    LuminanceRange range{};
};

/// What applications and hosts tell about light and colours.
struct HdrDescriptions {
    std::optional<PictureColors> source{};
    std::optional<PictureColors> target{};
    std::optional<HdrMetadata> stream{};
    std::optional<HdrMetadata> display{};

    /// Whether a video needs other codes to look right: those of the target mean other light, or the display
    /// shows less of it than the video was made for, or fewer colours.
    bool NeedsHdrConversion() const;
};

/// Of all videos in HLG, whatever anybody tells.
inline constexpr LuminanceRange kHlgRange{0.05f, 1000};

/// The application's metadata, or what is usual for such colours, or for the source's format if nobody tells
/// them; settings come before all.
HdrMetadata ChooseStreamMetadata(const Settings& settings, const HdrMetadata* given, SurfaceFormat source,
                                 const std::optional<PictureColors>& colors = {});
/// The same for the display.
HdrMetadata ChooseDisplayMetadata(const Settings& settings, const HdrMetadata* given, SurfaceFormat target,
                                  const std::optional<PictureColors>& colors = {});

}  // namespace mmd
