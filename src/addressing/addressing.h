#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <span>

#include "addressing/bit_row.h"

// The surface addressing library computes how a GPU lays surfaces out in memory: padded sizes, alignments,
// tile parameters, and where each element lies. It calls nothing else of the system, keeps no global state
// and takes memory only through the callbacks that its creator supplies. A library object doesn't change
// after creation, so any number of threads may ask it at once.

namespace mmd {

enum class AddressingStatus : uint32_t {
    Success = 0,
    Failure = 1,  ///< a callback is missing, no such engine or family, or no memory
    InvalidParameter = 3,
    NotSupported = 4,  ///< by this engine
    UnsupportedMipCount = 5,
    SizeMismatch = 6,      ///< a record has another size than this library expects
    InvalidRegisters = 7,  ///< the register values given at creation make no valid configuration
};

/// The single argument of both memory callbacks.
struct AddressingMemRequest {
    uint64_t byteCount = 0;     ///< to allocate
    void* memory = nullptr;     ///< to release
    uint64_t clientHandle = 0;  ///< as given at creation
};

using AddressingAllocCallback = void* (*)(const AddressingMemRequest&);
using AddressingFreeCallback = void (*)(const AddressingMemRequest&);

struct SurfaceAddressingClient {
    AddressingAllocCallback allocate = nullptr;
    AddressingFreeCallback release = nullptr;
    uint64_t handle = 0;  ///< handed back in every request
};

struct SurfaceAddressingOptions {
    bool plainCubes = false;        ///< pad a cube's slices to a power of two only when the surface asks
    bool checkSizes = false;        ///< compare the `size` of create and layout records
    bool useTileIndex = false;      ///< honour the tile index of layout requests
    bool combinedSwizzle = false;   ///< bank and pipe swizzle come as one tile swizzle
    bool reportNextLevel = false;   ///< tell whether the next mip level is micro-tiled
    bool metaSizePerSlice = false;  ///< round the metadata size of each slice, not of their sum
    bool keepThickModes = false;    ///< a thick tile mode stays even when its tiles exceed a memory row
};

struct SurfaceAddressingCreateInput {
    uint32_t size = sizeof(SurfaceAddressingCreateInput);
    uint32_t engine = 0;  ///< generation of the graphics engine: 6, 8, 10 or 13
    uint32_t familyId = 0;
    uint32_t revision = 0;
    SurfaceAddressingClient client{};
    SurfaceAddressingOptions options{};
    uint32_t configWord = 0;  ///< memory configuration register: pipes, interleave, row size and more
    uint32_t bankCode = 0;    ///< 4, 8 or 16 banks
    uint32_t rankCode = 0;    ///< 1 or 2 memory ranks
    const uint32_t* tileModeRegs = nullptr;
    uint32_t tileModeRegCount = 0;  ///< 0 means a full table
    const uint32_t* macroModeRegs = nullptr;
    uint32_t macroModeRegCount = 0;    ///< 0 means a full table
    uint32_t varBlockLog2 = 0;         ///< wanted size of the variable block
    uint32_t minPitchAlignPixels = 0;  ///< for surfaces that ask for it; rounded up to a power of two
};

/// How a block scatters its bytes, as callers read it: each address bit is the XOR of up to three coordinate
/// bits. x counts bytes. A term (see MakeAddressTerm) is 0 when absent.
struct AddressEquation {
    static constexpr uint32_t kMaxBits = 20;

    uint8_t addr[kMaxBits] = {};
    uint8_t xor1[kMaxBits] = {};
    uint8_t xor2[kMaxBits] = {};
    uint32_t numBits = 0;
    uint32_t reserved = 0;

    bool operator==(const AddressEquation&) const = default;
};
static_assert(sizeof(AddressEquation) == 68);

/// Names bit 0 to 31 of x, y or z in an AddressEquation.
constexpr uint8_t MakeAddressTerm(Axis axis, uint32_t bit) {
    return static_cast<uint8_t>(1 | static_cast<uint32_t>(axis) << 1 | bit << 3);
}

/// One GPU generation's rules for laying out surfaces.
class SurfaceAddressingLib {
public:
    virtual ~SurfaceAddressingLib() = default;
    SurfaceAddressingLib(const SurfaceAddressingLib&) = delete;
    SurfaceAddressingLib& operator=(const SurfaceAddressingLib&) = delete;

    /// Gives the memory back through the client's callback.
    static void operator delete(SurfaceAddressingLib* library, std::destroying_delete_t);

    /// The class of GPU families that the object was made for. Requests of class 0 are refused.
    uint32_t FamilyClass() const { return familyClass_; }

    /// The largest base alignment that any surface can need, in bytes.
    virtual uint64_t GetMaxBaseAlignment() const = 0;

    /// Empty for engines without equations. Lives as long as the object.
    virtual std::span<const AddressEquation> GetEquationTable() const { return {}; }

protected:
    explicit SurfaceAddressingLib(const SurfaceAddressingCreateInput& input);

    /// Finds the family class and notes the revision's peculiarities. Creation calls it first.
    virtual uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) = 0;

    /// Decodes the register values and builds the tables. False when they make no valid configuration.
    virtual bool InitFromRegisters(const SurfaceAddressingCreateInput& input) = 0;

    SurfaceAddressingOptions options_;
    uint32_t minPitchAlign_ = 1;  ///< in elements, for surfaces that ask for it; a power of two

private:
    friend AddressingStatus CreateSurfaceAddressing(const SurfaceAddressingCreateInput& input,
                                                    struct SurfaceAddressingCreateOutput& output);

    SurfaceAddressingClient client_;
    uint32_t familyClass_ = 0;
};

struct SurfaceAddressingCreateOutput {
    uint32_t size = sizeof(SurfaceAddressingCreateOutput);
    std::unique_ptr<SurfaceAddressingLib> library;  ///< null on failure
    std::span<const AddressEquation> equations;     ///< as GetEquationTable gives them
};

/// Makes the library object for a GPU. On failure the output holds none.
AddressingStatus CreateSurfaceAddressing(const SurfaceAddressingCreateInput& input,
                                         SurfaceAddressingCreateOutput& output);

/// What each engine's factory ends with: makes an `Engine`, derived from SurfaceAddressingLib, in memory of
/// the client. Null without memory.
template <class Engine>
std::unique_ptr<SurfaceAddressingLib> NewAddressingEngine(const SurfaceAddressingCreateInput& input) {
    const SurfaceAddressingClient& client = input.client;
    void* memory = client.allocate({.byteCount = sizeof(Engine), .clientHandle = client.handle});
    return std::unique_ptr<SurfaceAddressingLib>(memory ? ::new (memory) Engine(input) : nullptr);
}

}  // namespace mmd
