#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <vector>

#include "simulator/host/description.h"
#include "simulator/host/dx9_device.h"
#include "simulator/player/frame.h"

/// An application that encodes a film.
struct EncodeShow {
    const char* title;
    const char* folder;
    sim::Chip chip;
    uint32_t interface;  ///< of the library's encoders
    const char* clip;    ///< the file for its stream
    bool isExact = true;

    /// Has the library decode the stream again, writes it and its pictures as files, and returns its size.
    /// Throws when the library refuses or other pictures come out.
    size_t Run(sim::Dx9Device& device, const std::vector<sim::Frame>& film,
               const std::filesystem::path& folder) const;
};

inline constexpr EncodeShow kEncodeShows[] = {
    {"H.264, first encode engine", "encoded_h264", sim::kChip130, 101, "film.h264"},
    {"H.264, newer encode engine", "encoded_h264_new", sim::kChip146, 103, "film.h264"},
    {"HEVC, newer encode engine", "encoded_hevc", sim::kChip146, 102, "film.hevc", false},
    {"HEVC, decode engine", "encoded_hevc_decode", sim::kChip141, 102, "film.hevc", false},
};
