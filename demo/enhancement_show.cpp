/*
 * Draws an artificial scene, damages it in a way that suits each enhancement, and writes it as a
 * picture before and after the library has processed it. Spoil makes the damaged frames by passing
 * each sample through a function. Show owns a simulated GPU: it uploads a frame, runs a feature on
 * it, and reads the result back. The features are called directly on the library's device, each in
 * a callback that returns a status, and a failure ends the run with an exception.
 */
#include "enhancement_show.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <random>
#include <stdexcept>

#include "frontend/d3d9/dx9_surface.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "picture_file.h"
#include "simulator/host/testbed.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhance/gamma_corrector.h"
#include "videoproc/features/enhance/holistic/blockiness_analyzer.h"
#include "videoproc/features/enhance/holistic/ha_stage.h"
#include "videoproc/features/enhance/holistic/low_detail_mnr.h"
#include "videoproc/launchers/plane_part.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

/// Changes each sample: of luma, or of one kind of chroma.
sim::Frame Spoil(sim::Frame frame,
                 const std::function<double(size_t plane, uint32_t x, uint32_t y, double)>& spoil) {
    // The function gets positions in samples of the plane, not of the picture. In a picture 640
    // wide, chroma rows have 320 samples, so index 325 is x = 5, y = 1. Samples are visited in a
    // fixed order, which lets a seeded random generator repeat its noise on the next run.
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t width = plane == 0 ? frame.width : frame.width / 2;
        for (size_t i = 0; i < frame.planes[plane].size(); ++i) {
            const auto x = static_cast<uint32_t>(i % width), y = static_cast<uint32_t>(i / width);
            const double value = spoil(plane, x, y, frame.planes[plane][i]);
            // Because of the rounding and clamping to 8 bits, the functions may return fractions
            // and values outside 0 to 255.
            frame.planes[plane][i] = static_cast<uint16_t>(std::clamp(std::lround(value), 0L, 255L));
        }
    }
    return frame;
}

/// Hills behind each other in the evening, a fence and a face, with all the shades that drawings lack.
sim::Frame MakeScene() {
    constexpr uint32_t kWidth = 640, kHeight = 360;
    sim::Frame frame{.width = kWidth, .height = kHeight, .planes = {}};
    // Returns luma and the two chroma values at a point, in luma coordinates for all planes.
    // Shapes are tested one after the other and the first that covers the point wins, so the order
    // of the tests decides what hides what.
    const auto paint = [](double x, double y) -> std::array<double, 3> {
        const double grain = 6 * std::sin(x * 0.9 + 3 * std::sin(y * 0.31)) * std::sin(y * 0.7 + x * 0.13);
        if (std::hypot((x - 470) / 55, (y - 190) / 75) < 1) {
            const double light = (x - 470) / 4 - (y - 190) / 8;
            // The absolute value mirrors one disc into two: the eyes have radius 6 and lie at x =
            // 450 and x = 490.
            const bool isEye = std::hypot(std::abs(x - 470) - 20, y - 175) < 6;
            return isEye ? std::array{40.0, 126.0, 130.0}
                         : std::array{150 - light, 114 + grain / 4, 155 - grain / 4};
        }
        // Posts 9 pixels wide stand every 50 pixels, joined by a rail around y = 270.
        const bool isFence = y > 230 && x < 400 && (std::fmod(x, 50) < 9 || std::abs(y - 270) < 5);
        if (isFence) return {225, 126, 130};
        // Hills 3 to 1 are bands of 80 rows below a wavy ridge; that of hill 2 swings by 25 around
        // y = 220. Where bands overlap, the higher number wins, as it is tested first. Hill 0
        // fills everything below y = 330, and uses its ridge only for the shading.
        for (int hill = 3; hill >= 0; --hill) {
            const double top = 330 - 55 * hill + 25 * std::sin(x / (60 + 17 * hill) + hill);
            if (hill == 0 ? y > 330 : y > top && y < top + 80)
                return {45 + 28.0 * hill + grain + (y - top) / 5, 118 - 2.0 * hill, 118 + 3.0 * hill};
        }
        // What no shape covers is flat ground below y = 200, and above it a sky whose luma falls
        // from 225 at the top to 125.
        if (y > 200) return {60 + grain, 116, 120};
        return {225 - y / 2, 128 + (200 - y) / 8, 128 + y / 12};
    };
    for (size_t plane = 0; plane < 3; ++plane) {
        // Chroma is sampled at every second column and row, still in luma coordinates, so that it
        // lines up with the luma.
        const uint32_t step = plane == 0 ? 1 : 2;
        for (uint32_t y = 0; y < kHeight; y += step)
            for (uint32_t x = 0; x < kWidth; x += step)
                frame.planes[plane].push_back(
                    static_cast<uint16_t>(std::clamp(paint(x, y)[plane], 0.0, 255.0)));
    }
    return frame;
}

/// As strong compression does: blocks lose most of their detail.
sim::Frame MakeBlocks(const sim::Frame& frame) {
    // Reads the original frame, while Spoil changes a copy. Each sample thus sees its block
    // undamaged, no matter how many neighbours were already replaced.
    return Spoil(frame, [&](size_t plane, uint32_t x, uint32_t y, double value) {
        if (plane != 0) return value;
        double mean = 0, right = 0, down = 0;
        const uint32_t left = x / 8 * 8, top = y / 8 * 8;
        for (uint32_t i = 0; i < 64; ++i) {
            // Repeats the last column or row where a block would reach beyond the picture.
            const uint32_t atX = std::min(left + i % 8, frame.width - 1),
                           atY = std::min(top + i / 8, frame.height - 1);
            const double own = frame.planes[0][atY * frame.width + atX];
            mean += own / 64;
            // Adds up to a quarter of the difference between the means of the right and left
            // halves. Halves of 100 and 148 give a mean of 124 and a value of 12 here. After
            // rounding to steps the mean is 126, so the block becomes 114 on the left and 138 on
            // the right.
            right += own * (i % 8 < 4 ? -1 : 1) / 128;
            down += own * (i / 8 < 4 ? -1 : 1) / 128;
        }
        // Rounds to a multiple of the step. With a step of 12, parts smaller than 6 vanish, which
        // flattens blocks with weak detail.
        const auto step = [](double part, double size) { return std::round(part / size) * size; };
        return step(mean, 6) + step(right, 12) * (x % 8 < 4 ? -1 : 1) + step(down, 12) * (y % 8 < 4 ? -1 : 1);
    });
}

// A simulated GPU with the library's device on it, and the folder for the pictures. Features are
// built on Device() and declared after their Show, so they are destroyed before the device they
// work with.
class Show {
public:
    Show(const sim::Chip& chip, const std::filesystem::path& folder)
        : folder_(folder), bed_({.chip = chip}) {}

    MmdDeviceBase& Device() { return device_; }

    /// `run` makes the second surface out of the first one. The third call counts.
    void Write(const std::string& name, const sim::Frame& frame,
               const std::function<Status(VideoSurface& to, VideoSurface& from)>& run) {
        // The target starts as a copy of the input too, so whatever a feature leaves alone shows
        // the input and not random memory.
        OwnedSurface from = Upload(frame), to = Upload(frame);
        WritePicture(folder_ / (name + "_before.png"), frame, {});
        // Each call gets the same input, like a film that stands still, and each of them must
        // succeed.
        for (int i = 0; i < 3; ++i)
            if (run(*to, *from) != Status::Ok) throw std::runtime_error("the library can't do: " + name);
        // Work that is still waiting in the main writer has to be submitted before the target is
        // read, or the picture could lack it.
        device_.MainWriter()->SubmitAndTime();
        WritePicture(folder_ / (name + "_after.png"), sim::ReadFrame(View(*to), frame.width, frame.height),
                     {});
    }

private:
    sim::SurfaceView View(const VideoSurface& surface) {
        // The cast is unchecked. It relies on the surfaces coming from the Direct3D 9 device of
        // this class.
        const auto& own = static_cast<const Dx9VideoSurface&>(surface);
        return dx9_.View({own.Resource(), own.Subresource()});
    }

    OwnedSurface Upload(const sim::Frame& frame) {
        OwnedSurface surface;
        if (CreateSurface(device_, surface, frame.width, frame.height, SurfaceFormat::NV12,
                          {.heapType = HeapType::Visible}) != Status::Ok)
            throw std::runtime_error("no memory for a picture");
        const sim::SurfaceView view = View(*surface);
        for (uint32_t y = 0; y < frame.height; ++y)
            for (uint32_t x = 0; x < frame.width; ++x) {
                view.Row(0, y)[x] = std::byte(frame.planes[0][y * frame.width + x]);
                // The second plane of NV12 alternates both kinds of chroma: even columns take
                // plane 1, odd ones plane 2. For x = 5, y = 3 it is plane 2, row 1, sample 2. Each
                // chroma row is written twice with equal values, which assumes an even width and
                // height.
                view.Row(1, y / 2)[x] = std::byte(frame.planes[1 + x % 2][y / 2 * (frame.width / 2) + x / 2]);
            }
        return surface;
    }

    const std::filesystem::path folder_;
    // These three must stay in this order. Members are initialised as declared, and each is made
    // from the one before it.
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    MmdDeviceBase& device_ = *dx9_.Library();
};

void ShowContrast(const sim::Frame& picture, const std::filesystem::path& folder) {
    // Squeezes luma from 0 to 255 into about 80 to 162, and pulls the colours towards grey.
    const sim::Frame dull = Spoil(picture, [](size_t plane, uint32_t, uint32_t, double value) {
        return plane == 0 ? 80 + value * 0.32 : 128 + (value - 128) * 0.6;
    });
    {
        Show show(sim::kChip130, folder);
        DynamicContrast contrast(show.Device());
        show.Write("contrast", dull, [&](VideoSurface& to, VideoSurface& from) {
            return contrast.Process(to, from, WholeRect(from),
                                    {.table = {.equaliser = {.strength = 4, .displacementScale = 1}}});
        });
    }
    Show show(sim::kChip120, folder);
    HistogramContrast contrast(show.Device());
    show.Write("contrast_and_gamma", dull, [&](VideoSurface& to, VideoSurface& from) {
        return contrast.Process(
            to, from, WholeRect(from),
            {.adjustsContrast = true, .gamma = 1.25f, .usesHistogram = false, .keepsHue = true});
    });
}

void ShowColors(const sim::Frame& picture, const std::filesystem::path& folder) {
    Show show(sim::kChip130, folder);
    ColorEnhancer enhancer(show.Device());
    show.Write("vivid_colours", picture, [&](VideoSurface& to, VideoSurface& from) {
        return enhancer.Process(to, from, WholeRect(from), {.sectors = MakeUniformSectors(2), .skin = 1});
    });

    // Each effect has an enhancer of its own, so that nothing one of them keeps from its picture
    // can reach the next.
    ColorEnhancer brightener(show.Device());
    show.Write("whites", picture, [&](VideoSurface& to, VideoSurface& from) {
        return brightener.Process(to, from, WholeRect(from), {.stretchesWhite = true});
    });

    // A face in a greenish light, with all the shades that skin has.
    std::mt19937 random(4);
    // Both distributions draw from the one generator, so swapping the two frames made below would
    // change the noise in both.
    std::normal_distribution<double> shade(0, 3), noise(0, 9);
    const sim::Frame ill = Spoil(picture, [&](size_t plane, uint32_t x, uint32_t y, double value) {
        if (plane == 0) return value;
        // This is the ellipse of the face in MakeScene. The coordinates are doubled because chroma
        // has half the resolution.
        const bool isFace = std::hypot((2.0 * x - 470) / 55, (2.0 * y - 190) / 75) < 1;
        return value - 18 + (isFace ? shade(random) : 0);
    });
    ColorEnhancer healer(show.Device());
    show.Write("skin", ill, [&](VideoSurface& to, VideoSurface& from) {
        return healer.Process(to, from, WholeRect(from), {.skin = 1});
    });

    sim::Frame late = Spoil(picture, [&](size_t plane, uint32_t, uint32_t, double value) {
        return plane == 0 ? value : value + noise(random);
    });
    // Moves chroma one sample to the right. It runs from the end, since going forwards would
    // spread the first sample over the whole plane.
    for (const size_t plane : {1u, 2u})
        for (size_t i = late.planes[plane].size() - 1; i > 0; --i)
            late.planes[plane][i] = late.planes[plane][i - 1];
    show.Write("colour_edges", late, [&](VideoSurface& to, VideoSurface& from) {
        // Only the chroma plane is written here. The luma in the result is the copy that Write
        // uploaded into the target.
        const HwSurface &chroma = *FindPlane(from, 1), &newChroma = *FindPlane(to, 1);
        return CorrectChroma(newChroma, *from.MainPlane(), chroma,
                             FindPlanePart(chroma, newChroma, WholeRect(from)), 10);
    });

    const CscMatrix toRgb(ColorConversion::Bt709ToRgb);
    // Darkens with the reciprocal of the exponent that is passed to CorrectGamma below. 16 and 235
    // stay as they are, while 125 becomes 84. The maximum keeps a negative base out of the power,
    // which would have no real result.
    const sim::Frame dark = Spoil(picture, [](size_t plane, uint32_t, uint32_t, double value) {
        return plane == 0 ? 16 + 219 * std::pow(std::max(value - 16, 0.0) / 219, 1 / 0.6) : value;
    });
    show.Write("gamma", dark,
               [&](VideoSurface& to, VideoSurface& from) { return CorrectGamma(to, from, toRgb, 0.6f); });
}

void ShowCleaning(const sim::Frame& picture, const std::filesystem::path& folder) {
    Show show(sim::kChip130, folder);
    HaBlockinessAnalyzer blocks(show.Device());
    show.Write("blocks", MakeBlocks(picture), [&](VideoSurface& to, VideoSurface& from) {
        // The analysis has to come first, as Run follows from it. If it fails, its status is
        // returned, and Write throws.
        const Status status = blocks.Analyze(from, WholeRect(from), 0.8f);
        return status == Status::Ok ? blocks.Run(to, from, WholeRect(from)) : status;
    });

    // Ringing on both sides of hard edges.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> noise(-14, 14);
    const auto isNearEdge = [&](uint32_t x, uint32_t y) {
        const auto at = [&](int64_t column) {
            const auto last = int64_t{picture.width} - 1;
            return int{picture.planes[0][y * picture.width +
                                         static_cast<size_t>(std::clamp<int64_t>(column, 0, last))]};
        };
        // Compares the eight pairs of neighbours from x - 4 to x + 4 in the same row. The position
        // is signed because it gets negative at the left border, where clamping repeats the first
        // sample and the difference is 0. It reads the clean picture, so added noise can't count
        // as an edge.
        const int64_t left = int64_t{x} - 4;
        int largest = 0;
        for (int64_t i = 0; i < 8; ++i)
            largest = std::max(largest, std::abs(at(left + i) - at(left + i + 1)));
        return largest > 60;
    };
    const sim::Frame ringing = Spoil(picture, [&](size_t plane, uint32_t x, uint32_t y, double value) {
        return plane == 0 && isNearEdge(x, y) ? value + noise(random) : value;
    });
    HaLowDetailMnr mosquitoNoise(show.Device());
    show.Write("ringing", ringing, [&](VideoSurface& to, VideoSurface& from) {
        const Status status =
            mosquitoNoise.Estimate(from, WholeRect(from), {.removesNoise = true, .strength = 1});
        return status == Status::Ok ? mosquitoNoise.Apply(to, from, WholeRect(from)) : status;
    });

    // Takes only the size from the picture. Luma rises smoothly from 50 and is cut to multiples of
    // 4: the top row starts with 48 and jumps to 52 at x = 64, which gives visible bands.
    const sim::Frame sky = Spoil(picture, [&](size_t plane, uint32_t x, uint32_t y, double) {
        return plane == 0 ? std::floor((50 + 60.0 * y / picture.height + 20.0 * x / picture.width) / 4) * 4
                          : 128;
    });
    HaStage contours(show.Device());
    show.Write("contours", sky, [&](VideoSurface& to, VideoSurface& from) {
        return contours.Run(to, from, WholeRect(from), {.strength = 80});
    });
}

}  // namespace

void ShowEnhancement(const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    const sim::Frame picture = MakeScene();
    ShowContrast(picture, folder);
    ShowColors(picture, folder);
    ShowCleaning(picture, folder);
}
