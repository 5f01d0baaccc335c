#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "mmd/host_records.h"
#include "simulator/player/frame.h"

/// An RGB picture.
struct Picture {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> colors{};  ///< blue, green and red of each pixel

    bool operator==(const Picture&) const = default;
};

/// How the Y, U and V values of a frame are to be read.
struct SampleRange {
    uint32_t bitDepth = 8;
    bool isPhoto = false;  ///< full range, BT.601, as in JPEG; else studio range, BT.709
};

/// Copies a surface with 32-bit pixels whose first byte is blue.
Picture TakePicture(const sim::SurfaceView& pixels);
/// Converts YUV to RGB.
Picture TakePicture(const sim::Frame& frame, const SampleRange& range = {});
Picture Cut(const Picture& picture, const mmd::HostRect& part);

/// The average of several pictures, like a long exposure: whatever moves between them is blurred.
class Exposure {
public:
    void Add(const Picture& picture);
    Picture Develop() const;

private:
    Picture last_;
    std::vector<uint32_t> sums_;
    uint32_t count_ = 0;
};

/// Writes a PNG file; throws if that fails.
void WritePicture(const std::filesystem::path& path, const Picture& picture);
void WritePicture(const std::filesystem::path& path, const sim::Frame& frame, const SampleRange& range);
