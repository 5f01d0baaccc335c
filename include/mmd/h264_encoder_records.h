#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// Encoding H.264 on the first generation of encode engines, with `EncoderInterface::FirstH264`
// (encoder_records.h says how commands are sent). To record a video, an application
//
// 1. exchanges versions; without that, the library takes it for an old application,
// 2. creates a session, and changes the settings that don't suit it (h264_encoder_settings.h),
// 3. sends `Control` with 1,
// 4. sends each picture with `Encode`: an `EncodeH264Picture` and an input surface, which it may overwrite
//    when the call returns. `Busy` means that it has to release outputs first,
// 5. takes the encoded pictures, one output for each. Their data, one after the other, are the stream,
// 6. sends a picture with `ends` set, again while that returns `Busy`, and takes the remaining outputs.
//
// Input surfaces are NV12, P010, or RGB with 32 bits per pixel: 8 or 10 bits for each colour, in any order
// but X8B8G8R8. They may be larger than the stream's pictures, which are their upper left part. RGB is
// converted to the colours that the stream signals (`EncodeH264Usability`). If the application sets none, the
// stream signals BT.601 for pictures up to 768 x 576 and BT.709 for larger ones. Width and height have to be
// even: the stream can't signal odd sizes, and players would show a column or a row more.
// Pictures on protected surfaces have protected references only in a stream for a wireless display
// (`EncodeH264Stream::isWireless`), from GPU family 120 on. In others, the simulated GPU encodes them as black.
//
// First settings of a session: the frame rate of its stream, a variable bit rate of 10 Mbit/s, and an IDR
// picture every 60 pictures. Sessions with temporal layers begin with a fixed quantiser, and without timing
// information in the stream.
//
// Records begin with their size in bytes, and with flags for those fields that only newer versions have: such
// a field is only valid if its flag is set.

namespace mmd {

/// The commands. Comments give the records at `input` and `output`; if none is named, it is an
/// `EncodeH264Number`.
enum class EncodeH264Command : uint32_t {
    ExchangeVersions = 1,  ///< in: the application's version, up to `kVersion`; out: the library's version
    // What the GPU can do: h264_encoder_abilities.h.
    CountCodecs = 2,    ///< out: number of `EncodeH264Codec`s; 0: the GPU has no such encoder
    ListCodecs = 3,     ///< in: entries that fit; out: `EncodeH264Items` with an array of numbers as `items`
    DescribeCodec = 4,  ///< in: `EncodeH264Codec`; out: `EncodeH264Place` of an `EncodeH264Abilities`
    Query = 25,         ///< in: `EncodeH264Query`; out: `EncodeH264Place`

    /// In: `EncodeH264SessionRequest`; the handle is written to `EncodeCommand::session`.
    CreateSession = 5,
    DestroySession = 6,  ///< in: the handle itself instead of an address
    Control = 7,         ///< in: 1 before the first picture, so that clocks rise; 2 to 4 do nothing
    ChangeSession = 17,  ///< in: `EncodeH264Change`

    // Settings: h264_encoder_settings.h. Commands that read them take any `EncodeH264Number`, and write to
    // the record of an `EncodeH264Place`. Changes between the two fields of a frame may only apply from the
    // next frame on.
    SetParameters = 12,  ///< in: `EncodeH264Items` with records of `EncodeH264Items::Settings`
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

    /// In: `EncodeH264Items` with records of `EncodeH264Items::Part`; out: the picture's number.
    Encode = 13,
    // If the flag 1 is set in their input, the next two wait for an output, unless the engine has no picture
    // to encode.
    CountOutputs = 14,
    GetOutputs = 15,      ///< in: outputs that fit; out: `EncodeH264Items` with `EncodeH264Output`s
    ReleaseOutputs = 16,  ///< in: a picture's number: its data and those of earlier pictures become invalid

    // Encoding what a display shows: display_encoder_records.h.
    ExchangeDisplayVersions = 49,
    CreateDisplay = 50,   ///< in: `EncodeDisplayRequest`; the handle is written to `EncodeCommand::session`
    DestroyDisplay = 51,  ///< in: the handle itself instead of an address
    GetDisplaySettings = 52,  ///< in: an empty `EncodeH264Place`; out: that of an `EncodeDisplaySettings`
    SetDisplaySettings = 53,  ///< in: `EncodeDisplayChange`
    StartDisplay = 54,        ///< captures a picture, as an IDR picture; see display_encoder_records.h
    ControlDisplay = 55,      ///< passed on to the engine
    CountDisplayOutputs = 56,
    GetDisplayOutputs = 57,  ///< in: outputs that fit; out: `EncodeH264Items` with `EncodeDisplayOutput`s
    ReleaseDisplayOutputs = 58,
    DescribeDisplays = 59,    ///< out: `EncodeDisplayAbilities`
    MergeDisplayFormat = 60,  ///< in: a value whose lowest 20 bits are replaced by the display's format
};

/// A command with its records.
struct EncodeH264CommandRecord {
    EncodeCommand command{};
    void* input = nullptr;  ///< needed by all commands
    /// Needed by all commands but `CreateSession`, `CreateDisplay` and `MergeDisplayFormat`.
    void* output = nullptr;
};
static_assert(sizeof(EncodeH264CommandRecord) == 40 && offsetof(EncodeH264CommandRecord, input) == 24);

/// A number as input or output of a command.
struct EncodeH264Number {
    static constexpr uint32_t kVersion = 0x120000;  ///< the newest version that the library supports

    uint32_t size = sizeof(EncodeH264Number);
    uint32_t flags = 0;
    uint32_t value = 0;
    uint32_t reserved12 = 0;
    void* further = nullptr;  ///< for tools; else null
};
static_assert(sizeof(EncodeH264Number) == 24 && offsetof(EncodeH264Number, further) == 16);

/// Address of a record of the application's that the library fills in.
struct EncodeH264Place {
    uint32_t size = sizeof(EncodeH264Place);
    uint32_t flags = 0;
    void* record = nullptr;
};
static_assert(sizeof(EncodeH264Place) == 16);

/// A list of records.
struct EncodeH264Items {
    /// A record, and what it is: a `Part` or one of `Settings`.
    struct Item {
        uint32_t kind = 0;
        uint32_t reserved4 = 0;
        void* record = nullptr;
    };
    /// What `Encode` takes. Surfaces have no record: they come with the command, in the order of their items.
    enum Part : uint32_t {
        kPicture = 1,               ///< `EncodeH264Picture`
        kInputSurface = 2,          ///< the picture to encode
        kReconstructed = 5,         ///< surface that gets the picture as decoders will show it
        kMap = 6,                   ///< `EncodeH264Map`
        kFirstOfDirectPicture = 7,  ///< reference surfaces of a picture with `isDirect`
        kSecondOfDirectPicture = 8
    };
    /// What `SetParameters` takes: records of h264_encoder_settings.h.
    enum Settings : uint32_t {
        kPictureSettings = 1,
        kRateSettings = 2,
        kSearchSettings = 3,
        kSecondSearchSettings = 4,
        kUsability = 5,
        kBufferTiming = 6,
        kPictureTiming = 7,
        kRegion = 8,
        kSwitch = 9,  ///< `EncodeH264EngineSettings`, as for `kWord`
        kLayerSettings = 10,
        kLayerRate = 11,
        kWord = 12
    };

    uint32_t size = sizeof(EncodeH264Items);
    uint32_t flags = 0;
    uint32_t count = 0;  ///< number of `items`
    uint32_t reserved12 = 0;
    void* items = nullptr;    ///< array of `Item`, if the command doesn't say otherwise
    void* further = nullptr;  ///< for tools; else null
    uint64_t reserved32 = 0;
};
static_assert(sizeof(EncodeH264Items) == 40 && offsetof(EncodeH264Items, items) == 16 &&
              sizeof(EncodeH264Items::Item) == 16);

/// Kinds of streams.
enum class EncodeH264Codec : uint32_t {
    Plain = 1,       ///< `EncodeH264Stream`
    Entropy = 2,     ///< can be described, but sessions can't be created
    WithLayers = 3,  ///< `EncodeH264LayerStream`: with temporal layers
};

/// The stream of a session.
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
    uint32_t width = 0;  ///< pixels; at least 64, as the height; `EncodeH264Abilities` has the limits
    uint32_t height = 0;
    uint32_t profile = 77;  ///< profile_idc: 66, 77 or 100
    uint32_t level = 40;    ///< 10 times the level; limits size and references, but not bit rates
    uint32_t reserved24 = 0;
    uint32_t rateNumerator = 30;  ///< pictures in `rateDenominator` seconds
    uint32_t rateDenominator = 1;
    uint32_t hasOldLayers = 0;      ///< temporal layers of versions before 4
    uint32_t usage = 5;             ///< 1, 5 or 10: fast, medium, best quality
    uint32_t latency = 0;           ///< 2: low: the stream tells players to show each picture at once
    uint32_t codesFields = 0;       ///< 1: each picture is a field; size and rate are those of frames
    uint32_t references = 0;        ///< reference pictures; 0: as many as the settings need
    uint32_t keepsLongTerm = 0;     ///< 1: there are long-term references
    uint32_t longTermCount = 0;     ///< number of long-term references
    uint32_t isSingleInstance = 0;  ///< 1: only one of the engine's two instances encodes the session
    /// 1: the stream is for a wireless display, and has little delay; ignored on Direct3D 9.
    uint32_t isWireless = 0;
    std::array<uint32_t, 4> auxiliary{};  ///< passed on to the engine, as `auxiliaryWord`
    uint32_t auxiliaryWord = 0;
};
static_assert(sizeof(EncodeH264Stream) == 92 && offsetof(EncodeH264Stream, usage) == 40 &&
              offsetof(EncodeH264Stream, isWireless) == 68);

/// A stream with temporal layers, of which players can drop the upper ones. Fields that `EncodeH264Stream`
/// has, too, mean the same.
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
    uint32_t layerMode = 0;  ///< passed on to the engine, as `layerWords`
    std::array<uint32_t, 2> layerWords{};
    uint32_t usage = 5;
    uint32_t latency = 0;
    uint32_t references = 0;
    /// Most layers; the session begins with one (`EncodeH264LayerSettings::highestLayer`).
    uint32_t layers = 4;
    uint32_t keepsLongTerm = 0;
    uint32_t longTermCount = 0;
};
static_assert(sizeof(EncodeH264LayerStream) == 76 && offsetof(EncodeH264LayerStream, usage) == 52);

/// Argument of `CreateSession`.
struct EncodeH264SessionRequest {
    enum Flags : uint32_t { kHasNotice = 1 };
    /// Called on a thread of the library's whenever a picture is encoded. Commands that end, pause or resize
    /// the session wait for the function to return, so it must only wake the thread that takes outputs: it
    /// mustn't wait for other commands, or for a lock that their callers hold.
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
    void* stream = nullptr;  ///< `EncodeH264Stream` or `EncodeH264LayerStream`, as `codec` says
    uint64_t reserved24 = 0;
    Notice* notice = nullptr;  ///< with `kHasNotice`; else the application polls with `CountOutputs`
};
static_assert(sizeof(EncodeH264SessionRequest) == 40 && offsetof(EncodeH264SessionRequest, notice) == 32 &&
              sizeof(EncodeH264SessionRequest::Notice) == 24);

/// Argument of `ChangeSession`: the session continues with other pictures. Outputs stay until they are
/// released, and numbers go on, but all settings have their first values again. If the engine can't encode
/// the new stream, the session stays as it was. If memory or the host's help is missing, no picture can be
/// encoded until another change succeeds, such as one back to the old stream.
struct EncodeH264Change {
    uint32_t size = sizeof(EncodeH264Change);
    uint32_t flags = 0;
    EncodeH264Codec codec = EncodeH264Codec::Plain;  ///< must be the session's own
    uint32_t reserved12 = 0;
    void* stream = nullptr;  ///< `EncodeH264StreamChange` or `EncodeH264LayerStreamChange`
};
static_assert(sizeof(EncodeH264Change) == 24);

/// The new stream of a session. Fields mean the same as in `EncodeH264Stream`.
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

/// The new stream of a session with temporal layers. Fields mean the same as in `EncodeH264LayerStream`.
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

/// How a picture is encoded. Most fields are 1 for yes and 0 for no.
struct EncodeH264Picture {
    /// Which fields are valid besides those without a flag.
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
    /// Types that the application can ask for. Disposable: no other picture refers to this one. That isn't
    /// possible during an intra refresh, and in temporal layers that others need. With layers, an IDR picture
    /// waits until the pattern of layers begins again, for up to seven pictures.
    enum Type : uint32_t { kAutomatic = 0, kDisposable = 1, kIdr = 2, kI = 3, kP = 4, kB = 5 };

    uint32_t size = sizeof(EncodeH264Picture);
    uint32_t flags = 0;
    uint32_t insertsHeaders = 0;  ///< 1: SPS and PPS come before the picture; IDR pictures always have them
    uint32_t structure = kFrame;  ///< a `Structure`; of a field, the surface holds the whole frame
    uint32_t type = kAutomatic;   ///< a `Type`
    uint32_t insertsFurtherHeaders = 0;  ///< passed on to the engine, as `option`
    uint32_t option = 0;
    /// 1: the last picture. It may come without an input surface, except in streams with layers, where no
    /// picture is pending.
    uint32_t ends = 0;
    uint32_t endsToo = 0;           ///< the same, by another flag
    uint32_t limitsReferences = 0;  ///< 1: `allowedLongTerm` is valid
    /// A bit for each long-term reference. The picture refers to these only: so an application goes on from a
    /// picture that its viewers have reported, however many were lost since. If
    /// `EncodeH264PictureSettings::idrPeriod` isn't 0, IDR pictures come that end all long-term references.
    uint32_t allowedLongTerm = 0;
    /// 1: the picture becomes a long-term reference. With layers that is only possible in the lowest one:
    /// every second, fourth or eighth picture.
    uint32_t isKept = 0;
    uint32_t keptAs = 0;             ///< number of that reference
    uint32_t firstReferenceUse = 0;  ///< passed on to the engine, as `secondReferenceUse`
    uint32_t secondReferenceUse = 0;
    /// 1: the application doesn't change the surface until the picture is encoded, so it needn't be copied.
    uint32_t mayKeepInput = 0;
    /// 1: the picture is encoded on its own, as if it came after an IDR picture, and refers to surfaces that
    /// the application sends with it. No known GPU supports that.
    uint32_t isDirect = 0;
    /// 1: an intra refresh begins. Refused if the GPU lacks `EncodeH264Abilities::kHasSecondRefresh`;
    /// periodic refreshes are a setting.
    uint32_t refreshes = 0;
};
static_assert(sizeof(EncodeH264Picture) == 72 && offsetof(EncodeH264Picture, allowedLongTerm) == 40 &&
              offsetof(EncodeH264Picture, mayKeepInput) == 60);

/// Quantisers of a picture: a byte for each macroblock, row by row.
struct EncodeH264Map {
    enum Kind : uint32_t {
        kQuantizers = 1,
        kOffsets = 2  ///< bytes are added to the picture's quantiser
    };

    uint32_t size = sizeof(EncodeH264Map);
    uint32_t flags = 0;
    uint32_t bytes = 0;
    uint32_t kind = kQuantizers;  ///< bytes are quantisers
    const void* values = nullptr;
};
static_assert(sizeof(EncodeH264Map) == 24);

/// An encoded picture. `GetOutputs` writes one after the other, each `size` bytes after the last.
struct EncodeH264Output {
    /// Which of the further fields are valid.
    enum Flags : uint32_t { kHasStatistics = 1, kWantsPicture = 2, kWantsRegion = 4 };
    enum Status : uint32_t {
        kReady = 1,
        kLost = 2,   ///< there are no data, and the next picture is an IDR picture
        kLater = 3,  ///< not ready yet: it will be listed again
    };

    /// How the picture was encoded.
    struct Picture {
        enum PictureFlags : uint32_t {
            kHasMask = 8  ///< `longTermMask` is valid
        };

        uint32_t size = sizeof(Picture);
        uint32_t flags = 0;
        uint32_t type = 0;  ///< 0 IDR, 1 I, 2 P, 3 B
        uint32_t pictureFlags = 0;
        uint32_t longTermMask = 0;   ///< long-term references that it refers to, a bit for each
        uint32_t longTermIndex = 0;  ///< number under which it became a long-term reference
    };

    /// Further data of the picture, in memory of their own.
    struct Region {
        uint32_t size = sizeof(Region);
        uint32_t flags = 0;
        const std::byte* data = nullptr;
        uint32_t bytes = 0;
        uint32_t reserved20 = 0;
    };

    uint32_t size = sizeof(EncodeH264Output);
    uint32_t flags = 0;
    /// What `Encode` returned. With B frames, numbers are in output order, not in that of the stream.
    uint32_t number = 0;
    uint32_t status = 0;              ///< a `Status`
    const std::byte* data = nullptr;  ///< valid until `ReleaseOutputs`
    uint32_t bytes = 0;
    std::array<uint32_t, 2> statistics{};  ///< values of the engine
    uint32_t reserved36 = 0;
    Picture* picture = nullptr;  ///< record of the application's, with `kWantsPicture`
    Region* region = nullptr;    ///< record of the application's, with `kWantsRegion`
};
static_assert(sizeof(EncodeH264Output) == 56 && offsetof(EncodeH264Output, picture) == 40 &&
              sizeof(EncodeH264Output::Picture) == 24 && sizeof(EncodeH264Output::Region) == 24);

}  // namespace mmd
