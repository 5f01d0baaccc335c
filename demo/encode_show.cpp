/*
 * Encodes a film with each entry of a table of encoders, writes the streams into the page's
 * folder, then opens and decodes them again to check them against the film. Interface 101 has a
 * function of its own; the others share one that sets numbered properties. Each entry gets a new
 * computer with its chip, whose one Direct3D 9 device both encodes and decodes. A refusal or a
 * wrong stream throws before anything is added to the page.
 */
#include "encode_show.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "computer.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace {

/// An encoder of the library, on a GPU that has it.
struct Encoder {
    const char* title;
    sim::Chip chip;
    uint32_t interface;   ///< the library's number for it
    const char* file;     ///< that its stream is written to
    // Where this is false, only the number of decoded pictures is compared.
    bool isExact = true;  ///< the decoded pictures must equal the film's
};
constexpr Encoder kEncoders[] = {
    {"H.264, first encode engine", sim::kChip130, 101, "first.h264"},
    {"H.264, newer encode engine", sim::kChip146, 103, "newer.h264"},
    {"HEVC, newer encode engine", sim::kChip146, 102, "newer.hevc", false},
    {"HEVC, decode engine", sim::kChip141, 102, "decode_engine.hevc", false},
};

// Turns any status but 0 into an exception, so that no stream goes on with a picture missing.
void ExpectCoded(uint32_t status) {
    if (status != 0) throw std::runtime_error("the library refuses to encode");
}

// The film must not be empty: its first picture sets the size of the encoder and of the one
// surface that all pictures are drawn into in turn.
sim::ByteList EncodeWithFirstEngine(sim::Dx9Device& device, std::span<const sim::Frame> film) {
    sim::VideoEncoder encoder(device, {.width = film[0].width, .height = film[0].height});
    if (!encoder) throw std::runtime_error("there is no such encoder");
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = film[0].width, .height = film[0].height});
    sim::ByteList stream;
    for (const sim::Frame& frame : film) {
        sim::DrawFrame(device.View(picture), frame);
        ExpectCoded(encoder.Encode(picture));
        encoder.Collect(stream);
    }
    // Finishing comes before the last collection, so that output which the encoder hands out only
    // at the end still gets into the stream.
    ExpectCoded(encoder.Finish());
    encoder.Collect(stream);
    return stream;
}

/// Encodes `film` with one of the newer encoders, which are set up by numbered properties.
sim::ByteList Encode(sim::Dx9Device& device, uint32_t interface, std::span<const sim::Frame> film) {
    const bool isHevc = interface == 102;
    sim::PropertyEncoder encoder(device, static_cast<sim::PropertyEncoder::Interface>(interface));
    if (!encoder) throw std::runtime_error("there is no such encoder");
    // Numbers of the properties for the width, which that for the height follows, and for the input picture.
    const uint32_t widthId = isHevc ? 1 : 2, inputId = isHevc ? 94 : 89;
    // For HEVC, width and height are properties 1 and 2, else 2 and 3. Both are set before the
    // encoder starts running.
    ExpectCoded(encoder.Set(widthId, film[0].width));
    ExpectCoded(encoder.Set(widthId + 1, film[0].height));
    ExpectCoded(encoder.SetState(sim::PropertyEncoder::kRunning));
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = film[0].width, .height = film[0].height});
    sim::ByteList stream;
    for (const sim::Frame& frame : film) {
        sim::DrawFrame(device.View(picture), frame);
        ExpectCoded(encoder.SetSurface(inputId, picture));
        ExpectCoded(encoder.Encode());
        encoder.Collect(stream);
    }
    return stream;
}

}  // namespace

void ShowEncoders(Page& page, std::span<const sim::Frame> film) {
    std::vector<Page::Shot> shots{{"the film", TakePicture(film.back())}};
    for (const Encoder& encoder : kEncoders) {
        Computer computer(encoder.chip);
        sim::Dx9Device& device = computer.OpenDx9();
        const sim::ByteList stream = encoder.interface == 101 ? EncodeWithFirstEngine(device, film)
                                                              : Encode(device, encoder.interface, film);
        const std::string file = page.Folder() / encoder.file;
        // The file object is a temporary, so it is flushed and closed at the end of this
        // statement, before the file is opened for reading below.
        std::ofstream(file, std::ios::binary)
            .write(reinterpret_cast<const char*>(stream.data()), static_cast<std::streamsize>(stream.size()));

        const sim::Clip coded = sim::OpenClip(file);
        const std::vector<sim::Frame> shown = sim::ClipPlayer(device, coded).Play();
        // A missing or extra picture fails for each encoder, a changed sample only where the entry
        // is exact.
        if (shown.size() != film.size() || (encoder.isExact && !std::ranges::equal(shown, film)))
            throw std::runtime_error("a stream shows other pictures than were encoded");
        shots.push_back({std::string(encoder.title) + ": <a href=\"" + encoder.file + "\">the stream</a>",
                         TakePicture(shown.back())});
    }
    page.Add({"encoded", "Encoding",
              "The last picture of each stream, decoded again. The label H264 is part of the source video. "
              "Any player shows the streams.",
              "The library's encoder interfaces 101 to 103"},
             shots);
}
