#pragma once

#include <string>

namespace mmd {

class VideoSurface;

/// Writes the visible rows of each plane into a new file, one plane after the other. For surfaces that the
/// CPU can read. False when the surface can't be locked or the file can't be written.
bool SaveToFile(VideoSurface& surface, const std::string& path);

}  // namespace mmd
