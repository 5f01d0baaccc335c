/*
 * Decodes each clip of a table on a simulated GPU, adds one picture of each to the page, and
 * returns all the pictures of the first. The table is gone through twice, once with an older chip
 * and once with a newer one for the films marked as new. On the older chip, the first film is also
 * decoded through Direct3D 11 and compared.
 */
#include "film_show.h"

#include <stdexcept>

#include "computer.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/macroblock_clip.h"

namespace {

/// A clip that is decoded for the page.
struct Film {
    const char* title;
    const char* clip;
    SampleRange range{};
    bool isParsed = false;  ///< the application parses the stream, and sends macroblocks
    bool isNew = false;     ///< its codec needs a GPU of family 143
};
// The first entry must not be marked as new: its pictures are returned, and the comparison with
// Direct3D 11 decodes it on the older chip.
constexpr Film kFilms[] = {
    {"H.264", "h264_main.h264"},
    {"HEVC", "hevc_main.hevc"},
    {"HEVC, 10 bits", "hevc_main10.hevc", {.bitDepth = 10}},
    {"MPEG-2", "mpeg2_main.m2v"},
    {"MPEG-2, parsed by the application", "mpeg2_mixture.m2v", {}, true},
    {"MPEG-4", "mpeg4_main.m4v"},
    {"Motion JPEG", "jpeg_420.mjpeg", {.isPhoto = true}},
    {.title = "VP9", .clip = "vp9_main.vp9", .isNew = true},
    {"VP9, 10 bits", "vp9_ten_bits.vp9", {.bitDepth = 10}, false, true},
    {.title = "AV1", .clip = "av1_main.av1", .isNew = true},
    {.title = "AV1 with film grain", .clip = "av1_grain.av1", .isNew = true},
};

/// Decodes the clip on a device of Direct3D 9 or 11, and returns its pictures.
template <typename Device>
std::vector<sim::Frame> Decode(Device& device, const Film& film) {
    const sim::Clip clip =
        film.isParsed ? sim::MakeMacroblockClip(sim::LoadPictures(film.clip)) : sim::OpenClip(film.clip);
    sim::ClipPlayer player(device, clip);
    std::vector<sim::Frame> frames = player.Play();
    // Only too few pictures count as a failure; more than the clip lists are accepted.
    if (frames.size() < clip.order.size())
        throw std::runtime_error(std::string("the library can't decode ") + film.clip);
    return frames;
}

}  // namespace

std::vector<sim::Frame> ShowFilms(Page& page) {
    std::vector<sim::Frame> first;
    std::vector<Page::Shot> shots;
    for (const bool isNew : {false, true}) {
        Computer computer(isNew ? sim::ChipFor(143, 40) : sim::kChip130);
        sim::Dx9Device& device = computer.OpenDx9();
        for (const Film& film : kFilms) {
            if (film.isNew != isNew) continue;
            std::vector<sim::Frame> frames = Decode(device, film);
            // Takes the middle picture, such as number 4 of 9 counted from 0, but the first of a
            // parsed film.
            shots.push_back(
                {film.title, TakePicture(frames[film.isParsed ? 0 : frames.size() / 2], film.range)});
            // Moving empties the vector, so this has to follow the use of its picture above.
            if (first.empty()) first = std::move(frames);
        }
        if (!isNew && Decode(computer.OpenDx11(), kFilms[0]) != first)
            throw std::runtime_error("a film looks different through Direct3D 11");
    }
    page.Add({"film", "Decoding",
              "Each picture is labelled with its codec and number, so that a wrong one is noticed.",
              "Decoders of Direct3D 9 and 11"},
             shots);
    return first;
}
