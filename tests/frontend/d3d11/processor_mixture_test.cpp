#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <numbers>
#include <optional>
#include <random>
#include <sstream>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/processor_application.h"
#include "module/device_services.h"
#include "services/thread_pool.h"
#include "simulator/gpu/command/skipped_programs.h"
#include "support/failing_heap.h"
#include "support/light_formulas.h"

namespace mmd::processor_mixture_test {
namespace {

using namespace light_formulas;
using Table = DxxFunctionTable;

// Random frames are composed by the video processor and by the formulas in this file, and compared.

constexpr uint32_t kHalfFloat = 113;  // format with 16-bit floats

enum class Curve : uint8_t { Plain, Pq, Linear, Hlg };  // transfer functions

/// The properties of a colour space. "Plain": SDR.
struct Space {
    uint32_t number = 0;   // in Direct3D 11
    Curve curve{};         // transfer function
    bool isWide = false;   // BT.2020 primaries, else those of BT.709
    bool isFull = false;   // range of YUV
    bool isBt601 = false;  // YUV matrix
};
constexpr Space kPlainRgb{0}, kWideRgb{17, Curve::Plain, true}, kPqRgb{12, Curve::Pq, true},
    kLight{1, Curve::Linear}, kBt709{8}, kBt601{.number = 6, .isBt601 = true}, kWide{10, Curve::Plain, true},
    kFullWide{11, Curve::Plain, true, true}, kPq{13, Curve::Pq, true}, kHlg{18, Curve::Hlg, true},
    kFullHlg{19, Curve::Hlg, true, true};

bool IsVideo(uint32_t format) { return format == sim::kNv12 || format == sim::kYuy2 || format == sim::kP010; }

/// Frames and pictures consist of squares of one colour. Pixels in their centre aren't blended with other
/// squares by any filter.
constexpr int kSquare = 16, kColumns = 4, kRows = 3;

/// An input of the video processor: a picture with its position and settings.
struct Stream {
    uint32_t format = 0;
    Space space{};
    int left = 0, top = 0, columns = kColumns, rows = kRows;  // position and size, in squares of the frame
    int square = kSquare;                                     // size of a square in the picture, in pixels
    uint32_t quarters = 0;                                    // clockwise rotation, in quarter turns
    // the stored values of each square: red, green, blue or Y, Cb, Cr; then alpha
    std::vector<std::array<int, 4>> codes{};
    std::optional<float> alpha{};
    std::optional<std::array<float, 2>> key{};
    std::optional<int> brightest{};  // peak brightness in the HDR metadata, in nits

    bool IsTurned() const { return quarters % 2 == 1; }
    int PictureColumns() const { return IsTurned() ? rows : columns; }
    int PictureRows() const { return IsTurned() ? columns : rows; }
    /// The stored values of the square at a position of the frame; null outside the stream's rectangle.
    const std::array<int, 4>* At(int column, int row) const {
        int x = column - left, y = row - top;
        if (x < 0 || y < 0 || x >= columns || y >= rows) return nullptr;
        // Find the picture's square that the rotation by 90, 180 or 270 degrees brings here.
        if (quarters == 1) std::tie(x, y) = std::pair(y, columns - 1 - x);
        if (quarters == 2) std::tie(x, y) = std::pair(columns - 1 - x, rows - 1 - y);
        if (quarters == 3) std::tie(x, y) = std::pair(rows - 1 - y, x);
        return &codes[size_t(y * PictureColumns() + x)];
    }
};

/// What the video processor has to compose, from the lowest stream to the highest.
struct Frame {
    uint32_t format = 0;
    Space space{};
    std::optional<int> brightest{};  // peak brightness of the display, in nits; if set, its gamut is DCI-P3
    std::array<float, 4> background{};
    std::vector<Stream> streams{};

    std::string Text() const {
        std::ostringstream text;
        const auto tell = [&](const auto& item) {
            text << item.format << " space " << item.space.number;
            if (item.brightest) text << " nits " << *item.brightest;
        };
        text << "output ";
        tell(*this);
        for (const Stream& stream : streams) {
            text << "\n  ";
            tell(stream);
            text << " at " << stream.left << ',' << stream.top << ' ' << stream.columns << 'x' << stream.rows
                 << " by " << stream.square;
            if (stream.quarters) text << " turned " << stream.quarters;
            if (stream.alpha) text << " alpha " << *stream.alpha;
            if (stream.key) text << " key " << (*stream.key)[0] << '-' << (*stream.key)[1];
        }
        return text.str();
    }
};

// The luma coefficients of red and blue.
std::array<double, 2> WeightsOf(const Space& space) {
    if (space.isWide) return {0.2627, 0.0593};
    return space.isBt601 ? std::array{0.299, 0.114} : std::array{0.2126, 0.0722};
}
/// Converts RGB from 0 to 1 into ten-bit YCbCr.
Color ToYuv(const Color& rgb, const Space& space) {
    const auto [red, blue] = WeightsOf(space);
    const double y = red * rgb[0] + (1 - red - blue) * rgb[1] + blue * rgb[2];
    const double u = (rgb[2] - y) / (2 - 2 * blue), v = (rgb[0] - y) / (2 - 2 * red);
    if (space.isFull) return {1023 * y, 512 + 1023 * u, 512 + 1023 * v};
    return {64 + 876 * y, 512 + 896 * u, 512 + 896 * v};
}
Color ToRgb(const Color& yuv, const Space& space) {
    const auto [red, blue] = WeightsOf(space);
    const double range = space.isFull ? 1023 : 896;
    const double y = space.isFull ? yuv[0] / 1023 : (yuv[0] - 64) / 876;
    const double r = y + (yuv[2] - 512) / range * (2 - 2 * red),
                 b = y + (yuv[1] - 512) / range * (2 - 2 * blue);
    const auto clamp = [](double part) { return std::clamp(part, 0.0, 1.0); };
    return {clamp(r), clamp((y - red * r - blue * b) / (1 - red - blue)), clamp(b)};
}

/// The stored value of a component that stands for 1.0.
double MostOf(uint32_t format) {
    if (format == kHalfFloat) return 64;  // 64 stands for 1.0, which isn't the largest value
    return format == sim::kP010 || format == sim::kRgb2101010 ? 1023 : 255;
}

/// The RGB colour, from 0 to 1, that the stored values of a stream stand for.
Color Decoded(const Stream& stream, const std::array<int, 4>& codes) {
    // `ToRgb` takes ten-bit values, so eight-bit ones are multiplied by 4.
    const double unit =
        IsVideo(stream.format) ? MostOf(stream.format) == 255 ? 4 : 1 : 1 / MostOf(stream.format);
    const Color parts{codes[0] * unit, codes[1] * unit, codes[2] * unit};
    return IsVideo(stream.format) ? ToRgb(parts, stream.space) : parts;
}

/// Linear light, in nits, for RGB values from 0 to 1. SDR white has 80 nits.
Color LightOf(const Color& code, const Space& space, bool isVideo) {
    if (space.curve == Curve::Hlg) return HlgToNits(code);
    Color light = code;
    for (double& part : light) {
        if (space.curve == Curve::Pq) part = PqToNits(part);
        if (space.curve == Curve::Linear) part *= 80;
        if (space.curve == Curve::Plain) part = 80 * (isVideo ? LightOfVideo : LightOfDesktop)(part);
    }
    return light;
}

// Between the linear colours of BT.2020 ("wide") and DCI-P3 ("cinema").
constexpr Matrix kWideToCinema{
    {{1.34358, -0.28218, -0.0614}, {-0.0653, 1.07579, -0.01049}, {0.00282, -0.0196, 1.01678}}};
constexpr Matrix kCinemaToWide{
    {{0.75383, 0.1986, 0.04757}, {0.04574, 0.94178, 0.01248}, {-0.00121, 0.0176, 0.98361}}};

void Clip(Color& light, double most) {
    for (double& part : light) part = std::clamp(part, 0.0, most);
}

/// The expected RGB values in the frame for a stream's colour.
Color ShownOf(const Stream& stream, Color code, const Frame& frame) {
    const Space &had = stream.space, &wanted = frame.space;
    const bool isVideo = IsVideo(stream.format), isBright = had.curve != Curve::Plain;
    // Peak brightness of the display, in nits. Without metadata, SDR displays have 80, and HDR displays 500.
    const double usual = wanted.curve == Curve::Plain ? 80 : 500,
                 most = std::min<double>(frame.brightest.value_or(usual),
                                         wanted.curve == Curve::Hlg ? 1000 : 10000);
    // Peak brightness of the picture: HLG has 1,000 nits, PQ 4,000 if it has no metadata.
    // Videos may be brighter than their metadata say.
    const double brightest =
        had.curve == Curve::Hlg ? 1000 : std::max<double>(stream.brightest.value_or(4000), most);
    const bool isOther = had.curve != wanted.curve || had.isWide != wanted.isWide;
    // An output in YUV may not go to a display, so there is no tone mapping without metadata of one.
    const bool hasDisplay = frame.brightest || !IsVideo(frame.format);
    const bool isTooBright = isVideo && isBright && hasDisplay && brightest > most;
    const bool isTooColorful = isVideo && had.isWide && frame.brightest;
    if (!isOther && !isTooBright && !isTooColorful) return code;

    Color light = LightOf(code, had, isVideo);
    double white = 80;
    // Tone-map HDR videos. All components get the same factor, which keeps the hue.
    if (isVideo && isBright) {
        const double greatest = std::max({light[0], light[1], light[2], 1e-9});
        const double factor =
            MapTone(greatest, had.curve == Curve::Hlg ? 0.05 : 0, brightest, most) / greatest;
        for (double& part : light) part *= factor;
        white = most;
    }
    // Convert the primaries. Colours of videos are clipped to the gamut of the display, if that is known.
    if (isVideo && frame.brightest) {
        light = Mix(kWideToCinema, had.isWide ? light : Mix(kBt709ToWide, light));
        Clip(light, white);
        light = Mix(kCinemaToWide, light);
        if (!wanted.isWide) light = Mix(kWideToBt709, light);
    } else if (had.isWide != wanted.isWide) {
        light = Mix(had.isWide ? kWideToBt709 : kBt709ToWide, light);
    }
    // Linear RGB may have values outside the gamut.
    if (!isVideo)
        Clip(light, wanted.curve == Curve::Plain ? white : 10000);
    else if (wanted.curve != Curve::Linear || !frame.brightest)
        Clip(light, white);
    // Encode the light for the output.
    if (wanted.curve == Curve::Hlg) {
        light = NitsToHlg(light);
        Clip(light, 1);
        return light;
    }
    for (double& part : light) {
        if (wanted.curve == Curve::Pq) part = NitsToPq(part);
        if (wanted.curve == Curve::Linear) part /= 80;
        if (wanted.curve == Curve::Plain) part = (isVideo ? VideoOf : DesktopOf)(part / white);
    }
    return light;
}

/// Applications pass floats from 0 to 1, which the library truncates to eight bits.
double ByteOf(float part) { return int(part * 255) / 255.0; }

/// The expected RGB values of a square, calculated by the published formulas.
Color WantedAt(const Frame& frame, int column, int row) {
    Color color;
    for (size_t i = 0; i < 3; ++i) color[i] = ByteOf(frame.background[i]);
    for (const Stream& stream : frame.streams) {
        const auto* const codes = stream.At(column, row);
        if (!codes) continue;
        // Without a stream alpha, the picture is opaque. With one, the alpha of RGB pixels counts, too.
        double alpha = stream.alpha ? ByteOf(*stream.alpha) : 1;
        if (stream.alpha && !IsVideo(stream.format)) alpha *= (*codes)[3] / 255.0;
        const double luma = (*codes)[0] / MostOf(stream.format);
        const bool isKey = stream.key && IsVideo(stream.format) && luma >= ByteOf((*stream.key)[0]) &&
                           luma <= ByteOf((*stream.key)[1]);
        if (isKey) continue;
        const Color shown = ShownOf(stream, Decoded(stream, *codes), frame);
        for (size_t i = 0; i < 3; ++i) color[i] += (shown[i] - color[i]) * alpha;
    }
    return color;
}

/// Lumas of videos between these values are transparent if the stream has a key.
constexpr std::array<float, 2> kKey{0.3f, 0.5f};

/// `WantedAt`, in the components of the output's format: YUV or RGB.
Color WantedInOutputFormat(const Frame& frame, int column, int row) {
    Color held = WantedAt(frame, column, row);
    if (!IsVideo(frame.format)) return held;
    held = ToYuv(held, frame.space);
    for (double& part : held) part /= 1023;
    return held;
}

/// Formats and colour spaces, from which random frames choose. What stands here twice is chosen more often.
using Kind = std::pair<uint32_t, Space>;
constexpr Kind kOutputs[] = {{sim::kArgb8888, kPlainRgb},  {sim::kArgb8888, kWideRgb},
                             {sim::kAbgr8888, kPlainRgb},  {sim::kRgb2101010, kPlainRgb},
                             {sim::kRgb2101010, kWideRgb}, {sim::kRgb2101010, kPqRgb},
                             {sim::kRgb2101010, kPqRgb},   {sim::kRgb2101010, kFullHlg},
                             {kHalfFloat, kLight},         {kHalfFloat, kLight},
                             {sim::kNv12, kBt601},         {sim::kNv12, kBt709},
                             {sim::kP010, kBt709},         {sim::kP010, kWide},
                             {sim::kP010, kFullWide},      {sim::kP010, kPq},
                             {sim::kP010, kHlg},           {sim::kP010, kFullHlg}};
constexpr Kind kPictures[] = {{sim::kNv12, kBt601},
                              {sim::kNv12, kBt709},
                              {sim::kNv12, kPq},
                              {sim::kYuy2, kBt709},
                              {sim::kYuy2, kWide},
                              {sim::kP010, kBt709},
                              {sim::kP010, kWide},
                              {sim::kP010, kFullWide},
                              {sim::kP010, kPq},
                              {sim::kP010, kPq},
                              {sim::kP010, kHlg},
                              {sim::kP010, kFullHlg},
                              {sim::kArgb8888, kPlainRgb},
                              {sim::kArgb8888, kPqRgb},
                              {sim::kXrgb8888, kPlainRgb},
                              {sim::kAbgr8888, kWideRgb},
                              {sim::kRgb2101010, kPlainRgb},
                              {sim::kRgb2101010, kPqRgb},
                              {sim::kRgb2101010, kLight},
                              {sim::kRgb2101010, kFullHlg},
                              {kHalfFloat, kLight},
                              {kHalfFloat, kLight},
                              {kHalfFloat, kPlainRgb},
                              {kHalfFloat, kWideRgb},
                              {kHalfFloat, kPqRgb}};
constexpr int kNits[] = {100, 400, 1000, 4000};

/// Makes the same frame for the same seed.
class RandomFrame {
public:
    explicit RandomFrame(uint32_t seed) : random_(seed) {}

    Frame Make() {
        Frame frame;
        std::tie(frame.format, frame.space) = OneOf(kOutputs);
        if (Pick(3) == 0) frame.brightest = OneOf(kNits);  // a third of all displays have metadata
        for (float& part : frame.background) part = 0.25f + 0.05f * float(Pick(8));
        const int count = 1 + Pick(4);
        for (int i = 0; i < count; ++i) frame.streams.push_back(MakeStream(/*isWhole=*/i == 0));
        return frame;
    }

private:
    /// A number from 0 to `count` - 1.
    int Pick(int count) { return int(random_() % uint32_t(count)); }
    template <typename T, size_t kCount>
    const T& OneOf(const T (&all)[kCount]) {
        return all[size_t(Pick(int(kCount)))];
    }

    Stream MakeStream(bool isWhole) {
        Stream stream;
        std::tie(stream.format, stream.space) = OneOf(kPictures);
        // The lowest stream covers the frame, and the others a random part of it.
        if (!isWhole) {
            stream.left = Pick(kColumns), stream.top = Pick(kRows);
            stream.columns = 1 + Pick(kColumns - stream.left), stream.rows = 1 + Pick(kRows - stream.top);
        }
        // Each of these settings is used by a quarter or a third of the streams.
        if (Pick(4) == 0) stream.square = kSquare / 2;  // the picture is upscaled
        if (Pick(4) == 0) stream.quarters = uint32_t(Pick(4));
        if (Pick(3) == 0) stream.alpha = 0.1f * float(Pick(11));
        if (Pick(3) == 0) stream.key = kKey;
        if (Pick(3) == 0) stream.brightest = OneOf(kNits);
        for (int i = 0; i < stream.columns * stream.rows; ++i) stream.codes.push_back(MakeCodes(stream));
        return stream;
    }
    std::array<int, 4> MakeCodes(const Stream& stream) {
        // From 0.25 to 0.9 for SDR, and to 0.7 for other transfer functions.
        Color rgb;
        for (double& part : rgb) part = 0.25 + 0.05 * Pick(stream.space.curve == Curve::Plain ? 14 : 10);
        // Linear light may be brighter than SDR white, which is 1.
        if (stream.format == kHalfFloat && stream.space.curve == Curve::Linear && Pick(3) == 0)
            rgb[size_t(Pick(3))] = 1 + Pick(4);
        const double most = MostOf(stream.format);
        std::array<int, 4> codes{0, 0, 0, 255};
        if (IsVideo(stream.format)) rgb = ToYuv(rgb, stream.space);
        // `ToYuv` returns ten-bit values, which are divided by 4 for eight bits.
        const double unit = IsVideo(stream.format) ? (most == 255 ? 0.25 : 1) : most;
        for (size_t i = 0; i < 3; ++i) codes[i] = int(std::lround(rgb[i] * unit));
        if (stream.format == sim::kArgb8888 || stream.format == sim::kAbgr8888)
            codes[3] = Pick(2) ? 255 : Pick(256);
        // Avoid values at the exact limits of a luma key, where rounding decides.
        for (const float end : kKey)
            if (stream.key && std::abs(codes[0] - end * most) < most / 100) codes[0] += int(most / 50);
        return codes;
    }

    std::mt19937 random_;
};

/// Converts to a half float; subnormal numbers aren't supported.
uint16_t ToHalf(double value) {
    if (value == 0) return 0;
    int exponent = 0;
    const double part = std::frexp(value, &exponent);
    // `part` is from 0.5 to 1, but a half float's mantissa from 1 to 2: so the exponent, which is stored with
    // 15 added, is one lower. The mantissa has ten bits, and its leading 1 isn't stored.
    return uint16_t((exponent + 14) << 10 | (int(part * 2048) & 0x3FF));
}
double FromHalf(uint16_t bits) {
    const double value = std::ldexp(1 + (bits & 0x3FF) / 1024.0, (bits >> 10 & 0x1F) - 15);
    return (bits & 0x8000) != 0 ? -value : value;
}

template <typename T>
void Store(std::span<std::byte> row, int index, T value) {
    std::memcpy(&row[size_t(index) * sizeof(T)], &value, sizeof(T));
}
template <typename T>
T Load(std::span<std::byte> row, int index) {
    T value{};
    std::memcpy(&value, &row[size_t(index) * sizeof(T)], sizeof(T));
    return value;
}

/// Stores a pixel in the first plane: luma, luma with one of its chroma values (YUY2), or RGB.
void StorePixel(std::span<std::byte> row, int x, uint32_t format, const std::array<int, 4>& codes) {
    const auto [red, green, blue, alpha] = codes;
    const auto pack = [](int first, int second, int third, int last, int bits) {
        return uint32_t(first) | uint32_t(second) << bits | uint32_t(third) << 2 * bits |
               uint32_t(last) << 3 * bits;
    };
    switch (format) {
        case sim::kNv12: return Store(row, x, uint8_t(codes[0]));
        case sim::kP010: return Store(row, x, uint16_t(codes[0] << 6));
        case sim::kYuy2: return Store(row, x, uint16_t(codes[0] | codes[x % 2 == 0 ? 1 : 2] << 8));
        case sim::kRgb2101010: return Store(row, x, pack(red, green, blue, 3, 10));
        case kHalfFloat:
            for (int i = 0; i < 4; ++i) Store(row, 4 * x + i, ToHalf(i == 3 ? 1 : codes[size_t(i)] / 64.0));
            return;
        case sim::kAbgr8888: return Store(row, x, pack(red, green, blue, alpha, 8));
        default: return Store(row, x, pack(blue, green, red, format == sim::kXrgb8888 ? 0 : alpha, 8));
    }
}

/// Creates a surface with the squares of the stream's picture.
sim::SurfaceHandle Paint(ProcessorApplication& app, const Stream& stream) {
    const int width = stream.PictureColumns() * stream.square, height = stream.PictureRows() * stream.square;
    const sim::SurfaceHandle picture = app.device.CreateSurface(
        {.width = uint32_t(width), .height = uint32_t(height), .format = stream.format});
    const auto view = app.device.View(picture);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const auto& codes =
                stream.codes[size_t(y / stream.square * stream.PictureColumns() + x / stream.square)];
            StorePixel(view.Row(0, uint32_t(y)), x, stream.format, codes);
            const int chroma = codes[x % 2 == 0 ? 1 : 2];
            if (stream.format == sim::kNv12) Store(view.Row(1, uint32_t(y / 2)), x, uint8_t(chroma));
            if (stream.format == sim::kP010) Store(view.Row(1, uint32_t(y / 2)), x, uint16_t(chroma << 6));
        }
    return picture;
}

/// The output's pixel in the centre of a square: red, green and blue, or Y, Cb and Cr, from 0 to 1.
Color ReadAt(ProcessorApplication& app, sim::SurfaceHandle screen, uint32_t format, int column, int row) {
    const int x = column * kSquare + kSquare / 2, y = row * kSquare + kSquare / 2;
    const auto view = app.device.View(screen);
    const auto pixels = view.Row(0, uint32_t(y));
    if (format == kHalfFloat) {
        Color color;
        for (int i = 0; i < 3; ++i) color[size_t(i)] = FromHalf(Load<uint16_t>(pixels, 4 * x + i));
        return color;
    }
    if (format == sim::kNv12 || format == sim::kP010) {
        const auto chroma = view.Row(1, uint32_t(y / 2));
        // Four times the eight-bit value is the ten-bit one, of 1023: so 1 stands for 255.75 here.
        if (format == sim::kNv12)
            return {Load<uint8_t>(pixels, x) / 255.75, Load<uint8_t>(chroma, x) / 255.75,
                    Load<uint8_t>(chroma, x + 1) / 255.75};
        return {(Load<uint16_t>(pixels, x) >> 6) / 1023.0, (Load<uint16_t>(chroma, x) >> 6) / 1023.0,
                (Load<uint16_t>(chroma, x + 1) >> 6) / 1023.0};
    }
    const auto packed = Load<uint32_t>(pixels, x);
    if (format == sim::kRgb2101010)
        return {(packed & 0x3FF) / 1023.0, (packed >> 10 & 0x3FF) / 1023.0, (packed >> 20 & 0x3FF) / 1023.0};
    const double first = (packed & 0xFF) / 255.0, last = (packed >> 16 & 0xFF) / 255.0;
    return {format == sim::kAbgr8888 ? first : last, (packed >> 8 & 0xFF) / 255.0,
            format == sim::kAbgr8888 ? last : first};
}

/// Sets what the application tells the video processor about output and streams.
void SetState(ProcessorApplication& app, const Frame& frame) {
    // HDR metadata with the primaries of DCI-P3.
    const auto light = [](int nits) {
        return DxxLightData{.red = {34000, 16000},
                            .green = {13250, 34500},
                            .blue = {7500, 3000},
                            .white = {15635, 16450},
                            .mostLuminance = uint32_t(nits)};
    };
    constexpr uint32_t kHdr10 = 1;  // type of the metadata
    app.Set(&Table::SetOutputColorSpace, frame.space.number);
    app.Set(&Table::SetBackground, /*isYuv=*/0, frame.background.data());
    if (frame.brightest) {
        const DxxLightData display = light(*frame.brightest);
        app.Set(&Table::SetOutputLightData, kHdr10, uint32_t(sizeof(display)),
                static_cast<const void*>(&display));
    }
    for (uint32_t i = 0; i < frame.streams.size(); ++i) {
        const Stream& stream = frame.streams[i];
        app.Set(&Table::SetColorSpace, i, stream.space.number);
        const HostRect to{stream.left * kSquare, stream.top * kSquare,
                          (stream.left + stream.columns) * kSquare, (stream.top + stream.rows) * kSquare};
        app.Set(&Table::SetDestinationRect, i, kOn, &to);
        app.Set(&Table::SetRotation, i, kOn, stream.quarters);
        if (stream.alpha) app.Set(&Table::SetAlpha, i, kOn, *stream.alpha);
        if (stream.key) app.Set(&Table::SetLumaKey, i, kOn, (*stream.key)[0], (*stream.key)[1]);
        if (stream.brightest) {
            const DxxLightData made = light(*stream.brightest);
            app.Set(&Table::SetLightData, i, kHdr10, uint32_t(sizeof(made)), static_cast<const void*>(&made));
        }
    }
}

/// Has the video processor compose the frame, and fails if a square differs from the formulas by more
/// than 1.5 %.
void ExpectAsInFormulas(const sim::Chip& chip, const Frame& frame, bool isInTiles = false) {
    constexpr double kRounded = 0.015;
    SCOPED_TRACE(testing::Message() << chip.family << ": " << frame.Text());
    ProcessorApplication app(chip, ProcessorApplication::kContent, /*rateConversion=*/0, {}, isInTiles);
    SetState(app, frame);
    const sim::SurfaceHandle screen =
        app.device.CreateSurface({.width = app.kWidth, .height = app.kHeight, .format = frame.format});
    std::vector<const Ticket*> pictures;
    for (const Stream& stream : frame.streams) pictures.push_back(app.Input(Paint(app, stream)));
    ASSERT_EQ(app.Blit(app.Output(screen), pictures), 0u);
    for (int row = 0; row < kRows; ++row)
        for (int column = 0; column < kColumns; ++column) {
            const Color is = ReadAt(app, screen, frame.format, column, row),
                        wanted = WantedInOutputFormat(frame, column, row);
            for (size_t i = 0; i < is.size(); ++i)
                EXPECT_NEAR(is[i], wanted[i], kRounded * std::max(1.0, wanted[i]))
                    << column << ", " << row << ": " << i;
        }
}

/// Random combinations of streams, formats and colour spaces match the published formulas.
TEST(VideoProcessor, ComposesRandomStreamsByThePublishedColorFormulas) {
    constexpr uint32_t kFrames = 60;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146})
        for (uint32_t seed = 0; seed < kFrames; ++seed) {
            SCOPED_TRACE(testing::Message() << "frame " << seed);
            ExpectAsInFormulas(chip, RandomFrame(seed).Make(), /*isInTiles=*/seed % 2 != 0);
        }
}

/// Chroma stays aligned with luma, however the pictures are rotated.
TEST(VideoProcessor, KeepsChromaAlignedWhenHdrPicturesAreRotated) {
    // Ten-bit red, green and blue, and two bits of alpha.
    constexpr std::array<int, 4> kRed{500, 300, 300, 3}, kBlue{300, 300, 500, 3};
    for (const sim::Chip& chip : {sim::kChip142, sim::kChip143, sim::kChip146})
        for (const Space& wanted : {kBt709, kHlg})
            for (uint32_t quarters = 0; quarters < 4; ++quarters) {
                Stream stream{
                    .format = sim::kRgb2101010, .space = kPqRgb, .square = kSquare / 2, .quarters = quarters};
                for (int i = 0; i < kColumns * kRows; ++i)
                    // A chessboard, whose small squares would get other colours by misplaced chroma.
                    stream.codes.push_back((i + i / stream.PictureColumns()) % 2 == 0 ? kRed : kBlue);
                ExpectAsInFormulas(chip, {.format = sim::kP010, .space = wanted, .streams = {stream}});
            }
}

/// A format by its number in this test and by its DXGI number, with which applications query it.
struct OfferedFormat {
    uint32_t format, dxgi;
};
constexpr OfferedFormat kOfferedFormats[] = {
    {kHalfFloat, 10},     {sim::kRgb2101010, 24}, {sim::kAbgr8888, 28}, {sim::kArgb8888, 87},
    {sim::kXrgb8888, 88}, {sim::kNv12, 103},      {sim::kP010, 104},    {sim::kYuy2, 107}};
// All colour spaces that applications may query. 5 and 7 differ in their chroma siting, as do 10 and 15, and
// 13 and 16.
constexpr Space kOfferedSpaces[] = {kPlainRgb,
                                    kLight,
                                    {.number = 5, .isFull = true, .isBt601 = true},
                                    kBt601,
                                    {.number = 7, .isFull = true, .isBt601 = true},
                                    kBt709,
                                    {.number = 9, .isFull = true},
                                    kWide,
                                    kFullWide,
                                    kPqRgb,
                                    kPq,
                                    {.number = 15, .curve = Curve::Plain, .isWide = true},
                                    {.number = 16, .curve = Curve::Pq, .isWide = true},
                                    kWideRgb,
                                    kHlg,
                                    kFullHlg};

/// A stream with moderate colours, different for each square.
Stream OfferedStream(uint32_t format, const Space& space) {
    Stream stream{.format = format, .space = space};
    // `ToYuv` returns ten-bit values, which are divided by 4 for eight bits.
    const double most = MostOf(format), unit = IsVideo(format) ? (most == 255 ? 0.25 : 1) : most;
    for (int i = 0; i < kColumns * kRows; ++i) {
        Color rgb{0.25 + 0.05 * (i % 5), 0.3 + 0.04 * (i % 4), 0.28 + 0.05 * (i % 3)};
        if (IsVideo(format)) rgb = ToYuv(rgb, space);
        std::array<int, 4> codes{0, 0, 0, 255};
        for (size_t part = 0; part < 3; ++part) codes[part] = int(std::lround(rgb[part] * unit));
        stream.codes.push_back(codes);
    }
    return stream;
}

/// Each GPU tests a part of all combinations that it offers, or all if MMD_MIXTURES is set.
TEST(VideoProcessor, ConvertsBetweenAllFormatsAndColorSpacesThatItOffers) {
    const size_t step = std::getenv("MMD_MIXTURES") ? 1 : 11;  // each 11th combination
    size_t next = 0, shown = 0;  // combinations that are offered, and those of them that were tested
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        ProcessorApplication asking(chip);
        const auto isOffered = [&](const OfferedFormat& from, const Space& had, const OfferedFormat& to,
                                   const Space& wanted) {
            DxxColorConversion conversion{from.dxgi, had.number, to.dxgi, wanted.number};
            asking.device.Call(&Table::CheckColorConversion, &asking.enumerator, &conversion);
            return conversion.isSupported != 0;
        };
        for (const OfferedFormat& from : kOfferedFormats)
            for (const Space& had : kOfferedSpaces)
                for (const OfferedFormat& to : kOfferedFormats)
                    for (const Space& wanted : kOfferedSpaces) {
                        if (!isOffered(from, had, to, wanted) || next++ % step != 0) continue;
                        Stream stream = OfferedStream(from.format, had);
                        stream.quarters = ++shown % 4;  // each rotation in turn
                        ExpectAsInFormulas(
                            chip, {.format = to.format, .space = wanted, .streams = {std::move(stream)}});
                    }
    }
    EXPECT_GT(shown, 100u);
}

/// Contrast scales around black, also if brightness has raised it; hue and saturation don't change luma.
TEST(VideoProcessor, AppliesBrightnessContrastHueAndSaturationByFormula) {
    constexpr std::array kFilm{110.0, 112.0, 146.0};                  // Y, Cb and Cr
    constexpr uint32_t kBrightness = 0, kContrast = 1, kFilters = 4;  // numbers of two filters, and how many
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (uint32_t filter = 0; filter < kFilters; ++filter)
            for (const double part : {0.25, 0.6}) {  // of the control's range
                ProcessorApplication app(chip);
                // The level to set, an integer. Multiplied by the range's `step`, it's the control's value.
                DxxFilterRange range;
                app.device.Call(&Table::GetFilterRange, &app.enumerator, filter, &range);
                const int level = int(range.least + part * (range.most - range.least));
                SCOPED_TRACE(testing::Message() << chip.family << ": filter " << filter << " at " << level);
                // Brightness, contrast, hue and saturation, as the filters 0 to 3. These values change
                // nothing.
                std::array controls{0.0, 1.0, 0.0, 1.0};
                controls[filter] = double(level) * range.step;
                // Contrast is tested with a raised brightness.
                DxxFilterRange raised;
                app.device.Call(&Table::GetFilterRange, &app.enumerator, kBrightness, &raised);
                if (filter == kContrast) controls[0] = double(raised.most / 4) * raised.step;
                const auto [brightness, contrast, hue, saturation] = controls;
                const double angle = hue * std::numbers::pi / 180, u = kFilm[1] - 128, v = kFilm[2] - 128;
                // Hue rotates the chroma vector, and saturation scales it.
                const std::array wanted{
                    (kFilm[0] - 16 + brightness) * contrast + 16,
                    (u * std::cos(angle) + v * std::sin(angle)) * contrast * saturation + 128,
                    (v * std::cos(angle) - u * std::sin(angle)) * contrast * saturation + 128};
                Stream video{.format = sim::kNv12, .space = kBt709};
                video.codes.assign(kColumns * kRows, {int(kFilm[0]), int(kFilm[1]), int(kFilm[2])});
                app.Set(&Table::SetColorSpace, kStream0, kBt709.number);
                app.Set(&Table::SetOutputColorSpace, kBt709.number);
                if (filter == kContrast)
                    app.Set(&Table::SetFilter, kStream0, kBrightness, kOn, raised.most / 4);
                app.Set(&Table::SetFilter, kStream0, filter, kOn, level);
                const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
                ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(Paint(app, video))}), 0u);
                const Color is = ReadAt(app, screen, sim::kNv12, 1, 1);
                for (size_t i = 0; i < 3; ++i)
                    // `ReadAt` returns 1 for 255.75.
                    EXPECT_NEAR(is[i] * 255.75, std::clamp(wanted[i], 0.0, 255.0), 2) << i;
            }
}

TEST(VideoProcessor, AllocatesNoHeapMemoryForRepeatedRandomFrames) {
    const sim::SkippedPrograms quick;  // the GPU draws nothing, as pixels aren't compared
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip146})
        for (uint32_t seed = 0; seed < 24; ++seed) {
            Frame frame = RandomFrame(seed).Make();
            if (seed % 2 != 0) frame.streams[0].square = 2 * kSquare;  // the picture is downscaled
            ProcessorApplication app(chip);
            SetState(app, frame);
            const Ticket* const output = app.Output(app.device.CreateSurface(
                {.width = app.kWidth, .height = app.kHeight, .format = frame.format}));
            std::vector<DxxProcessorStream> streams;
            for (const Stream& stream : frame.streams)
                streams.push_back({.isEnabled = 1, .input = app.Input(Paint(app, stream))});
            const auto show = [&] { EXPECT_EQ(app.Blit(output, streams), 0u); };
            EXPECT_EQ(CountAllocationsAfterWarmUp(show), 0u) << chip.family << ": " << frame.Text();
        }
}

/// Videos are converted to the display's gamut and tone-mapped to its range, in the same way with subtitles
/// and without.
TEST(VideoProcessor, ToneMapsVideosEquallyWithAndWithoutSubtitles) {
    constexpr struct {
        Kind video, output;
        std::optional<int> brightest = 4000;  // peak brightness of the display, in nits; empty: unknown
    } kShown[] = {{{sim::kP010, kWide}, {sim::kP010, kWide}},
                  {{sim::kNv12, kWide}, {sim::kArgb8888, kWideRgb}},
                  {{sim::kP010, kPq}, {sim::kRgb2101010, kPqRgb}},
                  {{sim::kP010, kPq}, {sim::kArgb8888, kPqRgb}, std::nullopt},
                  {{sim::kP010, kPq}, {sim::kP010, kHlg}}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const auto& [video, output, brightest] : kShown)
            for (const bool hasLayer : {false, true}) {
                Frame frame{.format = output.first, .space = output.second, .brightest = brightest};
                Stream picture{.format = video.first, .space = video.second, .brightest = 400};
                // The squares are from red to yellow. `ToYuv` returns ten-bit values.
                const double unit = MostOf(video.first) == 255 ? 0.25 : 1;
                for (int i = 0; i < kColumns * kRows; ++i) {
                    const Color yuv = ToYuv({0.7, 0.05 * i, 0.1}, video.second);
                    picture.codes.push_back({int(yuv[0] * unit), int(yuv[1] * unit), int(yuv[2] * unit)});
                }
                frame.streams = {picture};
                // The subtitle covers the lower left square.
                if (hasLayer)
                    frame.streams.push_back({.format = sim::kArgb8888,
                                             .space = kPlainRgb,
                                             .top = kRows - 1,
                                             .columns = 1,
                                             .rows = 1,
                                             .codes = {{200, 200, 200, 255}},
                                             .alpha = 1.0f});
                ExpectAsInFormulas(chip, frame);
            }
}

/// The colour controls of the user or the application are applied before the conversion to the output.
TEST(VideoProcessor, AppliesColorControlsEquallyWithAndWithoutSubtitles) {
    // Videos and outputs.
    constexpr std::pair<Kind, Kind> kShown[] = {{{sim::kNv12, kBt709}, {sim::kArgb8888, kPlainRgb}},
                                                {{sim::kP010, kPq}, {sim::kArgb8888, kPlainRgb}},
                                                {{sim::kP010, kPq}, {sim::kP010, kBt709}}};
    constexpr int32_t kPercent = 70;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const auto& [video, output] : kShown)
            for (const bool isByUser : {false, true}) {
                // Returns the first component of a pixel beside the layer.
                const auto show = [&](bool hasLayer, bool isAdjusted) {
                    ProcessorApplication app(chip);
                    if (isAdjusted && isByUser) {
                        app.bed.driver.Choose("Brightness", {.value = 30});
                        // The preset for which the brightness applies.
                        constexpr uint32_t kOwnMixture = 1 << 7;
                        app.bed.driver.Choose("Preset", {.option = kOwnMixture});
                        const std::array<std::byte, 128> nothing{};  // the event's record
                        constexpr uint32_t kVideoSettings = 2;       // the host's event that tells of changes
                        app.bed.Entries().PostEvent(app.device.Library(), kVideoSettings, nothing.data());
                        // The library reads the new settings on another thread.
                        PoolOf(*app.device.Library())
                            ->Flush(WorkerKind::CapabilityRequests, app.device.Library());
                    }
                    if (isAdjusted && !isByUser)
                        app.Set(&Table::SetFilter, kStream0, kContrastFilter, kOn, kPercent);
                    app.Set(&Table::SetColorSpace, kStream0, video.second.number);
                    app.Set(&Table::SetOutputColorSpace, output.second.number);
                    const HostRect corner{48, 32, 64, 48};
                    app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
                    // A brownish video. `ToYuv` returns ten-bit values.
                    const Color yuv = ToYuv({0.5, 0.4, 0.3}, video.second);
                    const double unit = MostOf(video.first) == 255 ? 0.25 : 1;
                    Stream picture{.format = video.first, .space = video.second};
                    picture.codes.assign(kColumns * kRows,
                                         {int(yuv[0] * unit), int(yuv[1] * unit), int(yuv[2] * unit)});
                    std::vector pictures{app.Input(Paint(app, picture))};
                    if (hasLayer) pictures.push_back(app.Input(app.Surface(sim::kArgb8888, 200)));
                    const sim::SurfaceHandle screen = app.Surface(output.first, 0);
                    EXPECT_EQ(app.Blit(app.Output(screen), pictures), 0u);
                    return ReadAt(app, screen, output.first, 0, 0)[0];
                };
                SCOPED_TRACE(testing::Message() << chip.family << ": " << video.first << " on "
                                                << output.first << ", by the user: " << isByUser);
                const double alone = show(/*hasLayer=*/false, /*isAdjusted=*/true);
                EXPECT_NEAR(show(/*hasLayer=*/true, /*isAdjusted=*/true), alone, 0.01);
                // A YUV output isn't adjusted to the user's settings, as the application that shows it does
                // so.
                const bool isChanged = !isByUser || !IsVideo(output.first);
                EXPECT_EQ(std::abs(show(/*hasLayer=*/false, /*isAdjusted=*/false) - alone) > 0.02, isChanged);
            }
}

/// The user may choose studio RGB, where black is 16.
TEST(VideoProcessor, ShowsBlackAs16WhenTheUserChoosesStudioRangeRgb) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const auto& [space, hasLayer] :
             {std::pair{kBt709, false}, {kBt709, true}, {kPq, false}, {kPq, true}}) {
            ProcessorApplication app(
                chip, ProcessorApplication::kContent, /*rateConversion=*/0,
                {{"DynamicRange_DEF", "1"}, {"CmSupp_ColorRange", "1"}, {"CmMode_ColorRange", "1"}});
            const HostRect corner{48, 32, 64, 48};
            app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
            app.Set(&Table::SetColorSpace, kStream0, space.number);
            app.Set(&Table::SetOutputColorSpace, kSdrRgb);
            std::vector pictures{app.Input(app.Surface(sim::kNv12, /*black*/ 16))};
            if (hasLayer) pictures.push_back(app.Input(app.Surface(sim::kArgb8888, 200)));
            const sim::SurfaceHandle screen =
                app.device.CreateSurface({.width = 64, .height = 48, .format = sim::kAbgr8888});
            // Some features run from the second frame on, so that one is compared.
            for (int frame = 0; frame < 2; ++frame) {
                EXPECT_EQ(app.Blit(app.Output(screen), pictures), 0u);
                PoolOf(*app.device.Library())->Flush(WorkerKind::CapabilityRequests, app.device.Library());
            }
            EXPECT_EQ(app.PixelAt(screen, 8, 8)[1], 16)
                << chip.family << ": " << space.number << ", " << hasLayer;
        }
}

}  // namespace
}  // namespace mmd::processor_mixture_test
