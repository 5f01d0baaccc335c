/*
 * Decodes a sampler descriptor. Modes and filter come from its own bits, while the scaler taps and
 * the address of the border colours come from the registers, and the colour itself from GPU
 * memory.
 */
#include "simulator/gpu/views/sampler.h"

namespace sim {
namespace {

constexpr uint32_t kBorderColors = 0xA020;  // address divided by 256, in two registers

// Accepts 0, 1, 2 and 6; the other codes of three bits have no `AddressMode`.
std::optional<AddressMode> ReadMode(uint32_t code) {
    if (code > 2 && AddressMode(code) != AddressMode::ClampToBorder) return std::nullopt;
    return AddressMode(code);
}

}  // namespace

std::optional<Sampler> ReadSampler(const Work& work, const RegisterFile& registers,
                                   std::span<const uint32_t, 4> descriptor) {
    const auto across = ReadMode(descriptor[0] & 7), down = ReadMode(descriptor[0] >> 3 & 7);
    const uint32_t filter = descriptor[2] >> 20 & 3;
    if (!across || !down || filter > 2) {
        work.Report(FaultKind::BadArgument, descriptor[0], "a sampler with an unknown mode or filter");
        return std::nullopt;
    }
    Sampler sampler{*across, *down, Filter(filter), {}, nullptr};
    // For other filters, `taps` stays null.
    if (sampler.filter == Filter::FourTaps) sampler.taps = registers.GetScalerTaps();
    const bool hasBorder = descriptor[3] >> 30 == 3;
    if (hasBorder) {
        const uint64_t table =
            (registers[kBorderColors] | uint64_t{registers[kBorderColors + 1] & 0xFF} << 32) << 8;
        // Each colour takes 16 bytes, so index 3 is at `table` + 48. If the load fails, `Resolve`
        // has already reported the fault.
        const auto color = work.Load<std::array<float, 4>>(table + 16 * (descriptor[3] & 0xFFF));
        if (!color) return std::nullopt;
        sampler.border = *color;
    }
    return sampler;
}

}  // namespace sim
