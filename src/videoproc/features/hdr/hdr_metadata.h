#pragma once

#include <optional>

#include "gpu/surface_format.h"
#include "videoproc/common/gamut_matrix.h"
#include "videoproc/common/picture_colors.h"
#include "videoproc/features/hdr/transfer_curves.h"

namespace mmd {

class Settings;

/// Primaries and luminance of a display: the one that a video was mastered on, or the one that shows it.
struct HdrMetadata {
    ColorPrimaries primaries{};
    LuminanceRange range{};
};

/// What applications and the host driver tell about colours. Empty members aren't known.
struct HdrDescriptions {
    std::optional<PictureColors> source{};
    std::optional<PictureColors> target{};
    std::optional<HdrMetadata> stream{};   ///< what the video was mastered for
    std::optional<HdrMetadata> display{};  ///< what the display can show

    /// Whether the transfer function or gamut differs, or the display can't show all that the video may have.
    bool NeedsHdrConversion() const;
};

/// The luminance of all videos in HLG, whatever their metadata says.
inline constexpr LuminanceRange kHlgRange{0.05f, 1000};

/// Returns the metadata for converting a video: from settings, else from `given`, which may be null. Missing
/// and impossible values become those that are usual for `colors` or, if these are empty, for the format.
HdrMetadata ChooseStreamMetadata(const Settings& settings, const HdrMetadata* given, SurfaceFormat source,
                                 const std::optional<PictureColors>& colors = {});
/// The same for the display that shows `target`.
HdrMetadata ChooseDisplayMetadata(const Settings& settings, const HdrMetadata* given, SurfaceFormat target,
                                  const std::optional<PictureColors>& colors = {});

}  // namespace mmd
