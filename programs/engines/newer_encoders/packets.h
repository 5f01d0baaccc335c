#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "programs/engines/submission.h"

/// The packets for the second and later generations of encode engines, and their reports. The library and the
/// simulated engines both use these records. Each follows its size in bytes and its type, which differ
/// between engines (`PacketDialect` in src/encode/newer has them). A packet may end before its record does:
/// the rest isn't for that engine.
///
/// Encode engines have three generations: the oldest, the middle and the newest one. The decode engine can
/// encode HEVC, too, and is used in the same way, or through an interface of its own (106). Where engines
/// differ, they have records of their own, named after them; "Wide" ones are for the newest.
///
/// Fields with a number instead of a name are settings whose meaning only the engines know; the numbers are
/// those of the applications' properties. `one` is always 1, and `reserved` always 0.
namespace programs::newer_encoders {

/// Reads a record from the start of `words`. Fields after their end are 0.
template <class Record>
Record Read(std::span<const uint32_t> words) {
    std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)> own{};
    std::ranges::copy(words.first(std::min(own.size(), words.size())), own.begin());
    return std::bit_cast<Record>(own);
}

/// A GPU address.
struct Address {
    uint32_t high = 0, low = 0;
};

// What each run begins with.

/// First packet, for engines that want to know where a submission ends.
struct Submission {
    uint32_t kind = submission::kEncode;
    uint32_t bytes = 0;
};

/// The session that a submission belongs to.
struct Session {
    uint32_t version = 0;
    Address buffer{};  ///< memory in which the engine keeps the session's state
    uint32_t one = 1;
};
/// The same through interface 106, which also gets the stream's number.
struct DecodeSession {
    uint32_t stream = 0;
    uint32_t version = 0;
    Address buffer{};
};
static_assert(sizeof(Session) == 16 && offsetof(Session, buffer) == 4 && sizeof(DecodeSession) == 16 &&
              offsetof(DecodeSession, buffer) == 8);

/// The task that the following packets describe.
struct Task {
    uint32_t bytes = 0;  ///< from this packet to the end of the submission
    uint32_t number = 0;
    uint32_t reports = 0;  ///< number of reports that the engine writes about it
};

// Settings.

/// Size of the stream's pictures, rounded up to whole blocks, and what was added for that.
struct PictureSize {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t addedColumns = 0;
    uint32_t addedRows = 0;
};

/// What the session encodes.
struct FrameSize {
    uint32_t codesH264 = 0;  ///< 0: HEVC
    PictureSize size{};
    uint32_t analysisMode = 0;
    uint32_t flag10 = 0;
    uint32_t usesLastEngine = 0;  ///< 1: the last of the three engines encodes the session
};
/// The same for the newest engine, in which a further value comes before the last one.
struct WideFrameSize {
    uint32_t codesH264 = 0;
    PictureSize size{};
    uint32_t analysisMode = 0;
    uint32_t flag10 = 0;
    uint32_t reserved28 = 0;
    uint32_t usesLastEngine = 0;
};
struct DecodeFrameSize {
    PictureSize size{};
    uint32_t analysisMode = 0;
    uint32_t flag10 = 0;
};
struct FrameSize106 {
    uint32_t one = 1;
    PictureSize size{};
    std::array<uint32_t, 2> reserved20{};
    uint32_t lumaPitch = 0;  ///< bytes; of the reference pictures, as the next one
    uint32_t chromaPitch = 0;
    uint32_t analysisMode = 0;
    uint32_t flag105 = 0;
    uint32_t flag106 = 0;
};
static_assert(offsetof(FrameSize, analysisMode) == 20 && offsetof(FrameSize, usesLastEngine) == 28 &&
              offsetof(WideFrameSize, usesLastEngine) == 32 && sizeof(DecodeFrameSize) == 24 &&
              offsetof(FrameSize106, lumaPitch) == 28 && sizeof(FrameSize106) == 48);

/// Temporal layers: the most that the stream can have, and those that it has now.
struct Layers {
    uint32_t count = 1;
    uint32_t active = 1;
};

/// The temporal layer for which the following packets are, up to the next one of these.
struct LayerSelect {
    uint32_t layer = 0;
};

/// Rate control of the session.
struct RateMethod {
    uint32_t method = 0;
    uint32_t initialBufferLevel = 0;  ///< how full the players' buffer is when the stream begins
};

/// Bit rates of a temporal layer.
struct LayerRate {
    uint32_t target = 0;  ///< bits per second
    uint32_t peak = 0;
    uint32_t rateNumerator = 0;  ///< pictures in `rateDenominator` seconds
    uint32_t rateDenominator = 0;
    uint32_t bufferSize = 0;        ///< bits that the players' buffer holds
    uint32_t targetPerPicture = 0;  ///< bits, as the next one
    uint32_t peakPerPicture = 0;
    uint32_t peakFraction = 0;  ///< fraction of `peakPerPicture`, in 1/2^32 of a bit
};
static_assert(sizeof(LayerRate) == 32);

/// Quantisers of a temporal layer.
struct LayerQp {
    uint32_t value = 0;    ///< without rate control
    uint32_t minimum = 0;  ///< limits for rate control, as the next ones
    uint32_t maximum = 0;
    uint32_t maxPictureSize = 0;  ///< bits; 0: no limit
    uint32_t option = 0;
    uint32_t flagA = 0;
    uint32_t flagB = 0;
};
static_assert(sizeof(LayerQp) == 28);

/// Further options of rate control.
struct RateOptions {
    /// A first, coarse encoding can find out how difficult pictures are. Automatic: the engine decides.
    enum PreEncode : uint32_t { kAutomatic = 255 };

    uint32_t adaptiveQp = 0;
    uint32_t percentage = 0;
    uint32_t sessionQp = 0;
    uint32_t preEncode = 0;
    uint32_t adaptiveStrength = 0;
};

/// A setting of the session that only the engine knows.
struct SessionWord {
    uint32_t word = 0;
};
/// How thoroughly the engine searches.
struct EncodeMode {
    uint32_t mode = 0;
    uint32_t flag = 0;
};
/// A setting of the picture that only the engine knows.
struct PictureFlag {
    uint32_t flag = 0;
};

/// Kind of the input pictures, for the choice of a tuning table. Only the engines know what the options and
/// flags mean.
struct TableSelect {
    uint32_t option = 0;
    uint32_t isWide = 0;
    uint32_t flagA = 0;
    uint32_t flagB = 0;
    uint32_t flagC = 0;
    uint32_t depth = 0;
    uint32_t kind = 0;  ///< 0: the same as the stream's pictures
};
/// Kind of the stream's pictures.
struct TableOptions {
    uint32_t option = 0;
    uint32_t flagA = 0;
    uint32_t flagC = 0;
    uint32_t depth = 0;
};
/// A table of values that tune the engine for these kinds.
struct Table {
    Address address{};
    uint32_t bytes = 0;
    uint32_t form = 1728;  ///< the engine expects this value
};

// Settings of H.264.

/// How pictures are divided into slices.
struct H264SliceControl {
    uint32_t mode = 0;
    uint32_t macroblocksPerSlice = 0;
};
/// Coding tools. Fields with a name of the standard mean the same.
struct H264StreamOptions {
    uint32_t constrainedIntra = 0;  ///< constrained_intra_pred_flag
    uint32_t isArithmetic = 0;      ///< entropy_coding_mode_flag
    uint32_t cabac_init_idc = 0;
    uint32_t flag60 = 0;
    uint32_t flag61 = 0;
    uint32_t profile_idc = 0;
    uint32_t level_idc = 0;
    uint32_t reorders = 0;  ///< 1: there are B pictures
    uint32_t weighted_bipred_idc = 0;
};
static_assert(sizeof(H264StreamOptions) == 36);
/// The deblocking filter: slice_alpha_c0_offset_div2 and slice_beta_offset_div2.
struct H264Deblocking {
    uint32_t isDisabled = 0;
    int32_t alphaOffsetDiv2 = 0;
    int32_t betaOffsetDiv2 = 0;
};

// Settings of HEVC. Blocks have 64 x 64 samples.

/// How pictures are divided into slices and slice segments, in blocks of 64 x 64 samples.
struct HevcSliceControl {
    uint32_t mode = 0;
    uint32_t blocksPerSlice = 0;
    uint32_t blocksPerSegment = 0;
};
/// Coding tools, with the names of the standard where it has them.
struct HevcCodingTools {
    uint32_t log2SmallestBlockMinus3 = 0;  ///< log2_min_luma_coding_block_size_minus3
    uint32_t amp_disabled = 0;
    uint32_t strong_intra_smoothing = 0;
    uint32_t constrained_intra_pred = 0;
    uint32_t cabac_init = 0;
    uint32_t flag68 = 0;
    uint32_t flag69 = 0;
};
struct HevcCodingTools106 {
    uint32_t log2SmallestBlockMinus3 = 0;
    uint32_t amp_enabled = 0;
    uint32_t strong_intra_smoothing = 0;
    uint32_t constrained_intra_pred = 0;
    uint32_t log2_parallel_merge_level_minus2 = 0;
    uint32_t cabac_init = 0;
    uint32_t five_minus_max_num_merge_cand = 0;
};
static_assert(sizeof(HevcCodingTools) == 28 && sizeof(HevcCodingTools106) == 28);
/// Loop filters and offsets of the chroma's quantisers.
struct HevcDeblocking {
    uint32_t filtersAcrossSlices = 0;
    uint32_t isDisabled = 0;
    int32_t beta_offset_div2 = 0;
    int32_t tc_offset_div2 = 0;
    int32_t cb_qp_offset = 0;
    int32_t cr_qp_offset = 0;
    uint32_t isSaoDisabled = 0;
};

// Buffers.

/// The ring into which the engine writes encoded data.
struct OutputRing {
    uint32_t one = 1;
    Address address{};
    uint32_t bytes = 0;
    uint32_t reserved16 = 0;
};
/// The ring into which it writes reports, after `ReportIndices`.
struct ReportRing {
    uint32_t one = 1;
    Address address{};
    uint32_t reports = 0;  ///< how many it holds
    uint32_t reportBytes = 0;
};
static_assert(offsetof(OutputRing, bytes) == 12 && sizeof(OutputRing) == 20 &&
              offsetof(ReportRing, reports) == 12 && sizeof(ReportRing) == 20);
/// Either ring for interface 106.
struct Ring106 {
    Address address{};
    uint32_t size = 0;  ///< bytes, or reports of `Report106`
};
/// Statistics that the engine appends to its reports: id and size of each section.
struct ReportSections {
    struct Section {
        uint32_t id = 0;
        uint32_t bytes = 0;
    };

    std::array<Section, 2> sections{{{0x8000001}, {0x8000002}}};
};

/// Byte offsets of a picture's planes in the reference pool: the memory in which an engine keeps
/// reconstructed pictures, their smaller copies for motion search, and data of its own.
struct PoolPlace {
    uint32_t luma = 0;
    uint32_t chroma = 0;
};
using PoolPlaces = std::array<PoolPlace, 34>;
struct PoolPitches {
    uint32_t luma = 0;
    uint32_t chroma = 0;
};
/// The reference pool, for interface 106 with its address only.
struct ReferencePool {
    Address memory{};
    uint32_t word8 = 0;  ///< 1 for the oldest engine, which expects it
    PoolPitches pitches{};
    uint32_t count = 0;  ///< number of pictures
    PoolPlaces pictures{};
};
/// The following engines get more offsets in the pool: smaller copies of the pictures, `extra` planes for the
/// engine's own use, and `statistics` of pre-encoding.
struct OldestReferencePool : ReferencePool {
    PoolPitches smallerPitches{};
    PoolPlaces smaller{};
    std::array<uint32_t, 2> extra{};
    uint32_t statistics = 0;
};
struct MiddleReferencePool : ReferencePool {
    PoolPitches smallerPitches{};
    PoolPlaces smaller{};
    std::array<uint32_t, 2> reserved576{};
    uint32_t statistics = 0;
    std::array<uint32_t, 3> extra{};
};
struct NewestReferencePool : ReferencePool {
    uint32_t reserved296 = 0;
    PoolPitches smallerPitches{};
    PoolPlaces smaller{};
    std::array<uint32_t, 3> extra{};
    uint32_t statistics = 0;
    std::array<uint32_t, 2> streams{};  ///< two areas as large as a coded picture
};
static_assert(offsetof(ReferencePool, count) == 20 && sizeof(ReferencePool) == 296 &&
              sizeof(OldestReferencePool) == 588 && sizeof(MiddleReferencePool) == 600 &&
              sizeof(NewestReferencePool) == 604);
struct DecodeReferencePool {
    Address memory{};
    std::array<uint32_t, 2> reserved8{};
    PoolPitches pitches{};
    uint32_t count = 0;
    PoolPlaces pictures{};
    PoolPitches smallerPitches{};
    PoolPlaces smaller{};
    std::array<uint32_t, 2> extra{};
};
static_assert(offsetof(DecodeReferencePool, count) == 24 && offsetof(DecodeReferencePool, smaller) == 308 &&
              sizeof(DecodeReferencePool) == 588);

// Pictures.

/// Types of pictures, as the engines number them.
enum class PictureType : uint32_t { Bidirectional = 0, Predicted = 1, Intra = 2, OtherPredicted = 3 };

/// A NAL unit that the engine puts before the slices. Its bytes follow, the first one of each four in the
/// highest bits of a 32-bit value.
struct HeaderUnit {
    uint32_t kind = 0;  ///< `PacketDialect::CodeOf`
    uint32_t bytes = 0;
};

/// A template for slice headers: the engine goes through the steps, and either copies bits from `words` or
/// inserts a value that it knows. Bits that a step copies begin with a new element of `words`.
struct SliceHeader {
    struct Step {
        uint32_t code = 0;  ///< what the step does (`PacketDialect::CodeOf`)
        uint32_t bits = 0;  ///< to copy
    };

    std::array<uint32_t, 16> words{};
    std::array<Step, 16> steps{};
};
static_assert(sizeof(SliceHeader) == 192);

/// A picture to encode.
struct Picture {
    PictureType type{};
    uint32_t outputBytes = 0;  ///< the most that its data may take
    Address luma{};
    Address chroma{};  ///< 0 for RGB
    // Pitches in samples of luma and in chroma samples of both components; of RGB in pixels.
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t swizzleMode = 0;
    int32_t reference = -1;  ///< index in the reference pool of the picture that it refers to; -1: none
    uint32_t place = 0;      ///< index for the reconstructed picture
};
static_assert(offsetof(Picture, luma) == 8 && offsetof(Picture, lumaPitch) == 24 && sizeof(Picture) == 44);
/// The same for the decode engine, which gets the parameters of the tiling instead of a swizzle mode.
struct DecodePicture {
    PictureType type{};
    uint32_t outputBytes = 0;
    Address luma{};
    Address chroma{};
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t layout = 0;
    uint32_t tiling = 0;
    int32_t reference = -1;
    uint32_t place = 0;
};
static_assert(offsetof(DecodePicture, reference) == 40 && sizeof(DecodePicture) == 48);
/// The same through interface 106, with offsets in the reference pool instead of indices.
struct Picture106 {
    static constexpr uint32_t kNone = UINT32_MAX;

    uint32_t outputBytes = 0;
    Address luma{};
    Address chroma{};
    std::array<uint32_t, 2> reserved20{};
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t layout = 0;
    uint32_t tiling = 0;
    PictureType type{};
    PoolPlace reference{kNone, kNone};
    uint32_t keptLuma = 0;
    uint32_t reserved60 = 0;
    uint32_t keptChroma = 0;
    PoolPlace extra{kNone, kNone};
    PoolPlace smallerKept{kNone, kNone};
    PoolPlace smallerReference{kNone, kNone};
};
static_assert(offsetof(Picture106, type) == 44 && offsetof(Picture106, keptLuma) == 56 &&
              offsetof(Picture106, keptChroma) == 64 && sizeof(Picture106) == 92);

/// Columns of macroblocks that are intra coded, as a part of an intra refresh.
struct IntraRefresh {
    uint32_t mode = 0;
    uint32_t first = 0;
    uint32_t count = 0;
};

/// The fields that the picture and its reference are: 0 a frame, 1 a top field, 2 a bottom field.
struct H264References {
    uint32_t field = 0;
    uint32_t layout = 0;  ///< of the input's fields: 1 one below the other, 2 interleaved
    uint32_t referenceField = 0;
    int32_t none = -1;  ///< a second reference, which no picture has
};
/// The same for the newest engine, with picture order counts (`order`) and types of pictures.
struct WideH264References {
    uint32_t field = 0;
    uint32_t order = 0;
    uint32_t layout = 0;
    PictureType referenceType{};
    uint32_t isLongTerm = 0;
    uint32_t referenceField = 0;
    uint32_t referenceOrder = 0;
    int32_t none = -1;
    PictureType noneType{};
    std::array<uint32_t, 3> reserved36{};
    int32_t otherNone = -1;
    PictureType otherNoneType{};
};
static_assert(offsetof(WideH264References, referenceField) == 20 &&
              offsetof(WideH264References, otherNone) == 48 && sizeof(WideH264References) == 56);

/// A surface of the application's into which the engine writes the reconstructed picture.
struct Reconstructed {
    uint32_t isWanted = 0;  ///< 0: there is none
    Address luma{};
    uint32_t chromaDistance = 0;  ///< bytes from the start of luma to that of chroma
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
};
static_assert(offsetof(Reconstructed, chromaDistance) == 12 && sizeof(Reconstructed) == 24);

/// A second picture that the engine reads, if `isThere` is 1. What it does with it isn't known.
struct ReadPicture {
    uint32_t isThere = 0;
    Address luma{};
    uint32_t chromaDistance = 0;
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
};
struct WideReadPicture {
    uint32_t isThere = 0;
    Address luma{};
    Address chroma{};
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
};
/// A buffer of the application's that the engine reads or writes.
struct FurtherBuffer {
    uint32_t isThere = 0;
    Address address{};
};
/// A quantiser for each block. `mode`: how the engine uses them; 0: not at all.
struct QpMap {
    uint32_t mode = 0;
    Address address{};
    uint32_t pitch = 0;
};

/// For analysis, which encodes nothing: where the engine writes its results about two pictures, and the
/// second of these. The middle generation gets only `luma` of that.
struct AnalysisOutput {
    uint32_t granularity = 0;  ///< of the results, as `parts` a setting that is passed on
    uint32_t parts = 0;
    Address output{};
    Address luma{};  ///< of the second picture, as are the next ones
    Address chroma{};
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t swizzleMode = 0;
};
static_assert(offsetof(AnalysisOutput, luma) == 16 && sizeof(AnalysisOutput) == 44);

// What engines report.

/// What the ring of reports begins with: indices of the next report that the library reads, and of the next
/// one that the engine writes.
struct ReportIndices {
    uint32_t read = 0;
    uint32_t written = 0;
};

/// What all reports begin with. Each is about a piece of a task's encoded data.
struct ReportedPiece {
    uint32_t task = 0;
    uint32_t isFirst = 0;
    uint32_t isLast = 0;
    uint32_t reserved12 = 0;
    uint32_t hasData = 0;
    uint32_t start = 0;  ///< offset in the ring of data
    uint32_t bytes = 0;
};
static_assert(offsetof(ReportedPiece, hasData) == 16 && sizeof(ReportedPiece) == 28);
/// The report of an encode engine.
struct Report {
    ReportedPiece piece{};
    uint32_t reserved28 = 0;
    uint32_t unusedBytes = 0;  ///< bytes at the end of the piece that aren't data
    uint32_t hasStatistics = 0;
    std::array<uint32_t, 2> statistics{};
};
static_assert(offsetof(Report, unusedBytes) == 32 && sizeof(Report) == 48);
/// The report of the decode engine. `kWanted`: the library must turn the last `fillerBytes` into filler data.
struct DecodeReport {
    enum Filler : uint32_t { kWanted = 2 };

    ReportedPiece piece{};
    uint32_t filler = 0;
    uint32_t fillerBytes = 0;
    uint32_t unusedBytes = 0;
};
static_assert(offsetof(DecodeReport, filler) == 28 && sizeof(DecodeReport) == 40);
/// The report through interface 106.
struct Report106 {
    DecodeReport report{};
    std::array<uint32_t, 68> reserved40{};
    uint32_t microseconds = 0;  ///< time that encoding took
    uint32_t mode = 0;
    std::array<uint32_t, 16> reserved320{};
};
static_assert(offsetof(Report106, microseconds) == 312 && sizeof(Report106) == 384);

}  // namespace programs::newer_encoders
