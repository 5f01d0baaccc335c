#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// The macroblocks of a picture. One that equals its prediction is skipped, one that continues the picture
/// from the left is coded as such, all others are stored as samples. So a wrong reference, order or frame
/// number spoils what decoders show.
struct H264Macroblocks {
    enum class Type : uint32_t { P = 0, B = 1, I = 2 };

    Type type = Type::I;
    uint32_t width = 0, height = 0;  // what lies behind these edges repeats them
    PictureMemory input, coded;
    std::array<PictureMemory, 2> references;  // those that the type needs
    /// Eighths of a row by which chroma is taken from below: a bottom field has 2 in a top one, a top field
    /// -2 in a bottom one.
    int32_t chromaShift = 0;
    bool isArithmetic = false;     // the slice has quantiser 0 then
    uint32_t arithmeticTable = 0;  // of B pictures always the first
    bool constrainedIntra = false;
    uint32_t freshFrom = 0, freshEnd = 0;  // columns that take nothing from other pictures
    /// When the output has no room for all samples, those macroblocks take their prediction that differ least
    /// from it. If even that is too much, what is left continues from the left, or is grey where a slice
    /// begins.
    size_t mostBytes = SIZE_MAX;
    uint32_t perSlice = UINT32_MAX;

    // `coded` gets what a decoder shows.

    /// Appends them to the header of a picture's only slice and closes the unit.
    void Write(BitWriter& out) const;
    /// Appends all slices, each a unit. `begin` writes a slice's header with the number of its first
    /// macroblock.
    void Write(ByteList& units, const std::function<void(BitWriter& out, uint32_t first)>& begin) const;

private:
    uint32_t Columns() const;
    uint32_t Rows() const;
    /// Spares macroblocks that differ in no sample by more than this where room gets short. False when that
    /// wasn't enough.
    bool WriteSlice(BitWriter& out, uint32_t first, uint32_t end, size_t most, int mayDiffer) const;
};

}  // namespace sim
