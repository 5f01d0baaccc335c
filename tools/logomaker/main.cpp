/*
 * Draws one logo from formulas at several sizes and writes it as bitmap files into the folder
 * given. `CoverageAt` describes the shape; the two drawing functions sample it at each pixel's
 * centre and turn the distance into smooth edges. `AppendBitmap` keeps the result as an alpha
 * channel, while `DrawDemoBitmap` blends it into a fixed ground. Both rely on
 * `AppendBitmapHeaders` being called first, with the same size as the pixels that follow.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "mmd/logo_file.h"

namespace {

struct Color {
    double blue, green, red;
};

/// How far inside the logo's shape a point lies; negative outside. The logo shows a film camera and a wave
/// that calms down, above a line. All lengths are relative to the logo's height.
double CoverageAt(double x, double y) {
    // Distance to the edge of a rectangle with rounded corners, at most `round` inside. For the
    // line below, the point (1.5, 0.87) gives 0.03, and (1.5, 0.93) gives 0.03 - 0.06 = -0.03.
    const auto box = [&](double left, double top, double right, double bottom, double round) {
        const double across = std::max({left + round - x, x - right + round, 0.0});
        const double down = std::max({top + round - y, y - bottom + round, 0.0});
        return round - std::hypot(across, down);
    };
    const double body = std::max(box(0.25, 0.2, 1.5, 0.75, 0.1), box(0.6, 0.08, 1.05, 0.3, 0.06));
    // Negative within a ring between the radii 0.135 and 0.205, so that the minimum with `body`
    // cuts the ring out of the camera.
    const double lens = std::abs(std::hypot(x - 0.87, y - 0.47) - 0.17) - 0.035;
    const double line = box(0.1, 0.84, 2.9, 0.9, 0.03);
    // A sine around y = 0.47 whose swing fades to the right. The distance is measured vertically,
    // not at right angles to the curve.
    const double wave =
        0.035 - std::abs(y - 0.47 - 0.16 * std::exp(-(x - 1.7) * 2) * std::sin((x - 1.7) * 14));
    // Beyond its ends the wave counts as a whole logo height away, so it adds nothing to the
    // maximum.
    const double path = x > 1.65 && x < 2.85 ? wave : -1;
    return std::max({std::min(body, lens), line, path});
}

// Lowest byte first, as bitmaps need it: 0x4D42 in two bytes becomes 42 4D, the letters "BM".
void Append(std::vector<std::byte>& file, uint64_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) file.push_back(std::byte(value >> (8 * i) & 0xFF));
}

void AppendBitmapHeaders(std::vector<std::byte>& file, uint32_t width, uint32_t height, uint32_t bits) {
    constexpr uint32_t kHeaders = 54;
    // Leaves no room for row padding, so each row must fill whole groups of four bytes. Rows of
    // 32-bit pixels do, and the demo's 120 * 3 = 360 bytes do too.
    const uint32_t bytes = width * height * bits / 8;
    Append(file, 0x4D42, 2);
    Append(file, kHeaders + bytes, 4);
    Append(file, 0, 4);
    Append(file, kHeaders, 4);
    Append(file, 40, 4);
    Append(file, width, 4);
    // A positive height means that the bottom row comes first, which is why the drawing loops
    // count rows down.
    Append(file, height, 4);
    Append(file, 1, 2);
    Append(file, bits, 2);
    Append(file, 0, 4);
    Append(file, bytes, 4);
    Append(file, 0, 8);
    Append(file, 0, 8);
}

void AppendBitmap(std::vector<std::byte>& file, uint32_t height, const Color& color) {
    const uint32_t width = 3 * height;
    AppendBitmapHeaders(file, width, height, 32);
    for (uint32_t row = height; row-- > 0;)
        for (uint32_t column = 0; column < width; ++column) {
            const double distance = CoverageAt((column + 0.5) / height, (row + 0.5) / height) * height;
            // Spreads the edge over one pixel: a centre right on the edge gets 0.5, and half a
            // pixel further in or out gives 1 or 0.
            const double alpha = std::clamp(distance + 0.5, 0.0, 1.0);
            // The colour isn't multiplied by alpha, so transparent pixels carry it too.
            for (const double part : {color.blue, color.green, color.red, alpha})
                file.push_back(std::byte(std::lround(part * 255)));
        }
}

/// The logo for the library's demonstration mode: drawn on a dark ground, as a plain 24-bit bitmap.
std::vector<std::byte> DrawDemoBitmap() {
    constexpr uint32_t kHeight = 40, kWidth = 3 * kHeight;
    std::vector<std::byte> file;
    AppendBitmapHeaders(file, kWidth, kHeight, 24);
    for (uint32_t row = kHeight; row-- > 0;)
        for (uint32_t column = 0; column < kWidth; ++column) {
            const double distance = CoverageAt((column + 0.5) / kHeight, (row + 0.5) / kHeight) * kHeight;
            const double light = std::clamp(distance + 0.5, 0.0, 1.0);
            // Blue, green and red of the ground, each moved towards white: with `light` at 0.25,
            // blue becomes 90 + 0.25 * 165, rounded to 131.
            for (const double ground : {90, 50, 20})
                file.push_back(std::byte(std::lround(ground + light * (255 - ground))));
        }
    return file;
}

bool WriteLogo(const std::string& path, const std::vector<std::byte>& file) {
    std::ofstream out(path, std::ios::binary);
    out.write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
    return bool(out);
}

}  // namespace

/// Writes the logos that the library can draw into videos: two that mark a stabilised video, and one for the
/// demonstration mode.
int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "usage: logomaker FOLDER\n");
        return EXIT_FAILURE;
    }
    const std::pair<const char*, Color> kLogos[] = {{mmd::kOtherLogoFile, {0.3, 0.8, 1}},
                                                    {mmd::kPlainLogoFile, {1, 1, 1}}};
    for (const auto& [name, color] : kLogos) {
        std::vector<std::byte> file;
        // The sizes follow each other in one file, each with its own headers; the first takes 54 +
        // 60 * 20 * 4 = 4854 bytes.
        for (const uint32_t height : {20u, 26u, 36u, 52u}) AppendBitmap(file, height, color);
        // `ScrambleLogo` works on whole 32-bit words.
        while (file.size() % 4 != 0) file.push_back({});
        mmd::ScrambleLogo(file);
        if (!WriteLogo(std::string(arguments[1]) + '/' + name, file)) return EXIT_FAILURE;
    }
    const std::string demo = std::string(arguments[1]) + '/' + mmd::kDemoLogoFile;
    return WriteLogo(demo, DrawDemoBitmap()) ? EXIT_SUCCESS : EXIT_FAILURE;
}
