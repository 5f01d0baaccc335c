// How a plane becomes a colour target for draws. Each generation of descriptors has its own registers for
// that (`reg::target`).

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>

#include "gpu/binding_table.h"
#include "gpu/hw_surface.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/plane_rules.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

using namespace reg::target;

/// Writes the registers of one colour target. Callers name them by the numbers that they have for target 0.
class TargetWriter {
public:
    TargetWriter(PacketWriter& writer, uint32_t target) : writer_(writer), target_(target) {}

    void Set(uint32_t number, uint32_t value) const { SetRange(number, {value}); }
    /// Writes neighbouring registers with one packet.
    void SetRange(uint32_t first, std::initializer_list<uint32_t> values) const {
        // Each target has 15 registers from `kBase` on. Of the others, those of all targets lie side by side.
        constexpr uint32_t kBlock = 15;
        const bool inBlock = first >= kBase && first < kBase + kBlock;
        writer_.SetContextRegRange(first + target_ * (inBlock ? kBlock : 1), values);
    }
    void Clear(std::initializer_list<uint32_t> numbers) const {
        for (const uint32_t number : numbers) Set(number, 0);
    }

    /// Tells the host about an address that the next packet begins with, and for which target it is.
    void Announce(Relocation relocation) const {
        relocation.lowDword = 2;         // after the packet's header and the register's number
        relocation.lastValue = target_;  // where the host expects the target's number
        writer_.WriteRelocation(relocation);
    }
    /// Writes the plane's address, divided by 256, to two registers: `kBase` and `highNumber`. Each has a
    /// packet of three dwords, so the halves are dwords 2 and 5.
    void SetBase(const HwSurface& plane, uint32_t highNumber) const {
        const uint64_t address = plane.GetGpuAddress() >> 8;
        const auto low = static_cast<uint32_t>(address), high = static_cast<uint32_t>(address >> 32);
        Announce({.allocation = plane.allocation,
                  .lowValue = low,
                  .lowKind = field::kWrittenImage.low,
                  .highValue = high,
                  .highKind = field::kWrittenImage.high,
                  .highDword = 5});
        Set(kBase, low);
        Set(highNumber, high);
    }
    /// Clears a register that could hold the address of further data of the target, such as compression
    /// masks. `kind` is the field's code for the host.
    void ClearAddress(uint32_t number, uint32_t kind) const {
        Announce({.lowKind = kind});
        Set(number, 0);
    }

private:
    PacketWriter& writer_;
    const uint32_t target_;
};

constexpr uint32_t kMaskAddress = 55;  // the host's code for the address of a compression mask

constexpr uint32_t kMostElements = 1 << 14;  // largest width and height of a target

/// The rows that have memory, as many as a target can have: hosts may count the rows of all planes.
uint32_t RowsOf(const HwSurface& plane) { return std::clamp(plane.paddedHeight, 1u, kMostElements); }

/// Makes a plane a colour target of a GPU up to family 135. `pitch` counts elements of the target, and `info`
/// describes them (`DescribeTarget`).
void WriteTarget110(const TargetWriter& target, const HwSurface& plane, uint32_t pitch, uint32_t info) {
    const auto base = static_cast<uint32_t>(plane.GetGpuAddress() >> 8);
    // In units of 64 elements, rounded up.
    const auto tiles = static_cast<uint32_t>(DivideUp(pitch * RowsOf(plane), 64));
    constexpr uint32_t kWholeView = 0;
    target.Announce({.allocation = plane.allocation, .lowValue = base, .lowKind = field::kWrittenImage.low});
    target.SetRange(kBase, {base, pitch / 8 - 1, tiles - 1, kWholeView, info, plane.tileMode & 31});
    target.Announce({.lowKind = kMaskAddress});
    target.SetRange(kColorMask, {0, 0, 0, 0, 0, 0});  // no masks, and black where it is cleared
}

/// Height and width of a target, as its size register holds them.
uint32_t SizeWord(const HwSurface& plane, uint32_t pitch) { return (RowsOf(plane) - 1) | (pitch - 1) << 14; }

/// Makes a plane a colour target of family 141 or 142. The GPU expects 0x400.
void WriteTarget141(const TargetWriter& target, const HwSurface& plane, uint32_t pitch, uint32_t info) {
    target.SetBase(plane, kBaseHigh141);
    target.Set(kPitch141, pitch - 1);
    target.Set(kSize141, SizeWord(plane, pitch));
    target.Set(kView, 0);
    target.Set(kInfo, info);
    target.ClearAddress(kColorMask, kMaskAddress);
    target.Clear({kFragmentMask, kClearWord0, kClearWord1});
    target.Set(kAttributes, ((plane.swizzleMode & 31) | 0x400) << 18);
}

/// Makes a plane a colour target of a later GPU. Clears all of the target's own registers first; those of
/// other targets may already be set for the same draw. The GPU expects the numbers without a name.
void WriteTarget143(PacketWriter& writer, uint32_t index, const HwSurface& plane, uint32_t pitch,
                    uint32_t info) {
    constexpr uint32_t kHighAddress = 196, kFragmentMaskAddress = 197;  // the host's codes
    const TargetWriter target(writer, index);
    target.Clear({kSlice110, kColorMaskSlice, kFragmentMaskSlice, kBase, kBaseHigh143, kSize143, kView, kInfo,
                  kAttributes, kAttributes + 1, kColorMask, kColorMaskHigh, kFragmentMask, kFragmentMaskHigh,
                  kClearWord0, kClearWord1, kMetadata});
    target.SetBase(plane, kBaseHigh143);
    target.ClearAddress(kColorMaskHigh, kHighAddress);
    target.ClearAddress(kFragmentMaskHigh, kFragmentMaskAddress);
    target.ClearAddress(kMetadataHigh, kHighAddress);
    if (index == 0)  // an earlier draw may have had three targets
        for (const uint32_t next : {1, 2}) TargetWriter(writer, next).Set(kInfo, 0);
    target.Set(kSize143, SizeWord(plane, pitch));
    target.Set(kView, 0);
    target.Set(kInfo, info | 1 << 15);
    target.ClearAddress(kColorMask, kMaskAddress);
    target.Clear({kFragmentMask, kClearWord0, kClearWord1, kAttributes});
    target.Set(kAttributes143, (plane.swizzleMode & 31) << 14 | 0x9000000);

    writer.SetContextReg(0xA010, 0);
    writer.SetContextReg(0xA0D7, 1);
    writer.SetContextRegRange(0xA2FE, std::array<uint32_t, 16>{});
    writer.SetContextRegRange(0xA2F5, std::array<uint32_t, 2>{});
}

/// The kind of numbers that a target gets if the caller doesn't choose one. Targets with shorter components
/// get the floats' bytes, as normalised numbers.
NumberKind UsualNumber(HwFormat planeFormat, HwFormat targetFormat) {
    constexpr uint32_t kShortestFloatBits = 16;
    const bool isFloat =
        IsFloatFormat(planeFormat) && GetFormatComponentBits(targetFormat) >= kShortestFloatBits;
    return isFloat ? NumberKind::Float : NumberKind::UnsignedNormalized;
}

/// How a compute program writes a target: as an image.
ImageBinding WrittenImage(HwFormat format, NumberKind number, ChannelOrder order) {
    using enum ComponentSelect;
    // By `ChannelOrder`: `Rgba`, `Bgra` and `Single`.
    constexpr std::array<ComponentSelects, 3> kSelects{{kAllComponents, {Z, Y, X, W}, {Zero, X, X, X}}};
    return {.format = format,
            .number = number,
            .selects = kSelects[static_cast<size_t>(order)],
            .access = ImageAccess::Write};
}

}  // namespace

/// Compute programs have no colour targets: they get a writable image instead.
void HwSurface::BindRenderTarget(PacketWriter& writer, uint32_t target, HwFormat targetFormat,
                                 NumberKind number, ChannelOrder order) const {
    constexpr uint32_t kTargets = 8, kMostDwords = 130;
    if (target >= kTargets) return TraceFailure(TraceCategory::Surfaces);
    if (number == NumberKind::Unset) number = UsualNumber(format, targetFormat);
    if (writer.IsComputeStream())
        return BindImage(writer.Bindings(), target, WrittenImage(targetFormat, number, order));
    if (number == NumberKind::UnsignedScaled || number == NumberKind::SignedScaled) return;  // can't be drawn
    if (!writer.EnsureRoom(kMostDwords)) return;

    const uint32_t targetPitch = GetPitchInFormat(targetFormat);
    if (targetPitch - 1 >= kMostElements) return writer.Bindings().Refuse();
    const uint32_t info = DescribeTarget(targetFormat, number, order);
    switch (rules_.descriptors) {
        case DescriptorSet::From110: WriteTarget110({writer, target}, *this, targetPitch, info); break;
        case DescriptorSet::From141: WriteTarget141({writer, target}, *this, targetPitch, info); break;
        case DescriptorSet::From143: WriteTarget143(writer, target, *this, targetPitch, info); break;
    }
    const auto exportFormat = ExportFormat(targetFormat, number, order);
    if (!exportFormat) TraceFailure(TraceCategory::Surfaces);
    writer.Bindings().SetExportFormat(exportFormat.value_or(0), target);
}

}  // namespace mmd
