#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <ostream>
#include <random>

#include "addressing/tile_mode_addressing.h"

namespace mmd {

/// Callbacks with which the library takes its memory from the heap.
inline SurfaceAddressingClient HeapClient() {
    return {.allocate = [](const AddressingMemRequest& request) { return std::calloc(1, request.byteCount); },
            .release = [](const AddressingMemRequest& request) { std::free(request.memory); }};
}

/// Creates an addressing engine with tile modes; null if that fails.
inline std::unique_ptr<SurfaceAddressingLib> MakeEngine(SurfaceAddressingCreateInput input) {
    input.client = HeapClient();
    SurfaceAddressingCreateOutput output;
    CreateSurfaceAddressing(input, output);
    return std::move(output.library);
}

inline const TileModeAddressing& TileModes(const SurfaceAddressingLib& library) {
    return dynamic_cast<const TileModeAddressing&>(library);
}

/// Converts a layout to the description that element addresses are calculated from.
inline PixelSurface ToPixelSurface(const SurfaceLayoutOutput& layout) {
    return {.bpp = layout.bpp,
            .pitch = layout.pitch,
            .height = layout.height,
            .numSlices = layout.depth,
            .numSamples = layout.numSamples,
            .tileMode = layout.tileMode,
            .tileType = layout.tileType,
            .tileInfo = layout.tileInfo};
}

/// Small random numbers for configurations.
class Dice {
public:
    explicit Dice(uint32_t seed) : random_(seed) {}

    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() % limit); }
    uint32_t Between(uint32_t first, uint32_t last) { return first + Below(last - first + 1); }
    /// True once in so many calls, on average.
    bool Once(uint32_t in) { return Below(in) == 0; }

private:
    std::mt19937 random_;
};

using EnginePtr = std::unique_ptr<SurfaceAddressingLib>;

/// Engines with random register values. Engine 8 refuses some, which returns null.
EnginePtr RandomEngine6(Dice& dice);
EnginePtr RandomEngine8(Dice& dice);

/// Engine 10 with random tables, in which each kind of entry is at the index where the engine expects it.
EnginePtr RandomFamily110(Dice& dice);
EnginePtr RandomFamilies120To135(Dice& dice);

/// Engine 10 of family 130, with four pipes and eight banks.
inline EnginePtr MakeFamily130(const uint32_t (&tileModes)[32], const uint32_t (&macroModes)[16]) {
    return MakeEngine({.engine = 10,
                       .familyId = 130,
                       .revision = 90,
                       .configWord = 1 << 28,  // memory rows of 2 KiB
                       .bankCode = 1,
                       .tileModeRegs = tileModes,
                       .macroModeRegs = macroModes});
}

/// The number of a random pipe configuration, which says how pixels are distributed over the GPU's pipes.
uint32_t PickPipeConfig(Dice& dice);

/// With these two pipe configurations, some shapes of tiles have fewer addresses than elements. The library
/// lays such surfaces out, but refuses to address their elements.
inline bool MayLackAddresses(uint32_t pipeConfig) { return pipeConfig == 8 || pipeConfig == 15; }

/// An addressing engine, for tests that run on all of them.
struct EngineCase {
    const char* name = "";
    EnginePtr (*make)(Dice&) = nullptr;
};

inline void PrintTo(const EngineCase& engine, std::ostream* out) { *out << engine.name; }

constexpr EngineCase kEngineCases[] = {{"Engine6", RandomEngine6},
                                       {"Engine8", RandomEngine8},
                                       {"Family110", RandomFamily110},
                                       {"Families120To135", RandomFamilies120To135}};

}  // namespace mmd
