/*
 * Catalogues single processing steps in a compile-time table, and fixes the memory layout of the
 * larger argument records. A tool looks up an entry by its number, passes surfaces in the order of
 * the entry's list, lays its arguments out as 32-bit words and reads back those that are starred.
 * Four of the records overlay that array of words, so their sizes are asserted and must agree with
 * the counts in brackets in the table. Nothing here runs a job: the table is text for people and
 * tools, and the records are plain data without methods.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// Single steps of video processing ("jobs"), for tools that check what the GPU's programs do. A device of
// `private_device::kShaderTests` (private_devices.h) runs them by their number:
//
//              Direct3D 9, `HostExtensionBlit`     Direct3D 11, `DxxDecoderExtension`
//   number     `function`                          `function`
//   surfaces   `samples`                           `resources`
//   words      `data`                              `input`
//   answers    in the place of the words           in `output`, or else in the place of the words
//   runs       `repeat`: address of their number   1
//
// The host's entry returns 0 for success. Errors mean that a surface or value is missing, too small or
// unsuitable, or that the GPU lacks the program; job 202 lists those that it has. Only words that are an
// answer of the job are written.

namespace mmd {

/// A job, with its surfaces and words (32-bit values) in order. A star marks what the job writes. Words are
/// integers unless they are called `float`; those called `byte` follow each other in a single word. A number
/// in brackets means so many words. Surfaces are NV12 if nothing else is said; a name with a number of bytes
/// is a buffer of at least that size. Rectangles are top, bottom, left and right edge.
struct VideoJob {
    // The key of the table, not a position in it. Numbers have gaps: job 3 is the second entry and
    // job 5 the third, so an entry has to be searched for. No entry has the default 0.
    uint32_t number = 0;          ///< by which tools ask for it
    // Some texts lean on the entry above them or on another job. "The same for chroma" of job 3
    // makes sense only right after job 1, and job 344 refers back to job 3. Keep that in mind when
    // an entry is moved, inserted or shown on its own.
    std::string_view task{};      ///< what it does
    // The place in the list is what identifies a surface, so a place that a job has no name for
    // still has to be counted. Job 198 lists "any" at indexes 3 to 5, which keeps its next luma at
    // index 6, where job 193 has it too. Empty for job 202, which works without surfaces.
    std::string_view surfaces{};  ///< in order, separated by commas
    // Commas don't count words, because brackets and bytes change the sum. In job 21, `from` takes
    // words 0 to 3, a reserved one is 4, `to` takes 5 to 8, another reserved one is 9, and
    // `degrees` is word 10: eleven words from five names. In job 1 three bytes share word 0, so
    // isOdd = 1 and isWhole = 1 give 0x0101 on a little-endian machine. Entries that leave this
    // out take no words.
    std::string_view words{};     ///< the same
};

/// HDR metadata of a display or a video, for the jobs that tone-map.
struct JobLight {
    // Eight floats in four pairs, so red has elements 0 and 1, and white has 6 and 7. They are
    // plain coordinates, for example 0.64 and 0.33 for the red of BT.709. Metadata from DXGI holds
    // the same values as integers in steps of 1/50000, and must be divided first: 32000 / 50000 =
    // 0.64.
    std::array<float, 8> primaries{};  ///< x and y in the CIE diagram of red, green, blue and white
    // The default of 0 describes no real display or video, so a tool that wants tone mapping has
    // to set this for both records that it passes.
    float most = 0;                    ///< highest luminance, in nits
    // A float like `most`, whereas DXGI gives the lowest mastering luminance as an integer in
    // steps of 0.0001 nits. An integer copied over unchanged would be far too large.
    float least = 0;                   ///< lowest luminance
    std::array<uint32_t, 4> reserved{};
};
// 32 bytes of primaries, 4 + 4 of luminances and 16 reserved make 56 bytes, or 14 words. Both
// `JobToneWords` and `JobLightWords` hold two of these records in a row, so another size would
// move `film` and all that follows it.
static_assert(sizeof(JobLight) == 56);

/// The words of job 201.
struct JobToneWords {
    // Word 0 of the job. The sense is negative: a record that is left at its defaults asks for
    // tone mapping.
    uint32_t keepsTones = 0;  ///< 1: no tone mapping
    // Words 1 to 14, from byte 4 on. `JobLight` needs an alignment of only 4 bytes, so no padding
    // comes between it and the flag.
    JobLight display;
    // Words 15 to 28, from byte 60 on. It has the same type as `display`, so the compiler won't
    // notice if the two are swapped; the order alone tells the target's light from the source's.
    JobLight film;
};
// 4 + 56 + 56 = 116 bytes, which are the 29 words that the table gives for job 201. A new field
// would need a change of both numbers, and of what reads the words.
static_assert(sizeof(JobToneWords) == 116);

/// Colours of a picture: whether they are known (1), matrix (0 BT.601, 1 BT.709, 3 BT.2020), range (1:
/// studio) and transfer function (0 SDR, 1 PQ, 2 linear, 3 HLG).
using JobColors = std::array<uint32_t, 4>;

/// The words of jobs 351 to 354, which convert HDR.
struct JobLightWords {
    // The default may use the size of the type that it is in, because default initialisers are
    // compiled once the class is complete. It comes to 176. The value is set only when the record
    // is initialised as a C++ object; a tool that clears raw memory instead has to write it
    // itself.
    uint32_t size = sizeof(JobLightWords);  ///< bytes of the record
    // Independent of `keepsTones`: this one is about which colours can be shown, that one about
    // brightness, and either can be set without the other. At its default of 0 the gamut isn't
    // mapped.
    uint32_t fitsColors = 0;                ///< 1: the gamut is mapped to the display's
    // Keeps its place all the same, since without this word all fields behind it would move by 4
    // bytes. To choose a transfer function, set the last element of the colours that `source`
    // points to.
    uint32_t curve = 0;                     ///< ignored: `source` has the transfer function
    // Negative like the flag of the same name in `JobToneWords`, but it is word 3 here and word 0
    // there, so the two records can't stand in for each other.
    uint32_t keepsTones = 0;                ///< 1: no tone mapping
    // Starts at byte 16, after the four integers, and takes words 4 to 17.
    JobLight display;
    // Starts at byte 72 and takes words 18 to 31. As in `JobToneWords`, the display comes first
    // and the film second.
    JobLight film;
    // The order of the edges differs from that of rectangles in the words of other jobs. An area
    // with left 0, top 0, right 1920 and bottom 1080 is {0, 0, 1920, 1080} here, but 0, 1080, 0,
    // 1920 in the first four words of job 355. The default has no area, so fill it in even when
    // the whole source is meant.
    std::array<float, 4> from{};        ///< part of the source: left, top, right, bottom
    // Has the same order of edges as `from`, and also starts out without an area. The two may
    // differ in size, as they are given separately. It ends at byte 160, a multiple of 8, so the
    // pointers follow without padding.
    std::array<float, 4> to{};          ///< part of the target
    // The record holds an address and not the colours themselves, so the array has to stay alive
    // and unchanged while the job may read it. A studio-range BT.2020 film with PQ is {1, 3, 1,
    // 1}: known, matrix 3, range 1, transfer function 1. The address fills words 40 and 41.
    const JobColors* source = nullptr;  ///< colours of the source
    // Owned by the caller, as `source` is. For an SDR target in BT.709 with studio range the array
    // is {1, 1, 1, 0}. The address fills words 42 and 43, the last of the record.
    const JobColors* target = nullptr;  ///< colours of the target
};
// 16 bytes of integers, 2 * 56 of light, 2 * 16 of rectangles and 2 * 8 of pointers make 176
// bytes, the 44 words that the table gives for jobs 351 to 354. The sum needs pointers of 8 bytes;
// with pointers of 4 it would be 168, and this line would stop the build.
static_assert(sizeof(JobLightWords) == 176);

/// One of the 357 answers of job 202: a GPU program, and whether this GPU has it.
struct JobProgram {
    // The first of four bytes that share one word. Read as a little-endian word, 0x01000101 means
    // that the program is there, computes, doesn't draw, and that the kernel is there too.
    uint8_t isThere = 0;        ///< 1: the GPU has it, in one form at least
    // Tells, together with `draws`, in which form the GPU has the program. They are separate flags
    // and not one choice, so test each by itself.
    uint8_t computes = 0;       ///< 1: it runs as a compute program
    // Matters for how a target is used, since drawing writes through the render pipeline and a
    // compute program doesn't.
    uint8_t draws = 0;          ///< 1: it draws
    // Answers the question that the tool puts in `kernel` of the same entry, and says nothing
    // about `program`. With `kernel` at 0 no kernel was asked for, so there is nothing to learn
    // from it.
    uint8_t isKernelThere = 0;  ///< 1: the GPU has `kernel`
    // Numbers a GPU program, and isn't described as a `VideoJob::number`; don't use one to look up
    // the other.
    uint32_t program = 0;       ///< its number
    // The one field that the tool fills in before the run, in each entry. For entry i it is word 3
    // * i + 2: word 2 for the first, and word 1070, the last of all, for entry 356. Through
    // Direct3D 9 the answers take the place of the words, so set it again before another run.
    uint32_t kernel = 0;        ///< in: a kernel that does the same, or 0
};
// Four bytes and two integers make 12 bytes, or 3 words. 357 entries of 3 words are the 1071 words
// in the table's line for job 202, which a tool has to provide as 4284 bytes.
static_assert(sizeof(JobProgram) == 12);

// Sorted by rising number without duplicates, so a lookup may stop early or halve the range; keep
// new entries in order. The texts are views of string literals and stay valid for the whole run of
// the program. Sizes in them are least sizes and can be checked: the table of job 30 has 256 rows
// of 256 pairs of bytes, 256 * 256 * 2 = 131072. A starred word can be input as well: job 39 reads
// its rectangles and angle from words 0 to 11 and then puts the matrix there, while brightness and
// the rest, from word 12 on, stay.
inline constexpr VideoJob kVideoJobs[] = {
    {1, "deinterlaces luma by motion; programs that draw change the map in place, kernels write the new one",
     "*frame, field before, field, field after, *map of motion, *new map",
     "byte isOdd, byte isWhole, *byte byKernels"},
    {3, "the same for chroma", "*frame, field before, field, field after, *map of motion, *new map",
     "byte isOdd, byte isWhole, *byte byKernels"},
    {5, "makes a frame of one field", "*frame, field", "byte isOdd, byte isWhole"},
    {6, "means of 4 by 4 lumas: bytes for NV12, floats for RGB", "*means, luma"},
    {7, "how far 4 by 4 lumas differ", "*ranges, luma"},
    {8, "where 4 by 4 lumas have a step", "*steps, luma"},
    {9, "compares three frames", "*first map, *second map, frame before, frame, frame after",
     "byte leavesOutDots, byte isHalfWide"},
    {10, "least and most of 4 by 4 lumas", "*least, *most, luma"},
    {11, "the same of what job 10 has found", "*least, *most, last least, last most"},
    {12, "sums of 4 by 4 lumas and of their squares", "*sums, *squares, luma"},
    {13, "adds up what job 12 has found", "*sums, *squares, last sums, last squares"},
    {14, "counts lumas", "*first counts, *second counts, luma"},
    {15, "spreads what job 14 has counted",
     "*counts 1, *counts 2, *counts 3, *counts 4, *counts 5, *counts 6, *counts 7, *counts 8, first counts, "
     "second counts"},
    {16, "adds up what job 15 has spread",
     "*counts 1, *counts 2, *counts 3, *counts 4, *counts 5, *counts 6, *counts 7, *counts 8, last counts 1, "
     "last counts 2, last counts 3, last counts 4, last counts 5, last counts 6, last counts 7, last counts "
     "8"},
    {17, "changes luma by a curve, and with a fourth surface hides its steps in noise",
     "*luma, source, curve, noise", "isSigned"},
    {18, "multiplies chroma; 2048 leaves it", "*picture, source", "float gain"},
    {19, "changes luma by a curve for RGB", "*picture, source, curve", "*float matrix[12]"},
    {20, "the same for chroma", "*picture, source, curve", "*float matrix[12]"},
    {21, "copies and scales luma, and chroma of NV12; kernels don't turn pictures", "*picture, source",
     "float from[4], reserved, float to[4], reserved, float degrees"},
    {22, "as job 1, but along edges", "*frame, field before, field, field after, *map of motion, *new map",
     "byte isOdd, byte isWhole, *byte byKernels"},
    {24, "sharpens luma", "*luma, source", "float strength"},
    {25, "as job 26, by an older program", "*picture, AYUV over it"},
    {26, "lays a picture over another; kernels know NV12 and YUY2", "*picture, AYUV over it"},
    {27, "the same on YUY2", "*YUY2, AYUV over it"},
    {28, "fills a frame from the field before", "*frame, field before, field", "byte isOdd, byte isWhole"},
    {30, "takes chroma from a table: a row of 256 pairs for each U",
     "*picture, source, table of 131072 bytes"},
    {31, "averages luma and chroma with the picture before, which becomes the result",
     "*picture, source, *picture before", "float threshold"},
    {32, "the same, but leaves the picture before", "*picture, source, picture before", "float threshold"},
    {33, "joins luma with what jobs 35 and 67 have made of it", "*luma, source, half luma, limits",
     "float leastWidth, float width, float ringingPart, float ringingOffset, float reserved, float "
     "blockPart, float blockOffset"},
    {34, "halves luma and smooths ringing", "*half luma, luma", "float edge, float ringing"},
    {35, "smooths what job 34 has made", "*half luma, half luma before", "float sharpness, float smoothing"},
    {36, "adjusts luma", "*picture, source", "float brightness, float contrast, float hue, float saturation"},
    {37, "adjusts chroma", "*picture, source",
     "float brightness, float contrast, float hue, float saturation"},
    {38, "adjusts packed pixels", "*YUY2, YUY2 source",
     "float brightness, float contrast, float hue, float saturation"},
    {39, "makes RGB, scaled and turned; answers the matrix in the first 12 words", "*RGB, picture",
     "*float from[4], *reserved, *float to[4], *reserved, *float degrees, *reserved, float brightness, float "
     "contrast, float hue, float saturation, float gamma, float conversion"},
    {40, "the same by weights: 1 cubic, 2 those that suit the ratio", "*RGB, picture, any",
     "*float from[4], *reserved, *float to[4], *reserved, *float degrees, *reserved, float brightness, float "
     "contrast, float hue, float saturation, float gamma, float conversion, reserved, float weights"},
    {41, "scales luma by weights: 1 cubic, 2 those that suit the ratio", "*luma, source, any",
     "float from[4], reserved, float to[4], reserved, float weights"},
    {42, "makes AYUV", "*AYUV, picture"},
    {43, "makes AYUV of three planes", "*AYUV, YV12"},
    {44, "weaves two fields", "*picture, picture with the upper field, picture with the lower field"},
    {45, "fills luma", "*luma", "value"},
    {46, "makes RGB with a picture over it; answers the matrix", "*RGB, picture, AYUV over it",
     "*float gamma, *reserved[11]"},
    {47, "scales RGB to the whole target by cubic weights", "*RGB, RGB source, any"},
    {48, "mixes two pictures; the result also becomes the history", "*picture, source, *history",
     "float share"},
    {49, "makes AYUV, scaled to the whole target by cubic weights", "*AYUV, picture, any"},
    {50, "divides chroma among two planes", "*YV12, picture"},
    {51, "makes YUY2", "*YUY2, picture"},
    {52, "as job 24, by an older program", "*luma, source", "float strength"},
    {53, "gives bright greys a touch of blue", "*picture, source, any"},
    {54, "does what jobs 30 and 53 do", "*picture, source, table of 131072 bytes"},
    {55, "adds up hues, saturations and lumas", "*counts of 3072 bytes, picture"},
    {56, "makes histograms of what job 55 has counted, and clears that",
     "*histograms of 1024 bytes, *counts of 3072 bytes", "scale"},
    {57, "learns the colours of skin",
     "histograms of 1024 bytes, *hues of 1024 bytes, *smooth hues of 1024 bytes, *saturations of 1024 bytes, "
     "*best hue, *best saturation, *scale of luma",
     "scale"},
    {58, "finds the colours of skin",
     "*table of 131072 bytes, histograms of 1024 bytes, scale of luma, best hue, best saturation",
     "float strength"},
    {59, "changes colours by tables",
     "*picture, source, skin of 131072 bytes, colours of 131072 bytes, weights of 262144 bytes, sectors of "
     "576 bytes, change of whites"},
    {60, "makes the tables of job 59",
     "*colours of 131072 bytes, *weights of 262144 bytes, sectors of 576 bytes"},
    {61, "makes RGB, unscaled; answers the matrix", "*RGB, picture", "*float gamma, *reserved[11]"},
    {62, "scales luma by the weights of phases", "*luma, source, weights"},
    {63, "sharpens luma", "*luma, source", "float strength, float limit"},
    {64, "the same into YUY2", "*YUY2, picture", "float strength, float limit"},
    {65, "scales chroma by the weights of phases", "*picture, source, weights"},
    {66, "finds steps between coded blocks", "*steps, luma"},
    {67, "limits what job 66 has found", "*limits, steps"},
    {68, "puts two views into one picture: 0 by turns, 1 in rows, 2 in columns", "*RGB, left RGB, right RGB",
     "layout"},
    {69, "puts two views into one picture for red and cyan glasses", "*RGB, left RGB, right RGB"},
    {70, "follows what moves", "any, field before, field, field after, *map of motion",
     "byte isOdd, byte isWhole"},
    {72, "copies rows into plain memory", "*copy, luma"},
    {74, "finds out how blocks of a picture moved, which is made smaller first",
     "*vectors, luma before, luma", "level, leavesEdges"},
    {75, "shows what job 74 has found", "*picture, vectors"},
    {76, "moves luma", "*luma, source"},
    {77, "moves chroma", "*picture, source"},
    {78, "mixes luma of seven pictures",
     "*luma, source 1, source 2, source 3, source 4, source 5, source 6, source 7, weights"},
    {79, "as job 77", "*picture, source"},
    {80, "as job 78, by how alike they are",
     "*luma, source 1, source 2, source 3, source 4, source 5, source 6, source 7, weights"},
    {81, "the same for chroma",
     "*picture, source 1, source 2, source 3, source 4, source 5, source 6, source 7, weights"},
    {82, "means and variances of rows", "*lines, luma"},
    {83, "means and variances of columns", "*lines, luma"},
    {84, "marks the columns that belong to a film", "*marks, lines",
     "limits, leastMean, leastVariance, mostMean, mostVariance"},
    {85, "as job 74, for smaller parts", "*vectors, luma before, luma", "level, leavesEdges"},
    {87, "finds smooth areas", "luma, *map, strength", "reserved[6]"},
    {88, "draws smooth areas anew", "luma, map, noise of 1024 bytes, *target luma, strength",
     "reserved[2], pitch, reserved[4]"},
    {90, "smooths the map of job 87", "map, *smooth map", "reserved, across, down, pitch"},
    {91, "finds smooth chroma", "picture, *map"},
    {92, "draws smooth chroma anew", "picture, map, noise of 1024 bytes, *target",
     "reserved[2], pitch, reserved[3], strength"},
    {93, "finds edges of coded blocks",
     "luma, *left limits, *upper limits, *left artefacts, *upper artefacts", "strength"},
    {95, "copies luma and chroma", "luma, *target luma, chroma, *target chroma"},
    {96, "smooths left edges of coded blocks", "*luma, *chroma, limits, artefacts"},
    {97, "smooths upper edges of coded blocks", "*luma, *chroma, limits, artefacts"},
    {98, "spreads a field to a frame", "*frame, *copy, field", "byte isOdd"},
    {99, "the same for large pictures", "*frame, *copy, field", "byte isOdd"},
    {100, "joins luma of five fields",
     "field, field before, the one before that, field after, the one after that, copy, *motion, *frame, last "
     "history, *history, *counts",
     "mode"},
    {101, "the same for large pictures",
     "field, field before, the one before that, field after, the one after that, copy, *motion, *frame, last "
     "history, *history, *counts",
     "mode"},
    {102, "joins chroma of fields", "*frame, motion, field, field before, field after", "byte isOdd"},
    {103, "adds up how much two fields differ", "*counts, field, field after", "byte isOdd"},
    {104, "makes NV12 of YUY2", "*picture, YUY2"},
    {106, "adds up lumas", "*counts of 1024 bytes, luma"},
    {107, "takes luma from a table, and clears the counts that it was made from",
     "*luma, table of 1024 bytes, source, *counts of 1024 bytes"},
    {108, "multiplies chroma", "source, *picture", "float gain"},
    {109, "evens a histogram out",
     "counts of 1024 bytes, *table of 1024 bytes, *gain of chroma, *history of 8208 bytes",
     "pixels, float strength, float displacement, fadesHighlights"},
    {110, "takes a small picture away", "*luma, source, small luma", "float scale"},
    {111, "adds a filtered picture", "*luma, source, filtered luma", "float scale"},
    {112, "takes samples for a spectrum", "*samples of 262144 bytes, luma"},
    {113, "finds spectra", "*spectra of 262144 bytes, samples of 262144 bytes"},
    {114, "finds their mean power", "*power of 1024 bytes, spectra of 262144 bytes"},
    {115, "finds edges", "luma, *edges, *edges of half the size", "percent"},
    {116, "spreads edges", "edges of half the size, *spread edges", "reserved[2], width, height"},
    {118, "finds noise around edges", "edges, spread edges, *noise, texture, *statistics",
     "percent, reserved, width, height"},
    {119, "averages noise away", "luma, noise, *luma between, *target luma", "percent"},
    {120, "makes pictures half a pixel further right and lower", "*luma twice as high, luma"},
    {121, "makes the picture between those of job 120", "*luma, luma twice as high"},
    {122, "moves vectors to half pixels", "*vectors, luma, luma before, luma twice as high, luma between"},
    {127, "compares two lumas", "luma, luma before, *differences"},
    {128, "sums up differences by lines", "luma, luma before, differences, *lines"},
    {129, "finds how large the noise is", "lines, *level", "lines"},
    {130, "counts edges of coded blocks", "luma, *count"},
    {131, "averages blocks with where they were before",
     "luma, last result, luma before, vectors, *target luma, *changes, last sum, *sum",
     "weight, weightOfResult, weightOfBefore, offset"},
    {132, "averages what job 131 has changed", "changes, vectors, *sum, last sum", "blocks"},
    {133, "lays blocks over a picture of this size", "*blocks", "width, height"},
    {134, "the same, where a smaller picture says that they come from", "*blocks, vectors",
     "width, height, smallerWidth, smallerHeight"},
    {141, "makes chroma follow luma", "source, *picture", "level"},
    {152, "halves luma", "luma, *half luma"},
    {153, "searches for blocks", "luma, luma before, *vectors, *differences"},
    {154, "the same with what is known",
     "luma, luma before, *vectors, reverse vectors, coarser vectors, last vectors, last reverse vectors, "
     "*differences, change of scene",
     "isAhead"},
    {155, "takes the middle one of the vectors around",
     "vectors, differences, *filtered vectors, *filtered differences"},
    {156, "divides blocks once",
     "luma, luma before, coarser vectors, coarser differences, *vectors, *differences"},
    {157, "divides blocks",
     "luma, luma before, coarser vectors, coarser differences, *vectors, *differences"},
    {158, "adds up lumas in nine zones", "*counts of 9216 bytes, luma"},
    {159, "finds a change of scene",
     "*counts of 9216 bytes, *counts before of 9216 bytes, *summary, last summary, *change"},
    {160, "blurs luma", "*luma, source"},
    {161, "makes vectors of the size that pictures are mixed with",
     "forward vectors, backward vectors, *to forward, *to backward", "shift, float density"},
    {162, "finds what stands still", "blurred luma before, blurred luma, *still parts, *history"},
    {164, "makes a mask for a picture between two others",
     "mask before, mask, forward vectors, backward vectors, last mask, *new mask, fallback",
     "pixel, float share, block"},
    {166, "makes a picture between two others",
     "picture before, picture, forward vectors, backward vectors, mask before, mask, any, still parts, "
     "*between, fallback",
     "hasHistory, usesStill, usesHidden, reserved, block, float share"},
    {167, "as job 161, by earlier vectors; also decides whether they explain the film",
     "forward vectors, backward vectors, *to forward, *to backward, last vectors, forward differences, "
     "backward differences, *output, *statistics, *accumulator, change of scene, *fallback",
     "longVector, hidden, shift, unpackShift, float density, timeDivisor, strength"},
    {168, "scales by filters of 22, 44, 84, 88 or (8822) fitting taps", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {169, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {170, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {171, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {172, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {173, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {174, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {175, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {176, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {177, "the same", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter, isToRgb"},
    {178, "finds details", "luma, *differences, *most, *least"},
    {179, "the same by a filter of 11 by 11 numbers", "luma, filter, *differences, *most, *least"},
    {180, "adds details", "luma, differences, most, least, *target luma",
     "float zeroCrossing, float edgeStrength, float overshoot, float gain"},
    {181, "as job 179, for small pictures", "luma, filter, *differences, *most, *least"},
    {182, "changes gamma; each plane is a surface",
     "luma, chroma, matrix, matrix back, *target luma, *target chroma", "reserved[4], float gamma"},
    {183, "finds ringing", "luma, *ranges, *steps, *quarter", "pitch, contours"},
    {184, "blurs its maps", "ranges, steps, *blurred ranges, *weights, *limits, curve of 1024 bytes",
     "across, down, pitch, strength"},
    {185, "smooths a quarter of the picture", "quarter, *smooth quarter, ranges", "across, down, pitch"},
    {186, "takes ringing away",
     "luma, smooth quarter, *target luma, noise of 1024 bytes, ranges, weights, limits", "pitch, strength"},
    {187, "adds up how much three fields differ", "luma before, luma, luma after, *counts", "byte isOdd"},
    {189, "copies planes, whatever their elements", "*picture, source"},
    {190, "the same by two programs", "*picture, source"},
    {191, "the same", "*picture, source"},
    {192, "the same, luma only", "*picture, source"},
    {193, "shows the last picture, sharpened and with the lumas of a table; bits: 1 cleans, 2 sharpens",
     "*luma, source, last luma, table of 1024 bytes, *counts of 1024 bytes, *spent counts of 1024 bytes, "
     "*next luma",
     "bits, float detail, float noise"},
    {194, "as job 78, on newer GPUs",
     "*luma, source 1, source 2, source 3, source 4, source 5, source 6, source 7, weights"},
    {195, "the same for chroma",
     "*picture, source 1, source 2, source 3, source 4, source 5, source 6, source 7, weights"},
    {196, "makes a frame of twice the lines along edges", "*picture, source"},
    {197, "the same across, into RGB", "luma, chroma, *RGB"},
    {198, "as job 193, without a table", "*luma, source, last luma, any, any, any, *next luma",
     "bits, float detail, float noise"},
    {201, "brings light to a display", "light, *picture", "JobToneWords[29]"},
    {202, "tells which programs the GPU has", "", "*JobProgram[1071]"},
    {204, "lays so many pictures over each other; each has a `CompositionStream` (composition_records.h)",
     "*target, pictures", "reserved, pictures, streams"},
    {329, "as job 154, with what most blocks do",
     "luma, luma before, *vectors, model, last vectors, *differences, change of scene",
     "reserved, isAhead, findsHalves, hasVectors"},
    {330, "as job 155, by another program", "vectors, differences, *filtered vectors, *filtered differences"},
    {331, "as job 157, by another program",
     "luma, luma before, coarser vectors, coarser differences, *vectors, *differences", "gain"},
    {332, "finds what most blocks do", "counts, *sum, *model, *zeros, *completion",
     "mostAcross, mostDown, pitch"},
    {333, "makes the last model one for the smallest picture", "*model, change of scene", "levels"},
    {334, "adds up vectors; counts and sum have to be 0 before", "vectors, *counts, *sum",
     "mostAcross, mostDown, pitch"},
    {335, "blurs luma", "luma, *target luma"},
    {336, "as job 162, by vectors",
     "blurred luma before, blurred luma, forward vectors, backward vectors, *history, *still parts",
     "float shrunk, block"},
    {337, "as job 161",
     "forward vectors, backward vectors, *to forward, *to backward, *statistics, *fallback, *difficult",
     "shift, judgesBlocks"},
    {338, "as job 167",
     "forward vectors, backward vectors, forward differences, backward differences, *to forward, *to "
     "backward, last forward, last backward, last but one, any, *statistics, *accumulator, change of scene, "
     "*fallback, *difficult",
     "shift, timeShare, strength, longVector, hidden, judgesBlocks"},
    {339, "as job 166",
     "picture before, picture, *between, still parts, mask, forward vectors, backward vectors, mask before, "
     "fallback, difficult",
     "block, hasHistory, usesStill, judgesBlocks, float share, drawsMarks"},
    {340, "finds a change of scene by zones", "counts before, *counts, *values, last values, *change",
     "levels, down, across"},
    {341, "adds up lumas in zones", "luma, *counts", "zones"},
    {342, "as job 108, less where luma is outside of its limits", "source, *picture",
     "float gain, reserved[3], float least, float most, float fadesBelow, float fadesAbove, reserved"},
    {343, "as job 5, by a kernel", "*frame, field", "byte isOdd"},
    {344, "as job 3, by a kernel", "*frame, field before, field, field after, map of motion, *new map",
     "byte isOdd"},
    {345, "as job 70, by a kernel", "any, field before, field, field after, map of motion, *new map",
     "byte isOdd"},
    {346, "as job 22, by a kernel", "*frame, field before, field, field after, map of motion, *new map",
     "byte isOdd"},
    {348, "makes light (half floats) of a picture; knows the curves 0 to 2", "*light, P010",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, reserved[2], curve, "
     "factor"},
    {351, "brings bright pictures to a display, as RGB", "P010, *RGB", "JobLightWords[44]"},
    {352, "the same, as a picture in two planes", "P010, *picture", "JobLightWords[44]"},
    {353, "the same", "light, *picture", "JobLightWords[44]"},
    {354, "the same", "RGB of ten bits, *picture", "JobLightWords[44]"},
    {355, "scales luma by 88 taps", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter"},
    {356, "scales chroma by 44 taps", "*picture, source",
     "fromTop, fromBottom, fromLeft, fromRight, toTop, toBottom, toLeft, toRight, filter"},
};

}  // namespace mmd
