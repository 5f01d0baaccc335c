#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace quality {

/// A photograph, or what is drawn in its place: Y, U and V of each pixel, as video has them.
struct Photograph {
    /// Twice as wide as films need it, so that they may move by parts of a pixel.
    static constexpr uint32_t kWidth = 1600;

    std::string name{};
    uint32_t width = 0, height = 0;
    std::array<std::vector<float>, 3> planes{};
};

/// A JPEG file; nothing if it can't be read or is too small.
std::optional<Photograph> LoadPhotograph(const std::filesystem::path& path);
/// All JPEG files of a folder, by their names. Throws when there are none.
std::vector<Photograph> LoadPhotographs(const std::filesystem::path& folder);
/// From 0 to 1, smooth, and nowhere like anywhere else: one value for each whole step.
float Noise(float x, float y, uint32_t kind);
/// Black on paper, in letters of several sizes.
Photograph DrawWriting();
/// Without any smooth place.
Photograph DrawGravel();
/// Fine grain in all directions, with edges and smooth places.
Photograph DrawTexture(uint32_t kind);

}  // namespace quality
