#pragma once

#include <cstdint>
#include <filesystem>

#include "simulator/player/frame.h"

/// How a picture's samples stand for colours.
struct SampleRange {
    uint32_t bitDepth = 8;
    bool isPhoto = false;  ///< as in JPEG files; else as in high-definition television
};

/// Writes 32-bit pixels with blue first, or a frame, as a PNG file. Throws when the file can't be written.
void WritePicture(const std::filesystem::path& path, const sim::SurfaceView& pixels);
void WritePicture(const std::filesystem::path& path, const sim::Frame& frame, const SampleRange& range);
