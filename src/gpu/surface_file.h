#pragma once

#include <string>

namespace mmd {

class VideoSurface;

/// Writes the visible rows of all planes into a new file, one plane after the other. The CPU must be able to
/// read the surface. Returns false if the surface can't be locked or the file can't be written.
bool SaveToFile(VideoSurface& surface, const std::string& path);

}  // namespace mmd
