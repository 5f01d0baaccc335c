/*
 * Writes a folder of short video clips in many formats, each with a file of the pictures a decoder
 * should produce. Clips lists the file names and the functions that make them, and main runs each
 * entry on a thread of its own. There the clip is drawn and encoded, and Write stores the stream
 * and the pictures. Where an encoder supplies no reconstructed pictures, Write decodes the stream
 * to get them. An exception on one of the threads reaches main through its future and makes the
 * program fail.
 */
#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <iostream>
#include <span>

#include "coders.h"
#include "decoders.h"

namespace {

namespace fs = std::filesystem;

/// A clip to be written: its file name and the function that draws and encodes it.
struct Clip {
    std::string file;
    // Called after Clips has returned and at the same time as other clips, so it must own what it
    // uses and share nothing that changes.
    std::function<CodedFilm()> make;
};

/// A quantisation matrix as text, in raster order, with larger values for higher frequencies.
std::string Ramp(int side, int first, int step) {
    std::string list;
    for (int i = 0; i < side * side; ++i) {
        // The value grows with the sum of column and row. Ramp(4, 8, 3) starts with 8, 11, 14, 17,
        // its second row with 11, and it ends at 8 + 3 * 6 = 26. Commas without spaces keep the
        // list a single value among options that are separated by spaces.
        list += (i ? "," : "") + std::to_string(first + step * (i % side + i / side));
    }
    return list;
}

/// Encodes films one by one and joins the streams.
template <typename Code>
CodedFilm CodeInTurn(std::initializer_list<Film> films, Code code) {
    CodedFilm whole;
    for (const Film& film : films) {
        const CodedFilm part = code(film);
        whole.stream.insert(whole.stream.end(), part.stream.begin(), part.stream.end());
        // Pictures stay in the order of the streams. Either all parts should bring their pictures
        // or none, because Write decodes the joined stream only if the list is empty.
        whole.pictures.insert(whole.pictures.end(), part.pictures.begin(), part.pictures.end());
    }
    return whole;
}

/// A stream whose picture size changes at a key picture, and changes back later.
template <typename Code>
CodedFilm CodeSizes(const std::string& title, Code code) {
    return CodeInTurn(
        {{title, Harbour, 320, 180, 6}, {title, Street, 640, 360, 6}, {title, TestCard, 320, 180, 6}}, code);
}

/// Frame pictures, then field pictures, then frame pictures again. Half the height isn't a multiple of 16, so
/// fields end within a row of macroblocks.
Bytes CodeMpeg2Mixture() {
    const std::string options = "-b 4000 -q 4 -g 6 -G 6 -R 1";
    Bytes stream;
    // Every part is a film of its own with its own numbering of pictures. A field of these
    // pictures has 100 lines, which is six rows of macroblocks and 4 lines of a seventh.
    for (const Bytes& part : {CodeMpeg2({"MPEG2 FRAMES", Street, 320, 200, 6}, options, false),
                              CodeMpeg2Fields({"MPEG2 FIELDS", Harbour, 320, 200, 4}, "-b 4000 -q 4"),
                              CodeMpeg2({"MPEG2 FRAMES AGAIN", TestCard, 320, 200, 6}, options, false)}) {
        stream.insert(stream.end(), part.begin(), part.end());
    }
    return stream;
}

/// Two films with a packed bitstream, each of two groups of pictures. Timestamps start again with the second
/// film.
CodedFilm CodePackedMpeg4() {
    Bytes stream;
    for (const Scene scene : {Street, Harbour}) {
        const Bytes part = CodeMpeg4({"MPEG4 PACKED", scene, 160, 96, 16}, {.bPictures = 2, .packed = true});
        stream.insert(stream.end(), part.begin(), part.end());
    }
    // Just the stream is handed over, so Write decodes the expected pictures from the joined
    // films.
    return stream;
}

/// Writes the file from which x265 reads its scaling lists: one for each transform size, prediction mode and
/// colour plane.
std::string WriteScalingLists(const fs::path& path) {
    std::ofstream file(path);
    int number = 0;
    for (const std::string size : {"4X4", "8X8", "16X16", "32X32"}) {
        for (const std::string prediction : {"INTRA", "INTER"}) {
            for (const std::string plane : {"LUMA", "CHROMAU", "CHROMAV"}) {
                const std::string name = prediction + size + "_" + plane;
                // Takes the values 10 to 16 in turn over the 24 lists, so that neighbouring lists
                // differ and a mix-up between planes or predictions changes the picture.
                const int first = 10 + number++ % 7;
                // HEVC transmits at most 8 by 8 values and spreads them over the larger
                // transforms, so 16X16 and 32X32 get matrices of 8 by 8 as well.
                file << name << "=\n" << Ramp(size == "4X4" ? 4 : 8, first, 2) << ",\n";
                // True for 16X16 and 32X32, whose names have five characters. For these sizes the
                // value of the lowest frequency is given separately; here it equals the first one
                // of the list.
                if (size.size() > 3) file << name << "_DC=\n" << first << ",\n";
            }
        }
    }
    // The file is closed, and thereby written out, when this function returns. That is before a
    // clip starts to be encoded and x265 reads it.
    return path.string();
}

// Prepares the shared matrices and lists the clips without encoding them. File names must differ,
// as the clips are written concurrently, and the extension has to suit the format, since Write
// passes it to Decode.
std::vector<Clip> Clips(const fs::path& folder) {
    // A relative path, as options end at a space, which may occur in the project's path.
    const std::string lists = WriteScalingLists(fs::proximate(folder / "scaling_lists.txt"));
    // Six matrices, for intra and inter prediction: four of 4 by 4 with separate ones for luma and
    // chroma, and two of 8 by 8. Ramp(8, 7, 2), for example, runs from 7 to 35.
    const std::string h264Lists = "cqm4iy=" + Ramp(4, 8, 3) + " cqm4ic=" + Ramp(4, 10, 3) +
                                  " cqm4py=" + Ramp(4, 9, 2) + " cqm4pc=" + Ramp(4, 12, 2) +
                                  " cqm8i=" + Ramp(8, 7, 2) + " cqm8p=" + Ramp(8, 11, 1);
    return {
        {"h264_baseline.h264",
         [] {
             // Switches off CABAC, the 8x8 transform, B pictures and weighted prediction, which
             // the Baseline profile doesn't have. With keyint=6 the twelve pictures form two
             // groups.
             return CodeH264({"H264 BASELINE", TestCard, 320, 180, 12},
                             "qp=26 cabac=0 8x8dct=0 bframes=0 ref=1 weightp=0 keyint=6");
         }},
        {"h264_main.h264",
         [] {
             // Without scene cuts the distance alone decides where key pictures are, so the second
             // group starts at picture 14 and stays shorter than the first.
             return CodeH264({"H264 MAIN", Street, 640, 360, 24},
                             "qp=26 8x8dct=0 bframes=3 b-adapt=0 b-pyramid=normal ref=4 slices=3 keyint=14 "
                             "min-keyint=14 scenecut=0");
         }},
        {"h264_high.h264",
         [h264Lists] {
             // The film fades in, which gives weighted prediction a change of brightness to work
             // on. The matrices are captured by value, because the local string is gone when this
             // runs.
             return CodeH264({"H264 HIGH", Harbour, 640, 360, 16, true},
                             "qp=24 8x8dct=1 bframes=2 b-adapt=0 ref=5 weightp=2 weightb=1 " + h264Lists);
         }},
        {"h264_grey.h264",
         [] {
             // The last argument turns colours off: the stream has luma only, and the expected
             // chroma planes are a constant grey.
             return CodeH264({"H264 GREY", Street, 160, 96, 8, true},
                             "qp=24 8x8dct=1 bframes=2 b-adapt=0 ref=3 weightp=2 weightb=1", false);
         }},
        {"h264_cavlc.h264",
         [] {
             // Forty pictures are far more than the 16 references, so old ones have to be dropped
             // along the way.
             return CodeH264({"H264 CAVLC", Harbour, 320, 180, 40, true},
                             "qp=22 cabac=0 8x8dct=1 bframes=1 b-adapt=0 ref=16 weightp=2 cqm=jvt slices=2");
         }},
        {"h264_references.h264",
         [] {
             // Picture 16 is the first that can have sixteen references before it, so the film has
             // to be longer than that.
             return CodeH264({"H264 REFERENCES", Street, 320, 180, 24}, "qp=26 bframes=0 ref=16 scenecut=0");
         }},
        {"h264_entries.h264",  // key pictures that others before them are shown behind
         [] {
             return CodeH264({"H264 ENTRIES", Street, 160, 96, 24},
                             "qp=26 bframes=2 b-adapt=0 ref=3 keyint=8 min-keyint=8 scenecut=0 open-gop=1");
         }},
        {"h264_sizes.h264",
         [] {
             return CodeSizes("H264 SIZES",
                              [](const Film& film) { return CodeH264(film, "qp=26 bframes=0 ref=2"); });
         }},
        {"h264_interlaced.h264",
         [] {
             // Codes the pictures as interlaced, though CodeH264 draws them with Draw, so both
             // fields show the same moment. The height of 192 is a multiple of 32 and fits whole
             // pairs of macroblocks.
             return CodeH264({"H264 INTERLACED", Street, 320, 192, 6}, "qp=26 tff=1 bframes=1 ref=2");
         }},
        {"h264_interlaced_sizes.h264",  // the second ones are as high as a field of the first
         [] {
             return CodeInTurn(
                 {{"H264 LARGE", Street, 320, 192, 3}, {"H264 SMALL", Harbour, 320, 96, 3}},
                 [](const Film& film) { return CodeH264(film, "qp=26 tff=1 bframes=0 ref=2"); });
         }},
        {"h264_1080p.h264",
         [] {
             // The noise is a later member than the fade, so the fade has to be spelled out as
             // false. With keyint=30 the first picture is the only key picture of the clip.
             return CodeH264({"H264 1080P", Street, 1920, 1080, 30, false, 0.08f},
                             "qp=30 bframes=2 b-adapt=0 ref=2 keyint=30 me=dia subme=2 trellis=0");
         }},
        {"hevc_main.hevc",
         [] {
             return CodeHevc({"HEVC MAIN", Street, 640, 360, 20}, 8,
                             "qp=28 bframes=3 b-adapt=0 ref=4 keyint=12 min-keyint=12 weightb=1 slices=2");
         }},
        {"hevc_lists.hevc",
         [lists] {
             // The path of the lists ends the options and must not contain a space. Transforms are
             // limited to 16 samples, so the lists for 32X32 are read but not needed for luma
             // blocks here.
             return CodeHevc(
                 {"HEVC LISTS", Harbour, 320, 180, 12, true}, 8,
                 "qp=24 bframes=2 ref=3 no-wpp=1 max-tu-size=16 amp=1 rect=1 tskip=1 cu-lossless=1 "
                 "scaling-list=" +
                     lists);
         }},
        {"hevc_default_lists.hevc",
         [] {
             return CodeHevc({"HEVC DEFAULTS", TestCard, 320, 180, 6}, 8,
                             "qp=26 bframes=0 scaling-list=default sao=0 open-gop=0");
         }},
        {"hevc_references.hevc",
         [] {
             return CodeHevc({"HEVC REFERENCES", Street, 320, 180, 18}, 8,
                             "qp=28 bframes=0 ref=8 scenecut=0");
         }},
        {"hevc_main10.hevc",
         [] {
             // The bit depth of 10 makes the samples 16-bit words on the way into the encoder and
             // also in the file of expected pictures.
             return CodeHevc({"HEVC MAIN10", Harbour, 640, 360, 16}, 10,
                             "qp=24 bframes=2 ref=3 signhide=1 strong-intra-smoothing=1");
         }},
        {"jpeg_420.mjpeg",
         [] {
             return CodeJpeg({"JPEG 420", Street, 640, 360, 6}, {2, 2});
         }},
        {"jpeg_422.mjpeg",
         [] {
             return CodeJpeg({"JPEG 422", TestCard, 320, 180, 4}, {2, 1});
         }},
        {"jpeg_422_rows.mjpeg",
         [] {
             // Chroma has half the width and the full height, the same proportions as 2 by 1 luma
             // with 1 by 1 chroma, but each unit of the image contains two rows of blocks of every
             // component.
             return CodeJpeg({"JPEG 422 ROWS", TestCard, 160, 96, 1}, {2, 2}, {1, 2});
         }},
        {"mpeg2_main.m2v",
         [] {
             return CodeMpeg2({"MPEG2 MAIN", Street, 640, 360, 24},
                              "-b 8000 -q 4 -g 12 -G 12 -R 2 -K tmpgenc -D 10", false);
         }},
        {"mpeg2_mixture.m2v", CodeMpeg2Mixture},
        {"mpeg2_sizes.m2v",
         [] {
             return CodeSizes("MPEG2 SIZES", [](const Film& film) {
                 return CodeMpeg2(film, "-b 8000 -q 4 -g 6 -G 6 -R 1", false);
             });
         }},
        {"mpeg2_interlaced.m2v",
         [] {
             return CodeMpeg2({"MPEG2 INTERLACED", Harbour, 320, 192, 12}, "-b 4000 -q 4 -g 12 -G 12 -R 1",
                              true);
         }},
        {"mpeg4_main.m4v",
         [] {
             return CodeMpeg4({"MPEG4 MAIN", Harbour, 640, 360, 24}, {.bPictures = 2});
         }},
        {"mpeg4_quarter.m4v",
         [] {
             return CodeMpeg4({"MPEG4 QUARTER", Street, 320, 176, 12},
                              {.bPictures = 1, .quarterSamples = true, .matrices = true});
         }},
        {"mpeg4_interlaced.m4v",
         [] {
             return CodeMpeg4({"MPEG4 INTERLACED", Street, 320, 192, 12},
                              {.bPictures = 2, .interlaced = true});
         }},
        {"mpeg4_packed.m4v", CodePackedMpeg4},
        {"vc1_blocks.vc1", [] { return CodeVc1(13); }},
        {"vc1_fields.vc1", [] { return CodeVc1Fields(6); }},
        {"vp9_main.vp9",
         [] {
             return CodeVp9({{"VP9 MAIN", Street, 640, 360, 24}}, {.hiddenLayers = 1, .log2TileColumns = 1});
         }},
        {"vp9_segments.vp9",
         [] {
             return CodeVp9({{"VP9 SEGMENTS", Harbour, 320, 180, 16, true}},
                            {.quantizer = 24, .hiddenLayers = 1, .adaptiveQuantizer = 1});
         }},
        {"vp9_sizes.vp9",
         [] {
             // Unlike CodeSizes, this passes the films to a single call. The last size is odd in
             // both directions, so its chroma planes are rounded up to 240 by 135.
             return CodeVp9({{"VP9 SIZES", Harbour, 320, 180, 6},
                             {"VP9 SIZES", Street, 640, 360, 6},
                             {"VP9 SIZES", TestCard, 479, 269, 6}},
                            {});
         }},
        {"vp9_resilient.vp9",
         [] {
             // Ten pictures at a key distance of 6 give a second group that is cut short by the
             // end of the film.
             return CodeVp9({{"VP9 RESILIENT", TestCard, 320, 180, 10}},
                            {.keyDistance = 6, .errorResilient = true, .adaptiveQuantizer = 3});
         }},
        {"vp9_ten_bits.vp9",
         [] {
             return CodeVp9({{"VP9 TEN BITS", Harbour, 640, 360, 20}},
                            {.bitDepth = 10, .quantizer = 24, .hiddenLayers = 3});
         }},
        {"av1_main.av1",
         [] {
             return CodeAv1(
                 {"AV1 MAIN", Street, 640, 360, 24},
                 {.options = "cpu-used=4 cq-level=34 tile-columns=1 tile-rows=1", .keyDistance = 16});
         }},
        {"av1_grain.av1",
         [] {
             return CodeAv1({"AV1 GRAIN", Harbour, 640, 360, 12},
                            {.options = "cpu-used=5 cq-level=34 film-grain-test=2"});
         }},
        {"av1_super_resolution.av1",
         [] {
             return CodeAv1({"AV1 SUPER RESOLUTION", Harbour, 640, 360, 8},
                            {.options = "cpu-used=5 cq-level=28", .lookahead = 0, .superResolution = 13});
         }},
        {"av1_matrices.av1",
         [] {
             return CodeAv1({"AV1 MATRICES", TestCard, 320, 180, 10, true},
                            {.options = "cpu-used=4 cq-level=30 enable-qm=1 qm-min=2 qm-max=12 aq-mode=1 "
                                        "enable-chroma-deltaq=1 sb-size=64"});
         }},
        {"av1_tile_groups.av1",
         [] {
             return CodeAv1({"AV1 TILE GROUPS", Street, 320, 180, 6},
                            {.options = "cpu-used=6 cq-level=34 tile-columns=1 tile-rows=1 num-tile-groups=2 "
                                        "timing-info=model",
                             .lookahead = 0,
                             .errorResilient = true});
         }},
        {"av1_wide.av1",  // each row of tiles has two of them, and more height than a list could give it
         [] {
             // AV1 allows tiles of at most 4096 samples in width, so a picture of 4160 needs two
             // columns even though the options don't ask for them.
             return CodeAv1({"AV1 WIDE", Street, 4160, 128, 2},
                            {.options = "cpu-used=6 cq-level=40 sb-size=64"});
         }},
        {"av1_still.av1",
         [] {
             // A single picture with odd sides: halved chroma planes have to be rounded up to 161
             // by 91.
             return CodeAv1({"AV1 STILL", Harbour, 321, 181, 1}, {.options = "cpu-used=6 cq-level=30"});
         }},
        {"av1_monochrome.av1",
         [] {
             return CodeAv1({"AV1 MONOCHROME", TestCard, 320, 180, 8},
                            {.options = "cpu-used=6 cq-level=30 film-grain-test=1", .monochrome = true});
         }},
        {"av1_ten_bits.av1",
         [] {
             return CodeAv1({"AV1 TEN BITS", Harbour, 640, 360, 16},
                            {.options = "cpu-used=5 cq-level=28 film-grain-test=5", .bitDepth = 10});
         }},
    };
}

// Copies the values as they lie in memory, so integers and 16-bit samples have the byte order of
// the machine. The argument must be a contiguous range of plain values.
void Write(std::ofstream& file, const auto& values) {
    const auto bytes = std::as_bytes(std::span(values));
    file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
}

/// Writes the stream, and next to it a file with the correctly decoded pictures. Each has a header of five
/// integers (width, height, width and height of the chroma planes, bytes per sample) and then its planes.
void Write(const fs::path& path, CodedFilm film) {
    std::ofstream stream(path, std::ios::binary);
    Write(stream, film.stream);
    // Encoders that return their reconstruction are taken at their word; for the others the
    // decoder is chosen by the file's extension.
    if (film.pictures.empty()) film.pictures = Decode(path.extension(), film.stream);
    std::ofstream pictures(path.string() + ".pictures", std::ios::binary);
    for (const YuvPicture& picture : film.pictures) {
        // Luma can't tell, since dark 10-bit pictures may stay below 256. Neutral chroma is 512 at
        // 10 bits, whereas 8-bit samples never exceed 255. The plane mustn't be empty, as an empty
        // range has no maximum; pictures without colours need a filled one.
        const bool isDeep = std::ranges::max(picture.u) > UINT8_MAX;  // also where all is black
        Write(pictures, std::array{picture.width, picture.height, picture.chromaWidth, picture.chromaHeight,
                                   isDeep ? 2 : 1});
        for (const auto* const plane : {&picture.y, &picture.u, &picture.v}) {
            if (isDeep) {
                Write(pictures, *plane);
            } else {
                // The samples are kept as 16-bit values in memory and narrowed to bytes here,
                // which loses nothing because the picture is known to have 8 bits.
                Write(pictures, Bytes(plane->begin(), plane->end()));
            }
        }
    }
    // File streams record errors silently, including a failure to open. Flushing first brings out
    // errors of data that is still buffered, such as on a full disk.
    if (!stream.flush() || !pictures.flush()) throw std::runtime_error("cannot write " + path.string());
}

}  // namespace

/// Draws and encodes the clips that tests, benchmarks and the demonstration decode, and writes them to a
/// folder.
int main(int count, char** arguments) try {
    if (count != 2) {
        std::cerr << "usage: clipmaker FOLDER\n";
        return 2;
    }
    const fs::path folder = arguments[1];
    // Has to happen before Clips is called, which already writes the scaling lists into the
    // folder.
    fs::create_directories(folder);
    std::vector<std::future<void>> running;
    for (Clip& clip : Clips(folder)) {
        running.push_back(
            std::async(std::launch::async, [folder, clip] { Write(folder / clip.file, clip.make()); }));
    }
    // Waits for the clips in order and rethrows the exception of a failed one. The destructors of
    // the remaining futures then wait for their threads, so the others still finish before the
    // error is printed.
    for (auto& one : running) one.get();
    return 0;
} catch (const std::exception& error) {
    std::cerr << "clipmaker: " << error.what() << '\n';
    return 1;
}
