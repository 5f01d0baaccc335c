#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "film.h"

using Bytes = std::vector<uint8_t>;

/// A stream, and the pictures that a decoder must make of it, in output order.
struct CodedFilm {
    CodedFilm() = default;
    /// Coders that don't tell their pictures leave them to a decoder.
    CodedFilm(Bytes bytes) : stream(std::move(bytes)) {}

    Bytes stream;
    std::vector<YuvPicture> pictures;
};

/// Options of an encoder by its own names: "bframes=2 ref=4".
using Options = std::string;

/// Byte streams with start codes; each key picture has its headers in front.
CodedFilm CodeH264(const Film& film, const Options& options, bool hasColors = true);
/// The headers stand once, at the start.
CodedFilm CodeHevc(const Film& film, int bitDepth, const Options& options);
/// How many samples a component of an image has where others have less or more.
struct JpegSampling {
    int horizontal = 1, vertical = 1;
};
/// One image after the other.
Bytes CodeJpeg(const Film& film, JpegSampling luma, JpegSampling chroma = {});

/// With the options of `mpeg2enc`.
Bytes CodeMpeg2(const Film& film, const std::string& options, bool interlaced);
/// Each frame is two intra pictures, one for its even and one for its odd lines.
Bytes CodeMpeg2Fields(const Film& film, const std::string& options);

struct Mpeg4Tools {
    int bPictures = 0;  ///< in a row
    bool quarterSamples = false, matrices = false, interlaced = false;
    bool packed = false;  ///< B pictures lie beside the next one, and an empty picture in their place
};
Bytes CodeMpeg4(const Film& film, const Mpeg4Tools& tools);
/// Before anything else is asked of the library. It writes its tables only once, as films may be decoded from
/// them on other threads.
void StartXvid();

struct Vp9Tools {
    int bitDepth = 8;
    int quantizer = 32;
    int keyDistance = 128;
    int hiddenLayers = 0;  ///< of pictures that are coded ahead of time for others to refer to
    bool errorResilient = false;
    int adaptiveQuantizer = 0;  ///< other numbers are ways to choose segments
    int log2TileColumns = 0, log2TileRows = 0;
};
/// Packets. One film follows the other without a new start, perhaps in another size.
Bytes CodeVp9(const std::vector<Film>& films, const Vp9Tools& tools);

struct Av1Settings {
    Options options;
    int bitDepth = 8;
    unsigned keyDistance = 9999;
    unsigned lookahead = 19;  ///< pictures; without any, none is hidden
    bool monochrome = false;
    unsigned superResolution = 0;  ///< eighths by which the width is reduced
    bool errorResilient = false;   ///< numbers the frames, among other things
};
/// Packets.
Bytes CodeAv1(const Film& film, const Av1Settings& settings);

/// Packets that a decoder of VC-1 makes moving blocks of: frames, some of them between two others, or fields.
CodedFilm CodeVc1(int pictures);
CodedFilm CodeVc1Fields(int pictures);

/// With its length in front, for streams that don't show where their pictures end.
void AppendPacket(Bytes& stream, const void* data, size_t size);
/// Hands each packet to `take`.
template <class Take>
void ForEachPacket(const Bytes& packets, Take take) {
    for (size_t at = 0; at < packets.size();) {
        size_t size = 0;
        for (uint32_t i = 0; i < 4; ++i) size |= size_t{packets[at++]} << 8 * i;
        take(&packets[at], size);
        at += size;
    }
}

/// Splits "name=value name=value" and hands each pair to `take`.
template <class Take>
void ForEachOption(const Options& options, Take take) {
    for (size_t at = 0; at < options.size();) {
        const size_t end = std::min(options.find(' ', at), options.size());
        const size_t equals = options.find('=', at);
        take(options.substr(at, equals - at), options.substr(equals + 1, end - equals - 1));
        at = end + 1;
    }
}
