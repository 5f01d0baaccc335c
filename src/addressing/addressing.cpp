#include "addressing/addressing.h"

#include <algorithm>
#include <bit>

#include "addressing/engine10_addressing.h"
#include "addressing/engine10_macro_addressing.h"
#include "addressing/engine6_addressing.h"
#include "addressing/engine8_addressing.h"
#include "addressing/swizzled_addressing.h"

namespace mmd {
namespace {

/// Makes engine 10's object; families after 110 add a macro-tile table. Null for others or without memory.
std::unique_ptr<SurfaceAddressingLib> NewEngine10(const SurfaceAddressingCreateInput& input) {
    switch (input.familyId) {
        case 110: return NewAddressingEngine<AddressingE10>(input);
        case 120:
        case 125:
        case 130:
        case 135: return NewAddressingEngine<AddressingE10Macro>(input);
        default: return nullptr;
    }
}

/// Makes the object for a graphics engine. Null for unknown engines and families, or without memory.
std::unique_ptr<SurfaceAddressingLib> NewEngine(const SurfaceAddressingCreateInput& input) {
    switch (input.engine) {
        case 6: return NewAddressingEngine<AddressingE6>(input);
        case 8: return NewAddressingEngine<AddressingE8>(input);
        case 10: return NewEngine10(input);
        case 13: return NewSwizzledAddressing(input);
        default: return nullptr;
    }
}

}  // namespace

// The wanted pitch alignment is clamped, as std::bit_ceil has no answer for values near 2^32.
SurfaceAddressingLib::SurfaceAddressingLib(const SurfaceAddressingCreateInput& input)
    : options_(input.options),
      minPitchAlign_(std::bit_ceil(std::clamp(input.minPitchAlignPixels, 1u, 1u << 16))),
      client_(input.client) {}

void SurfaceAddressingLib::operator delete(SurfaceAddressingLib* library, std::destroying_delete_t) {
    // The callbacks are still needed once the destructor has run.
    const SurfaceAddressingClient client = library->client_;
    library->~SurfaceAddressingLib();
    client.release({.memory = library, .clientHandle = client.handle});
}

/// The object can decode the registers only once the family's class is known, so that is found first.
AddressingStatus CreateSurfaceAddressing(const SurfaceAddressingCreateInput& input,
                                         SurfaceAddressingCreateOutput& output) {
    output.library = nullptr;
    output.equations = {};
    if (input.options.checkSizes && (input.size != sizeof(input) || output.size != sizeof(output))) {
        return AddressingStatus::SizeMismatch;
    }
    if (!input.client.allocate || !input.client.release) return AddressingStatus::Failure;

    std::unique_ptr<SurfaceAddressingLib> library = NewEngine(input);
    if (!library) return AddressingStatus::Failure;
    library->familyClass_ = library->ClassifyFamily(input.familyId, input.revision);
    if (!library->InitFromRegisters(input)) return AddressingStatus::InvalidRegisters;

    output.equations = library->GetEquationTable();
    output.library = std::move(library);
    return AddressingStatus::Success;
}

}  // namespace mmd
