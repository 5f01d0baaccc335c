#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "mmd/host_records.h"
#include "simulator/player/frame.h"

struct Picture {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> colors{};  ///< blue, green and red of each pixel

    bool operator==(const Picture&) const = default;
};

/// How a frame's samples stand for colours.
struct SampleRange {
    uint32_t bitDepth = 8;
    bool isPhoto = false;  ///< as in JPEG files; else as in high-definition television
};

/// Of a surface with 32-bit pixels, blue first.
Picture TakePicture(const sim::SurfaceView& pixels);
Picture TakePicture(const sim::Frame& frame, const SampleRange& range = {});
Picture Cut(const Picture& picture, const mmd::HostRect& part);

/// Pictures over each other: only what stands still stays sharp.
class Exposure {
public:
    void Add(const Picture& picture);
    Picture Develop() const;

private:
    Picture last_;
    std::vector<uint32_t> sums_;
    uint32_t count_ = 0;
};

/// As a PNG file. Throws when it can't be written.
void WritePicture(const std::filesystem::path& path, const Picture& picture);
void WritePicture(const std::filesystem::path& path, const sim::Frame& frame, const SampleRange& range);
