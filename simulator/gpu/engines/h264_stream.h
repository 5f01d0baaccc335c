#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// Encodes the macroblocks of a picture. Those that equal their prediction are skipped, those that continue
/// the samples on their left are coded so, and all others are stored as PCM samples. So a wrong reference,
/// order or frame number of the driver corrupts the decoded pictures, as on a real GPU.
struct H264Macroblocks {
    enum class Type : uint32_t { P = 0, B = 1, I = 2 };

    Type type = Type::I;
    uint32_t width = 0, height = 0;  // beyond, the edge samples are repeated
    PictureMemory input, coded;
    std::array<PictureMemory, 2> references;  // those that the type needs
    /// Vertical offset of chroma in the reference, in eighths of a row: 2 for a bottom field that refers to a
    /// top field, -2 for the opposite.
    int32_t chromaShift = 0;
    bool isArithmetic = false;     // CABAC; the slice's quantiser is then 0
    uint32_t arithmeticTable = 0;  // cabac_init_idc; always 0 in B pictures
    bool constrainedIntra = false;
    uint32_t freshFrom = 0, freshEnd = 0;  // columns that are intra-coded
    /// Limit of the output. If PCM samples need more, macroblocks that differ little from their prediction
    /// use that instead. If that isn't enough, the rest continues the samples on the left, or is grey at the
    /// start of a slice.
    size_t mostBytes = SIZE_MAX;
    uint32_t perSlice = UINT32_MAX;  // macroblocks

    /// Appends the macroblocks to the header of a picture's only slice, and ends the NAL unit. `coded` gets
    /// what a decoder shows.
    void Write(BitWriter& out) const;
    /// The same for a picture of several slices, each a NAL unit. `begin` writes a slice's header with the
    /// index of its first macroblock.
    void Write(ByteList& units, const std::function<void(BitWriter& out, uint32_t first)>& begin) const;

private:
    uint32_t Columns() const;
    uint32_t Rows() const;
    /// Writes the macroblocks from `first` to before `end`. If the output gets short, those that differ from
    /// their prediction by at most `mayDiffer` use it as it is. Returns false if `most` bytes weren't enough.
    bool WriteSlice(BitWriter& out, uint32_t first, uint32_t end, size_t most, int mayDiffer) const;
};

}  // namespace sim
