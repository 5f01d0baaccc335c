#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "programs/engines/submission.h"

/// What the encode engines behind the first one are sent in packets, and what they report, for the library
/// and the simulated engines alike. Each packet's size and type stand in front of its record. An engine's
/// packet may end before its record does: the rest isn't for that engine. The decode engine, which encodes,
/// too, and its own interface (106) have some records of their own. Words with a number in place of a name
/// are settings that only the engines know, as the applications' properties number them.
namespace programs::newer_encoders {

/// The record that the words begin with. What they are too short for is 0.
template <class Record>
Record Read(std::span<const uint32_t> words) {
    std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)> own{};
    std::ranges::copy(words.first(std::min(own.size(), words.size())), own.begin());
    return std::bit_cast<Record>(own);
}

struct Address {
    uint32_t high = 0, low = 0;
};

// What each run begins with.

/// Some engines want to know where a submission ends.
struct Submission {
    uint32_t kind = submission::kEncode;
    uint32_t bytes = 0;
};

struct Session {
    uint32_t version = 0;
    Address buffer{};
    uint32_t one = 1;
};
/// Through its own interface the decode engine gets the stream's name and no version.
struct DecodeSession {
    uint32_t stream = 0;
    uint32_t version = 0;
    Address buffer{};
};
static_assert(sizeof(Session) == 16 && offsetof(Session, buffer) == 4 && sizeof(DecodeSession) == 16 &&
              offsetof(DecodeSession, buffer) == 8);

struct Task {
    uint32_t bytes = 0;  ///< from this packet to the end
    uint32_t number = 0;
    uint32_t reports = 0;  ///< that are wanted of it
};

// Settings.

struct PictureSize {
    // In whole blocks.
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t addedColumns = 0;
    uint32_t addedRows = 0;
};

struct FrameSize {
    uint32_t codesH264 = 0;
    PictureSize size{};
    uint32_t analysisMode = 0;
    uint32_t flag10 = 0;
    uint32_t isLastInstance = 0;
};
/// Of the newest engine, which has a word more.
struct WideFrameSize {
    uint32_t codesH264 = 0;
    PictureSize size{};
    uint32_t analysisMode = 0;
    uint32_t flag10 = 0;
    uint32_t reserved28 = 0;
    uint32_t isLastInstance = 0;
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
    uint32_t lumaPitch = 0;  ///< of references, as is the next one
    uint32_t chromaPitch = 0;
    uint32_t analysisMode = 0;
    uint32_t flag105 = 0;
    uint32_t flag106 = 0;
};
static_assert(offsetof(FrameSize, analysisMode) == 20 && offsetof(FrameSize, isLastInstance) == 28 &&
              offsetof(WideFrameSize, isLastInstance) == 32 && sizeof(DecodeFrameSize) == 24 &&
              offsetof(FrameSize106, lumaPitch) == 28 && sizeof(FrameSize106) == 48);

struct Layers {
    uint32_t count = 1;
    uint32_t active = 1;
};

/// The packets behind it are about that layer.
struct LayerSelect {
    uint32_t layer = 0;
};

struct RateMethod {
    uint32_t method = 0;
    uint32_t initialBufferLevel = 0;
};

struct LayerRate {
    uint32_t target = 0;  ///< bits per second
    uint32_t peak = 0;
    uint32_t rateNumerator = 0;
    uint32_t rateDenominator = 0;
    uint32_t bufferSize = 0;
    uint32_t targetPerPicture = 0;
    uint32_t peakPerPicture = 0;
    uint32_t peakFraction = 0;  ///< of 2^32
};
static_assert(sizeof(LayerRate) == 32);

struct LayerQp {
    uint32_t value = 0;
    uint32_t minimum = 0;
    uint32_t maximum = 0;
    uint32_t maxPictureSize = 0;
    uint32_t option = 0;
    uint32_t flagA = 0;
    uint32_t flagB = 0;
};
static_assert(sizeof(LayerQp) == 28);

struct RateOptions {
    enum PreEncode : uint32_t { kAutomatic = 255 };

    uint32_t adaptiveQp = 0;
    uint32_t percentage = 0;
    uint32_t sessionQp = 0;
    uint32_t preEncode = 0;
    uint32_t adaptiveStrength = 0;
};

struct SessionWord {
    uint32_t word = 0;
};
struct EncodeMode {
    uint32_t mode = 0;
    uint32_t flag = 0;
};
struct PictureFlag {
    uint32_t flag = 0;
};

/// What kind of pictures the engine gets.
struct TableSelect {
    uint32_t option = 0;
    uint32_t isWide = 0;
    uint32_t flagA = 0;
    uint32_t flagB = 0;
    uint32_t flagC = 0;
    uint32_t depth = 0;
    uint32_t kind = 0;  ///< 0: one like the stream's
};
/// And what kind it makes of them.
struct TableOptions {
    uint32_t option = 0;
    uint32_t flagA = 0;
    uint32_t flagC = 0;
    uint32_t depth = 0;
};
/// Values that tune it for that.
struct Table {
    Address address{};
    uint32_t bytes = 0;
    uint32_t form = 1728;
};

// Settings of H.264.

struct H264SliceControl {
    uint32_t mode = 0;
    uint32_t macroblocksPerSlice = 0;
};
struct H264StreamOptions {
    uint32_t constrainedIntra = 0;
    uint32_t isArithmetic = 0;
    uint32_t cabac_init_idc = 0;
    uint32_t flag60 = 0;
    uint32_t flag61 = 0;
    uint32_t profile_idc = 0;
    uint32_t level_idc = 0;
    uint32_t reorders = 0;
    uint32_t weighted_bipred_idc = 0;
};
static_assert(sizeof(H264StreamOptions) == 36);
struct H264Deblocking {
    uint32_t isDisabled = 0;
    int32_t alphaOffsetDiv2 = 0;
    int32_t betaOffsetDiv2 = 0;
};

// Settings of HEVC. Blocks have 64 x 64 samples.

struct HevcSliceControl {
    uint32_t mode = 0;
    uint32_t blocksPerSlice = 0;
    uint32_t blocksPerSegment = 0;
};
struct HevcCodingTools {
    uint32_t log2SmallestBlockMinus3 = 0;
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

struct OutputRing {
    uint32_t one = 1;
    Address address{};
    uint32_t bytes = 0;
    uint32_t reserved16 = 0;
};
struct ReportRing {
    uint32_t one = 1;
    Address address{};
    uint32_t reports = 0;
    uint32_t reportBytes = 0;
};
static_assert(offsetof(OutputRing, bytes) == 12 && sizeof(OutputRing) == 20 &&
              offsetof(ReportRing, reports) == 12 && sizeof(ReportRing) == 20);
/// Both rings of interface 106.
struct Ring106 {
    Address address{};
    uint32_t size = 0;  ///< bytes, or reports of `Report106`
};
/// Reports get longer by these.
struct ReportSections {
    struct Section {
        uint32_t id = 0;
        uint32_t bytes = 0;
    };

    std::array<Section, 2> sections{{{0x8000001}, {0x8000002}}};
};

/// Where a picture's planes lie in the memory of references, in bytes.
struct PoolPlace {
    uint32_t luma = 0;
    uint32_t chroma = 0;
};
using PoolPlaces = std::array<PoolPlace, 34>;
struct PoolPitches {
    uint32_t luma = 0;
    uint32_t chroma = 0;
};
/// What all encode engines hear of that memory. Interface 106 has its address alone.
struct ReferencePool {
    Address memory{};
    uint32_t word8 = 0;  ///< 1 for the oldest engine
    PoolPitches pitches{};
    uint32_t count = 0;
    PoolPlaces pictures{};
};
/// Behind it each has smaller copies of the pictures, and further memory.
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

/// How a picture's type is told.
enum class PictureType : uint32_t { Bidirectional = 0, Predicted = 1, Intra = 2, OtherPredicted = 3 };

/// A unit that goes in front of the slices. Its bytes follow, four in a word, the first one in the highest
/// bits.
struct HeaderUnit {
    uint32_t kind = 0;
    uint32_t bytes = 0;
};

/// The header of all slices: what to copy of the bits, whose stretches begin with words, and what the engine
/// puts between.
struct SliceHeader {
    struct Step {
        uint32_t code = 0;
        uint32_t bits = 0;  ///< to copy
    };

    std::array<uint32_t, 16> words{};
    std::array<Step, 16> steps{};
};
static_assert(sizeof(SliceHeader) == 192);

struct Picture {
    PictureType type{};
    uint32_t outputBytes = 0;  ///< that it may take
    Address luma{};
    Address chroma{};  ///< RGB has none
    // Luma in samples, chroma in pairs. Those of RGB are pixels.
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t swizzleMode = 0;
    int32_t reference = -1;  ///< a place in the memory of references, as is the next one
    uint32_t place = 0;
};
static_assert(offsetof(Picture, luma) == 8 && offsetof(Picture, lumaPitch) == 24 && sizeof(Picture) == 44);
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
/// With offsets in the memory of references in place of numbers.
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

/// Columns that take nothing from earlier pictures.
struct IntraRefresh {
    uint32_t mode = 0;
    uint32_t first = 0;
    uint32_t count = 0;
};

/// Which field the picture is, and which one it refers to: 0 a frame, 1 top, 2 bottom.
struct H264References {
    uint32_t field = 0;
    uint32_t layout = 0;  ///< of the input's fields: 1 one below the other, 2 line by line
    uint32_t referenceField = 0;
    int32_t none = -1;
};
/// The newest engine hears more.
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

/// Where the picture is to be written as decoders will see it.
struct Reconstructed {
    uint32_t isWanted = 0;
    Address luma{};
    uint32_t chromaDistance = 0;
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
};
static_assert(offsetof(Reconstructed, chromaDistance) == 12 && sizeof(Reconstructed) == 24);

/// A second picture that the engine looks at.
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
/// One that it reads or writes.
struct FurtherBuffer {
    uint32_t isThere = 0;
    Address address{};
};
struct QpMap {
    uint32_t mode = 0;
    Address address{};
    uint32_t pitch = 0;
};

/// What the engine finds in pictures that it only looks at. The first of these engines gets one address of
/// the second picture.
struct AnalysisOutput {
    uint32_t granularity = 0;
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

/// What the ring of reports begins with. Both count in the ring behind it.
struct ReportIndices {
    uint32_t read = 0;
    uint32_t written = 0;
};

/// A piece of a task's output, with which all reports begin.
struct ReportedPiece {
    uint32_t task = 0;
    uint32_t isFirst = 0;
    uint32_t isLast = 0;
    uint32_t reserved12 = 0;
    uint32_t hasData = 0;
    uint32_t start = 0;  ///< in the output's ring
    uint32_t bytes = 0;
};
static_assert(offsetof(ReportedPiece, hasData) == 16 && sizeof(ReportedPiece) == 28);
struct Report {
    ReportedPiece piece{};
    uint32_t reserved28 = 0;
    uint32_t unusedBytes = 0;  ///< at the end
    uint32_t hasStatistics = 0;
    std::array<uint32_t, 2> statistics{};
};
static_assert(offsetof(Report, unusedBytes) == 32 && sizeof(Report) == 48);
/// The decode engine's, whose pieces the library may have to fill up.
struct DecodeReport {
    enum Filler : uint32_t { kWanted = 2 };

    ReportedPiece piece{};
    uint32_t filler = 0;
    uint32_t fillerBytes = 0;
    uint32_t unusedBytes = 0;
};
static_assert(offsetof(DecodeReport, filler) == 28 && sizeof(DecodeReport) == 40);
/// Through its own interface it tells more.
struct Report106 {
    DecodeReport report{};
    std::array<uint32_t, 68> reserved40{};
    uint32_t microseconds = 0;
    uint32_t mode = 0;
    std::array<uint32_t, 16> reserved320{};
};
static_assert(offsetof(Report106, microseconds) == 312 && sizeof(Report106) == 384);

}  // namespace programs::newer_encoders
