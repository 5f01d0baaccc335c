#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <span>

#include "addressing/bit_row.h"

// This library computes how a GPU lays surfaces out in memory: padded sizes, alignments, tile parameters and
// element addresses. It calls nothing else of the system, has no global state and takes memory only through
// its creator's callbacks. Objects don't change after creation, so any number of threads may use one at once.
//
// Words of this folder:
// - Element: what layouts count and address, a pixel or a compressed block of pixels.
// - Pipe, bank: the GPU reaches its memory through several pipes (channels) at once, each with several banks.
//   Addresses move on to the next pipe after a pipe interleave, which is 256 bytes or more.
// - Tile mode: a layout of engines 6, 8 and 10. Micro tiles of 8 x 8 elements follow each other, or are
//   spread over all pipes and banks as parts of macro tiles.
// - Bank and pipe swizzle: where a surface begins, so that surfaces don't wait for the same bank or pipe.
// - Swizzle mode: a layout of engine 13. Blocks of 256 bytes to 1 MiB follow each other, and a pattern of
//   XORs scatters the elements in a block.
// - Metadata: a small buffer beside a surface, with which the GPU compresses or clears it.

namespace mmd {

/// The library's answer to a request. Callers know the numbers; 2 isn't used.
enum class AddressingStatus : uint32_t {
    Success = 0,
    Failure = 1,  ///< no library object could be made; also if a stereo surface has no address equation
    InvalidParameter = 3,
    NotSupported = 4,         ///< by this GPU's engine
    UnsupportedMipCount = 5,  ///< metadata has no addresses for surfaces with several mip levels
    SizeMismatch = 6,         ///< a record's `size` isn't what this library expects
    InvalidRegisters = 7,     ///< the register values given at creation make no valid configuration
};

/// The single argument of both memory callbacks. Allocating reads `byteCount`, releasing reads `memory`.
struct AddressingMemRequest {
    uint64_t byteCount = 0;
    void* memory = nullptr;
    uint64_t clientHandle = 0;  ///< SurfaceAddressingClient::handle
};

using AddressingAllocCallback = void* (*)(const AddressingMemRequest&);
using AddressingFreeCallback = void (*)(const AddressingMemRequest&);

/// The memory callbacks of the library's creator. Both are required.
struct SurfaceAddressingClient {
    AddressingAllocCallback allocate = nullptr;
    AddressingFreeCallback release = nullptr;
    uint64_t handle = 0;  ///< any value; passed back in every request
};

/// What the creator of a library object may change about its answers.
struct SurfaceAddressingOptions {
    bool plainCubes = false;    ///< cube maps get a power of two of slices only with the flag `cubeAsArray`
    bool checkSizes = false;    ///< refuse create and layout records whose `size` is wrong
    bool useTileIndex = false;  ///< a layout request's `tileIndex` sets its tile mode and parameters
    bool combinedSwizzle = false;   ///< in requests, `bankSwizzle` holds both the bank and the pipe swizzle
    bool reportNextLevel = false;   ///< fill in SurfaceLayoutOutput::nextLevelMicroTiled
    bool metaSizePerSlice = false;  ///< round up the depth metadata of each slice, not their sum
    bool keepThickModes = false;    ///< keep tiles of several slices even if they exceed a row of memory
};

/// The GPU that a library object is for: its identity and its registers for memory and tiling.
struct SurfaceAddressingCreateInput {
    uint32_t size = sizeof(SurfaceAddressingCreateInput);
    uint32_t engine = 0;    ///< generation of the graphics engine: 6, 8, 10 or 13
    uint32_t familyId = 0;  ///< GPU family, such as 110 or 143
    uint32_t revision = 0;  ///< of the chip within its family
    SurfaceAddressingClient client{};
    SurfaceAddressingOptions options{};
    uint32_t configWord = 0;  ///< register with pipes, pipe interleave and more; each engine reads other bits
    uint32_t bankCode = 0;    ///< 0, 1, 2: 4, 8, 16 banks in each memory rank
    uint32_t rankCode = 0;    ///< 0, 1: 1, 2 memory ranks
    const uint32_t* tileModeRegs = nullptr;   ///< engine 10: its table of tile modes
    uint32_t tileModeRegCount = 0;            ///< 0 means all 32
    const uint32_t* macroModeRegs = nullptr;  ///< families 120 to 135: their table of macro tiles
    uint32_t macroModeRegCount = 0;           ///< 0 means all 16
    uint32_t varBlockLog2 = 0;         ///< families 141, 142: wanted size of the variable block, 2^n bytes
    uint32_t minPitchAlignPixels = 0;  ///< for surfaces with `displayMinPitch`; rounded up to a power of two
};

/// How a block scatters its bytes: bit i of a byte's offset is the XOR of the coordinate bits `addr[i]`,
/// `xor1[i]` and `xor2[i]`, each from MakeAddressTerm, or 0 if absent. Unlike elsewhere, x counts bytes.
struct AddressEquation {
    static constexpr uint32_t kMaxBits = 20;

    uint8_t addr[kMaxBits] = {};
    uint8_t xor1[kMaxBits] = {};
    uint8_t xor2[kMaxBits] = {};
    uint32_t numBits = 0;  ///< bits of an offset; the arrays are 0 from there on
    uint32_t reserved = 0;

    bool operator==(const AddressEquation&) const = default;
};
static_assert(sizeof(AddressEquation) == 68);

/// The term of an AddressEquation for bit 0 to 31 of x, y or z. Its lowest bit is set, as 0 means no term.
constexpr uint8_t MakeAddressTerm(Axis axis, uint32_t bit) {
    return static_cast<uint8_t>(1 | static_cast<uint32_t>(axis) << 1 | bit << 3);
}

/// Layout rules of a GPU generation: TileModeAddressing for engines 6 to 10, SwizzledAddressing for 13.
class SurfaceAddressingLib {
public:
    virtual ~SurfaceAddressingLib() = default;
    SurfaceAddressingLib(const SurfaceAddressingLib&) = delete;
    SurfaceAddressingLib& operator=(const SurfaceAddressingLib&) = delete;

    /// Destroys the object and releases its memory through the client's callback.
    static void operator delete(SurfaceAddressingLib* library, std::destroying_delete_t);

    /// Classes of GPU families that follow the same rules. Later families have higher numbers.
    enum : uint32_t {
        kUnknownFamily = 0,  ///< of engine 6; its surfaces aren't laid out
        kFamily70 = 1,       ///< 70 to 75, engine 6
        kFamily81 = 2,       ///< 81 to 85, engine 6
        kEarlyEngine8 = 3,   ///< the first chips of engine 8
        kLateEngine8 = 4,
        kFamily110 = 5,  ///< engine 10, as the next two
        kFamily120 = 6,  ///< 120 and 125
        kFamily130 = 7,  ///< 130 and 135
        kFamily141 = 8,  ///< 141 and 142, engine 13
        kFamily143 = 9,  ///< 143 and 146, engine 13
    };
    uint32_t FamilyClass() const { return familyClass_; }

    /// The largest base alignment that any surface can need, in bytes.
    virtual uint64_t GetMaxBaseAlignment() const = 0;

    /// The address equations that layouts refer to by their index. Empty for engines 6 and 8.
    virtual std::span<const AddressEquation> GetEquationTable() const { return {}; }

protected:
    explicit SurfaceAddressingLib(const SurfaceAddressingCreateInput& input);

    /// Returns the family's class and stores what is special about the revision. Creation calls it first.
    virtual uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) = 0;

    /// Decodes the register values and builds the tables. Returns false if they make no valid configuration.
    virtual bool InitFromRegisters(const SurfaceAddressingCreateInput& input) = 0;

    SurfaceAddressingOptions options_;
    uint32_t minPitchAlign_ = 1;  ///< in elements, for surfaces that ask for it; a power of two

private:
    friend AddressingStatus CreateSurfaceAddressing(const SurfaceAddressingCreateInput& input,
                                                    struct SurfaceAddressingCreateOutput& output);

    SurfaceAddressingClient client_;
    uint32_t familyClass_ = kUnknownFamily;
};

struct SurfaceAddressingCreateOutput {
    uint32_t size = sizeof(SurfaceAddressingCreateOutput);
    std::unique_ptr<SurfaceAddressingLib> library;  ///< null on failure
    std::span<const AddressEquation> equations;     ///< the library's GetEquationTable
};

/// Makes the library object for a GPU. `output.library` is null for unknown engines, unknown families of
/// engines 10 and 13, missing callbacks, lack of memory, and bad registers or record sizes.
AddressingStatus CreateSurfaceAddressing(const SurfaceAddressingCreateInput& input,
                                         SurfaceAddressingCreateOutput& output);

/// Makes an `Engine` in the client's memory, which `operator delete` above releases. Null without memory.
template <class Engine>
std::unique_ptr<SurfaceAddressingLib> NewAddressingEngine(const SurfaceAddressingCreateInput& input) {
    const SurfaceAddressingClient& client = input.client;
    void* memory = client.allocate({.byteCount = sizeof(Engine), .clientHandle = client.handle});
    return std::unique_ptr<SurfaceAddressingLib>(memory ? ::new (memory) Engine(input) : nullptr);
}

}  // namespace mmd
