#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// Encoding on newer GPUs, with the interfaces `Hevc`, `H264`, `DecodeEngineHevc` and `Analysis` of
// `EncoderInterface` (encoder_records.h says how commands are sent). Whatever can be chosen is a property of
// the session. To record a video, an application
//
// 1. creates a session (`PropertySessionRequest`) and sets width, height, rates and whatever else it wants.
//    The session begins with 30 pictures a second and a fixed quantiser: for a bit rate, rate control has to
//    be set, too,
// 2. lets it run (`PropertyStateChange`), after which most properties can't be changed,
// 3. for each picture sets the input surface and encodes it (`PropertyEncode`). It may then draw the next
//    picture on that surface. `Busy`: too many pictures wait for the GPU or to be polled, and this one has to
//    be dropped,
// 4. polls until the status is `NothingYet`. After each `Ok` it reads the output's properties. Each `Failed`
//    stands for a picture that the engine has lost; the session goes on,
// 5. sets the session idle. Pictures that were accepted still come out, so it polls once more; it may first
//    give the session another size and let it run again.
//
// Input surfaces are NV12, P010, or RGB with 32 bits per pixel: 8 or 10 bits for each colour, in any order
// but X8B8G8R8. They may be larger than the stream's pictures, which are their upper left part. Players only
// show even sizes: an odd size grows by one. RGB is converted to the colours that the stream signals
// (`EncodeSignal`). If the application sets none, the stream signals BT.601 up to 768 x 576 pixels and BT.709
// above. Only the application knows the colours of NV12 and P010: if it doesn't set them, players have to
// guess. The simulated GPU encodes protected surfaces as black; `FirstH264` has streams that show them.
//
// If pictures get lost on a network, the stream can go on from one that has arrived, without a key picture.
// For that the application reserves long-term references (`kLongTermCount`, and 1 for `kLongTermMode`). With
// `H264`, it first sets `kNumRefFrames` to one more than their number. Then it
//
// 1. sometimes makes a picture a long-term reference (`kMarkLongTerm`), but never under the number of the
//    last one that its viewer has reported. `OutputProperty::LongTermIndex` says which pictures became
//    references,
// 2. sets `kUseLongTermOnly`, and in `kLongTermMask` the bit of the last reported one: either for one picture
//    after each loss, or for all pictures. Those get larger, but can be shown whatever else was lost.
//
// `DecodeEngineHevc` has no `kLongTermMode`, and drops long-term references whose bit isn't set: after a loss
// the application has to mark others again.

namespace mmd {

/// Commands of `H264`. Comments name the record of each; a command without one is a plain `EncodeCommand`.
enum class PropertyEncoderCommand : uint32_t {
    GetVersion = 1,   ///< `PropertyQuestion`: one number
    Create = 2,       ///< `PropertySessionRequest`
    SetState = 3,     ///< `PropertyStateChange`
    GetProperty = 4,  ///< `PropertyRead`
    SetProperty = 5,  ///< `PropertyWrite`
    GetRange = 6,     ///< `PropertyLimits`: lowest and highest value, as `PropertyValue`s
    /// `PropertyLimits`: number of values (in: how many fit), and an array of `PropertyValue`.
    GetChoices = 7,
    HasProperty = 8,        ///< `PropertyRead`, whose `value` is the address of a `uint32_t`: 1 or 0
    SetPreset = 9,          ///< `PropertyPreset`
    WriteSequenceSet = 11,  ///< `PropertyHeader`: SPS
    WritePictureSet = 12,   ///< `PropertyHeader`: PPS
    Encode = 13,            ///< `PropertyEncode`
    /// Asks for the next output. Status `NothingYet`: there is none; `Ok`: the output properties describe it;
    /// `Failed`: a picture was lost.
    Poll = 14,
    Destroy = 15,
    SetUsability = 16,      ///< `PropertyUsability`
    QueryEngine = 17,       ///< `PropertyQuestion`: two values that the host knows about the engine
    CreateWithNotice = 18,  ///< `PropertyNoticedRequest`
};

/// Commands of `Hevc` and `DecodeEngineHevc`. Those up to `SetPreset`, and the records, are the same as for
/// `H264`. Only `Hevc` has the last four.
enum class HevcEncoderCommand : uint32_t {
    WriteVideoSet = 11,  ///< `PropertyHeader`: VPS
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

/// Commands of `Analysis`. Those up to `SetPreset` are the same as for `H264`; there are no others.
enum class AnalysisCommand : uint32_t {
    DescribeOutput = 10,  ///< `AnalysisDescription`, while the session runs
    Analyze = 11,  ///< compares the pictures that the properties name, and returns when the engine is done
    Destroy = 12,
};

/// Types of property values.
enum class PropertyType : uint32_t { Flag = 0, Signed = 1, Unsigned = 2, Handle = 3, Wide = 4 };

/// Value of a property.
struct PropertyValue {
    /// Must be the property's own type, which reading it returns.
    PropertyType type = PropertyType::Unsigned;
    uint32_t reserved = 0;
    uint64_t value = 0;
    uint64_t extra = 0;  ///< stored with the value; has no meaning
};
static_assert(sizeof(PropertyValue) == 24);

/// `Create`.
struct PropertySessionRequest {
    EncodeCommand command{.number = 2};
    uint32_t version = 0;  ///< 0: any
    /// Number of the encode engine, from 1 on, if the GPU has so many; 0: the first one.
    int32_t instance = 0;
    uint64_t* session = nullptr;  ///< gets the handle for `EncodeCommand::session`; 0: there is no session
};
static_assert(sizeof(PropertySessionRequest) == 40 && offsetof(PropertySessionRequest, session) == 32);

/// Called on a thread of the library's whenever a picture is encoded. Commands that end, pause or resize the
/// session wait for the function to return, so it must only wake the thread that polls: it mustn't wait for
/// other commands, or for a lock that their callers hold.
struct PropertyNotice {
    void* context = nullptr;  ///< argument of `function`
    void (*function)(void* context) = nullptr;
};

/// `CreateWithNotice`. Fields mean the same as in `PropertySessionRequest`.
struct PropertyNoticedRequest {
    EncodeCommand command{};
    uint32_t version = 0;
    int32_t instance = 0;
    const PropertyNotice* notice = nullptr;
    uint64_t* session = nullptr;
};
static_assert(sizeof(PropertyNoticedRequest) == 48);

/// `SetState`.
struct PropertyStateChange {
    enum State : uint32_t {
        kIdle = 0,
        kRunning = 1,
        kHeld = 2  ///< paused: no pictures are accepted
    };

    EncodeCommand command{.number = 3};
    uint32_t state = kRunning;
    uint32_t reserved28 = 0;
};

/// `GetProperty` and `HasProperty`.
struct PropertyRead {
    EncodeCommand command{.number = 4};
    uint32_t property = 0;  ///< number of the property, such as `EncodeH264Property::kWidth`
    uint32_t reserved28 = 0;
    PropertyValue* value = nullptr;  ///< gets the value
};
static_assert(sizeof(PropertyRead) == 40);

/// `SetProperty`. A surface comes with the command, like all surfaces of encoders; `value` then only has the
/// type `Handle`. Without a surface, the property is cleared.
struct PropertyWrite {
    EncodeCommand command{.number = 5};
    uint32_t property = 0;
    uint32_t reserved28 = 0;
    PropertyValue value{};
};
static_assert(sizeof(PropertyWrite) == 56);

/// `GetRange` and `GetChoices`.
struct PropertyLimits {
    EncodeCommand command{.number = 6};
    uint32_t property = 0;
    /// 1: all values that the encoder knows; 0: those that suit the other properties.
    uint32_t isAlone = 0;
    /// Highest value of a range, or the number of choices. `DecodeEngineHevc` returns the lowest value of a
    /// range here.
    void* first = nullptr;
    void* second = nullptr;  ///< lowest value of a range, or the choices
};
static_assert(sizeof(PropertyLimits) == 48);

/// `SetPreset`: has the engine encode for speed or quality, until a `kTuning...` property is set. Only while
/// the session is idle. `Analysis` only has `kFast`, with which it begins.
struct PropertyPreset {
    enum Preset : uint32_t { kFast = 0, kMedium = 5, kGood = 10 };

    EncodeCommand command{.number = 9};
    uint32_t preset = kMedium;
    uint32_t reserved28 = 0;
};

/// Returns a parameter set with its start code, for files that store them apart from the pictures.
struct PropertyHeader {
    EncodeCommand command{};
    void* unit = nullptr;      ///< gets it; null: only the size is asked
    uint32_t* size = nullptr;  ///< in: bytes that fit; out: bytes of the parameter set
};
static_assert(sizeof(PropertyHeader) == 40);

/// `GetVersion` and `QueryEngine`.
struct PropertyQuestion {
    EncodeCommand command{.number = 1};
    uint32_t* answer = nullptr;  ///< gets one or two values
};

/// `Encode`: encodes the surface that is set as `kInputPicture`.
struct PropertyEncode {
    EncodeCommand command{};
    /// Gets the picture's number, which `OutputProperty::Number` returns with its output; mustn't be null.
    uint32_t* number = nullptr;
};
static_assert(sizeof(PropertyEncode) == 32);

/// `SetUsability`: a part of the video usability information (VUI), which the stream signals to players. Only
/// while the session is idle. Codes are those of H.264, annex E, and HEVC, annex E.
struct PropertyUsability {
    enum Part : uint32_t {
        kAspectRatio = 0,  ///< aspect_ratio_idc; with 255 also sar_width and sar_height
        kOverscan = 1,     ///< overscan_appropriate_flag
        kSignal = 2,       ///< `EncodeSignal`
        /// chroma_sample_loc_type of top and bottom field. RGB input gets the first one.
        kChromaLocation = 3,
        // H.264 has no default display window; its timing has the number 4.
        /// Default display window: left, right, top and bottom offset, in units of two samples.
        kWindow = 4,
        kTiming = 5,      ///< `EncodeTiming`; otherwise it is that of the rate properties
        kH264Timing = 4,  ///< the same for `H264`
    };

    EncodeCommand command{};
    uint32_t part = kSignal;
    uint32_t reserved28 = 0;
    const void* values = nullptr;  ///< 32-bit values of the part; null: the stream doesn't signal it
};
static_assert(sizeof(PropertyUsability) == 40);

/// The video signal type: colours of the stream.
struct EncodeSignal {
    uint32_t format = 5;       ///< video_format; 5: unspecified
    uint32_t isFullRange = 0;  ///< 0: studio range, 1: full range
    uint32_t hasColors = 1;    ///< 1: the next three are signalled
    uint32_t primaries = 1;    ///< colour_primaries: 1 BT.709, 9 BT.2020
    uint32_t transfer = 1;     ///< transfer_characteristics: 1 BT.709, 16 PQ, 18 HLG
    uint32_t matrix = 1;       ///< matrix_coefficients: 1 BT.709, 6 BT.601, 9 BT.2020

    bool operator==(const EncodeSignal&) const = default;
};

/// The stream's timing information.
struct EncodeTiming {
    uint32_t unitsInTick = 1;  ///< num_units_in_tick
    uint32_t timeScale = 60;   ///< time_scale: ticks per second; a frame of H.264 has two ticks
    uint32_t isFixed = 0;      ///< fixed_frame_rate_flag; HEVC: poc_proportional_to_timing_flag
    uint32_t ticksMinus1 = 0;  ///< HEVC: num_ticks_poc_diff_one_minus1

    bool operator==(const EncodeTiming&) const = default;
};

/// `SetDisplayMetadata`: HDR metadata, which the stream has as SEI messages. Without effect on GPUs of family
/// 142 below revision 145.
struct PropertyDisplayMetadata {
    enum Kind : uint32_t { kMasteringDisplay = 0, kContentLight = 1 };

    EncodeCommand command{.number = 18};
    uint32_t kind = kMasteringDisplay;
    uint32_t reserved28 = 0;
    const void* values = nullptr;  ///< `EncodeMasteringDisplay` or `EncodeContentLight`
    uint32_t onlyAtEntries = 1;    ///< 1: only with random access points; 0: with each picture
    uint32_t reserved44 = 0;
};
static_assert(sizeof(PropertyDisplayMetadata) == 48);

/// Mastering display colour volume. Colours are x and y in units of 0.00002, luminance in units of 0.0001
/// nit.
struct EncodeMasteringDisplay {
    std::array<uint32_t, 3> x{};  ///< green, blue, red
    std::array<uint32_t, 3> y{};
    uint32_t whiteX = 0;  ///< white point
    uint32_t whiteY = 0;
    uint32_t brightest = 0;
    uint32_t darkest = 0;
};

/// Content light level, in nits.
struct EncodeContentLight {
    uint32_t brightest = 0;      ///< MaxCLL
    uint32_t brightestMean = 0;  ///< MaxFALL
};

/// `DescribeOutput`: the parts of the output buffer, and where they lie in it.
struct AnalysisDescription {
    struct Part {
        uint32_t kind = 0;    ///< a bit of `kOutputParts`
        uint32_t offset = 0;  ///< bytes from the start of the buffer
        uint32_t bytes = 0;
        std::array<uint32_t, 29> reserved12{};
    };

    EncodeCommand command{.number = 10};
    Part* parts = nullptr;      ///< array of three
    uint32_t* count = nullptr;  ///< gets the number of valid parts
};
static_assert(sizeof(AnalysisDescription) == 40 && sizeof(AnalysisDescription::Part) == 128);

/// Properties of the output that the last poll has returned. Their numbers count from the interface's
/// `kFirstOutput`.
enum class OutputProperty : uint32_t {
    Number,  ///< that of `PropertyEncode`
    Data,    ///< address; valid until the next poll, or until the session stops
    Bytes,
    IsFirst,        ///< 1: the first piece of a picture, which may come in several
    IsLast,         ///< 1: the last piece
    Tag,            ///< 0: parameter sets, before what the engine has written; 1 with `DecodeEngineHevc`
    LongTermIndex,  ///< number of the long-term reference that the picture became; -1: none
    /// Long-term references that it refers to, a bit for each. HEVC: number of one; 65535: any.
    LongTermMask,
};

// Values of properties that both codecs have.

/// Values of `kPictureTypeRequest`, which applies to all pictures until it is changed.
enum class EncodePictureType : uint32_t {
    Automatic = 0,
    Key = 1,  ///< an IDR picture with parameter sets: a random access point
    Intra = 2,
    Predicted = 3,
    OtherPredicted = 4,  ///< predicted in another way of the engine's; can't become a long-term reference
};

/// Values of `kRateControlMethod`.
enum class EncodeRateMethod : uint32_t {
    FixedQuantizer = 0,  ///< no rate control: the quantiser properties are used
    Limited = 1,         ///< variable, between target and peak; as the next one and 4, which few GPUs have
    LimitedToo = 2,
    Constant = 3,  ///< constant, at the target
};

/// Values of `kRefreshMode`: intra refresh. Columns of intra blocks move across `kRefreshPeriod` pictures
/// instead of key pictures, which saves a network the size of these. With temporal layers, only pictures of
/// the lowest one are counted. Players can join at the start of a refresh if parameter sets come with it
/// (`EachPeriod`).
enum class EncodeRefreshMode : uint32_t {
    None = 0,
    OncePerPeriod = 1,  ///< a refresh begins where a key picture would come
    Always = 2,         ///< each refresh follows the last one directly
};

/// Values of `kHeaderRepeatMode`: where parameter sets come, besides the first picture and key pictures that
/// were asked for. Players need them to begin in the middle of a file whose pictures change their size.
enum class EncodeHeaderRepeat : uint32_t {
    Never = 0,
    EachPeriod = 1,  ///< with the first picture of each key period, and of each intra refresh
    EachIdr = 2,     ///< with each IDR picture
};

/// Properties of `H264`. Those without a comment are named after the standard's syntax elements, or go to the
/// engine as they are; their first values are right. Properties can be set while the session is idle; those
/// marked "always" also between pictures. Flags are 1 or 0.
struct EncodeH264Property {
    static constexpr uint32_t kFirstOutput = 96;  ///< number of `OutputProperty::Number`
    static constexpr uint32_t kOutputKind = 104;  ///< another output property: 0 IDR, 1 intra, 2 predicted
    /// Two more: whether the engine has returned statistics, and these.
    static constexpr uint32_t kOutputHasStatistics = 117, kOutputStatistics = 118;

    enum Id : uint8_t {
        kInputKind = 0,
        /// 1: each picture is a field, and height and rate are those of fields. The input surface holds the
        /// frame; `kIsBottomField` says which field is encoded.
        kFieldCoding = 1,
        kWidth = 2,  ///< pixels; at least 112
        kHeight = 3,
        kProfile = 4,  ///< profile_idc: 66, 77 or 100
        /// 10 times the level. The size has to fit it: set a higher level before a larger size, and a lower
        /// one after a smaller size. Unless set, it is 41, which fits up to 1920 x 1088 pixels; 3840 x 2160
        /// needs 51. The stream then signals a higher one if its rates or references need that.
        kLevel = 5,
        /// constraint_set0_flag in bit 7, constraint_set1_flag in bit 6, and so on. Flags that aren't true of
        /// the stream are left out.
        kConstraintFlags = 6,
        /// max_num_ref_frames: 1; 2 with three temporal layers, 4 with four; one more for each long-term
        /// reference. Set it before these.
        kNumRefFrames = 7,
        kPocType = 8,  ///< pic_order_cnt_type; 2 saves two bytes in each slice
        kAnalysisMode = 9,
        kInitFlag10 = 10,
        kSliceMode = 11,
        kMacroblocksPerSlice = 12,  ///< always
        kOutputsPerPicture = 13,    ///< most pieces in which a picture comes out
        kPeriodsByNumber = 14,      ///< 0: key pictures come by `kKeyPeriod`; 1: by `kKeyNumberPeriod`
        /// Pictures between key pictures, counted from the last one, requested ones included (fields: from
        /// the first one); 0: only the first picture and on request. An application that needs key pictures
        /// at the same positions in several streams requests each. Set `kHeaderRepeatMode`, too, if players
        /// shall be able to seek to them.
        kKeyPeriod = 15,
        kKeyNumberPeriod = 16,  ///< the same, in the application's own numbers (`kPictureNumber`)
        kReserved17 = 17,
        kHeaderRepeatMode = 18,  ///< an `EncodeHeaderRepeat`
        /// Most temporal layers, up to 4; `kActiveTemporalLayers` switches them on. Without the highest
        /// layer, half of the pictures remain.
        kTemporalLayerCount = 19,
        kActiveTemporalLayers = 20,  ///< always; how many layers there are at the moment
        /// Always; the temporal layer, from 0 on, whose rates and quantisers the other properties read and
        /// set. The rate of a layer is that of all pictures up to it. Until this is 0 again, properties that
        /// layers don't have return `Unknown`.
        kLayerSelect = 21,
        kLongTermCount = 22,  ///< most long-term references
        /// Always; flag: the next picture becomes the long-term reference `kLongTermIndex`. It stays set:
        /// clear it, or the picture after that replaces the reference. With temporal layers, the next picture
        /// of the lowest one is marked. After each key picture, H.264 encoders also mark the first pictures
        /// automatically, one for each number, whatever number is set; HEVC encoders don't.
        kMarkLongTerm = 23,
        kLongTermIndex = 24,  ///< always; number of the long-term reference
        /// Always; for `kUseLongTermOnly`: long-term references to which pictures may refer from now on, a
        /// bit for each.
        kLongTermMask = 25,
        /// Always; flag: pictures refer only to the latest long-term reference that the mask allows.
        kUseLongTermOnly = 26,
        kRefreshMode = 27,    ///< an `EncodeRefreshMode`
        kRefreshPeriod = 28,  ///< pictures of an intra refresh
        kConstrainedIntraPred = 29,
        kCabacEntropyCoding = 30,
        kCabacInitIdc = 31,
        kRateControlMethod = 32,  ///< an `EncodeRateMethod`
        /// Always; pictures in `kFrameRateDenominator` seconds. The stream signals a new rate with the next
        /// key picture that has parameter sets, such as a requested one.
        kFrameRateNumerator = 33,
        kFrameRateDenominator = 34,  ///< always
        kTargetBitrate = 35,         ///< always; bits per second
        kPeakBitrate = 36,           ///< always; bits per second
        /// Always; bits in the players' buffer. Change it together with the bit rate, as `kMaxPictureSize`,
        /// or a delay of one picture becomes one of many.
        kRateBufferSize = 37,
        kInitialBufferLevel = 38,  ///< how full that buffer is when the stream begins
        kReserved39 = 39,
        kMaxPictureSize = 40,  ///< always; bits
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
        kInputPicture = 89,        ///< always; the surface to encode
        kIsBottomField = 90,       ///< always; flag, with `kFieldCoding`
        kPictureNumber = 91,       ///< always; the application's own number for the next picture
        kReconstructed = 92,       ///< always; an NV12 surface that gets the picture as decoders will show it
        kPictureTypeRequest = 93,  ///< always; an `EncodePictureType`
        kRepeatHeaders = 94,       ///< always; flag: parameter sets come with the next picture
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
        kInsertDelimiters = 123,  ///< always; flag: an access unit delimiter precedes each picture
        kBPictureCount = 124,     ///< without effect: no B pictures are encoded
        kReserved125 = 125,
        kReserved126 = 126,
        kWeightedBipredMode = 127,
        kPictureFlag128 = 128,
        kWrittenBuffer = 129,
        kWritesBuffer = 130,
        kReadPicture = 131,
        /// 0: a long-term reference whose bit in `kLongTermMask` isn't set is dropped; 1: it stays, and can
        /// be allowed again.
        kLongTermMode = 132,
    };
};

/// Properties of `Hevc`. Those with a name that `EncodeH264Property` has, too, mean the same.
struct EncodeHevcProperty {
    static constexpr uint32_t kFirstOutput = 100;  ///< number of `OutputProperty::Number`
    static constexpr uint32_t kOutputKind = 108;   ///< another output property: 1 intra, 2 predicted
    /// Another one: 1 IDR picture, 2 other random access point; of upper temporal layers: 3 non-reference
    /// picture, 4 reference picture; of the lowest layer: 5 non-reference picture, 6 reference picture.
    static constexpr uint32_t kOutputType = 110;

    enum Id : uint8_t {
        kInputKind = 0,
        kWidth = 1,   ///< pixels; at least 192
        kHeight = 2,  ///< pixels; at least 128
        kProfile = 3,
        kTier = 4,
        kLevel = 5,  ///< 30 times the level; unless set: as high as the stream needs
        kReserved6 = 6,
        kCtbSize = 7,
        kMinCuSize = 8,
        kAnalysisMode = 9,
        kInitFlag10 = 10,
        kSliceMode = 11,
        kCtbsPerSlice = 12,  ///< always; coding tree blocks of 64 x 64 pixels
        kCtbsPerSliceSegment = 13,
        kOutputsPerPicture = 14,
        kPeriodsByNumber = 15,  ///< 1: periods are counted in `kPictureNumber`
        /// Every so many key periods, the key picture is an IDR picture; 0: none of them.
        kIdrInterval = 16,
        kKeyPeriod = 17,  ///< pictures between key pictures; 0: only the first picture and on request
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
        kReconstructed = 96,  ///< always; a surface with the stream's bit depth
        kPictureTypeRequest = 97,
        kRepeatHeaders = 98,
        kReserved99 = 99,
        kReadBuffer = 109,
        kQpMapBuffer = 111,
        kQpMapMode = 112,
        kBlockRateLimit = 113,  ///< only read: blocks of 64 x 64 pixels that the engine encodes in a second
        kInputOption = 114,
        kInputFlagB = 115,
        kInputFlagC = 116,
        kInputDepth = 117,
        kInputFlagA = 118,
        kOutputOption = 119,
        kOutputFlagC = 120,
        kHasTenBits = 121,  ///< 1: the stream has ten bits per sample, if `GetChoices` lists that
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

/// Properties of `DecodeEngineHevc`. Those with a name that the others have, too, mean the same, but the
/// frame rate can't be changed while the session runs.
struct DecodeEngineHevcProperty {
    static constexpr uint32_t kFirstOutput = 96;  ///< number of `OutputProperty::Number`
    /// Two more output properties: microseconds that the engine has taken, and a mode of its own, 1 or 2.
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
        kIdrInterval = 15,  ///< without effect: only the first picture and requested ones are IDR pictures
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

/// Properties of `Analysis`, which compares two pictures for an encoder on the CPU. Those without a comment
/// go to the engine as they are.
struct EncodeAnalysisProperty {
    enum Id : uint8_t {
        kWidth = 0,
        kHeight = 1,  ///< first value 1088; the memory of both pictures must have as many rows
        kGranularity = 2,
        kSessionLevel = 3,
        kOutputParts = 4,  ///< which parts the output has: a bit for each
        kInputPicture = 5,
        kSecondPicture = 6,  ///< the picture that it is compared with
        kOutputBuffer = 7,   ///< surface that gets the parts of `AnalysisDescription`
        kStandard = 8,       ///< a `Standard`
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
        kCount = 55,  ///< number of properties
    };
    enum Standard : uint32_t { kH264 = 0, kHevc = 1 };
};

}  // namespace mmd
