#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace quality {

/// A photograph, or a drawn texture in its place, with Y, U and V for each pixel.
struct Photograph {
    /// More than twice the films' width, so that they can pan over it by fractions of a pixel.
    static constexpr uint32_t kWidth = 1600;

    std::string name{};
    uint32_t width = 0, height = 0;
    std::array<std::vector<float>, 3> planes{};
};

/// Reads a JPEG file; returns nothing if it can't be read or is too small.
std::optional<Photograph> LoadPhotograph(const std::filesystem::path& path);
/// Reads all JPEG files of a folder, sorted by name. Throws if there are none.
std::vector<Photograph> LoadPhotographs(const std::filesystem::path& folder);
/// Value noise: a smooth random function from 0 to 1, with one random value per unit of `x` and `y`. Each
/// `kind` is another function.
float Noise(float x, float y, uint32_t kind);
/// A page with black letters of several sizes.
Photograph DrawWriting();
/// A texture with fine detail everywhere.
Photograph DrawGravel();
/// A texture with fine grain in all directions, edges and smooth areas.
Photograph DrawTexture(uint32_t kind);

}  // namespace quality
