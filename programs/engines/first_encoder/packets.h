#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// What the first encode engine is sent in packets, and what it reports, for the library and the simulated
/// engine alike. Packets that settings come in: settings.h.
namespace programs::first_encoder {

enum PacketType : uint32_t {
    kStream = 0x1,  ///< begins the commands; a word: the engine's name for the session
    kGroup = 0x2,
    kSession = 0x1000001,
    kLayerKind = 0x1000002,
    kStreamKind = 0x1000003,
    kShortSession = 0x1000004,
    kMultiplex = 0x1000005,
    kEnd = 0x2000001,
    kPicture = 0x3000001,
    kDisplayPicture = 0x3000003,  ///< like `kPicture`, but the engine takes the display itself
    kControl = 0x3000004,
    kTools = 0x4000001,
    kPictureSettings = 0x4000002,
    kDisplaySettings = 0x4000003,
    kLayers = 0x4000004,
    kRates = 0x4000005,
    kRatesOfLayer = 0x4000006,  ///< behind `kRates`: which layer they are of, unless it is the first
    kSearch = 0x4000007,
    kSecondSearch = 0x4000008,
    kUsability = 0x4000009,
    kBufferTiming = 0x400000A,
    kPictureTiming = 0x400000B,
    kRegion = 0x400000C,
    kSwitches = 0x400000D,
    kReferences = 0x5000001,
    kScratch = 0x5000002,
    kSecondOutput = 0x5000003,
    kOutput = 0x5000004,
    kReports = 0x5000005,
    kReconstructed = 0x5000006,
    kFlush = 0x5000008,
    kClocks = 0x5000009,
    kMap = 0x500000A,
    kOptions = 0x500000C,
    kDirectReference = 0x500000D,
    kBand = 0x500000E,
    kSessionWord = 0x500000F,
    kExtraWord = 0x5000010,
};

struct Address {
    uint32_t high = 0, low = 0;
};

/// Begins a task.
struct Group {
    /// Settings, a start and an end are tasks of their own.
    enum Class : uint32_t { kStarts = 0, kEnds = 1, kSets = 2, kCodes = 3, kFlushes = 4, kOther = 5 };

    uint32_t end = 0;  ///< where the next one begins, in words
    uint32_t taskClass = kStarts;
    /// Of two pictures that are coded side by side, whether one needs the other: 1 the first, 2 the second.
    std::array<uint32_t, 2> dependencies{};
    uint32_t reportPlace = 0;
    uint32_t instance = 0;  ///< of the engine
};
static_assert(sizeof(Group) == 24 && offsetof(Group, reportPlace) == 16);

/// Of `kReferences`, which has no size, of `kOutput`, `kSecondOutput` and `kMap` in bytes, and of `kReports`
/// in records.
struct Buffer {
    Address address{};
    uint32_t size = 0;
};

struct Options {
    uint32_t reserved0 = 0;
    uint32_t reservesCache = 0;
};

/// One of the six levels that clocks can have.
struct Clocks {
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
    uint32_t engine = 0;
};

struct RatesOfLayer {
    uint32_t layer = 0;
    uint32_t quality = 0;
};

struct Session {
    uint32_t kind = 1;
    uint32_t profile = 0;
    uint32_t level = 0;
    uint32_t codesFields = 0;
    uint32_t width = 0;
    uint32_t height = 0;     ///< of a frame
    uint32_t lumaPitch = 0;  ///< of references, as is the next one
    uint32_t chromaPitch = 0;
    uint32_t eighthRows = 0;  ///< an eighth of a picture's rows, in whole macroblocks
    std::array<uint8_t, 2> tiling{};
    uint8_t reserved38 = 0;
    uint8_t isSingleInstance = 0;
    // Where a session wants black pictures behind its references.
    uint32_t regionBytes = 0;
    uint32_t blackLuma = 0;
    uint32_t blackChroma = 0;
    std::array<uint8_t, 4> auxiliary{};  ///< a mode, two switches and a percentage
};
static_assert(sizeof(Session) == 56 && offsetof(Session, eighthRows) == 32 &&
              offsetof(Session, isSingleInstance) == 39 && offsetof(Session, auxiliary) == 52);

struct StreamKind {
    uint32_t hasTables = 0;  ///< of a transport stream
    uint32_t kind = 1;       ///< 4: what goes to a display comes from applications
    uint32_t word = 0;       ///< of the application's
    std::array<uint32_t, 2> reserved12{};
    uint32_t hasDriverBuffer = 0;  ///< and `DriverAreas` come as `kScratch`
};

/// Stretches of the reference buffer for an engine that shares memory with the kernel-mode driver.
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

/// How a picture's type is told.
enum class PictureType : uint32_t { P = 0, B = 1, I = 2, Idr = 3, Disposable = 4 };
enum class Structure : uint32_t { Frame = 0, TopField = 1, BottomField = 2 };

/// How a reference list differs from the usual one.
struct ListChange {
    enum Kind : uint32_t { kEnd = 0, kShortTerm = 1, kLongTerm = 2 };

    uint32_t kind = kEnd;
    uint32_t value = 0;
};

/// Has decoders forget or keep a picture: a memory_management_control_operation of the standard.
struct Marking {
    enum Operation : uint32_t { kEnd = 0, kForget = 1, kLimitLongTerm = 4, kKeepThis = 6 };

    uint32_t operation = kEnd;
    uint32_t pictureDifference = 0;
    uint32_t longTermValue = 0;
};

/// A picture that another one refers to.
struct Reference {
    Structure structure{};
    PictureType type{};
    uint32_t frameNumber = 0;
    uint32_t order = 0;
    // Where it lies in the reference buffer.
    uint32_t luma = 0;
    uint32_t chroma = 0;
};
static_assert(sizeof(Reference) == 24);

struct Picture {
    enum Headers : uint32_t { kParameterSets = 1, kFurtherHeaders = 16 };

    uint32_t headers = 0;
    Structure structure{};
    uint32_t outputBytes = 0;  ///< that it may have
    uint32_t reserved12 = 0;
    uint32_t option = 0;  ///< of a display's picture a word of the application's, else of a single picture
    uint32_t ends = 0;    ///< no picture comes behind it
    uint32_t endsToo = 0;
    // The input. RGB has no chroma.
    Address luma{};
    Address chroma{};
    uint32_t chromaRow = 0;  ///< how many rows it lies behind luma
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint8_t layoutClass = 0;
    uint8_t tiling = 0;
    std::array<uint8_t, 2> referenceUse{};
    uint32_t packedLayout = 0;

    PictureType type{};
    uint32_t isIdr = 0;
    uint32_t idrId = 0;
    uint32_t marksBase = 0;
    uint32_t isReference = 0;
    uint32_t layer = 0;
    std::array<uint32_t, 3> reserved88{};
    std::array<ListChange, 4> list0{};
    std::array<Marking, 4> markings{};
    std::array<ListChange, 4> list1{};
    std::array<Reference, 3> references{};  ///< of the first list, none, of the second list
    // Where the engine is to keep it.
    uint32_t keptLuma = 0;
    uint32_t keptChroma = 0;
    uint32_t colocated = 0;
    std::array<uint32_t, 4> layerOffsets{};
    uint32_t number = 0;  ///< of all pictures since the start
    uint32_t frameNumber = 0;
    uint32_t order = 0;
    std::array<uint32_t, 4>
        remaining{};        ///< pictures to come of the rates' period: I, P, B and refreshing ones
    uint32_t isInWave = 0;  ///< of refreshed columns
    std::array<uint32_t, 9> reserved344{};
    uint32_t thirdReferenceUse = 0;
};
static_assert(sizeof(Picture) == 384 && offsetof(Picture, luma) == 28 &&
              offsetof(Picture, layoutClass) == 56 && offsetof(Picture, type) == 64 &&
              offsetof(Picture, list0) == 100 && offsetof(Picture, references) == 212 &&
              offsetof(Picture, keptLuma) == 284 && offsetof(Picture, remaining) == 324 &&
              offsetof(Picture, thirdReferenceUse) == 380);

/// Where the picture is to be written as decoders will see it.
struct Reconstructed {
    Address luma{};
    uint32_t chromaDistance = 0;
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
};
static_assert(sizeof(Reconstructed) == 20);

/// What a picture refers to that is coded by itself. Of the second surface the engine only needs luma.
struct DirectReference {
    Address luma{};
    uint32_t lumaPitch = 0;
    uint32_t chromaPitch = 0;
    uint32_t chromaDistance = 0;
    Address second{};
    std::array<uint32_t, 5> reserved28{};
};
static_assert(sizeof(DirectReference) == 48 && offsetof(DirectReference, second) == 20);

/// Columns of a picture that take nothing from earlier ones.
struct Band {
    uint32_t kind = 2;
    uint32_t first = 0;
    uint32_t count = 0;
};

/// What the buffer of reports begins with. Both count in the ring of records behind it.
struct ReportIndices {
    uint32_t read = 0;
    uint32_t written = 0;
};

/// What became of a task. Settings may add bytes behind it.
struct Report {
    enum Status : uint32_t { kNotExecuted = 0x10000001 };

    uint32_t status = 0;
    uint32_t hasPicture = 0;
    uint32_t reserved8 = 0;
    uint32_t start = 0;  ///< of the picture's data in the output
    uint32_t bytes = 0;
    uint32_t fillerBytes = 0;  ///< that keep the rate, which the library adds
    uint32_t instance = 0;
    std::array<uint32_t, 2> reserved28{};
    uint32_t unusedBytes = 0;  ///< at the end
    std::array<uint32_t, 5> reserved40{};
    PictureType type{};
    uint32_t reserved64 = 0;
    std::array<uint32_t, 4> lastParts{};  ///< eighths of their sizes
    uint32_t isInParts = 0;               ///< that end in zeros
    uint32_t flags = 0;
    uint32_t longTermMask = 0;
    uint32_t longTermIndex = 0;
    std::array<uint32_t, 2> statistics{};
    std::array<uint32_t, 11> reserved108{};
    uint32_t secondStart = 0;  ///< of further data
    uint32_t secondBytes = 0;
    std::array<uint32_t, 152> reserved160{};
};
static_assert(sizeof(Report) == 768 && offsetof(Report, type) == 60 && offsetof(Report, lastParts) == 68 &&
              offsetof(Report, statistics) == 100 && offsetof(Report, secondStart) == 152);

/// The same for a display's picture, which may have two outputs.
struct DisplayReport {
    struct Data {
        uint32_t start = 0;
        uint32_t bytes = 0;
    };

    uint32_t status = 0;
    uint32_t hasFirst = 0;
    uint32_t hasSecond = 0;
    Data first{};
    uint32_t fillerBytes = 0;
    uint32_t fault = 0;
    Data second{};
    uint32_t firstUnused = 0;
    uint32_t secondUnused = 0;
    std::array<uint32_t, 2> firstWord{};  ///< for the application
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
