/*
 * Damages pictures of a film in several ways, lets the library's stages repair them, and writes
 * both states as PNG files. Workshop owns the simulated device, moves planes into NV12 surfaces
 * and writes surfaces out through an RGB copy. Stages that need only one picture go through
 * Improve, while deinterlacing, film detection and noise reduction are fed a sequence first,
 * because they build on earlier pictures. The random generators have fixed seeds, so each run adds
 * the same noise.
 */
#include "restoration_show.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "frontend/d3d9/dx9_surface.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "picture_file.h"
#include "simulator/host/testbed.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/legacy_detail_enhancer.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

// The second argument ends up in the exception's message, so it names what was refused.
void Expect(bool isGood, const char* what) {
    if (!isGood) throw std::runtime_error(std::string("the library refuses ") + what);
}

/// Frames of planes go to the library's surfaces and back.
class Workshop {
public:
    Workshop(const std::filesystem::path& folder, const sim::Chip& chip)
        : bed({.chip = chip}), folder_(folder) {}

    // Takes frames with 8-bit values and chroma halved in both directions; larger values would
    // lose their upper bits.
    OwnedSurface Make(const sim::Frame& frame) {
        OwnedSurface surface;
        Expect(CreateSurface(device, surface, frame.width, frame.height, SurfaceFormat::NV12,
                             {.heapType = HeapType::Visible}) == Status::Ok,
               "a surface");
        const sim::SurfaceView view = View(*surface);
        for (uint32_t y = 0; y < frame.height; ++y)
            for (uint32_t x = 0; x < frame.width; ++x) {
                view.Row(0, y)[x] = std::byte(frame.planes[0][y * frame.width + x]);
                // U and V alternate in the second plane: even bytes come from U, odd ones from V.
                // For x = 5, y = 3 and a width of 640 this takes V at 1 * 320 + 2 = 322. Each
                // chroma row is written twice with the same values.
                view.Row(1, y / 2)[x] = std::byte(frame.planes[1 + x % 2][y / 2 * (frame.width / 2) + x / 2]);
            }
        return surface;
    }
    void Write(VideoSurface& surface, const std::string& name) {
        // Submits the work recorded so far, so that the blit finds the finished surface. The
        // second submit below does the same for the blit before the pixels are read.
        device.MainWriter()->SubmitAndTime();
        OwnedSurface visible;
        Expect(CreateSurface(device, visible, surface.GetWidth(), surface.GetHeight(),
                             SurfaceFormat::XRGB8888, {.heapType = HeapType::Visible}) == Status::Ok &&
                   BlitSurface(*visible, surface) == Status::Ok,
               "a picture");
        device.MainWriter()->SubmitAndTime();
        WritePicture(folder_ / (name + ".png"), View(*visible));
    }
    /// The picture before, and what the stage makes of it.
    void Improve(EnhancementStage& stage, const sim::Frame& frame, const std::string& name) {
        // The target starts as a copy of the source, so whatever a stage leaves alone shows the
        // original picture.
        const OwnedSurface before = Make(frame), after = Make(frame);
        Expect(stage.Run({*after, *before, WholeRect(*before)}) == Status::Ok, name.c_str());
        Write(*before, name + "_before");
        Write(*after, name + "_after");
    }

    // The order of these three members matters: each is initialised from the one above it.
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    MmdDeviceBase& device = *dx9.Library();

private:
    sim::SurfaceView View(const VideoSurface& surface) {
        // The cast is unchecked, so the surface must be one that the Direct3D 9 front end made.
        const auto& own = static_cast<const Dx9VideoSurface&>(surface);
        return dx9.View({own.Resource(), own.Subresource()});
    }

    const std::filesystem::path folder_;
};

/// A picture whose lines come from two times.
sim::Frame Interlace(const sim::Frame& even, const sim::Frame& odd) {
    // Even lines stay from the first frame, and the loop replaces the odd ones, in the chroma
    // planes too. Both frames must have the same size.
    sim::Frame frame = even;
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t width = plane == 0 ? even.width : even.width / 2,
                       height = plane == 0 ? even.height : even.height / 2;
        for (uint32_t y = 1; y < height; y += 2)
            std::copy_n(odd.planes[plane].begin() + y * width, width,
                        frame.planes[plane].begin() + y * width);
    }
    return frame;
}

/// The fields around one of the second picture.
FieldWindow FieldsAround(const std::array<OwnedSurface, 3>& pictures, bool isOdd) {
    FieldWindow window{.isOdd = isOdd};
    // Counts fields in time order, two to a picture. Entry 2 is place 2, the top field of
    // pictures[1]; if isOdd, it is place 3, the bottom field of the same picture. Places from 6 on
    // lie beyond the three pictures and keep their default.
    for (size_t i = 0; i < window.fields.size(); ++i)
        if (const size_t place = i + (isOdd ? 1 : 0); place < 6)
            window.fields[i] =
                pictures[place / 2]->GetPlane(place % 2 == 0 ? PlaneRole::TopField : PlaneRole::BottomField);
    return window;
}

// Reads two film pictures for each interlaced one, so the film needs at least twelve.
void ShowFields(Workshop& shop, std::span<const sim::Frame> film) {
    std::array<OwnedSurface, 3> pictures;
    const OwnedSurface frame = shop.Make(film[0]);
    DeintStage stage(shop.device);  // learns from field to field what moves
    for (size_t next = 0; next < 6; ++next) {
        std::ranges::rotate(pictures, pictures.begin() + 1);
        pictures[2] = shop.Make(Interlace(film[2 * next], film[2 * next + 1]));
        // In the first two rounds pictures[0] is still empty, and the short circuit keeps
        // FieldsAround from touching it. Each later round deinterlaces both fields of the middle
        // picture into the same frame, so the bottom field of the last one remains.
        for (const bool isOdd : {false, true})
            Expect(!pictures[0] || stage.Deinterlace(DeintMode::CAF7Y, *frame,
                                                     FieldsAround(pictures, isOdd)) == Status::Ok,
                   "fields");
    }
    shop.Write(*pictures[1], "fields_before");
    shop.Write(*frame, "fields_after");
}

/// Film of 24 pictures a second: each one lasts for three fields, then for two. So some frames mix two
/// pictures.
void ShowFilm(Workshop& shop, std::span<const sim::Frame> film) {
    const auto pictureOf = [&](size_t field) -> const sim::Frame& {
        // Five fields take two pictures: fields 0 to 2 show picture 0, 3 and 4 show picture 1, and
        // 5 starts picture 2. Past its end the film runs backwards: with twelve pictures, 11 is
        // the last and 12 shows film[10] again. The film needs at least two pictures, because last
        // is a divisor.
        const size_t picture = field / 5 * 2 + (field % 5 >= 3 ? 1 : 0), last = film.size() - 1;
        return film[picture / last % 2 == 0 ? picture % last : last - picture % last];  // there and back
    };
    // Frame 61 holds fields 122 and 123, which belong to film pictures 48 and 49, so it really is
    // a mixed one. The loop goes one frame further, to 62, which leaves 61 in the middle.
    constexpr size_t kMixed = 61;  // where the film is known for certain
    std::array<OwnedSurface, 3> pictures;
    CadenceDetector detector(shop.device);
    FieldWindow window;
    for (size_t next = 0; next < kMixed + 2; ++next) {
        std::ranges::rotate(pictures, pictures.begin() + 1);
        pictures[2] = shop.Make(Interlace(pictureOf(2 * next), pictureOf(2 * next + 1)));
        for (const bool isOdd : {false, true}) {
            if (!pictures[0]) continue;
            // The window outlives the loop, because WeaveFields needs the one last given to the
            // detector. It refers to planes of the surfaces in pictures, so those must not change
            // in between.
            window = FieldsAround(pictures, isOdd);
            detector.Detect(window);
        }
    }
    const OwnedSurface frame = shop.Make(film[0]);
    Expect(detector.WeaveFields(*frame, window) == Status::Ok, "film");
    shop.Write(*pictures[1], "film_before");
    shop.Write(*frame, "film_after");
}

void ShowNoise(Workshop& shop, const sim::Frame& still) {
    std::mt19937 random(3);
    std::normal_distribution<float> noise(0, 5);
    Denoiser denoiser(shop.device);
    VideoSurface* result = nullptr;
    OwnedSurface picture;
    // Each round adds fresh noise to the same still, so what differs between the pictures is noise
    // alone. The last noisy picture and its result are kept, and so both files show the same
    // moment.
    for (int i = 0; i < 12; ++i) {
        sim::Frame frame = still;
        for (auto& plane : frame.planes)
            for (auto& value : plane)
                value = static_cast<uint8_t>(
                    std::clamp(std::lround(static_cast<float>(value) + noise(random)), 0l, 255l));
        picture = shop.Make(frame);
        result = denoiser.DenoiseFrame(*picture, {.isOn = true, .level = 1});
    }
    Expect(result != nullptr, "noise");
    shop.Write(*picture, "noise_before");
    shop.Write(*result, "noise_after");
}

/// Leaves out fine waves in blocks of eight by eight, as strong compression does.
sim::Frame Compress(sim::Frame frame) {
    constexpr uint32_t kSide = 8;
    constexpr float kPi = 3.14159265f, kStep = 60;
    std::array<std::array<float, kSide>, kSide> waves;
    // Rows of an orthonormal cosine transform: the first is constant at about 0.35, the others
    // swing up to 0.5. Being orthonormal, the same table also serves for the way back.
    for (uint32_t k = 0; k < kSide; ++k)
        for (uint32_t i = 0; i < kSide; ++i)
            waves[k][i] = std::sqrt((k == 0 ? 1.0f : 2.0f) / kSide) *
                          std::cos(kPi * static_cast<float>((2 * i + 1) * k) / (2 * kSide));
    // Each pass transforms one direction and swaps rows with columns, so two passes cover both
    // directions and restore the orientation.
    const auto transform = [&](auto& block, bool isBack) {
        for (int pass = 0; pass < 2; ++pass) {
            std::array<std::array<float, kSide>, kSide> out{};
            for (uint32_t k = 0; k < kSide; ++k)
                for (uint32_t i = 0; i < kSide; ++i)
                    for (uint32_t line = 0; line < kSide; ++line)
                        out[isBack ? i : k][line] += waves[k][i] * block[line][isBack ? k : i];
            block = out;
        }
    };
    // Blocks that would stick out at the right or bottom are skipped and stay as they are.
    for (uint32_t top = 0; top + kSide <= frame.height; top += kSide)
        for (uint32_t left = 0; left + kSide <= frame.width; left += kSide) {
            std::array<std::array<float, kSide>, kSide> block;
            const auto at = [&](uint32_t y, uint32_t x) -> auto& {
                return frame.planes[0][(top + y) * frame.width + left + x];
            };
            for (uint32_t i = 0; i < kSide * kSide; ++i)
                block[i / kSide][i % kSide] = static_cast<float>(at(i / kSide, i % kSide));
            transform(block, false);
            // Rounding to multiples of 60 drops weak waves: 29 becomes 0, while 31 becomes 60.
            // Flat areas shift as well: a block of 100 has the coefficient 800, which becomes 780
            // and returns as about 97.5. Such differences make the block borders visible.
            for (auto& line : block)
                for (float& value : line) value = std::round(value / kStep) * kStep;
            transform(block, true);
            for (uint32_t i = 0; i < kSide * kSide; ++i) {
                const long value = std::lround(block[i / kSide][i % kSide]);
                at(i / kSide, i % kSide) = static_cast<uint8_t>(std::clamp(value, 0l, 255l));
            }
        }
    return frame;
}

/// Noise beside hard edges.
sim::Frame Ring(const sim::Frame& frame) {
    constexpr uint32_t kReach = 6;
    std::mt19937 random(5);
    std::uniform_int_distribution<int> noise(-14, 14);
    sim::Frame ringing = frame;
    const std::vector<uint16_t>& luma = frame.planes[0];
    for (uint32_t y = 0; y < frame.height; ++y)
        for (uint32_t x = kReach; x < frame.width - kReach; ++x) {
            const auto [least, most] =
                std::ranges::minmax(std::span(luma).subspan(y * frame.width + x - kReach, 2 * kReach + 1));
            // Edges are sought in the untouched luma, so noise already added can't pass for an
            // edge. Only pixels whose surroundings span more than 60 levels get any.
            uint16_t& value = ringing.planes[0][y * frame.width + x];
            if (most - least > 60) value = static_cast<uint16_t>(std::clamp(value + noise(random), 16, 235));
        }
    return ringing;
}

void ShowSuperResolution(Workshop& shop, const sim::Frame& frame) {
    const OwnedSurface small = shop.Make(frame);
    sim::Frame large = frame;
    large.width *= 2;
    large.height *= 2;
    // Twice the width and height means four times the values in each plane. The contents are
    // meaningless at this point, but the blit below replaces them.
    for (auto& plane : large.planes) plane.resize(4 * plane.size());
    const OwnedSurface enlarged = shop.Make(large);
    Expect(BlitSurface(*enlarged, *small) == Status::Ok, "a larger picture");
    shop.Write(*enlarged, "enlarged_before");
    // Works on the enlarged surface in place, so the picture before had to be written first.
    Expect(
        SuperResolution(shop.device).Enhance(*enlarged, {.bands = FindDetailBands(10, frame.width * 2, 2)}) ==
            Status::Ok,
        "details");
    shop.Write(*enlarged, "enlarged_after");
}

}  // namespace

void ShowRestoration(std::span<const sim::Frame> film, const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    Workshop shop(folder, sim::kChip130);
    ShowFields(shop, film);
    ShowFilm(shop, film);
    ShowNoise(shop, film[0]);
    DetailEnhancer detail(shop.device);
    detail.Use({.limits = {10.0f / 255, 1.0f / 3, 0.5f, 4}});
    shop.Improve(detail, film[0], "detail");
    MosquitoNoiseReducer reducer(shop.device);
    reducer.Use(100, 0);
    shop.Improve(reducer, Ring(film[0]), "ringing");
    ShowSuperResolution(shop, film[0]);

    // The older enhancer gets a workshop of its own, with a device for another chip.
    Workshop older(folder, sim::kChip110);
    LegacyDetailEnhancer cleaner(older.device);
    cleaner.Use({}, {.removesRinging = true, .removesBlocks = true, .ringing = 1, .blocks = 1});
    older.Improve(cleaner, Compress(film[0]), "blocks");
}
