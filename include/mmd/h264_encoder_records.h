#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// Encoding H.264 on the first encode engine. To record, an application
//
// 1. exchanges versions, or it is served like an old one,
// 2. makes a session, and changes those of its settings that don't fit (h264_encoder_settings.h),
// 3. sends `Control` 1,
// 4. encodes each picture: an `EncodeH264Picture` and an input surface, where it may draw the next one at
//    once. `Busy` means that it has to release outputs first,
// 5. takes what is coded, an output for each picture. Behind each other their data are the stream,
// 6. sends a picture that `ends` the stream, again when that is `Busy`, and takes the rest.
//
// Surfaces are NV12, P010, or RGB as windows have it: 32 bits a pixel with 8 or 10 for each colour, in any
// order but X8B8G8R8. They may be larger than the stream's pictures, which are their upper left part. RGB
// gets the colours that the application has the stream tell (`EncodeH264Usability`). Where it says nothing,
// the stream tells BT.601 of small pictures and BT.709 of others. Width and height are even: the stream can't
// tell odd ones, and players show a column or a row more.
//
// Sessions begin with the rate of their stream, 10 Mbit/s that vary, and an IDR picture each 60 pictures.
// Those with layers begin with a fixed quantiser, and don't tell how fast their pictures follow each other.
//
// Records begin with their size, and with flags for those of their fields that only newer versions know;
// without its flag such a field doesn't count.

namespace mmd {

/// Each takes a record and fills one in. Where none is named, that is an `EncodeH264Number`.
enum class EncodeH264Command : uint32_t {
    ExchangeVersions = 1,  ///< in: what the application speaks, `kVersion`; out: the library's own
    // What there is: h264_encoder_abilities.h.
    CountCodecs = 2,
    ListCodecs = 3,     ///< in: the room; out: `EncodeH264Items` with a number for each in place of its items
    DescribeCodec = 4,  ///< in: the codec; out: `EncodeH264Place` of `EncodeH264Abilities`
    Query = 25,         ///< in: `EncodeH264Query`; out: `EncodeH264Place`

    CreateSession = 5,   ///< in: `EncodeH264SessionRequest`; the session's name stands in the command
    DestroySession = 6,  ///< in: the session itself, in place of an address
    Control = 7,         ///< in: 1 as soon as pictures come, so that clocks rise; 2 to 4 do nothing
    ChangeSession = 17,  ///< in: `EncodeH264Change`

    // Settings: h264_encoder_settings.h. To read them, in is any `EncodeH264Number` and out the
    // `EncodeH264Place` of their record.
    // Those that come between the fields of a frame may begin with the next one.
    SetParameters = 12,  ///< in: `EncodeH264Items`
    GetPictureSettings = 8,
    GetRateSettings = 9,
    GetSearchSettings = 10,
    GetSecondSearchSettings = 11,
    GetUsability = 18,
    GetBufferTiming = 19,
    GetPictureTiming = 20,
    GetRegions = 21,
    GetSwitch = 22,
    GetLayerSettings = 23,
    GetLayerRate = 24,  ///< in: `EncodeH264LayerName`

    Encode = 13,  ///< in: `EncodeH264Items`; out: the picture's number
    // With the flag 1 in their input the next two wait for an output, if the engine has or gets any picture.
    CountOutputs = 14,
    GetOutputs = 15,      ///< in: the room for records; out: `EncodeH264Items` with `EncodeH264Output`s
    ReleaseOutputs = 16,  ///< in: a picture's number; its data and those before it are gone afterwards

    // What a display shows: display_encoder_records.h.
    ExchangeDisplayVersions = 49,
    CreateDisplay = 50,       ///< in: `EncodeDisplayRequest`; the stream's name stands in the command
    DestroyDisplay = 51,      ///< in: the stream itself, in place of an address
    GetDisplaySettings = 52,  ///< in: a place, empty but for tools; out: that of `EncodeDisplaySettings`
    SetDisplaySettings = 53,  ///< in: `EncodeDisplayChange`
    StartDisplay = 54,        ///< and whenever a picture shall refer to no other
    ControlDisplay = 55,      ///< for the engine
    CountDisplayOutputs = 56,
    GetDisplayOutputs = 57,  ///< in: the room; out: `EncodeH264Items` with `EncodeDisplayOutput`s
    ReleaseDisplayOutputs = 58,
    DescribeDisplays = 59,    ///< out: `EncodeDisplayAbilities`
    MergeDisplayFormat = 60,  ///< in: a word whose lowest 20 bits are to tell the display's format
};

struct EncodeH264CommandRecord {
    EncodeCommand command{};
    void* input = nullptr;   ///< needed by all commands
    void* output = nullptr;  ///< needed by all but `CreateSession`, `CreateDisplay` and `MergeDisplayFormat`
};
static_assert(sizeof(EncodeH264CommandRecord) == 40 && offsetof(EncodeH264CommandRecord, input) == 24);

struct EncodeH264Number {
    /// The newest version that applications may ask for.
    static constexpr uint32_t kVersion = 0x120000;

    uint32_t size = sizeof(EncodeH264Number);
    uint32_t flags = 0;
    uint32_t value = 0;
    uint32_t reserved12 = 0;
    void* further = nullptr;  ///< for tools
};
static_assert(sizeof(EncodeH264Number) == 24 && offsetof(EncodeH264Number, further) == 16);

/// Where the application has room for what it wants to know.
struct EncodeH264Place {
    uint32_t size = sizeof(EncodeH264Place);
    uint32_t flags = 0;
    void* record = nullptr;
};
static_assert(sizeof(EncodeH264Place) == 16);

/// A list of records, each with what it is.
struct EncodeH264Items {
    struct Item {
        uint32_t kind = 0;
        uint32_t reserved4 = 0;
        void* record = nullptr;
    };
    /// For `Encode`. Surfaces have no record: they come with the command, in the order of their items.
    enum Part : uint32_t {
        kPicture = 1,
        kInputSurface = 2,
        kReconstructed = 5,
        kMap = 6,
        kFirstOfDirectPicture = 7,
        kSecondOfDirectPicture = 8
    };
    /// For `SetParameters`: h264_encoder_settings.h.
    enum Settings : uint32_t {
        kPictureSettings = 1,
        kRateSettings = 2,
        kSearchSettings = 3,
        kSecondSearchSettings = 4,
        kUsability = 5,
        kBufferTiming = 6,
        kPictureTiming = 7,
        kRegion = 8,
        kSwitch = 9,  ///< `EncodeH264EngineSettings`, as is `kWord`
        kLayerSettings = 10,
        kLayerRate = 11,
        kWord = 12
    };

    uint32_t size = sizeof(EncodeH264Items);
    uint32_t flags = 0;
    uint32_t count = 0;
    uint32_t reserved12 = 0;
    void* items = nullptr;
    void* further = nullptr;  ///< for tools
    uint64_t reserved32 = 0;
};
static_assert(sizeof(EncodeH264Items) == 40 && offsetof(EncodeH264Items, items) == 16 &&
              sizeof(EncodeH264Items::Item) == 16);

enum class EncodeH264Codec : uint32_t {
    Plain = 1,
    Entropy = 2,  ///< described, but there are no such sessions
    WithLayers = 3,
};

struct EncodeH264Stream {
    enum Flags : uint32_t {
        kHasFields = 1,
        kHasReferences = 2,
        kHasLongTerm = 4,
        kHasInstances = 8,
        kHasAuxiliary = 32,
        kHasAuxiliaryWord = 64
    };

    uint32_t size = sizeof(EncodeH264Stream);
    uint32_t flags = 0;
    uint32_t width = 0;  ///< from 64 on, as the height; `EncodeH264Abilities` has the bounds
    uint32_t height = 0;
    uint32_t profile = 77;  ///< 66, 77 or 100
    uint32_t level = 40;    ///< 10 times the level; bounds size and references, but no rates
    uint32_t reserved24 = 0;
    uint32_t rateNumerator = 30;  ///< pictures in `rateDenominator` seconds
    uint32_t rateDenominator = 1;
    uint32_t hasOldLayers = 0;  ///< before version 4
    uint32_t usage = 5;         ///< 1, 5 or 10: from fast to good
    uint32_t latency = 0;       ///< 2: low. Players are told to show each picture at once
    uint32_t codesFields = 0;   ///< each picture is one; size and rate are those of frames
    uint32_t references = 0;    ///< 0: as many as the settings need
    uint32_t keepsLongTerm = 0;
    uint32_t longTermCount = 0;
    uint32_t isSingleInstance = 0;
    /// The stream goes to a display, with little delay. On Direct3D 9 it is one like others.
    uint32_t isWireless = 0;
    std::array<uint32_t, 4> auxiliary{};
    uint32_t auxiliaryWord = 0;
};
static_assert(sizeof(EncodeH264Stream) == 92 && offsetof(EncodeH264Stream, usage) == 40 &&
              offsetof(EncodeH264Stream, isWireless) == 68);

/// A stream with layers that can be left out one by one.
struct EncodeH264LayerStream {
    enum Flags : uint32_t { kHasReferences = 1, kHasLayers = 2, kHasLongTerm = 4 };

    uint32_t size = sizeof(EncodeH264LayerStream);
    uint32_t flags = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t profile = 77;
    uint32_t level = 40;
    uint32_t reserved24 = 0;
    uint32_t rateNumerator = 30;
    uint32_t rateDenominator = 1;
    uint32_t codesFields = 0;
    uint32_t layerMode = 0;
    std::array<uint32_t, 2> layerWords{};
    uint32_t usage = 5;
    uint32_t latency = 0;
    uint32_t references = 0;
    uint32_t layers = 4;  ///< the most; it begins with one (`EncodeH264LayerSettings::highestLayer`)
    uint32_t keepsLongTerm = 0;
    uint32_t longTermCount = 0;
};
static_assert(sizeof(EncodeH264LayerStream) == 76 && offsetof(EncodeH264LayerStream, usage) == 52);

struct EncodeH264SessionRequest {
    enum Flags : uint32_t { kHasNotice = 1 };
    /// Called on a thread of the library's whenever a picture is coded. It has to wake whoever takes outputs,
    /// not to wait for another call or its lock: those that end, pause or resize the session wait for it.
    struct Notice {
        uint32_t size = sizeof(Notice);
        uint32_t flags = 0;
        void* context = nullptr;
        void (*function)(void* context) = nullptr;
    };

    uint32_t size = sizeof(EncodeH264SessionRequest);
    uint32_t flags = 0;
    EncodeH264Codec codec = EncodeH264Codec::Plain;
    uint32_t reserved12 = 0;
    void* stream = nullptr;  ///< `EncodeH264Stream` or `EncodeH264LayerStream`
    uint64_t reserved24 = 0;
    Notice* notice = nullptr;
};
static_assert(sizeof(EncodeH264SessionRequest) == 40 && offsetof(EncodeH264SessionRequest, notice) == 32 &&
              sizeof(EncodeH264SessionRequest::Notice) == 24);

/// A session with other pictures. Its outputs stay until they are released and their numbers go on, but its
/// settings have their first values again. A change to what it can't code leaves it as it is. One that lacks
/// memory or the host's help ends the stream until another change succeeds, such as one to what it was.
struct EncodeH264Change {
    uint32_t size = sizeof(EncodeH264Change);
    uint32_t flags = 0;
    EncodeH264Codec codec = EncodeH264Codec::Plain;  ///< the session's own
    uint32_t reserved12 = 0;
    void* stream = nullptr;  ///< `EncodeH264StreamChange` or `EncodeH264LayerStreamChange`
};
static_assert(sizeof(EncodeH264Change) == 24);

struct EncodeH264StreamChange {
    enum Flags : uint32_t { kHasReferences = 1, kHasLongTerm = 2, kHasInstances = 4 };

    uint32_t size = sizeof(EncodeH264StreamChange);
    uint32_t flags = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t profile = 77;
    uint32_t level = 40;
    uint32_t rateNumerator = 30;
    uint32_t rateDenominator = 1;
    uint32_t hasOldLayers = 0;  ///< before version 4
    uint32_t usage = 5;
    uint32_t codesFields = 0;
    uint32_t references = 0;
    uint32_t keepsLongTerm = 0;
    uint32_t longTermCount = 0;
    uint32_t isSingleInstance = 0;
};
static_assert(sizeof(EncodeH264StreamChange) == 60);

struct EncodeH264LayerStreamChange {
    enum Flags : uint32_t { kHasReferences = 1, kHasLayers = 2, kHasLongTerm = 4 };

    uint32_t size = sizeof(EncodeH264LayerStreamChange);
    uint32_t flags = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t profile = 77;
    uint32_t level = 40;
    uint32_t rateNumerator = 30;
    uint32_t rateDenominator = 1;
    uint32_t codesFields = 0;
    uint32_t layerMode = 0;
    std::array<uint32_t, 2> layerWords{};
    uint32_t usage = 5;
    uint32_t references = 0;
    uint32_t layers = 4;
    uint32_t keepsLongTerm = 0;
    uint32_t longTermCount = 0;
};
static_assert(sizeof(EncodeH264LayerStreamChange) == 68);

/// How a picture is to be coded. Most fields are 1 or 0.
struct EncodeH264Picture {
    enum Flags : uint32_t {
        kHasFurtherHeaders = 1,
        kHasOption = 2,
        kHasEnd = 4,
        kHasOtherEnd = 8,
        kHasLongTerm = 16,
        kHasReferenceUse = 32,
        kHasInputUse = 64,
        kHasDirect = 128,
        kHasRefresh = 256,
    };
    enum Structure : uint32_t { kFrame = 1, kTopField = 2, kBottomField = 3 };
    /// Disposable: no other picture refers to it. There are none in a wave of refreshed columns, nor in
    /// layers that others need. With layers an IDR picture waits until their pattern begins again, seven
    /// pictures at most.
    enum Type : uint32_t { kAutomatic = 0, kDisposable = 1, kIdr = 2, kI = 3, kP = 4, kB = 5 };

    uint32_t size = sizeof(EncodeH264Picture);
    uint32_t flags = 0;
    uint32_t insertsHeaders = 0;  ///< the parameter sets; IDR pictures always have them
    uint32_t structure = kFrame;  ///< of fields, the surface holds the whole frame
    uint32_t type = kAutomatic;
    uint32_t insertsFurtherHeaders = 0;
    uint32_t option = 0;
    /// No picture comes after it. It may lack an input surface, but not with layers: there nothing waits.
    uint32_t ends = 0;
    uint32_t endsToo = 0;
    uint32_t limitsReferences = 0;
    /// With `limitsReferences` the picture refers to none but these kept ones, a bit for each. So
    /// applications go on from what their viewers have reported, however many pictures were lost since. Where
    /// `EncodeH264PictureSettings::idrPeriod` isn't 0, IDR pictures come that end all that is kept.
    uint32_t allowedLongTerm = 0;
    /// With layers only pictures of the lowest one can be kept: each second, fourth or eighth.
    uint32_t isKept = 0;
    uint32_t keptAs = 0;
    uint32_t firstReferenceUse = 0;
    uint32_t secondReferenceUse = 0;
    uint32_t mayKeepInput = 0;  ///< the application leaves the surface alone until the picture is coded
    /// The picture is coded by itself, as if it came behind an IDR picture, and refers to the application's
    /// own surfaces. No known GPU can do that.
    uint32_t isDirect = 0;
    /// A wave of refreshed columns begins. Refused where `EncodeH264Abilities` lack `kHasSecondRefresh`;
    /// waves that begin by themselves are a setting.
    uint32_t refreshes = 0;
};
static_assert(sizeof(EncodeH264Picture) == 72 && offsetof(EncodeH264Picture, allowedLongTerm) == 40 &&
              offsetof(EncodeH264Picture, mayKeepInput) == 60);

/// A byte for each macroblock, row by row: its quantiser, or what is added to that of the picture.
struct EncodeH264Map {
    enum Kind : uint32_t { kQuantizers = 1, kOffsets = 2 };

    uint32_t size = sizeof(EncodeH264Map);
    uint32_t flags = 0;
    uint32_t bytes = 0;
    uint32_t kind = kQuantizers;
    const void* values = nullptr;
};
static_assert(sizeof(EncodeH264Map) == 24);

/// A coded picture. Those that `GetOutputs` fills lie one after the other, each as far on as its size tells.
struct EncodeH264Output {
    enum Flags : uint32_t { kHasStatistics = 1, kWantsPicture = 2, kWantsRegion = 4 };
    enum Status : uint32_t {
        kReady = 1,
        kLost = 2,   ///< there are no data, and an IDR picture comes next
        kLater = 3,  ///< it will be listed again
    };

    /// What it was coded as.
    struct Picture {
        enum PictureFlags : uint32_t { kHasMask = 8 };

        uint32_t size = sizeof(Picture);
        uint32_t flags = 0;
        uint32_t type = 0;  ///< 0 IDR, 1 I, 2 P, 3 B
        uint32_t pictureFlags = 0;
        uint32_t longTermMask = 0;
        uint32_t longTermIndex = 0;
    };

    /// Further data of the picture, which lie elsewhere.
    struct Region {
        uint32_t size = sizeof(Region);
        uint32_t flags = 0;
        const std::byte* data = nullptr;
        uint32_t bytes = 0;
        uint32_t reserved20 = 0;
    };

    uint32_t size = sizeof(EncodeH264Output);
    uint32_t flags = 0;
    uint32_t number = 0;  ///< what `Encode` answered. With B frames the order of numbers is that of time
    uint32_t status = 0;
    const std::byte* data = nullptr;
    uint32_t bytes = 0;
    std::array<uint32_t, 2> statistics{};
    uint32_t reserved36 = 0;
    Picture* picture = nullptr;  ///< the application's, with `kWantsPicture`
    Region* region = nullptr;    ///< the same, with `kWantsRegion`
};
static_assert(sizeof(EncodeH264Output) == 56 && offsetof(EncodeH264Output, picture) == 40 &&
              sizeof(EncodeH264Output::Picture) == 24 && sizeof(EncodeH264Output::Region) == 24);

}  // namespace mmd
