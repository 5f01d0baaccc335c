#include <algorithm>
#include <string_view>

#include "addressing/family141_addressing.h"
#include "addressing/pattern_rules.h"

// Where families 141 and 142 put an element's metadata, with which the GPU compresses it. It has the order of
// the elements themselves, but lies on the pipe (memory channel) and belongs to the render back end (a unit
// that writes pixels) of its data. So some address bits come from the equations that choose these for the
// data. For each address bit, a BitRow has the coordinate bits whose XOR gives it.

namespace mmd {
namespace {

constexpr uint32_t kOrderBits = 27;  // as many as the largest surface needs
constexpr uint64_t kSampleLane = LowCoordBits(Axis::Sample, kBitsPerAxis);

/// Appends the sample's bits from `first` to before `end` as address bits.
void AppendSamples(BitRow& row, uint32_t first, uint32_t end) {
    for (uint32_t bit = first; bit < end; ++bit) row.Append(CoordBit(Axis::Sample, bit));
}

/// The row without the coordinate bits `coordBits`, and without address bits that have no others.
BitRow Without(const BitRow& row, uint64_t coordBits) {
    BitRow rest;
    for (const uint64_t set : row) {
        if (set & ~coordBits) rest.Append(set & ~coordBits);
    }
    return rest;
}

/// The bit for which an equation is solved: the lowest of the sample, or else the lowest of x, y and z.
uint64_t PivotOf(uint64_t set) {
    const uint64_t samples = set & kSampleLane;
    if (samples != 0) return samples & -samples;
    for (uint32_t bit = 0; bit < kBitsPerAxis; ++bit) {
        for (const Axis axis : {Axis::X, Axis::Y, Axis::Z}) {
            if (set & CoordBit(axis, bit)) return CoordBit(axis, bit);
        }
    }
    return 0;
}

/// XORs `equation` onto all sets of the row from index `first` on that contain its pivot, which then don't.
void Eliminate(BitRow& row, size_t first, uint64_t equation) {
    const uint64_t pivot = PivotOf(equation);
    for (size_t i = first; i < row.size(); ++i) {
        if (row[i] & pivot) row[i] ^= equation;
    }
}

}  // namespace

/// Puts a block's number into the address bits that are left for it, and reads it from there.
uint64_t Family141Addressing::MetaPattern::PlaceBlock(uint64_t block) const {
    const uint64_t inGap = block & ((uint64_t{1} << gapBits) - 1);
    return inGap << gapStart | block >> gapBits << row.size();
}

uint64_t Family141Addressing::MetaPattern::BlockAt(uint64_t address) const {
    const uint64_t inGap = address >> gapStart & ((uint64_t{1} << gapBits) - 1);
    return inGap | address >> row.size() << gapBits;
}

/// The coordinate bits whose XOR gives each bit of the pipe's number, found from the data's address bits.
BitRow Family141Addressing::MetaPipeEquations(MetadataKind kind, const SwizzledMetaSurface& surface) const {
    const SwizzleMode mode = Mode(surface.swizzleMode);
    const bool thick = HasThickMetadata(kind, surface);
    const bool isCompression = kind == MetadataKind::Compression;
    const bool isMask = kind == MetadataKind::Mask;
    const uint32_t elementLog2 =
        ElementLog2(isMask ? FragmentMaskBits(surface.samples, surface.fragments) : surface.bitsPerElement);
    const uint32_t fragmentsLog2 = isMask ? 0 : Log2(surface.fragments);
    const uint32_t pipes = MetaPipeBits(surface);

    BitRow data;
    uint32_t start = config_.interleave;
    if (isCompression) {
        // Thick depth order stays as in the data, all others become the standard one.
        const SwizzleType type = thick && mode.type == SwizzleType::Depth ? mode.type : SwizzleType::Standard;
        data = PlainSequence(type, thick, elementLog2, kOrderBits);
    } else {
        for (uint32_t i = 0; i < elementLog2; ++i) data.Append(0);
        AppendSamples(data, 0, fragmentsLog2);
        ExtendRow(data, "xy", fragmentsLog2 + 6);
        ExtendRow(data, "yx", kOrderBits);
        // 8 x 8 pixels share an entry, so their bits can't choose its pipe.
        const uint64_t inTile = BlockBits{3, 3, 3}.CoordBits() | kSampleLane;
        while (data[start] & inTile) ++start;
    }

    // Each pipe bit is XORed with a `partner` (thick blocks: with two). Partners are the bits after the last
    // pipe bit, in reverse order: pipe bits 8 and 9 have 11 and 10 (thick: 12 and 13, 10 and 11). Modes that
    // are spread within a block only have partners among its `ownBits`, which leave out fragments at its top.
    const uint32_t ownBits = BlockLog2(surface.swizzleMode) - (isCompression ? fragmentsLog2 : 0);
    const uint32_t reach = mode.withinBlock ? ownBits : kOrderBits;
    const uint32_t partners = !mode.spread ? 0 : thick ? 2 : 1;
    BitRow equations;
    for (uint32_t i = 0; i < pipes; ++i) {
        uint64_t equation = data[start + i];
        for (uint32_t k = 0; k < partners; ++k) {
            const uint32_t partner = start + pipes + partners * (pipes - i) - 1 - k;
            if (partner < reach) equation ^= data[partner];
        }
        if (mode.IsSpreadByPosition() && !thick && fragmentsLog2 == 0) {  // slices begin on different pipes
            equation ^= CoordBit(Axis::Z, pipes - 1 - i);
        }
        equations.Append(equation);
    }
    return equations;
}

/// The coordinate bits whose XOR gives each bit of a back end's number. The next back end follows after 16
/// pixels, or after 32 if each engine has only one.
BitRow Family141Addressing::BackendEquations() const {
    const uint32_t count = config_.engines + config_.backendsPerEngine;
    BitRow equations;
    for (uint32_t i = 0; i < count; ++i) equations.Append(0);
    uint32_t nextX = config_.backendsPerEngine != 0 ? 4 : 5;
    uint32_t nextY = nextX;
    uint32_t first = 0;
    // Two back ends (`config_` has logarithms) in each of several engines: the first bit has a third
    // coordinate bit, y5. That is how the GPU numbers them.
    if (config_.engines != 0 && config_.backendsPerEngine == 1) {
        equations[0] = CoordBit(Axis::X, 4) | CoordBit(Axis::Y, 4) | CoordBit(Axis::Y, 5);
        nextX = nextY = 5;
        first = 1;
    }
    // y and x bits alternate, up through the equations and down again. Two back ends of one engine
    // have y4^x4, four have y4^x5 and x4^y5, and eight of two engines have y4^x6, x4^y6 and y5^x5.
    for (uint32_t i = 0; i < 2 * (count - first); ++i) {
        const uint32_t at = i + first < count ? first + i : first + 2 * (count - first) - 1 - i;
        equations[at] ^= i % 2 == 0 ? CoordBit(Axis::Y, nextY++) : CoordBit(Axis::X, nextX++);
    }
    return equations;
}

/// Takes the plain order of coordinate bits, drops those that pipe and back end tell, and inserts these.
Family141Addressing::MetaPattern Family141Addressing::BuildMetaPattern(MetadataKind kind,
                                                                       const SwizzledMetaSurface& surface,
                                                                       const SwizzledMetaLayout& layout,
                                                                       uint32_t firstAxis) const {
    const bool isCompression = kind == MetadataKind::Compression;
    const bool thick = HasThickMetadata(kind, surface);
    const uint32_t fragmentsLog2 = isCompression ? Log2(surface.fragments) : 0;
    const uint32_t ownFragments = std::min(fragmentsLog2, config_.maxCompressedFragments);

    // The plain order, as far as one block reaches.
    BitRow order;
    if (!thick) AppendSamples(order, 0, ownFragments);
    const std::string_view cycle = isCompression && firstAxis != 0 ? "yxz" : "xyz";
    ExtendRow(order, cycle.substr(0, thick ? 3 : 2), kOrderBits);
    const uint64_t inBlock = layout.block.CoordBits() | kSampleLane;
    order = Without(order, ~inBlock | layout.compressed.CoordBits());

    // The address gets the bits of pipe and back end, too. Each of them makes a coordinate bit in `order`
    // superfluous, as that follows from the others: with the pipe bits x3^y3 and x4^y4, x3 y3 x4 y4 x5
    // becomes y3 y4 x5. Only equations that follow from earlier ones, and so become 0, add nothing.
    const BitRow pipes = MetaPipeEquations(kind, surface);
    BitRow unsolvedPipes = Without(pipes, ~inBlock);
    const BitRow backends = surface.backendAligned ? BackendEquations() : BitRow();
    BitRow unsolvedBackends = backends;
    for (size_t i = 0; i < backends.size(); ++i) {
        if (std::ranges::find(unsolvedPipes, backends[i]) != unsolvedPipes.end()) unsolvedBackends[i] = 0;
    }
    for (size_t i = 0; i < unsolvedPipes.size(); ++i) {
        const uint64_t equation = unsolvedPipes[i];
        if (equation == 0) continue;
        order = Without(order, PivotOf(equation));
        Eliminate(unsolvedPipes, i + 1, equation);
        Eliminate(unsolvedBackends, 0, equation);
    }
    BitRow inserted = pipes;
    for (size_t i = 0; i < unsolvedBackends.size(); ++i) {
        const uint64_t equation = unsolvedBackends[i];
        if (equation == 0) continue;
        inserted.Append(backends[i]);
        order = Without(order, PivotOf(equation));
        Eliminate(unsolvedBackends, i + 1, equation);
    }
    AppendSamples(inserted, ownFragments, fragmentsLog2);

    // The lowest address bits lie inside an entry. All count units of four bits.
    MetaPattern pattern;
    BitRow& row = pattern.row;
    for (int i = 0; i < (isCompression ? 1 : kind == MetadataKind::Depth ? 3 : 0); ++i) row.Append(0);
    for (const uint64_t set : order) row.Append(set);
    pattern.gapStart = static_cast<uint32_t>(row.size());
    while (row.size() < config_.interleave + 1) row.Append(0);
    pattern.gapBits = static_cast<uint32_t>(row.size()) - pattern.gapStart;
    for (size_t i = 0; i < inserted.size(); ++i) row.Insert(config_.interleave + 1 + i, inserted[i]);
    return pattern;
}

/// Finds the entry for an element: its block, which are counted row by row, and its place in the block.
SwizzledMetaAddress Family141Addressing::LocateMetadata(MetadataKind kind,
                                                        const SwizzledMetaAddressRequest& request,
                                                        const SwizzledMetaLayout& layout) const {
    const MetaPattern pattern = BuildMetaPattern(kind, request.surface, layout, request.firstAxis);
    const ElementCoord& at = request.element;
    const uint64_t block = (at.z >> layout.block.z) * layout.blocksPerSlice +
                           uint64_t{at.y >> layout.block.y} * (layout.pitch >> layout.block.x) +
                           (at.x >> layout.block.x);
    const uint64_t address = EvaluateRow(pattern.row, PackCoord(at)) | pattern.PlaceBlock(block);
    const uint64_t pipe = request.pipeBankXor & ((1u << MetaPipeBits(request.surface)) - 1);
    return {.offset = (address >> 1) ^ (pipe << config_.interleave),
            .bit = kind == MetadataKind::Mask ? static_cast<uint32_t>(address & 1) * 4 : 0};
}

/// Inverts LocateMetadata: takes the pipe and the block's number out of the address, then solves the pattern.
AddressingStatus Family141Addressing::ComputeDepthMetaCoord(const SwizzledMetaSurface& described,
                                                            uint64_t offset, uint32_t pipeBankXor,
                                                            ElementCoord& element) const {
    const SwizzledMetaSurface surface = Complete(described);
    AddressingStatus status = CheckMetaAddress(MetadataKind::Depth, surface, /*firstAxis=*/0);
    if (status != AddressingStatus::Success) return status;
    SwizzledMetaLayout layout;
    status = ComputeMetaInfo(MetadataKind::Depth, surface, layout);
    if (status != AddressingStatus::Success) return status;
    if (offset >= layout.totalSize) return AddressingStatus::InvalidParameter;

    const MetaPattern pattern = BuildMetaPattern(MetadataKind::Depth, surface, layout, /*firstAxis=*/0);
    const uint64_t pipe = pipeBankXor & ((1u << MetaPipeBits(surface)) - 1);
    const uint64_t address = (offset ^ (pipe << config_.interleave)) << 1;
    const uint64_t block = pattern.BlockAt(address);
    const uint64_t inSlice = block % layout.blocksPerSlice;
    const uint32_t blocksAcross = layout.pitch >> layout.block.x;
    const ElementCoord origin{.x = static_cast<uint32_t>(inSlice % blocksAcross) << layout.block.x,
                              .y = static_cast<uint32_t>(inSlice / blocksAcross) << layout.block.y,
                              .z = static_cast<uint32_t>(block / layout.blocksPerSlice)};

    // Address bits inside an entry, and those that number the block, have no equation.
    uint64_t inBlock = 0;
    for (size_t bit = 0; bit < pattern.row.size(); ++bit) {
        if (pattern.row[bit] != 0) inBlock |= uint64_t{1} << bit;
    }
    const uint64_t pixels = layout.block.CoordBits() & ~layout.compressed.CoordBits();
    const auto solved = SolveRow(pattern.row, address & inBlock, pixels, PackCoord(origin));
    if (!solved || origin.z >= layout.depth) return AddressingStatus::InvalidParameter;
    const ElementCoord within = UnpackCoord(*solved & pixels);
    element = {.x = origin.x + within.x, .y = origin.y + within.y, .z = origin.z};
    return AddressingStatus::Success;
}

}  // namespace mmd
