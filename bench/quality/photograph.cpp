/*
 * Supplies the pictures from which the test films are cut, as planes of floats with Y, U and V for
 * each pixel. A JPEG file passes through `Read`, which decodes it to bytes, and then `Reduce`,
 * which averages these down to the common width and converts them to video range. The `Draw`
 * functions compute pictures of that width without a file, two of them from `Noise`. Nothing
 * depends on a clock or a random generator, so repeated runs give the same pictures.
 */
#include "photograph.h"

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <jpeglib.h>
#include <memory>
#include <stdexcept>
#include <string_view>

#include "demo/words.h"

namespace quality {
namespace {

/// The JPEG library reports errors by jumping out of the decoder.
struct Reader {
    jpeg_decompress_struct state{};
    jpeg_error_mgr errors{};
    std::jmp_buf exit{};

    Reader() {
        state.err = jpeg_std_error(&errors);
        state.client_data = this;
        // The library expects this handler not to return. `client_data` leads back to the `Reader`
        // that holds the jump target set in `Read`.
        errors.error_exit = [](j_common_ptr info) {
            std::longjmp(static_cast<Reader*>(info->client_data)->exit, 1);
        };
        errors.output_message = [](j_common_ptr) {};
        jpeg_create_decompress(&state);
    }
    // `state` points to `errors` and to the `Reader` itself, so a copy would still refer to the
    // old object.
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;
    ~Reader() { jpeg_destroy_decompress(&state); }
};

struct Pixels {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> bytes{};  ///< Y, U and V of each
};

bool Read(std::FILE* file, Pixels& pixels) {
    Reader reader;
    jpeg_decompress_struct& state = reader.state;
    // A decoding error arrives here as a second return, with 1. The `Reader` exists already, so
    // its destructor still frees the decoder. Create nothing with a destructor between here and
    // the last library call, as the jump would skip it.
    if (setjmp(reader.exit) != 0) return false;
    jpeg_stdio_src(&state, file);
    jpeg_read_header(&state, TRUE);
    // Reading the header sets a default output format, so this must come after it, but before
    // decoding starts.
    state.out_color_space = JCS_YCbCr;
    jpeg_start_decompress(&state);
    if (state.output_components != 3) return false;
    pixels.width = state.output_width;
    pixels.height = state.output_height;
    pixels.bytes.resize(size_t{3} * pixels.width * pixels.height);
    while (state.output_scanline < state.output_height) {
        JSAMPROW row = &pixels.bytes[size_t{3} * pixels.width * state.output_scanline];
        jpeg_read_scanlines(&state, &row, 1);
    }
    return true;
}

/// Shrinks the picture: each new pixel is the mean of those that it covers.
Photograph Reduce(const Pixels& pixels) {
    Photograph photograph;
    photograph.width = Photograph::kWidth;
    // Expects at least `kWidth` old columns, which `LoadPhotograph` checks. The height keeps the
    // proportions: 4000 x 3000 becomes 1600 x 1200.
    photograph.height = pixels.height * photograph.width / pixels.width;
    const double ratio = double{1} * pixels.width / photograph.width;
    // Each new pixel covers whole old ones, as photographs are usually several times larger than needed.
    const auto edge = [&](uint32_t i, uint32_t end) {
        // With a ratio of 2.5 the edges are 0, 3, 5 and 8, so neighbours cover 3, 2 and 3 old
        // pixels without gaps or overlap.
        return std::min(static_cast<uint32_t>(std::lround(i * ratio)), end - 1);
    };
    for (size_t plane = 0; plane < 3; ++plane) {
        // JPEG uses 0 to 255 for all three. In video range, Y 255 becomes 16 + 219 = 235, while U
        // and V keep 128 as their neutral value.
        const float scale = (plane == 0 ? 219.0f : 224.0f) / 255,
                    offset = plane == 0 ? 16 : 128 - 128 * scale;
        for (uint32_t y = 0; y < photograph.height; ++y)
            for (uint32_t x = 0; x < photograph.width; ++x) {
                // At the far border both edges can meet at the last pixel. Taking at least one
                // pixel avoids a division by zero in the mean.
                const uint32_t left = edge(x, pixels.width), top = edge(y, pixels.height),
                               right = std::max(edge(x + 1, pixels.width), left + 1),
                               bottom = std::max(edge(y + 1, pixels.height), top + 1);
                uint32_t sum = 0;
                for (uint32_t v = top; v < bottom; ++v)
                    for (uint32_t u = left; u < right; ++u)
                        sum += pixels.bytes[3 * (size_t{v} * pixels.width + u) + plane];
                photograph.planes[plane].push_back(offset +
                                                   scale * static_cast<float>(sum) /
                                                       static_cast<float>((right - left) * (bottom - top)));
            }
    }
    return photograph;
}

}  // namespace

float Noise(float x, float y, uint32_t kind) {
    const auto corner = [kind](int32_t column, int32_t row) {
        uint32_t hash = static_cast<uint32_t>(column) * 0x9E3779B9u ^
                        static_cast<uint32_t>(row) * 0x85EBCA6Bu ^ kind * 0xC2B2AE35u;
        hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
        return static_cast<float>((hash ^ hash >> 13) & 0xFFFF) / 65535;
    };
    const float left = std::floor(x), top = std::floor(y);
    // The curve is flat at 0 and 1, so no creases show where cells meet. At whole coordinates the
    // result is the corner's own value, which `DrawTexture` uses to look up random numbers.
    const auto smooth = [](float t) { return t * t * (3 - 2 * t); };
    const float u = smooth(x - left), v = smooth(y - top);
    const auto column = static_cast<int32_t>(left), row = static_cast<int32_t>(top);
    const float above = std::lerp(corner(column, row), corner(column + 1, row), u);
    const float below = std::lerp(corner(column, row + 1), corner(column + 1, row + 1), u);
    return std::lerp(above, below, v);
}

std::optional<Photograph> LoadPhotograph(const std::filesystem::path& path) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rb"), std::fclose);
    Pixels pixels;
    if (!file || !Read(file.get(), pixels) || pixels.width < Photograph::kWidth) return {};
    Photograph photograph = Reduce(pixels);
    photograph.name = path.stem();
    return photograph;
}

std::vector<Photograph> LoadPhotographs(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> paths;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == ".jpg") paths.push_back(entry.path());
    // Directories are listed in no particular order; sorting keeps the photographs' indices stable
    // between runs.
    std::ranges::sort(paths);
    std::vector<Photograph> photographs;
    for (const auto& path : paths)
        if (auto photograph = LoadPhotograph(path)) photographs.push_back(std::move(*photograph));
    // Unusable files are skipped silently, so this also happens when the folder holds nothing
    // else.
    if (photographs.empty()) throw std::runtime_error("no photographs in " + folder.string());
    return photographs;
}

Photograph DrawWriting() {
    Photograph page{.name = "writing", .width = Photograph::kWidth, .height = Photograph::kWidth * 3 / 4};
    page.planes[0].assign(size_t{page.width} * page.height, 190);
    for (size_t plane = 1; plane < 3; ++plane) page.planes[plane].assign(page.planes[0].size(), 128);
    constexpr std::string_view kText =
        "Ms. Hill will fill the mill until all the millet in it is milled. 1,111 illuminated minims ";
    uint32_t dot = 2;
    // The step uses the old dot size before the next is chosen: sizes 2, 3, 4 and 2 start at rows
    // 20, 40, 70 and 110. A line that wouldn't fit on the page isn't begun.
    for (uint32_t top = 20, line = 0; top + 8 * dot < page.height; top += 10 * dot, dot = 2 + ++line % 3)
        for (uint32_t y = 0; y < 8 * dot; ++y)
            for (uint32_t x = 0; x < page.width; ++x) {
                const uint32_t letter = 6 * dot;
                const std::string_view shown = kText.substr((x / letter + 7 * line) % kText.size(), 1);
                if (IsInk(shown, static_cast<int32_t>(dot), static_cast<int32_t>(x % letter),
                          static_cast<int32_t>(y)))
                    page.planes[0][size_t{top + y} * page.width + x] = 60;
            }
    return page;
}

Photograph DrawGravel() {
    Photograph picture{.name = "gravel", .width = Photograph::kWidth};
    picture.height = picture.width * 3 / 4;
    for (uint32_t y = 0; y < picture.height; ++y)
        for (uint32_t x = 0; x < picture.width; ++x) {
            const auto u = static_cast<float>(x), v = static_cast<float>(y);
            picture.planes[0].push_back(30 + 90 * Noise(u / 9, v / 7, 0) + 80 * Noise(u / 2.6f, v / 2.6f, 1) +
                                        20 * Noise(u / 90, v / 70, 2));
            picture.planes[1].push_back(120 + 12 * Noise(u / 9, v / 7, 3));
            picture.planes[2].push_back(124 + 12 * Noise(u / 9, v / 7, 4));
        }
    return picture;
}

Photograph DrawTexture(uint32_t kind) {
    Photograph picture{.name = "texture " + std::to_string(kind + 1), .width = Photograph::kWidth};
    picture.height = picture.width * 3 / 4;
    for (uint32_t y = 0; y < picture.height; ++y)
        for (uint32_t x = 0; x < picture.width; ++x) {
            const auto u = static_cast<float>(x), v = static_cast<float>(y);
            // Stones of different shades and textures; some are smooth.
            const float shape = Noise(u / 90, v / 70, kind) + Noise(u / 37, v / 41, kind + 9) / 2;
            // Rounding down cuts the smooth shape into steps, whose borders are the edges of the
            // stones. Equal steps give `Noise` equal arguments, so a stone has one roughness,
            // shade and colour throughout.
            const float stone = std::floor(6 * shape), roughness = Noise(stone * 7, 0, kind + 1);
            const float grain = Noise(u / 2.6f, v / 2.6f, kind + 2) + Noise(u / 6, v / 6, kind + 3) - 1;
            const float light = 60 + 110 * Noise(stone * 3, 5, kind + 4) + 30 * Noise(u / 300, v / 200, kind);
            picture.planes[0].push_back(std::clamp(light + 90 * roughness * grain, 16.0f, 235.0f));
            picture.planes[1].push_back(108 + 40 * Noise(stone * 5, 2, kind + 5));
            picture.planes[2].push_back(108 + 40 * Noise(stone * 5, 8, kind + 6));
        }
    return picture;
}

}  // namespace quality
