#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "film.h"

using Bytes = std::vector<uint8_t>;

/// An encoded test clip, and the pictures that a correct decoder makes of it, in output order.
struct CodedFilm {
    CodedFilm() = default;
    /// For encoders that don't return their reconstructed pictures: `pictures` stays empty and is filled in
    /// by decoding the stream.
    CodedFilm(Bytes bytes) : stream(std::move(bytes)) {}

    Bytes stream;
    std::vector<YuvPicture> pictures;
};

/// Encoder options under the encoder's own names: "bframes=2 ref=4".
using Options = std::string;

/// Encodes with x264 into a byte stream with start codes. The parameter sets are repeated before each key
/// picture.
CodedFilm CodeH264(const Film& film, const Options& options, bool hasColors = true);
/// Encodes with x265. The parameter sets are written once, at the start.
CodedFilm CodeHevc(const Film& film, int bitDepth, const Options& options);
/// The sampling factors of a JPEG component: luma 2 x 2 with chroma 1 x 1 is 4:2:0.
struct JpegSampling {
    int horizontal = 1, vertical = 1;
};
/// Motion JPEG: one JPEG image after the other.
Bytes CodeJpeg(const Film& film, JpegSampling luma, JpegSampling chroma = {});

/// Encodes with the program `mpeg2enc` and its command line options.
Bytes CodeMpeg2(const Film& film, const std::string& options, bool interlaced);
/// Field pictures: each frame is coded as two intra pictures, one with its even lines and one with its odd
/// lines.
Bytes CodeMpeg2Fields(const Film& film, const std::string& options);

/// Which coding tools of MPEG-4 part 2 a clip uses.
struct Mpeg4Tools {
    int bPictures = 0;  ///< between two reference pictures
    bool quarterSamples = false, matrices = false, interlaced = false;
    bool packed = false;  ///< "packed bitstream", as AVI files have it: a chunk holds a P and a B picture, a
                          ///< later one none
};
Bytes CodeMpeg4(const Film& film, const Mpeg4Tools& tools);
/// Initialises Xvid. Must run before any other call of it, and only once: it fills global tables that other
/// threads may be reading later.
void StartXvid();

/// Which coding tools of VP9 a clip uses.
struct Vp9Tools {
    int bitDepth = 8;
    int quantizer = 32;
    int keyDistance = 128;
    int hiddenLayers = 0;  ///< levels of hidden reference frames (alt-ref frames)
    bool errorResilient = false;
    int adaptiveQuantizer =
        0;  ///< the encoder's mode of adaptive quantisation, which uses segmentation; 0: none
    int log2TileColumns = 0, log2TileRows = 0;
};
/// Returns packets (see `AppendPacket`). The films follow each other in one stream without a new encoder, so
/// the picture size may change.
Bytes CodeVp9(const std::vector<Film>& films, const Vp9Tools& tools);

/// Which coding tools of AV1 a clip uses.
struct Av1Settings {
    Options options;
    int bitDepth = 8;
    unsigned keyDistance = 9999;
    unsigned lookahead = 19;  ///< pictures; with 0 the encoder makes no hidden reference frames
    bool monochrome = false;
    unsigned superResolution = 0;  ///< the shown width in eighths of the coded one; 0: both are equal
    bool errorResilient = false;   ///< among other things, frame headers then carry frame numbers
};
/// Returns packets (see `AppendPacket`).
Bytes CodeAv1(const Film& film, const Av1Settings& settings);

/// Return packets of VC-1 that show moving blocks: progressive frames with I, P and B pictures, or interlaced
/// field pictures.
CodedFilm CodeVc1(int pictures);
CodedFilm CodeVc1Fields(int pictures);

/// Appends a packet with its length (four bytes, little-endian) in front. VP9, AV1 and VC-1 clips are stored
/// this way, as their streams don't show where a picture ends.
void AppendPacket(Bytes& stream, const void* data, size_t size);
/// Calls `take` with each packet of such a stream.
template <class Take>
void ForEachPacket(const Bytes& packets, Take take) {
    for (size_t at = 0; at < packets.size();) {
        size_t size = 0;
        for (uint32_t i = 0; i < 4; ++i) size |= size_t{packets[at++]} << 8 * i;
        take(&packets[at], size);
        at += size;
    }
}

/// Splits "name=value name=value" and calls `take` with each pair.
template <class Take>
void ForEachOption(const Options& options, Take take) {
    for (size_t at = 0; at < options.size();) {
        const size_t end = std::min(options.find(' ', at), options.size());
        const size_t equals = options.find('=', at);
        take(options.substr(at, equals - at), options.substr(equals + 1, end - equals - 1));
        at = end + 1;
    }
}
