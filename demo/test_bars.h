#pragma once

#include <filesystem>

/// Has the simulated GPU draw a television's colour bars into a surface, with nothing but the library's
/// packets for fills and copies, and writes them as a PNG file.
void DrawTestBars(const std::filesystem::path& path);
