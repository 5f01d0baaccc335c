#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <optional>
#include <random>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"
#include "support/families.h"

namespace mmd::blit_pictures_test {
namespace {

using Color = std::array<double, 3>;

constexpr std::byte kUntouched{0x5A};  ///< value of the window's bytes before a blit

struct Size {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// A picture whose colours are linear gradients from edge to edge, which no filter changes. Colours are Y, U
/// and V.
struct Slope {
    Color start;
    Color perColumn;
    Color perRow;

    Color At(double x, double y) const {
        Color color;
        for (size_t i = 0; i < 3; ++i) color[i] = start[i] + x * perColumn[i] + y * perRow[i];
        return color;
    }
};

/// A surface of the application with its contents.
struct Layer {
    sim::SurfaceHandle surface;
    Size size;
    Slope colors{};
    double alpha = 1;
    double lineStep = 0;  ///< how much brighter odd lines are, so that it shows which field is seen
};

double Clip(double value) { return std::clamp(value, 0.0, 255.0); }
std::byte ToByte(double value) { return std::byte(static_cast<uint8_t>(std::lround(Clip(value)))); }

/// Draws the layer into its surface, in any format of the tests. RGB surfaces get the values of Y, U and V as
/// red, green and blue.
void Paint(const sim::SurfaceView& view, const Layer& layer) {
    const auto at = [&](double x, double y) {
        Color color = layer.colors.At(x, y);
        color[0] += static_cast<uint32_t>(y) % 2 != 0 ? layer.lineStep : 0;
        return color;
    };
    const auto& [width, height] = layer.size;
    // An element of a plane covers one or more pixels, such as 2 x 2 in a chroma plane.
    for (size_t plane = 0; plane < view.layout.planeCount; ++plane) {
        const sim::SurfacePlane& shape = view.layout.planes[plane];
        for (uint32_t row = 0; row * shape.elementHeight < height; ++row) {
            const auto bytes = view.Row(plane, row);
            for (uint32_t i = 0; i * shape.elementWidth < width; ++i) {
                const double y = row * shape.elementHeight + shape.elementHeight / 2.0;
                const double x = i * shape.elementWidth;
                // The colour in the element's centre, and those of its first two pixels.
                const Color here = at(x + shape.elementWidth / 2.0, y), first = at(x + 0.5, y),
                            second = at(x + 1.5, y);
                std::byte* const out = &bytes[size_t{i} * shape.elementBytes];
                const auto put = [&](std::initializer_list<double> values) {
                    size_t next = 0;
                    for (const double value : values) out[next++] = ToByte(value);
                };
                // Ten-bit samples lie at the upper end of 16 bits.
                const auto putWord = [&](size_t index, double value) {
                    const auto word = static_cast<uint16_t>(std::lround(Clip(value) * 4)) << 6;
                    out[2 * index] = std::byte(word & 0xFF);
                    out[2 * index + 1] = std::byte(word >> 8);
                };
                switch (view.layout.format) {
                    case sim::kNv12: plane == 0 ? put({here[0]}) : put({here[1], here[2]}); break;
                    case sim::kP010:
                        putWord(0, here[plane]);
                        if (plane == 1) putWord(1, here[2]);
                        break;
                    case sim::kYuy2: put({first[0], here[1], second[0], here[2]}); break;
                    case sim::kAyuv: put({here[2], here[1], here[0], layer.alpha * 255}); break;
                    default:  // RGB
                        put({here[2], here[1], here[0], 255});
                }
            }
        }
    }
}

/// A blit with all that it shows.
struct Scene {
    HostExtensionBlit blit;
    std::vector<HostVideoSample> samples;
    std::vector<Layer> layers;  ///< one for each sample
    bool isRgb = false;         ///< the picture's format
    uint32_t matrix = 0;        ///< 1 is BT.709, 2 is BT.601
    bool isStudio = false;      ///< the window gets RGB from 16 to 235
    bool showsOdd = false;      ///< the blit shows the field of odd lines
    double brightness = 0, contrast = 1, hue = 0, saturation = 1;
};

struct Area {
    int left, top, right, bottom;
    bool Has(int x, int y) const { return x >= left && x < right && y >= top && y < bottom; }
    int DistanceToEdge(int x, int y) const {
        const int across = std::min(std::abs(x - left), std::abs(right - 1 - x));
        const int down = std::min(std::abs(y - top), std::abs(bottom - 1 - y));
        return std::min(across, down);
    }
};

/// The part of the window that a sample covers, without pixels from outside its surface.
Area PlaceOf(const HostVideoSample& sample, const Size& size) {
    // Moves the edges inward by what the source rectangle has outside the surface, scaled.
    const auto place = [](double from, double fromEnd, double to, double toEnd, double most) {
        const double ratio = (toEnd - to) / (fromEnd - from);
        return std::array{std::lround(from < 0 ? to - from * ratio : to),
                          std::lround(fromEnd > most ? to + (most - from) * ratio : toEnd)};
    };
    const HostRect &from = sample.source, &to = sample.destination;
    if (from.right <= from.left || from.bottom <= from.top || to.right <= to.left || to.bottom <= to.top)
        return {};
    const auto [left, right] = place(from.left, from.right, to.left, to.right, size.width);
    const auto [top, bottom] = place(from.top, from.bottom, to.top, to.bottom, size.height);
    return {int(left), int(top), int(right), int(bottom)};
}

/// The colour of a layer at a position in the window.
Color ColorOf(const Scene& scene, size_t index, double x, double y) {
    const HostVideoSample& sample = scene.samples[index];
    const Layer& layer = scene.layers[index];
    const HostRect &from = sample.source, &to = sample.destination;
    const double ratioX = double(from.right - from.left) / (to.right - to.left);
    const double ratioY = double(from.bottom - from.top) / (to.bottom - to.top);
    // Beyond the surface's edges, the outermost pixels repeat.
    const double sourceX = std::clamp(from.left + (x - to.left) * ratioX, 0.5, layer.size.width - 0.5);
    const double sourceY = std::clamp(from.top + (y - to.top) * ratioY, 0.5, layer.size.height - 0.5);
    return layer.colors.At(sourceX, sourceY);
}

/// Converts to RGB with the scene's matrix, range and colour controls.
Color ToRgb(const Scene& scene, Color yuv) {
    const bool is601 = scene.matrix != 1;
    const double scale = scene.isStudio ? 1 : 255.0 / 219;
    // Studio RGB keeps 16 as black, so contrast moves black, too.
    const double base = scene.isStudio ? 0 : 16;
    const double y = (yuv[0] - base + scene.brightness) * scene.contrast * scale - (scene.isStudio ? 16 : 0);
    // Hue rotates chroma, and contrast and saturation multiply it.
    const double angle = scene.hue * std::numbers::pi / 180, color = scene.contrast * scene.saturation;
    const double u0 = yuv[1] - 128, v0 = yuv[2] - 128;
    const double chroma = scene.isStudio ? 219.0 / 224 : 255.0 / 224;
    const double u = (std::cos(angle) * u0 + std::sin(angle) * v0) * color * chroma;
    const double v = (std::cos(angle) * v0 - std::sin(angle) * u0) * color * chroma;
    // Red, green and blue follow from luma and colour differences by the matrix's luma coefficients.
    const double red = is601 ? 0.299 : 0.2126, blue = is601 ? 0.114 : 0.0722, green = 1 - red - blue;
    const double black = scene.isStudio ? 16 : 0;
    const double r = y + 2 * (1 - red) * v, b = y + 2 * (1 - blue) * u;
    const double g = (y - red * r - blue * b) / green;
    return {Clip(r + black), Clip(g + black), Clip(b + black)};
}

/// Applies the colour controls.
Color AdjustYuv(const Scene& scene, Color yuv) {
    const double angle = scene.hue * std::numbers::pi / 180, color = scene.contrast * scene.saturation;
    const double u0 = yuv[1] - 128, v0 = yuv[2] - 128;
    return {Clip((yuv[0] - 16 + scene.brightness) * scene.contrast + 16),
            Clip((std::cos(angle) * u0 + std::sin(angle) * v0) * color + 128),
            Clip((std::cos(angle) * v0 - std::sin(angle) * u0) * color + 128)};
}

/// What is expected at a pixel of the window.
struct Pixel {
    bool isTarget = false;    ///< in the blit's target rectangle; others must stay unchanged
    bool isNearEdge = false;  ///< near an edge of the layer that is seen there
    bool isMixed = false;     ///< may be blended with its neighbours
    bool isDivided = false;   ///< lies partly outside a layer
    int part = 0;             ///< a bit for each layer there
    Color color{};
};

/// Calculates the expected pixels of a scene.
class ExpectedWindow {
public:
    ExpectedWindow(const Scene& scene, const Size& window, bool isRgbWindow)
        : scene_(scene), window_(window), isRgbWindow_(isRgbWindow) {
        plain_.matrix = scene.matrix;
        plain_.isStudio = scene.isStudio;
        for (size_t i = 0; i < scene.samples.size(); ++i)
            places_.push_back(PlaceOf(scene.samples[i], scene.layers[i].size));
    }
    Pixel At(int x, int y) const {
        const HostRect& target = scene_.blit.target;
        Pixel pixel;
        pixel.isTarget = x >= std::max(target.left, 0) && y >= std::max(target.top, 0) &&
                         x < std::min<int>(target.right, int(window_.width)) &&
                         y < std::min<int>(target.bottom, int(window_.height));
        Color color{16, 128, 128};  // of the background
        for (size_t i = 0; i < places_.size(); ++i) {
            const HostRect &from = scene_.samples[i].source, &to = scene_.samples[i].destination;
            if (places_[i].right <= places_[i].left) continue;
            // Filters mix more pixels near an edge if the layer is enlarged.
            const double ratio = std::max({1.0, double(to.right - to.left) / (from.right - from.left),
                                           double(to.bottom - to.top) / (from.bottom - from.top)});
            if (isRgbWindow_ && (x + 1 == int(window_.width) || y + 1 == int(window_.height)))
                pixel.isMixed = true;
            if (places_[i].DistanceToEdge(x, y) < 1) pixel.isNearEdge = true;
            if (places_[i].DistanceToEdge(x, y) < 2.5 + 1.5 * ratio) pixel.isMixed = true;
            if (!places_[i].Has(x, y)) continue;
            pixel.part |= 1 << i;
            Color over = ColorOf(scene_, i, x + 0.5, y + 0.5);
            if (i == 0 && scene_.showsOdd) over[0] += scene_.layers[0].lineStep;
            if (i == 0 && !IsAdjustedAsRgb()) over = AdjustYuv(scene_, over);
            // Blend the layer over those below it.
            const double alpha = scene_.layers[i].alpha;
            for (size_t c = 0; c < 3; ++c) color[c] = color[c] * (1 - alpha) + over[c] * alpha;
        }
        // Colour controls change neither graphics layers nor bars.
        if (isRgbWindow_ && !(scene_.isRgb && pixel.part != 0))
            color = ToRgb(IsAdjustedAsRgb() && pixel.part != 0 ? scene_ : plain_, color);
        pixel.color = color;
        return pixel;
    }

    /// The expected colour of an element of a plane, which may cover several pixels.
    Pixel OfElement(int left, int top, const sim::SurfacePlane& shape) const {
        const Pixel first = At(left, top);
        Pixel all = first;
        all.color = {};
        const int width = int(shape.elementWidth), height = int(shape.elementHeight);
        for (int i = 0; i < width * height; ++i) {
            const Pixel pixel = At(left + i % width, top + i / width);
            all.isDivided |= pixel.part != first.part || pixel.isTarget != first.isTarget;
            all.isNearEdge |= pixel.isNearEdge;
            all.isMixed |= pixel.isMixed;
            all.isTarget |= pixel.isTarget;
            for (size_t c = 0; c < 3; ++c) all.color[c] += pixel.color[c] / (width * height);
        }
        return all;
    }

private:
    /// Whether the colour controls are applied in RGB. With graphics layers they are applied to the video
    /// before blending.
    bool IsAdjustedAsRgb() const { return isRgbWindow_ && scene_.samples.size() == 1; }

    const Scene& scene_;
    Scene plain_;
    const Size window_;
    const bool isRgbWindow_;
    std::vector<Area> places_;
};

struct Formats {
    const char* name;
    uint32_t picture;  ///< pixel format of the video
    uint32_t window;   ///< pixel format of the surface on which it's shown
    bool hasFields = false;
};
constexpr Formats kFormats[] = {{"progressive NV12 to RGB", sim::kNv12, sim::kXrgb8888},
                                {"interlaced NV12 to RGB", sim::kNv12, sim::kXrgb8888, true},
                                {"progressive NV12", sim::kNv12, sim::kNv12},
                                {"interlaced NV12", sim::kNv12, sim::kNv12, true},
                                {"progressive YUY2 to RGB", sim::kYuy2, sim::kXrgb8888},
                                {"progressive YUY2", sim::kYuy2, sim::kYuy2},
                                {"progressive P010 to RGB", sim::kP010, sim::kXrgb8888},
                                {"interlaced YUY2", sim::kYuy2, sim::kYuy2, true},
                                {"progressive P010", sim::kP010, sim::kP010},
                                {"interlaced P010", sim::kP010, sim::kP010, true},
                                {"RGB", sim::kXrgb8888, sim::kXrgb8888}};

/// Shows pictures of random sizes, positions and colours, with graphics layers over them.
class Application {
public:
    Application(const sim::Chip& chip, const Formats& formats, uint32_t seed)
        : random_(seed),
          bed_({.chip = chip, .settings = PlainSettings()}),
          formats_(formats),
          size_(AnySize(formats.window)) {
        window_ =
            dx9_.CreateSurface({.width = size_.width, .height = size_.height, .format = formats.window});
        // The first processor is for progressive videos, the others deinterlace.
        constexpr std::array kKinds{processor::kProgressive,     processor::kBob,
                                    processor::kWithPrevious,    processor::kWithNeighbours,
                                    processor::kWithNeighbours2, processor::kWithNeighbours3};
        const Guid& kind = kKinds[formats.hasFields ? 1 + Below(kKinds.size() - 1) : 0];
        blitter_.emplace(dx9_, window_, HostExtensionRequest{.guid = &kind});
    }
    /// Blits a random scene, and compares each pixel of the window.
    void ShowSomething();

private:
    /// Switches off improvements that would change the pictures.
    static std::vector<std::pair<std::string, std::string>> PlainSettings() {
        return {{"Denoise_ENABLE_DEF", "0"}, {"ColorStretch_ENABLE_DEF", "0"}};
    }
    uint32_t Below(size_t count) { return static_cast<uint32_t>(random_() % count); }
    bool OneIn(size_t count) { return Below(count) == 0; }
    double Between(double least, double most) { return least + (most - least) * Below(1001) / 1000; }

    /// A random size; an even one for formats with subsampled chroma.
    Size AnySize(uint32_t format) {
        Size size{16 + Below(200), 16 + Below(150)};
        if (OneIn(8)) size = {2 + Below(16), 2 + Below(16)};
        const bool isVideo = format != sim::kXrgb8888 && format != sim::kAyuv;
        if (isVideo || OneIn(2)) size = {(size.width + 1) & ~1u, (size.height + 1) & ~1u};
        return size;
    }
    /// The whole surface, or a random part, which sometimes reaches up to 20 pixels beyond the edges.
    HostRect AnyPart(const Size& size) {
        const int width = int(size.width), height = int(size.height);
        if (OneIn(2)) return {0, 0, width, height};
        // The part begins in the left and upper half, and has at least one pixel.
        const int beyond = OneIn(4) ? 20 : 0;
        const int left = int(Below(size.width / 2 + 2 * beyond)) - beyond;
        const int top = int(Below(size.height / 2 + 2 * beyond)) - beyond;
        return {left, top, left + 1 + int(Below(size.width - std::clamp(left, 0, width - 1) + beyond)),
                top + 1 + int(Below(size.height - std::clamp(top, 0, height - 1) + beyond))};
    }
    Layer AnyLayer(uint32_t format);
    void AddSample(Scene& scene, bool isText);
    void ChooseColors(Scene& scene);
    void Compare(const Scene& scene);

    std::minstd_rand random_;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    const Formats formats_;
    const Size size_;
    sim::SurfaceHandle window_;
    std::optional<sim::VideoBlitter> blitter_;
    int64_t time_ = 0;
};

/// Makes a surface with random gradients. Luma is from 40 to 200, chroma from 100 to 156.
Layer Application::AnyLayer(uint32_t format) {
    Layer layer;
    layer.size = AnySize(format);
    for (size_t i = 0; i < 3; ++i) {
        const double least = i == 0 ? 40 : 100, most = i == 0 ? 200 : 156;
        const double start = Between(least, most), rise = Between(least, most) - start,
                     across = Between(0, 1);
        layer.colors.start[i] = start;
        layer.colors.perColumn[i] = rise * across / layer.size.width;
        layer.colors.perRow[i] = rise * (1 - across) / layer.size.height;
    }
    layer.surface =
        dx9_.CreateSurface({.width = layer.size.width, .height = layer.size.height, .format = format});
    return layer;
}

/// Adds the video's picture, or a translucent graphics layer, with random rectangles.
void Application::AddSample(Scene& scene, bool isText) {
    constexpr int64_t kDuration = 400;  // of a picture, in units of 100 ns
    Layer layer = AnyLayer(isText ? sim::kAyuv : formats_.picture);
    HostSampleFormat fields = isText ? HostSampleFormat::Overlay : HostSampleFormat::Progressive;
    if (isText) {
        layer.alpha = Below(256) / 255.0;
    } else if (formats_.hasFields && layer.size.height >= 8) {
        // The blit's time decides whether the first or the second field is shown.
        const bool isOddFirst = OneIn(2), isSecond = OneIn(2);
        fields = isOddFirst ? HostSampleFormat::OddFieldFirst : HostSampleFormat::EvenFieldFirst;
        scene.blit.targetTime += isSecond ? kDuration / 2 : 0;
        scene.showsOdd = isOddFirst != isSecond;
        layer.lineStep = 25;
    }
    Paint(dx9_.View(layer.surface), layer);
    HostVideoSample sample{.startTime = time_,
                           .endTime = time_ + kDuration,
                           .format = static_cast<uint32_t>(fields),
                           .resource = layer.surface.resource,
                           .subresource = layer.surface.subresource,
                           .source = AnyPart(layer.size),
                           .destination = AnyPart(size_)};
    if (OneIn(3)) {  // not scaled
        const HostRect& from = sample.source;
        HostRect& to = sample.destination;
        to.right = to.left + from.right - from.left;
        to.bottom = to.top + from.bottom - from.top;
    }
    scene.samples.push_back(sample);
    scene.layers.push_back(layer);
}

/// Chooses random colour controls, and a random colour space for the window.
void Application::ChooseColors(Scene& scene) {
    constexpr double kOne = 65536;  // controls are in units of 1/65536
    if (!scene.isRgb && OneIn(3)) {
        scene.brightness = int(Below(40)) - 20;
        scene.contrast = Between(0.7, 1.3);
        scene.hue = int(Below(360)) - 180;
        scene.saturation = Between(0, 1.5);
    }
    scene.blit.colors = {int32_t(scene.brightness * kOne), int32_t(scene.contrast * kOne),
                         int32_t(scene.hue * kOne), int32_t(scene.saturation * kOne)};
    if (!OneIn(3)) return;
    scene.matrix = 1 + Below(2);
    scene.isStudio = OneIn(2);
    // Progressive, with the range in bits 12 to 14 and the matrix from bit 15 on.
    scene.blit.format = 2 | (scene.isStudio ? 2u : 1u) << 12 | scene.matrix << 15;
}

std::string Text(const HostRect& rect) {
    return std::to_string(rect.left) + ',' + std::to_string(rect.top) + " to " + std::to_string(rect.right) +
           ',' + std::to_string(rect.bottom);
}

void Application::ShowSomething() {
    time_ += 400;  // the duration of a picture
    Scene scene;
    scene.isRgb = formats_.picture == sim::kXrgb8888;
    scene.blit.targetTime = time_;
    scene.blit.target = OneIn(3) ? AnyPart(size_) : HostRect{0, 0, int(size_.width), int(size_.height)};
    scene.blit.background = {0x8080, 0x8080, 0x1010, 0xFFFF};  // black: V, U, Y and alpha
    ChooseColors(scene);
    AddSample(scene, /*isText=*/false);
    for (uint32_t texts = scene.isRgb ? 0 : Below(3); texts > 0; --texts) AddSample(scene, /*isText=*/true);

    testing::Message what;
    what << size_.width << " x " << size_.height << ", " << Text(scene.blit.target);
    for (size_t i = 0; i < scene.samples.size(); ++i)
        what << "\n"
             << scene.layers[i].size.width << " x " << scene.layers[i].size.height << ", "
             << Text(scene.samples[i].source) << ", at " << Text(scene.samples[i].destination);
    SCOPED_TRACE(what);
    std::ranges::fill(dx9_.View(window_).bytes, kUntouched);
    ASSERT_EQ(blitter_->Blit(scene.samples, scene.blit), 0u);
    Compare(scene);
    for (const Layer& layer : scene.layers) dx9_.DestroySurface(layer.surface);
}

/// The components of an element of the window, in the order of `Color`. Components that the element doesn't
/// have are -1. Of ten-bit samples, only the upper byte is read.
Color ReadElement(uint32_t format, size_t plane, const std::byte* element) {
    const auto byte = [&](size_t index) { return double(std::to_integer<int>(element[index])); };
    switch (format) {
        case sim::kNv12: return plane == 0 ? Color{byte(0), -1, -1} : Color{-1, byte(0), byte(1)};
        case sim::kP010: return plane == 0 ? Color{byte(1), -1, -1} : Color{-1, byte(1), byte(3)};
        case sim::kYuy2: return {(byte(0) + byte(2)) / 2, byte(1), byte(3)};
        default: return {byte(2), byte(1), byte(0)};
    }
}

/// Compares each element of the window with the expected one, except where filters or layers mix several
/// colours.
void Application::Compare(const Scene& scene) {
    const ExpectedWindow expected(scene, size_, formats_.window == sim::kXrgb8888);
    double slope = 0;  // change from one source pixel to the next
    for (const Layer& layer : scene.layers)
        for (size_t i = 0; i < 3; ++i)
            slope = std::max(slope, std::abs(layer.colors.perColumn[i]) + std::abs(layer.colors.perRow[i]));
    // Colour controls also multiply errors. Those of U and V add up when the hue is rotated: to 1.4 times
    // one.
    const double strength = std::max({1.0, scene.contrast, 1.4 * scene.contrast * scene.saturation});
    const sim::SurfaceView shown = dx9_.View(window_);
    for (size_t plane = 0; plane < shown.layout.planeCount; ++plane) {
        const sim::SurfacePlane& shape = shown.layout.planes[plane];
        for (uint32_t y = 0; y < size_.height; y += shape.elementHeight)
            for (uint32_t x = 0; x < size_.width; x += shape.elementWidth) {
                const std::span element = shown.Row(plane, y / shape.elementHeight)
                                              .subspan(x / shape.elementWidth * shape.elementBytes)
                                              .first(shape.elementBytes);
                const Pixel pixel = expected.OfElement(int(x), int(y), shape);
                if (!pixel.isTarget) {
                    ASSERT_EQ(std::ranges::count(element, kUntouched), shape.elementBytes)
                        << "outside the target rectangle at " << x << ", " << y;
                    continue;
                }
                const bool isShared = shape.elementWidth > 1 || scene.samples.size() > 1;
                if (pixel.isDivided || (pixel.isMixed && isShared)) continue;
                const Color color = ReadElement(formats_.window, plane, element.data());
                // Filters and rounding matter more near edges, in steep gradients and with strong colour
                // controls. The plain background, which no layer covers, is only rounded.
                const double allowed =
                    pixel.part == 0 ? 2 : strength * ((pixel.isNearEdge ? 12 : 5) + 2 * slope);
                for (size_t i = 0; i < 3; ++i) {
                    if (color[i] < 0) continue;
                    ASSERT_NEAR(color[i], pixel.color[i], allowed)
                        << "component " << i << " at " << x << ", " << y;
                }
            }
    }
}

TEST(RandomVideoBlits, ShowEachPixelInItsExpectedColor) {
    constexpr uint32_t kRounds = 4, kBlits = 6;
    for (const Formats& formats : kFormats)
        for (const sim::Chip& chip : ChipsForWholeVideos())
            for (uint32_t round = 0; round < kRounds; ++round) {
                SCOPED_TRACE(testing::Message()
                             << formats.name << " on " << chip.family << ", round " << round);
                const uint32_t seed = 7919 * round + 31 * chip.family + 1;  // another one for each case
                Application application(chip, formats, seed);
                for (uint32_t i = 0; i < kBlits && !testing::Test::HasFatalFailure(); ++i)
                    application.ShowSomething();
                if (testing::Test::HasFatalFailure()) return;
            }
}

}  // namespace
}  // namespace mmd::blit_pictures_test
