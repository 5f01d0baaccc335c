#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// The packets for the first encode engine, and its reports. The library and the simulated engine both use
/// these records. A submission is a row of packets, each with its size in bytes and its type before the
/// record. Records of settings are in settings.h.
namespace programs::first_encoder {

/// Types of packets. Each is followed by the record with the same name, if the comment says nothing else.
enum PacketType : uint32_t {
    kStream = 0x1,  ///< first packet of a submission; a value: the session's number at the engine
    kGroup = 0x2,   ///< first packet of each task
    kSession = 0x1000001,
    kLayerKind = 0x1000002,  ///< of streams with temporal layers; three values that the library passes on
    kStreamKind = 0x1000003,
    kShortSession = 0x1000004,  ///< instead of `kSession`; never sent
    kMultiplex = 0x1000005,
    kEnd = 0x2000001,  ///< the session ends
    kPicture = 0x3000001,
    kDisplayPicture = 0x3000003,  ///< like `kPicture`, but the engine captures the display itself
    kControl = 0x3000004,         ///< a command of a display's application
    kTools = 0x4000001,           ///< a value that only tools send
    kPictureSettings = 0x4000002,
    kDisplaySettings = 0x4000003,
    kLayers = 0x4000004,
    kRates = 0x4000005,
    kRatesOfLayer = 0x4000006,  ///< after `kRates`: the layer that they are for, if it isn't the first
    kSearch = 0x4000007,
    kSecondSearch = 0x4000008,
    kUsability = 0x4000009,
    kBufferTiming = 0x400000A,
    kPictureTiming = 0x400000B,
    kRegion = 0x400000C,
    kSwitches = 0x400000D,    ///< two values that the library passes on
    kReferences = 0x5000001,  ///< `Address` of the reference buffer
    kScratch = 0x5000002,     ///< areas of the engine in `kReferences`: 8 offsets, 8 sizes; or `DriverAreas`
    kSecondOutput = 0x5000003,  ///< `Buffer`, as the next two
    kOutput = 0x5000004,
    kReports = 0x5000005,
    kReconstructed = 0x5000006,
    kFlush = 0x5000008,   ///< an engine that has stopped executes tasks again
    kClocks = 0x5000009,  ///< six `Clocks`
    kMap = 0x500000A,     ///< `Buffer` with quantisers for the macroblocks
    kOptions = 0x500000C,
    kDirectReference = 0x500000D,
    kBand = 0x500000E,
    kSessionWord = 0x500000F,  ///< a value that the library passes on, as `kExtraWord`
    kExtraWord = 0x5000010,
};

/// A GPU address.
struct Address {
    uint32_t high = 0, low = 0;
};

/// The header of a task's packets.
struct Group {
    /// Kinds of tasks: starts, ends and settings of sessions, pictures, flushes, and what displays need.
    enum Class : uint32_t { kStarts = 0, kEnds = 1, kSets = 2, kCodes = 3, kFlushes = 4, kOther = 5 };

    uint32_t end = 0;  ///< end of the group, in 32-bit values from the start of the submission
    uint32_t taskClass = kStarts;
    /// For two pictures that are encoded at once, whether the second one refers to the first: in any way, and
    /// as a P picture in list 1. 0: no; if yes, 1 in the first picture's group and 2 in the second one's.
    std::array<uint32_t, 2> dependencies{};
    uint32_t reportPlace = 0;  ///< index of the task's report in the ring
    uint32_t instance = 0;     ///< engine instance that executes the task
};
static_assert(sizeof(Group) == 24 && offsetof(Group, reportPlace) == 16);

/// A buffer with its size: in bytes, that of `kReports` in reports.
struct Buffer {
    Address address{};
    uint32_t size = 0;
};

/// Options of a session.
struct Options {
    uint32_t reserved0 = 0;
    uint32_t reservesCache = 0;  ///< 1: a cache for virtual memory is reserved for the engine
};

/// One of six clock levels, in 10 kHz: the lowest clocks that suffice, and the requested one of the engine.
struct Clocks {
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
    uint32_t engine = 0;
};

/// The temporal layer of the rates before it. `quality` is always 0, as no engine has layers of quality.
struct RatesOfLayer {
    uint32_t layer = 0;
    uint32_t quality = 0;
};

/// The properties of a session that don't change.
struct Session {
    uint32_t kind = 1;
    uint32_t profile = 0;      ///< profile_idc
    uint32_t level = 0;        ///< level_idc
    uint32_t codesFields = 0;  ///< 1: each picture is a field
    uint32_t width = 0;
    uint32_t height = 0;     ///< of a frame
    uint32_t lumaPitch = 0;  ///< bytes; of the reference buffer, as is the next one
    uint32_t chromaPitch = 0;
    uint32_t eighthRows = 0;          ///< rows of a picture in whole macroblocks, divided by 8
    std::array<uint8_t, 2> tiling{};  ///< of the reference buffer; {0, 0}: linear
    uint8_t reserved38 = 0;
    uint8_t isSingleInstance = 0;  ///< 1: only one engine instance encodes the session
    // For sessions that want a black picture: the reference buffer has three regions of that size then, and
    // the picture is in the last one, at these offsets. Else 0.
    uint32_t regionBytes = 0;
    uint32_t blackLuma = 0;
    uint32_t blackChroma = 0;
    std::array<uint8_t, 4> auxiliary{};  ///< a mode, two switches and a percentage, passed on
};
static_assert(sizeof(Session) == 56 && offsetof(Session, eighthRows) == 32 &&
              offsetof(Session, isSingleInstance) == 39 && offsetof(Session, auxiliary) == 52);

/// For wireless displays.
struct StreamKind {
    uint32_t hasTables = 0;  ///< 1: the transport stream's tables come in `Multiplex`
    uint32_t kind = 1;       ///< 1: the engine captures the display; 4: it gets the application's pictures
    uint32_t word = 0;       ///< the application's, passed on
    std::array<uint32_t, 2> reserved12{};
    uint32_t hasDriverBuffer = 0;  ///< 1: `kScratch` has `DriverAreas`
};

/// Areas in the reference buffer, for an engine that shares memory with the kernel-mode driver.
struct DriverAreas {
    struct Area {
        uint32_t offset = 0;
        uint32_t bytes = 0;
    };

    std::array<Area, 2> first{};
    std::array<uint32_t, 4> reserved16{};
    std::array<Area, 2> last{};
    std::array<uint32_t, 4> reserved48{};
};
static_assert(sizeof(DriverAreas) == 64 && offsetof(DriverAreas, last) == 32);

/// Types of pictures, as the engine numbers them. No picture refers to a disposable one.
enum class PictureType : uint32_t { P = 0, B = 1, I = 2, Idr = 3, Disposable = 4 };
enum class Structure : uint32_t { Frame = 0, TopField = 1, BottomField = 2 };

/// An entry of ref_pic_list_modification. Lists of them end with `kEnd`.
struct ListChange {
    enum Kind : uint32_t { kEnd = 0, kShortTerm = 1, kLongTerm = 2 };

    uint32_t kind = kEnd;
    uint32_t value = 0;  ///< abs_diff_pic_num_minus1, or long_term_pic_num
};

/// A memory_management_control_operation. Lists of them end with `kEnd`.
struct Marking {
    /// Drop a short-term reference, set the number of long-term references, make this picture one.
    enum Operation : uint32_t { kEnd = 0, kForget = 1, kLimitLongTerm = 4, kKeepThis = 6 };

    uint32_t operation = kEnd;
    uint32_t pictureDifference = 0;  ///< difference_of_pic_nums_minus1, for `kForget`
    uint32_t longTermValue = 0;      ///< number of long-term references, or index of this one
};

/// A reference picture, with its offsets in the reference buffer.
struct Reference {
    Structure structure{};
    PictureType type{};
    uint32_t frameNumber = 0;  ///< frame_num
    uint32_t order = 0;        ///< picture order count (POC)
    uint32_t luma = 0;
    uint32_t chroma = 0;
};
static_assert(sizeof(Reference) == 24);

/// A picture to encode. Its input's planes are in the fields up to `packedLayout`.
struct Picture {
    /// SPS and PPS, and headers that only the engine knows.
    enum Headers : uint32_t { kParameterSets = 1, kFurtherHeaders = 16 };

    uint32_t headers = 0;  ///< `Headers` that come before the picture
    Structure structure{};
    uint32_t outputBytes = 0;  ///< size of the output area for the picture
    uint32_t reserved12 = 0;
    uint32_t option = 0;  ///< the application's, passed on
    uint32_t ends = 0;    ///< 1: the stream's last picture; the application has two flags for that
    uint32_t endsToo = 0;
    // RGB only has one plane.
    Address luma{};
    Address chroma{};
    uint32_t chromaRow = 0;  ///< rows from the start of luma to that of chroma
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint8_t layoutClass = 0;                ///< 2: tiled NV12
    uint8_t tiling = 0;                     ///< the engine's number of the tile mode; 0: linear
    std::array<uint8_t, 2> restrictions{};  ///< 1: uses one pipe only; offloads no macroblocks
    uint32_t packedLayout = 0;              ///< parameters of the tiling

    PictureType type{};
    uint32_t isIdr = 0;
    uint32_t idrId = 0;      ///< idr_pic_id
    uint32_t marksBase = 0;  ///< of layers of quality, as `layerOffsets`; never used
    uint32_t isReference = 0;
    uint32_t layer = 0;  ///< temporal layer
    std::array<uint32_t, 3> reserved88{};
    std::array<ListChange, 4> list0{};
    std::array<Marking, 4> markings{};
    std::array<ListChange, 4> list1{};
    /// [0] from list 0, [2] from list 1.
    std::array<Reference, 3> references{};
    // Offsets in the reference buffer for the reconstructed picture and its motion data.
    uint32_t keptLuma = 0;
    uint32_t keptChroma = 0;
    uint32_t colocated = 0;
    std::array<uint32_t, 4> layerOffsets{};
    uint32_t number = 0;  ///< pictures since the start of the session
    uint32_t frameNumber = 0;
    uint32_t order = 0;
    /// Pictures that rate control can expect in the present `Rates::period`: I, P, B, and P of an intra
    /// refresh.
    std::array<uint32_t, 4> remaining{};
    uint32_t isInIntraRefresh = 0;  ///< 1: the picture is part of a periodic intra refresh
    std::array<uint32_t, 9> reserved344{};
    uint32_t thirdReferenceUse = 0;  ///< 1: references are in protected memory
};
static_assert(sizeof(Picture) == 384 && offsetof(Picture, luma) == 28 &&
              offsetof(Picture, layoutClass) == 56 && offsetof(Picture, type) == 64 &&
              offsetof(Picture, list0) == 100 && offsetof(Picture, references) == 212 &&
              offsetof(Picture, keptLuma) == 284 && offsetof(Picture, remaining) == 324 &&
              offsetof(Picture, thirdReferenceUse) == 380);

/// A surface of the application's into which the engine writes the picture as decoders show it.
struct Reconstructed {
    Address luma{};
    uint32_t chromaDistance = 0;  ///< bytes from the start of luma to that of chroma
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
};
static_assert(sizeof(Reconstructed) == 20);

/// References of a picture outside of the stream's order: two surfaces, the second one with luma only.
struct DirectReference {
    Address luma{};
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t chromaDistance = 0;
    Address second{};
    std::array<uint32_t, 5> reserved28{};
};
static_assert(sizeof(DirectReference) == 48 && offsetof(DirectReference, second) == 20);

/// Columns of macroblocks that are intra coded, for an intra refresh. `kind` is always 2.
struct Band {
    uint32_t kind = 2;
    uint32_t first = 0;
    uint32_t count = 0;
};

/// What the buffer of reports begins with: indices of the oldest report that the library still uses, and of
/// the next one that the engine writes. The ring of reports follows.
struct ReportIndices {
    uint32_t read = 0;
    uint32_t written = 0;
};

/// The engine's report about a task, such as an encoded picture. Settings can make it longer.
struct Report {
    /// The engine has stopped before the task. Otherwise 0 is success, and 1 to 3 are too (`Output::Status`).
    enum Status : uint32_t { kNotExecuted = 0x10000001 };

    uint32_t status = 0;
    uint32_t hasPicture = 0;  ///< 1: the task has produced data
    uint32_t reserved8 = 0;
    uint32_t start = 0;        ///< offset of the data in the output area
    uint32_t bytes = 0;        ///< used bytes of the output area
    uint32_t fillerBytes = 0;  ///< last bytes that the library must turn into filler data
    uint32_t instance = 0;     ///< engine instance that has executed the task
    std::array<uint32_t, 2> reserved28{};
    uint32_t unusedBytes = 0;  ///< bytes at the end that aren't data
    std::array<uint32_t, 5> reserved40{};
    PictureType type{};
    uint32_t reserved64 = 0;
    /// The data consists of five parts if `isInParts` is set, and zeros after each don't belong to it. Sizes
    /// of the last four, in units of 8 bytes.
    std::array<uint32_t, 4> lastParts{};
    uint32_t isInParts = 0;
    uint32_t flags = 0;          ///< bits 0 to 2 are passed on; 4 and 5: the next two values are valid
    uint32_t longTermMask = 0;   ///< long-term references that the picture refers to, as bits
    uint32_t longTermIndex = 0;  ///< under which the picture became one itself
    std::array<uint32_t, 2> statistics{};  ///< passed on
    std::array<uint32_t, 11> reserved108{};
    uint32_t secondStart = 0;  ///< further data in the output area
    uint32_t secondBytes = 0;
    std::array<uint32_t, 152> reserved160{};
};
static_assert(sizeof(Report) == 768 && offsetof(Report, type) == 60 && offsetof(Report, lastParts) == 68 &&
              offsetof(Report, statistics) == 100 && offsetof(Report, secondStart) == 152);

/// The report about a display's picture, whose data can be in two outputs: see `EncodeDisplayRequest::Kind`.
struct DisplayReport {
    /// Offset and size of the data in the output.
    struct Data {
        uint32_t start = 0;
        uint32_t bytes = 0;
    };

    uint32_t status = 0;
    uint32_t hasFirst = 0;
    uint32_t hasSecond = 0;
    Data first{};
    uint32_t fillerBytes = 0;
    uint32_t fault = 0;  ///< 0: the task has succeeded
    Data second{};
    uint32_t firstUnused = 0;  ///< bytes at the end of `first` that aren't data
    uint32_t secondUnused = 0;
    std::array<uint32_t, 2> firstWord{};  ///< passed on to the application, as all that follows but the type
    std::array<uint32_t, 2> secondWord{};
    PictureType type{};
    std::array<uint32_t, 6> reserved64{};
    uint32_t flags = 0;
    std::array<uint32_t, 4> reserved92{};
    uint32_t firstStatistic = 0;
    uint32_t statisticsFlags = 0;
    std::array<uint32_t, 9> statistics{};
    std::array<uint32_t, 154> reserved152{};
};
static_assert(sizeof(DisplayReport) == 768 && offsetof(DisplayReport, second) == 28 &&
              offsetof(DisplayReport, firstWord) == 44 && offsetof(DisplayReport, type) == 60 &&
              offsetof(DisplayReport, firstStatistic) == 108);

}  // namespace programs::first_encoder
