#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// Encoding on newer GPUs: the interfaces `Hevc`, `H264`, `DecodeEngineHevc` and `Analysis`. All that can be
// chosen is a property of the session. To record, an application
//
// 1. makes a session (`PropertySessionRequest`) and sets width, height, rates and whatever else it wants. The
//    session begins with 30 pictures a second and a fixed quantiser: bit rates need a rate control, too,
// 2. lets it run (`PropertyStateChange`), which fixes most properties,
// 3. for each picture sets the input surface and encodes it (`PropertyEncode`), after which it may draw the
//    next picture there. `Busy`: many wait for the GPU, or to be polled, and this one has to be left out,
// 4. polls until there is `NothingYet`. After each `Ok` it reads the output's properties. Each `Failed`
//    stands for a picture that the engine has lost; the session goes on,
// 5. sets the session idle. Pictures that were accepted still come out: it polls once more, also when it has
//    given the session another size meanwhile and let it run again.
//
// Surfaces are NV12, P010, or RGB as windows have it: 32 bits a pixel with 8 or 10 for each colour, in any
// order but X8B8G8R8. They may be larger than the stream's pictures, which are their upper left part. Players
// show even sizes only: odd ones grow by one. RGB gets the colours that the application has the stream tell
// (`EncodeSignal`). Where it says nothing, the stream tells BT.601 of small pictures and BT.709 of others.
// Which colours NV12 and P010 have only the application knows: players guess if it doesn't tell.
//
// Where pictures get lost on their way, the stream can go on from one that has arrived, without a key
// picture. The application lets the session keep some pictures (`kLongTermCount`, and 1 for `kLongTermMode`),
//
// 1. now and then has one kept (`kMarkLongTerm`), never under the number of the last one that its viewer has
//    reported. `OutputProperty::LongTermIndex` tells which pictures were kept,
// 2. sets `kUseLongTermOnly`, and the bit of the last reported one in `kLongTermMask`: for one picture after
//    each loss; or for all of them, which grow by that, but can be shown whatever else was lost.
//
// `DecodeEngineHevc` has no `kLongTermMode`, and forgets pictures whose bit is missing: after a loss the
// application has others kept once more.

namespace mmd {

/// The numbers of commands, for `H264`. The records behind them stand below; those that no record is named
/// for are an `EncodeCommand` alone.
enum class PropertyEncoderCommand : uint32_t {
    GetVersion = 1,   ///< `PropertyQuestion`: a number
    Create = 2,       ///< `PropertySessionRequest`
    SetState = 3,     ///< `PropertyStateChange`
    GetProperty = 4,  ///< `PropertyRead`
    SetProperty = 5,  ///< `PropertyWrite`
    GetRange = 6,     ///< `PropertyLimits`: both ends, as `PropertyValue`s
    GetChoices = 7,   ///< `PropertyLimits`: a count, which is the room at first, and the `PropertyValue`s
    HasProperty = 8,  ///< `PropertyRead`, with a number in place of the value: 1 or 0
    SetPreset = 9,    ///< `PropertyPreset`
    WriteSequenceSet = 11,  ///< `PropertyHeader`
    WritePictureSet = 12,   ///< `PropertyHeader`
    Encode = 13,            ///< `PropertyEncode`
    /// `NothingYet`; or `Ok`, and the output properties are those of the next piece; or `Failed` for a lost
    /// picture.
    Poll = 14,
    Destroy = 15,
    SetUsability = 16,      ///< `PropertyUsability`
    QueryEngine = 17,       ///< `PropertyQuestion`: two words that the host knows of the engine
    CreateWithNotice = 18,  ///< `PropertyNoticedRequest`
};

/// The same for `Hevc` and `DecodeEngineHevc`. Up to `SetPreset` they are those above. The last four are for
/// `Hevc` alone.
enum class HevcEncoderCommand : uint32_t {
    WriteVideoSet = 11,
    WriteSequenceSet = 12,
    WritePictureSet = 13,
    Encode = 14,
    Poll = 15,
    Destroy = 16,
    SetUsability = 17,
    SetDisplayMetadata = 18,  ///< `PropertyDisplayMetadata`
    QueryEngine = 19,
    CreateWithNotice = 20,
};

/// The same for `Analysis`, which has no more.
enum class AnalysisCommand : uint32_t {
    DescribeOutput = 10,  ///< `AnalysisDescription`, while the session runs
    Analyze = 11,         ///< looks at the pictures that the properties name; done when the engine is
    Destroy = 12,
};

enum class PropertyType : uint32_t { Flag = 0, Signed = 1, Unsigned = 2, Handle = 3, Wide = 4 };

/// A property's value as applications pass it.
struct PropertyValue {
    PropertyType type = PropertyType::Unsigned;  ///< has to be the property's own: reading it tells
    uint32_t reserved = 0;
    uint64_t value = 0;
    uint64_t extra = 0;  ///< kept with the value, without a meaning
};
static_assert(sizeof(PropertyValue) == 24);

struct PropertySessionRequest {
    EncodeCommand command{.number = 2};
    uint32_t version = 0;  ///< 0: any
    /// The engine's, from 1 on, as far as the GPU has so many; 0: the first one, too.
    int32_t instance = 0;
    uint64_t* session = nullptr;  ///< gets the name that all other commands need; 0 when there is no session
};
static_assert(sizeof(PropertySessionRequest) == 40 && offsetof(PropertySessionRequest, session) == 32);

/// Called on a thread of the library's whenever a picture is coded. It has to wake whoever polls, not to wait
/// for another call or its lock: those that end, pause or resize the session wait for it.
struct PropertyNotice {
    void* context = nullptr;
    void (*function)(void* context) = nullptr;
};

struct PropertyNoticedRequest {
    EncodeCommand command{};
    uint32_t version = 0;
    int32_t instance = 0;
    const PropertyNotice* notice = nullptr;
    uint64_t* session = nullptr;
};
static_assert(sizeof(PropertyNoticedRequest) == 48);

struct PropertyStateChange {
    enum State : uint32_t { kIdle = 0, kRunning = 1, kHeld = 2 };  ///< held: it takes no pictures for a while

    EncodeCommand command{.number = 3};
    uint32_t state = kRunning;
    uint32_t reserved28 = 0;
};

struct PropertyRead {
    EncodeCommand command{.number = 4};
    uint32_t property = 0;
    uint32_t reserved28 = 0;
    PropertyValue* value = nullptr;
};
static_assert(sizeof(PropertyRead) == 40);

/// A surface comes with the command, like an encoder's other surfaces; of the value only the type counts
/// then, which is `Handle`. Without a surface the property has none any more.
struct PropertyWrite {
    EncodeCommand command{.number = 5};
    uint32_t property = 0;
    uint32_t reserved28 = 0;
    PropertyValue value{};
};
static_assert(sizeof(PropertyWrite) == 56);

struct PropertyLimits {
    EncodeCommand command{.number = 6};
    uint32_t property = 0;
    uint32_t isAlone = 0;  ///< 1: whatever the other properties hold
    /// Of a range the highest value; `DecodeEngineHevc` tells the lowest one first.
    void* first = nullptr;
    void* second = nullptr;
};
static_assert(sizeof(PropertyLimits) == 48);

/// While the session is idle.
struct PropertyPreset {
    enum Preset : uint32_t { kFast = 0, kMedium = 5, kGood = 10 };

    EncodeCommand command{.number = 9};
    uint32_t preset = kMedium;
    uint32_t reserved28 = 0;
};

/// A parameter set alone, with its start code, for files that keep them apart.
struct PropertyHeader {
    EncodeCommand command{};
    void* unit = nullptr;      ///< null: only the size is wanted
    uint32_t* size = nullptr;  ///< the room, then what was needed
};
static_assert(sizeof(PropertyHeader) == 40);

struct PropertyQuestion {
    EncodeCommand command{.number = 1};
    uint32_t* answer = nullptr;
};

struct PropertyEncode {
    EncodeCommand command{};
    uint32_t* number = nullptr;  ///< needed; gets the picture's, by which its output can be told
};
static_assert(sizeof(PropertyEncode) == 32);

/// What the stream tells players, part by part, while the session is idle. A part without values is left out.
/// Codes are those of the standards, H.264 annex E and HEVC annex E.
struct PropertyUsability {
    enum Part : uint32_t {
        kAspectRatio = 0,     ///< code; width and height where that is 255
        kOverscan = 1,        ///< 1: players may cut the edges off
        kSignal = 2,          ///< `EncodeSignal`
        kChromaLocation = 3,  ///< of the top and of the bottom field; that of RGB is put where the first says
        // H.264 has no window, and its timing is 4.
        kWindow = 4,  ///< left, right, top, bottom, in units of two samples
        kTiming = 5,  ///< `EncodeTiming`; the rate properties say it, too
        kH264Timing = 4,
    };

    EncodeCommand command{};
    uint32_t part = kSignal;
    uint32_t reserved28 = 0;
    const void* values = nullptr;  ///< 32-bit numbers
};
static_assert(sizeof(PropertyUsability) == 40);

struct EncodeSignal {
    uint32_t format = 5;       ///< 5: unspecified
    uint32_t isFullRange = 0;  ///< 0: black is 16
    uint32_t hasColors = 1;    ///< whether the next ones count
    uint32_t primaries = 1;    ///< 1 BT.709, 9 BT.2020
    uint32_t transfer = 1;     ///< 1 BT.709, 16 PQ, 18 HLG
    uint32_t matrix = 1;       ///< 1 BT.709, 6 BT.601, 9 BT.2020

    bool operator==(const EncodeSignal&) const = default;
};

struct EncodeTiming {
    uint32_t unitsInTick = 1;
    uint32_t timeScale = 60;   ///< ticks in a second. In H.264 a frame has two
    uint32_t isFixed = 0;      ///< HEVC: order counts are proportional to time
    uint32_t ticksMinus1 = 0;  ///< of HEVC alone: from one order count to the next

    bool operator==(const EncodeTiming&) const = default;
};

/// What bright displays need to know (HDR). The stream tells it with pictures that others can join at, or
/// with each one.
struct PropertyDisplayMetadata {
    enum Kind : uint32_t { kMasteringDisplay = 0, kContentLight = 1 };

    EncodeCommand command{.number = 18};
    uint32_t kind = kMasteringDisplay;
    uint32_t reserved28 = 0;
    const void* values = nullptr;  ///< `EncodeMasteringDisplay` or `EncodeContentLight`
    uint32_t onlyAtEntries = 1;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(PropertyDisplayMetadata) == 48);

/// The display on which the film was made. Colours are in steps of 0.00002, light is in 0.0001 nits.
struct EncodeMasteringDisplay {
    std::array<uint32_t, 3> x{};  ///< green, blue, red
    std::array<uint32_t, 3> y{};
    uint32_t whiteX = 0;
    uint32_t whiteY = 0;
    uint32_t brightest = 0;
    uint32_t darkest = 0;
};

/// In nits.
struct EncodeContentLight {
    uint32_t brightest = 0;      ///< of all pixels
    uint32_t brightestMean = 0;  ///< of a picture
};

/// Which parts the output buffer will have.
struct AnalysisDescription {
    struct Part {
        uint32_t kind = 0;  ///< a bit of `kOutputParts`
        uint32_t offset = 0;
        uint32_t bytes = 0;
        std::array<uint32_t, 29> reserved12{};
    };

    EncodeCommand command{.number = 10};
    Part* parts = nullptr;      ///< room for three
    uint32_t* count = nullptr;  ///< gets their number
};
static_assert(sizeof(AnalysisDescription) == 40 && sizeof(AnalysisDescription::Part) == 128);

/// Properties that tell about the output of the last poll, from the interface's `kFirstOutput` on.
enum class OutputProperty : uint32_t {
    Number,
    Data,  ///< address; good until the next poll, or until the session stops
    Bytes,
    IsFirst,  ///< a picture may come in several pieces
    IsLast,
    Tag,            ///< 0: headers that come before what the engine wrote
    LongTermIndex,  ///< under which the picture is kept; -1: it isn't
    LongTermMask,   ///< of what it refers to. HEVC: the number alone; 65535 where none was asked for
};

// Values that properties of both codecs have.

/// For `kPictureTypeRequest`, which stays as it is set for all pictures to come.
enum class EncodePictureType : uint32_t {
    Automatic = 0,
    Key = 1,  ///< decoders can begin with it: an IDR picture, with the parameter sets in front
    Intra = 2,
    Predicted = 3,
    OtherPredicted = 4,  ///< the engine's other way; can't become a long-term picture
};

/// For `kRateControlMethod`.
enum class EncodeRateMethod : uint32_t {
    FixedQuantizer = 0,  ///< that of the quantiser properties: bit rates don't count
    Limited = 1,         ///< between target and peak, as are the next one and 4, which few GPUs have
    LimitedToo = 2,
    Constant = 3,  ///< at the target
};

/// For `kRefreshMode`: columns that refer to no earlier picture take the place of key
/// pictures, which spares a link their size. The refresh period counts the pictures of a wave; of temporal
/// layers those of the lowest. Players can join at a wave if parameter sets come with it (`EachPeriod`).
enum class EncodeRefreshMode : uint32_t {
    None = 0,
    OncePerPeriod = 1,  ///< a wave begins where a key picture would come
    Always = 2,         ///< one wave after the other
};

/// For `kHeaderRepeatMode`: where parameter sets come besides the first picture and key pictures that were
/// asked for. Without them players can't begin in the middle of a file whose pictures change their size.
enum class EncodeHeaderRepeat : uint32_t {
    Never = 0,
    EachPeriod = 1,  ///< and with each wave
    EachIdr = 2,
};

/// Of `H264`. Those without a comment or a telling name are the engine's own; their first values are right.
/// Properties can be set while the session is idle; those marked "always" also between pictures.
struct EncodeH264Property {
    static constexpr uint32_t kFirstOutput = 96;
    /// Further outputs: 0 IDR, 1 intra, 2 predicted.
    static constexpr uint32_t kOutputKind = 104;
    /// Whether there are two words of statistics, and these.
    static constexpr uint32_t kOutputHasStatistics = 117, kOutputStatistics = 118;

    enum Id : uint8_t {
        kInputKind = 0,
        /// 1: each picture is a field, and height and rate are those of fields. The surface holds the frame;
        /// `kIsBottomField` says which of its fields is next.
        kFieldCoding = 1,
        kWidth = 2,  ///< from 112 on
        kHeight = 3,
        kProfile = 4,  ///< 66, 77 or 100
        /// 10 times the level, which the size has to fit: a higher one comes before a larger size, a lower
        /// one behind a smaller size. Not set: 41, or as high as the stream needs.
        kLevel = 5,
        /// The standard's constraint_set0_flag in bit 7, the next one in bit 6 and so on. What isn't true of
        /// the stream is left out.
        kConstraintFlags = 6,
        /// 1, with 3 layers 2, with 4 layers 4; one more for each kept picture. Set it before these.
        kNumRefFrames = 7,
        kPocType = 8,  ///< 2: slices don't tell the order of pictures, which spares two bytes in each
        kAnalysisMode = 9,
        kInitFlag10 = 10,
        kSliceMode = 11,
        kMacroblocksPerSlice = 12,  ///< always
        kOutputsPerPicture = 13,    ///< pieces in which a picture may come
        kPeriodsByNumber = 14,      ///< 0: key pictures come by `kKeyPeriod`; 1: by the next one
        /// In pictures, counted from the last key picture, whoever wanted it (fields: from the first one);
        /// 0: only the first one, and on request. Who needs them at the same places in several streams asks
        /// for each. So that players can jump to them, set `kHeaderRepeatMode`, too.
        kKeyPeriod = 15,
        kKeyNumberPeriod = 16,  ///< in the application's own numbers, `kPictureNumber`
        kReserved17 = 17,
        kHeaderRepeatMode = 18,  ///< `EncodeHeaderRepeat`
        /// Up to 4, which have to be made active, too; who leaves out the highest sees half of the pictures.
        kTemporalLayerCount = 19,
        kActiveTemporalLayers = 20,  ///< always; how many of them there are at the moment
        /// Always; the layer, from 0 on, whose rates and quantisers are read and set. The rate of a layer is
        /// that of all pictures up to it. What layers don't have is `Unknown` until this is 0 again.
        kLayerSelect = 21,
        kLongTermCount = 22,  ///< pictures that can be kept
        /// Always; the picture is kept under the next number. H.264 encoders keep the first ones behind each
        /// key picture without being asked, one under each number, whatever number is set; HEVC's don't.
        /// Only pictures of the lowest layer are kept: behind others the next one of it is. It stays set: the
        /// next picture would take the place of the kept one.
        kMarkLongTerm = 23,
        kLongTermIndex = 24,  ///< always
        /// Always; for the next one: a bit for each kept picture to which others may refer from now on.
        kLongTermMask = 25,
        kUseLongTermOnly = 26,  ///< always; the picture refers to kept ones only, to the latest of these
        kRefreshMode = 27,      ///< `EncodeRefreshMode`
        kRefreshPeriod = 28,    ///< pictures of a wave
        kConstrainedIntraPred = 29,
        kCabacEntropyCoding = 30,
        kCabacInitIdc = 31,
        kRateControlMethod = 32,  ///< `EncodeRateMethod`
        /// Always; pictures in `kFrameRateDenominator` seconds. Players hear of new rates with the next key
        /// picture that has parameter sets, such as one that is asked for.
        kFrameRateNumerator = 33,
        kFrameRateDenominator = 34,  ///< always
        kTargetBitrate = 35,         ///< always; bits per second
        kPeakBitrate = 36,           ///< always
        /// Always; bits that a player keeps. Together with `kMaxPictureSize` it has to follow the rate, or a
        /// delay of one picture becomes one of many.
        kRateBufferSize = 37,
        kInitialBufferLevel = 38,
        kReserved39 = 39,
        kMaxPictureSize = 40,  ///< always; in bits
        kMaxQpIntra = 41,
        kMinQpIntra = 42,
        kQpIntra = 43,
        kMaxQpInter = 44,
        kMinQpInter = 45,
        kQpInter = 46,
        kLayerRateOption = 47,
        kLayerRateFlagA = 48,
        kLayerRateFlagB = 49,
        kAdaptiveQp = 50,
        kRatePercentage = 51,
        kRateSessionQp = 52,
        kDeblockingDisabled = 53,
        kDeblockingAlphaOffsetDiv2 = 54,
        kDeblockingBetaOffsetDiv2 = 55,
        kChromaQpOffset = 56,
        kSecondChromaQpOffset = 57,
        kTuning58 = 58,
        kCodingToolFlag60 = 60,
        kCodingToolFlag61 = 61,
        kTuning63 = 63,
        kTuning64 = 64,
        kTuning65 = 65,
        kTuning66 = 66,
        kTuning67 = 67,
        kTuning68 = 68,
        kTuning69 = 69,
        kTuning70 = 70,
        kTuning71 = 71,
        kTuning80 = 80,
        kTuning82 = 82,
        kTuning83 = 83,
        kTuning84 = 84,
        kTuning85 = 85,
        kTuning86 = 86,
        kTuning87 = 87,
        kTuning88 = 88,
        kInputPicture = 89,        ///< always
        kIsBottomField = 90,       ///< always; a flag
        kPictureNumber = 91,       ///< always
        kReconstructed = 92,       ///< always; an NV12 surface that gets what decoders will show
        kPictureTypeRequest = 93,  ///< always; `EncodePictureType`
        kRepeatHeaders = 94,       ///< always; a flag: parameter sets come with the picture
        kReserved95 = 95,
        kReadBuffer = 105,
        kQpMapBuffer = 106,
        kQpMapMode = 107,
        kFeedbackRingSize = 108,
        kInputOption = 109,
        kInputFlagB = 110,
        kInputFlagC = 111,
        kInputDepth = 112,
        kInputFlagA = 113,
        kOutputOption = 114,
        kOutputFlagC = 115,
        kOutputFlagA = 116,
        kSessionWord = 120,
        kPreEncodeMode = 121,
        kAdaptiveQpStrength = 122,
        kInsertDelimiters = 123,  ///< always; a delimiter in front of each picture
        kBPictureCount = 124,     ///< headers leave room for them, but none are coded
        kReserved125 = 125,
        kReserved126 = 126,
        kWeightedBipredMode = 127,
        kPictureFlag128 = 128,
        kWrittenBuffer = 129,
        kWritesBuffer = 130,
        kReadPicture = 131,
        /// 0: kept pictures whose bit is missing in `kLongTermMask` are forgotten; 1: it may come back later.
        kLongTermMode = 132,
    };
};

/// Of `Hevc`. What has a name that H.264 has, too, means the same.
struct EncodeHevcProperty {
    static constexpr uint32_t kFirstOutput = 100;
    /// Further outputs: 1 intra, 2 predicted.
    static constexpr uint32_t kOutputKind = 108;
    /// 1 IDR, 2 another one that players can begin with, 3 of an upper layer and no reference, 4 of an upper
    /// layer, 5 of the lowest and no reference, 6 others.
    static constexpr uint32_t kOutputType = 110;

    enum Id : uint8_t {
        kInputKind = 0,
        kWidth = 1,   ///< from 192 on
        kHeight = 2,  ///< from 128 on
        kProfile = 3,
        kTier = 4,
        kLevel = 5,  ///< 30 times the level; not set: as high as the stream needs
        kReserved6 = 6,
        kCtbSize = 7,
        kMinCuSize = 8,
        kAnalysisMode = 9,
        kInitFlag10 = 10,
        kSliceMode = 11,
        kCtbsPerSlice = 12,  ///< always; blocks of 64 x 64 samples
        kCtbsPerSliceSegment = 13,
        kOutputsPerPicture = 14,
        kPeriodsByNumber = 15,  ///< 1: periods count `kPictureNumber`
        kIdrInterval = 16,      ///< of so many pictures that begin a period one is an IDR picture; 0: none
        kKeyPeriod = 17,        ///< in pictures; 0: only the first one, and on request
        kKeyNumberPeriod = 18,
        kReserved19 = 19,
        kHeaderRepeatMode = 20,
        kTemporalLayerCount = 21,
        kActiveTemporalLayers = 22,
        kReserved23 = 23,
        kReserved24 = 24,
        kLayerSelect = 25,
        kLongTermCount = 26,
        kMarkLongTerm = 27,
        kLongTermIndex = 28,
        kLongTermMask = 29,
        kUseLongTermOnly = 30,
        kRefreshMode = 31,
        kRefreshPeriod = 32,
        kAmpEnabled = 33,
        kStrongIntraSmoothing = 34,
        kConstrainedIntraPred = 35,
        kParallelMergeLevel = 36,
        kCabacInitMode = 37,
        kMaxMergeCandidates = 38,
        kRateControlMethod = 39,
        kFrameRateNumerator = 40,
        kFrameRateDenominator = 41,
        kTargetBitrate = 42,
        kPeakBitrate = 43,
        kRateBufferSize = 44,
        kInitialBufferLevel = 45,
        kReserved46 = 46,
        kMaxPictureSize = 47,
        kMaxQpIntra = 48,
        kMinQpIntra = 49,
        kQpIntra = 50,
        kMaxQpInter = 51,
        kMinQpInter = 52,
        kQpInter = 53,
        kLayerRateOption = 54,
        kLayerRateFlagA = 55,
        kLayerRateFlagB = 56,
        kAdaptiveQp = 57,
        kRatePercentage = 58,
        kRateSessionQp = 59,
        kDeblockingDisabled = 60,
        kLoopFilterAcrossSlices = 61,
        kBetaOffsetDiv2 = 62,
        kTcOffsetDiv2 = 63,
        kCbQpOffset = 64,
        kCrQpOffset = 65,
        kTuning66 = 66,
        kTuning67 = 67,
        kCodingToolFlag68 = 68,
        kCodingToolFlag69 = 69,
        kTuning70 = 70,
        kTuning71 = 71,
        kTuning72 = 72,
        kTuning73 = 73,
        kTuning74 = 74,
        kTuning75 = 75,
        kTuning76 = 76,
        kTuning77 = 77,
        kTuning78 = 78,
        kTuning79 = 79,
        kTuning80 = 80,
        kTuning81 = 81,
        kTuning82 = 82,
        kTuning83 = 83,
        kTuning84 = 84,
        kTuning85 = 85,
        kTuning86 = 86,
        kTuning87 = 87,
        kTuning88 = 88,
        kTuning89 = 89,
        kTuning90 = 90,
        kTuning91 = 91,
        kTuning92 = 92,
        kTuning93 = 93,
        kInputPicture = 94,
        kPictureNumber = 95,
        kReconstructed = 96,  ///< always; a surface of the stream's depth
        kPictureTypeRequest = 97,
        kRepeatHeaders = 98,
        kReserved99 = 99,
        kReadBuffer = 109,
        kQpMapBuffer = 111,
        kQpMapMode = 112,
        kBlockRateLimit = 113,  ///< only told; blocks of 64 x 64 samples that the engine codes in a second
        kInputOption = 114,
        kInputFlagB = 115,
        kInputFlagC = 116,
        kInputDepth = 117,
        kInputFlagA = 118,
        kOutputOption = 119,
        kOutputFlagC = 120,
        kHasTenBits = 121,  ///< 1: the stream's samples have ten bits, where that is among the choices
        kOutputFlagA = 122,
        kSaoDisabled = 123,
        kSessionWord = 124,
        kPreEncodeMode = 125,
        kAdaptiveQpStrength = 126,
        kInsertDelimiters = 127,
        kPictureFlag128 = 128,
        kWrittenBuffer = 129,
        kWritesBuffer = 130,
        kReadPicture = 131,
        kLongTermMode = 132,
    };
};

/// Of `DecodeEngineHevc`. What has a name that the others have, too, means the same, but the rate of pictures
/// stays while the session runs.
struct DecodeEngineHevcProperty {
    static constexpr uint32_t kFirstOutput = 96;
    /// Further outputs: microseconds that the engine took, and a mode of its own, 1 or 2.
    static constexpr uint32_t kOutputTime = 104, kOutputMode = 109;

    enum Id : uint8_t {
        kReserved0 = 0,
        kWidth = 1,
        kHeight = 2,
        kProfile = 3,
        kTier = 4,
        kLevel = 5,
        kReserved6 = 6,
        kCtbSize = 7,
        kMinCuSize = 8,
        kAnalysisMode = 9,
        kSliceMode = 10,
        kCtbsPerSlice = 11,
        kCtbsPerSliceSegment = 12,
        kOutputsPerPicture = 13,
        kPeriodsByNumber = 14,
        kIdrInterval = 15,  ///< without effect: the first picture is an IDR one, later ones on request
        kKeyPeriod = 16,
        kKeyNumberPeriod = 17,
        kReserved18 = 18,
        kHeaderRepeatMode = 19,
        kTemporalLayerCount = 20,
        kActiveTemporalLayers = 21,
        kReserved22 = 22,
        kReserved23 = 23,
        kLayerSelect = 24,
        kLongTermCount = 25,
        kMarkLongTerm = 26,
        kLongTermIndex = 27,
        kLongTermMask = 28,
        kUseLongTermOnly = 29,
        kRefreshMode = 30,
        kRefreshPeriod = 31,
        kAmpEnabled = 32,
        kStrongIntraSmoothing = 33,
        kConstrainedIntraPred = 34,
        kParallelMergeLevel = 35,
        kCabacInitMode = 36,
        kMaxMergeCandidates = 37,
        kRateControlMethod = 38,
        kFrameRateNumerator = 39,
        kFrameRateDenominator = 40,
        kTargetBitrate = 41,
        kPeakBitrate = 42,
        kRateBufferSize = 43,
        kInitialBufferLevel = 44,
        kMaxPictureSize = 45,
        kMaxQpIntra = 46,
        kMinQpIntra = 47,
        kQpIntra = 48,
        kMaxQpInter = 49,
        kMinQpInter = 50,
        kQpInter = 51,
        kLayerRateOption = 52,
        kLayerRateFlagA = 53,
        kLayerRateFlagB = 54,
        kAdaptiveQp = 55,
        kRatePercentage = 56,
        kRateSessionQp = 57,
        kDeblockingDisabled = 58,
        kLoopFilterAcrossSlices = 59,
        kBetaOffsetDiv2 = 60,
        kTcOffsetDiv2 = 61,
        kCbQpOffset = 62,
        kCrQpOffset = 63,
        kTuning64 = 64,
        kTuning65 = 65,
        kTuning66 = 66,
        kTuning67 = 67,
        kTuning68 = 68,
        kTuning69 = 69,
        kTuning70 = 70,
        kTuning71 = 71,
        kTuning72 = 72,
        kTuning73 = 73,
        kTuning74 = 74,
        kTuning75 = 75,
        kTuning76 = 76,
        kTuning77 = 77,
        kTuning78 = 78,
        kTuning79 = 79,
        kTuning80 = 80,
        kTuning81 = 81,
        kTuning82 = 82,
        kTuning83 = 83,
        kTuning84 = 84,
        kTuning85 = 85,
        kTuning86 = 86,
        kTuning87 = 87,
        kTuning88 = 88,
        kTuning89 = 89,
        kInputPicture = 90,
        kPictureNumber = 91,
        kReconstructed = 92,
        kPictureTypeRequest = 93,
        kRepeatHeaders = 94,
        kReserved95 = 95,
        kInitFlag105 = 105,
        kInitFlag106 = 106,
        kTuning107 = 107,
        kTuning108 = 108,
    };
};

/// Of `Analysis`.
struct EncodeAnalysisProperty {
    enum Id : uint8_t {
        kWidth = 0,
        kHeight = 1,  ///< 1088 unless set; both pictures need memory for as many rows
        kGranularity = 2,
        kSessionLevel = 3,
        kOutputParts = 4,  ///< a bit for each
        kInputPicture = 5,
        kSecondPicture = 6,
        kOutputBuffer = 7,
        kStandard = 8,
        kQp = 9,
        kMode = 10,
        kSessionFlag11 = 11,
        kEncodeFlag12 = 12,
        kSessionFlag13 = 13,
        kSessionFlag14 = 14,
        // Settings of the engine's search, for HEVC and for H.264.
        kHevcTuning19 = 19,
        kHevcTuning28 = 28,
        kHevcFlag37 = 37,
        kHevcFlag38 = 38,
        kH264Tuning39 = 39,
        kCount = 55,
    };
    enum Standard : uint32_t { kH264 = 0, kHevc = 1 };
};

}  // namespace mmd
