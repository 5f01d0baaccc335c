#include "decode/codecs/av1_records.h"

#include <algorithm>

namespace mmd {
namespace {

constexpr size_t kSegments = HostAv1Parameters::kSegments;

/// Computes where each column or row of tiles begins, and where the last one ends, from their sizes.
void FillStarts(const std::array<uint16_t, 64>& sizes, size_t count, std::array<uint32_t, 65>& starts) {
    starts[0] = 0;
    for (size_t i = 0; i < std::min(count, sizes.size()); ++i) starts[i + 1] = starts[i] + sizes[i];
}

/// Returns the width with which the picture is coded. Super-resolution enlarges it by `denominator` / 8.
uint32_t GetCodedWidth(const HostAv1Parameters& host) {
    const uint32_t denominator = host.superResolution;
    if (!host.coding.superResolution || denominator == 0) return host.width;
    return static_cast<uint32_t>((uint64_t{host.width} * 8 + denominator / 2) / denominator);
}

/// Returns a bit for each lossless segment: its quantiser's index is 0, and no plane has a delta to that.
uint8_t FindLosslessSegments(const HostAv1Parameters& host) {
    const HostAv1Parameters::Quantization& quantization = host.quantization;
    const auto isZero = [](int8_t delta) { return delta == 0; };
    if (quantization.lumaDcDelta != 0 || !std::ranges::all_of(quantization.chromaDcDeltas, isZero) ||
        !std::ranges::all_of(quantization.chromaAcDeltas, isZero)) {
        return 0;
    }
    constexpr uint8_t kQuantizerFeature = 0;  // SEG_LVL_ALT_Q: a delta for the quantiser's index
    const HostAv1Parameters::Segmentation& segmentation = host.segmentation;
    uint8_t lossless = 0;
    for (size_t i = 0; i < kSegments; ++i) {
        const bool hasDelta =
            segmentation.control.enabled && (segmentation.masks[i] >> kQuantizerFeature & 1);
        const int index = quantization.base + (hasDelta ? segmentation.features[i][kQuantizerFeature] : 0);
        if (index <= 0) lossless |= static_cast<uint8_t>(1 << i);  // the standard limits the index to 0
    }
    return lossless;
}

/// Copies the segments' features, and derives three values from them that the application doesn't send:
/// SegIdPreSkip, LastActiveSegId and which segments are lossless.
void FillSegments(const HostAv1Parameters& host, Av1PictureRecord& record) {
    constexpr uint8_t kBeforeSkip = 0xE0;  // features 5 to 7: reference, skip and global motion
    const HostAv1Parameters::Segmentation& segmentation = host.segmentation;
    record.segmentMasks = segmentation.masks;
    record.segmentIdBeforeSkip = 0;
    record.lastSegment = 0;
    for (size_t i = 0; i < kSegments; ++i) {
        std::ranges::copy(segmentation.features[i], record.segmentFeatures[i].begin());
        if (segmentation.masks[i] & kBeforeSkip) record.segmentIdBeforeSkip = 1;
        if (segmentation.masks[i] != 0) record.lastSegment = static_cast<uint8_t>(i);
    }
    record.losslessSegments = FindLosslessSegments(host);
}

/// Copies the parameters of all filters: the loop filter, CDEF and the loop restoration.
void FillFilters(const HostAv1Parameters& host, Av1PictureRecord& record) {
    const HostAv1Parameters::LoopFilter& filter = host.loopFilter;
    record.filterLevels = filter.levels;
    record.sharpness = filter.sharpness;
    record.referenceDeltas = filter.referenceDeltas;
    record.modeDeltas = filter.modeDeltas;
    const auto pack = [](HostAv1Parameters::Cdef::Strength strength) {
        return static_cast<uint16_t>(strength.primary << 2 | strength.secondary);
    };
    record.cdefDamping = static_cast<uint8_t>(host.cdef.dampingMinus3 + 3);
    record.cdefBits = host.cdef.bits;
    std::ranges::transform(host.cdef.luma, record.cdefLuma.begin(), pack);
    std::ranges::transform(host.cdef.chroma, record.cdefChroma.begin(), pack);
    record.restorationTypes = filter.restorationTypes;
    std::ranges::transform(filter.log2RestorationSizes, record.restorationSizes.begin(), [](uint16_t log2) {
        constexpr uint16_t kOffset = 5;  // the engine has 1 for units of 64 samples, 2 for 128, 3 for 256
        return static_cast<uint8_t>(log2 > kOffset ? log2 - kOffset : 0);
    });
}

void FillQuantizer(const HostAv1Parameters& host, Av1PictureRecord& record) {
    const HostAv1Parameters::Quantization& quantization = host.quantization;
    record.quantizer = quantization.base;
    record.lumaDcDelta = quantization.lumaDcDelta;
    record.chromaDcDeltas = quantization.chromaDcDeltas;
    record.chromaAcDeltas = quantization.chromaAcDeltas;
    record.matrices = quantization.matrices;
    record.quantizerBlockDeltaStep = static_cast<uint8_t>(1 << quantization.log2BlockDeltaStep);
    // delta_lf_res has two bits, but the application sends it in a whole byte.
    record.filterBlockDeltaStep = static_cast<uint8_t>(1 << (host.loopFilter.log2BlockDeltaStep & 3));
}

/// Copies the surfaces in the stream's reference slots, and finds those of the picture's seven references.
/// The application gives these by the number of their slot, the engine needs the surfaces.
void FillReferences(const HostAv1Parameters& host, Av1PictureRecord& record) {
    constexpr uint8_t kNone = 0x7F;
    record.slots = host.slots;
    for (size_t i = 0; i < HostAv1Parameters::kReferences; ++i) {
        const HostAv1Parameters::Reference& reference = host.references[i];
        record.references[i] = reference.slot < host.slots.size() ? host.slots[reference.slot] : kNone;
        record.motion[i].type = reference.motionType;
        record.motion[i].matrix = reference.matrix;
    }
}

void FillGrain(const HostAv1Parameters& host, Av1GrainRecord& record) {
    const HostAv1Parameters::FilmGrain& grain = host.filmGrain;
    record.apply = grain.control.apply;
    if (!record.apply) return;
    // The strength by sample value.
    record.lumaPoints = grain.lumaPoints;
    record.lumaPointCount = grain.lumaPointCount;
    record.cbPoints = grain.cbPoints;
    record.cbPointCount = grain.cbPointCount;
    record.crPoints = grain.crPoints;
    record.crPointCount = grain.crPointCount;
    record.scalingShift = static_cast<uint8_t>(grain.control.scalingShiftMinus8 + 8);
    // The auto-regressive filter. The application adds 128 to each coefficient, so that none is negative.
    record.lag = grain.control.lag;
    auto coefficient = grain.coefficients.begin();
    const auto take = [&coefficient](auto& coefficients) {
        for (int8_t& one : coefficients) one = static_cast<int8_t>(*coefficient++ - 128);
    };
    take(record.lumaCoefficients);
    take(record.cbCoefficients);
    take(record.crCoefficients);
    record.coefficientShift = static_cast<uint8_t>(grain.control.coefficientShiftMinus6 + 6);
    // How chroma's grain depends on chroma and luma.
    record.cbMult = grain.cbMult;
    record.cbLumaMult = grain.cbLumaMult;
    record.cbOffset = static_cast<uint16_t>(grain.cbOffset);
    record.crMult = grain.crMult;
    record.crLumaMult = grain.crLumaMult;
    record.crOffset = static_cast<uint16_t>(grain.crOffset);
    record.overlap = grain.control.overlap;
    record.restrictedRange = grain.control.restrictedRange;
    record.bitDepthMinus8 = static_cast<uint8_t>(host.bitDepth - 8);
    record.chromaFromLuma = grain.control.chromaFromLuma;
    record.scaleShift = grain.control.scaleShift;
    record.seed = grain.seed;
}

Av1PictureRecord::Flags FlagsOf(const HostAv1Parameters& host) {
    const HostAv1Parameters::Coding& coding = host.coding;
    return {
        .showFrame = host.format.showFrame,
        .noCdfUpdate = coding.noCdfUpdate,
        .cdfUpdateAtEnd = !coding.noCdfUpdateAtEnd,
        .blockCopy = coding.blockCopy,
        .highPrecisionVectors = coding.highPrecisionVectors,
        .monochrome = host.format.monochrome,
        .skipMode = coding.skipMode,
        .quantizerMatrices = host.quantization.matrices[0] != HostAv1Parameters::kNoMatrix,
        .filterIntra = coding.filterIntra,
        .intraEdgeFilter = coding.intraEdgeFilter,
        .interintraCompound = coding.interintraCompound,
        .maskedCompound = coding.maskedCompound,
        .warpedMotion = coding.warpedMotion,
        .dualFilter = coding.dualFilter,
        .orderHints = host.orderHintBits != 0,
        .distanceWeights = coding.distanceWeights,
        .useReferenceVectors = coding.useReferenceVectors,  // by this picture
        .screenContent = coding.screenContent,
        .integerVectors = coding.integerVectors,
        .filterDeltasEnabled = host.loopFilter.control.deltasEnabled,
        .filterDeltasUpdate = host.loopFilter.control.deltasUpdate,
        .quantizerBlockDeltas = host.quantization.blockDeltas,
        .filterBlockDeltas = host.loopFilter.control.blockDeltas,
        .reducedTransforms = coding.reducedTransforms,
        .segmentation = host.segmentation.control.enabled,
        .updateMap = host.segmentation.control.updateMap,
        .temporalUpdate = host.segmentation.control.temporalUpdate,
        .filterBlockDeltasMulti = host.loopFilter.control.blockDeltasMulti,
        .switchableMotion = coding.switchableMotion,
        .noReferenceFrameUpdate = !coding.referenceFrameUpdate,
        .noReferenceVectors = !coding.enableReferenceVectors,  // by any picture of the sequence
    };
}

}  // namespace

void FillPictureRecord(const HostAv1Parameters& host, Av1PictureRecord& record) {
    const HostAv1Parameters::Coding& coding = host.coding;
    record.flags = FlagsOf(host);
    record.orderHint = host.orderHint;
    record.orderHintBits = host.orderHintBits;
    record.profile = host.profile;
    record.frameType = host.format.frameType;
    record.primaryReference = host.primaryReference;
    record.picture = host.picture;
    record.largeSuperblocks = coding.largeSuperblocks;
    record.interpolation = host.interpolation;
    record.tileColumns = host.tiles.columns;
    record.tileRows = host.tiles.rows;
    record.contextTile = host.tiles.contextTile;
    FillStarts(host.tiles.widths, host.tiles.columns, record.columnStarts);
    FillStarts(host.tiles.heights, host.tiles.rows, record.rowStarts);
    record.transformMode = coding.transformMode;
    record.referenceMode = coding.compoundReferences ? 2 : 0;  // the engine's codes
    record.hasChroma = !host.format.monochrome;
    record.maxWidth = host.maxWidth;
    record.maxHeight = host.maxHeight;
    record.codedWidth = GetCodedWidth(host);
    record.height = host.height;
    record.width = host.width;
    record.superResolution = host.superResolution;
    record.bitDepthsMinus8.fill(static_cast<uint8_t>(host.bitDepth - 8));
    FillReferences(host, record);
    FillFilters(host, record);
    FillQuantizer(host, record);
    FillSegments(host, record);
    FillGrain(host, record.grain);
}

}  // namespace mmd
