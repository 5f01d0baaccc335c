/*
 * Reads the packets of an AV1 stream into pictures and describes each of them in the host's
 * decoding parameters. `Take` sends the units of a packet on: a header begins a frame, tile groups
 * add its data until the last tile is there, and a frame still open at the end of the packet is
 * dropped. `pictures_` is in decoding order, while `order_` lists indices into it in the order of
 * showing. `slots_` tracks which picture each reference slot holds; every picture keeps a copy
 * from before its own update, which `Describe` needs later.
 */
#include "simulator/player/av1_clip.h"

#include <algorithm>
#include <stdexcept>

namespace sim {
namespace {

void DescribeTiles(const av1::Tiles& tiles, mmd::HostAv1Parameters::Tiles& host) {
    host.columns = static_cast<uint8_t>(tiles.columns.size());
    host.rows = static_cast<uint8_t>(tiles.rows.size());
    host.contextTile = static_cast<uint16_t>(tiles.contextTile);
    const auto narrow = [](uint32_t size) { return static_cast<uint16_t>(size); };
    // `transform` doesn't check bounds, so the host's arrays must have room for as many entries as
    // there are columns and rows.
    std::ranges::transform(tiles.columns, host.widths.begin(), narrow);
    std::ranges::transform(tiles.rows, host.heights.begin(), narrow);
}

void DescribeFilters(const av1::FrameHeader& header, mmd::HostAv1Parameters& host) {
    const auto toByte = [](uint32_t value) { return static_cast<uint8_t>(value); };
    const auto toSigned = [](int32_t value) { return static_cast<int8_t>(value); };
    const av1::LoopFilter& filter = header.filter;
    std::ranges::transform(filter.levels, host.loopFilter.levels.begin(), toByte);
    host.loopFilter.sharpness = toByte(filter.sharpness);
    // `deltaFilter` is present only if blocks have deltas of their own. Its presence becomes the
    // flag here, and its value the step further down, with 0 if it is absent.
    host.loopFilter.control = {.deltasEnabled = filter.deltasEnabled,
                               .deltasUpdate = filter.deltasUpdate,
                               .blockDeltasMulti = header.deltaFilterMulti,
                               .blockDeltas = header.deltaFilter.has_value()};
    std::ranges::transform(filter.referenceDeltas, host.loopFilter.referenceDeltas.begin(), toSigned);
    std::ranges::transform(filter.modeDeltas, host.loopFilter.modeDeltas.begin(), toSigned);
    host.loopFilter.log2BlockDeltaStep = toByte(header.deltaFilter.value_or(0));
    std::ranges::transform(header.restoration.types, host.loopFilter.restorationTypes.begin(), toByte);
    std::ranges::transform(header.restoration.log2Sizes, host.loopFilter.log2RestorationSizes.begin(),
                           [](uint32_t log2) { return static_cast<uint16_t>(log2); });

    // AV1 has dampings from 3 to 6, which fit into two bits after the subtraction: 5 is passed as
    // 2.
    host.cdef.dampingMinus3 = toByte(header.cdef.damping - 3) & 3;
    host.cdef.bits = toByte(header.cdef.bits) & 3;
    const auto strength = [](const av1::Cdef::Strength& one) {
        return mmd::HostAv1Parameters::Cdef::Strength{.primary = static_cast<uint8_t>(one.primary & 63),
                                                      .secondary = static_cast<uint8_t>(one.secondary & 3)};
    };
    std::ranges::transform(header.cdef.luma, host.cdef.luma.begin(), strength);
    std::ranges::transform(header.cdef.chroma, host.cdef.chroma.begin(), strength);
}

void DescribeQuantizer(const av1::FrameHeader& header, mmd::HostAv1Parameters::Quantization& host) {
    const av1::Quantizer& quantizer = header.quantizer;
    const auto toSigned = [](int32_t value) { return static_cast<int8_t>(value); };
    // As with the loop filter, one optional value supplies both the flag and the step.
    host.blockDeltas = header.deltaQ.has_value();
    host.log2BlockDeltaStep = header.deltaQ.value_or(0) & 3;
    host.base = static_cast<uint8_t>(quantizer.base);
    host.lumaDcDelta = toSigned(quantizer.lumaDc);
    std::ranges::transform(quantizer.chromaDc, host.chromaDcDeltas.begin(), toSigned);
    std::ranges::transform(quantizer.chromaAc, host.chromaAcDeltas.begin(), toSigned);
    // Without matrices the host's levels keep their initial values. Because of this return, fields
    // that are needed in either case have to be set above.
    if (!quantizer.matrices) return;
    std::ranges::transform(*quantizer.matrices, host.matrices.begin(),
                           [](uint32_t level) { return static_cast<uint8_t>(level); });
}

void DescribeSegments(const av1::Segmentation& segmentation, mmd::HostAv1Parameters::Segmentation& host) {
    host.control = {.enabled = segmentation.enabled,
                    .updateMap = segmentation.updateMap,
                    .updateData = segmentation.updateData,
                    .temporalUpdate = segmentation.temporalUpdate};
    for (size_t i = 0; i < av1::kSegments; ++i) {
        for (size_t feature = 0; feature < av1::kFeatures; ++feature) {
            const std::optional<int32_t>& value = segmentation.segments[i][feature];
            if (!value) continue;
            // The bit tells a feature that is present with the value 0 from one that is absent.
            // Features 0 and 3 give the mask 9. Bits are added to those already there, so `host`
            // has to arrive with its masks cleared.
            host.masks[i] |= static_cast<uint8_t>(1 << feature);
            host.features[i][feature] = static_cast<int16_t>(*value);
        }
    }
}

template <size_t count>
uint8_t DescribePoints(const std::vector<av1::FilmGrain::Point>& points,
                       std::array<mmd::HostAv1Parameters::FilmGrain::Point, count>& host) {
    for (size_t i = 0; i < points.size(); ++i) {
        // `at` throws `std::out_of_range` if the stream has more points than the host's array
        // holds.
        host.at(i) = {static_cast<uint8_t>(points[i].value), static_cast<uint8_t>(points[i].scaling)};
    }
    return static_cast<uint8_t>(points.size());
}

void DescribeGrain(const av1::FilmGrain& grain, mmd::HostAv1Parameters::FilmGrain& host) {
    host.control = {
        .apply = grain.apply,
        .scalingShiftMinus8 = static_cast<uint16_t>(grain.scalingShiftMinus8 & 3),
        .chromaFromLuma = grain.chromaFromLuma,
        .lag = static_cast<uint16_t>(grain.lag & 3),
        .coefficientShiftMinus6 = static_cast<uint16_t>(grain.coefficientShiftMinus6 & 3),
        .scaleShift = static_cast<uint16_t>(grain.scaleShift & 3),
        .overlap = grain.overlap,
        .restrictedRange = grain.restrictedRange,
    };
    host.seed = static_cast<uint16_t>(grain.seed);
    // The planes are in the order luma, Cb, Cr.
    host.lumaPointCount = DescribePoints(grain.points[0], host.lumaPoints);
    host.cbPointCount = DescribePoints(grain.points[1], host.cbPoints);
    host.crPointCount = DescribePoints(grain.points[2], host.crPoints);
    auto out = host.coefficients.begin();
    // The host has the coefficients of all planes in one array: luma from 0, Cb from 24, Cr from
    // 49, 74 in total. With the largest lag, 3, AV1 uses 2 * 3 * (3 + 1) = 24 neighbours, and
    // chroma has one more coefficient for luma.
    for (size_t plane = 0; plane < 3; ++plane) {
        for (size_t i = 0; i < (plane == 0 ? 24u : 25u); ++i) {
            *out++ = static_cast<uint8_t>(grain.coefficients[plane][i]);
        }
    }
    host.cbMult = static_cast<uint8_t>(grain.chroma[0].mult);
    host.cbLumaMult = static_cast<uint8_t>(grain.chroma[0].lumaMult);
    host.cbOffset = static_cast<int16_t>(grain.chroma[0].offset);
    host.crMult = static_cast<uint8_t>(grain.chroma[1].mult);
    host.crLumaMult = static_cast<uint8_t>(grain.chroma[1].lumaMult);
    host.crOffset = static_cast<int16_t>(grain.chroma[1].offset);
}

}  // namespace

Av1Clip::Av1Clip(const std::vector<ByteView>& packets) {
    // No slot can be referred to until a frame has refreshed it.
    slots_.fill(kNoPicture);
    for (const ByteView packet : packets) {
        if (ComesAgain(packet)) continue;
        // Separates the pictures of this packet from earlier ones. It stays a valid bound, because
        // `DropFrame` can only remove a picture that this packet began.
        const auto known = static_cast<ptrdiff_t>(pictures_.size());
        for (const av1::Unit& unit : av1::SplitUnits(packet)) Take(unit);
        // A frame has to be complete within its packet. This also makes each packet start outside
        // a frame.
        if (inFrame_) DropFrame();
        const auto isKey = [](const Picture& one) { return one.header.type == av1::FrameType::Key; };
        // A packet with a key frame isn't remembered itself either, so the same packet is accepted
        // when it comes again.
        if (std::any_of(pictures_.begin() + known, pictures_.end(), isKey)) {
            latest_.clear();  // the stream may start again with the same packets
        } else if (std::ssize(pictures_) > known) {
            latest_.push_back(packet);
        }
    }
    // Pictures may have been decoded without one being shown; that counts as failure too.
    if (order_.empty()) throw std::runtime_error("no AV1 picture that could be read");
    // Has to wait for the last packet, because both lists still change until then.
    PlaceInSurfaces(pictures_, order_);
}

// Compares the whole packet with the latest ones, of which the oldest are forgotten first. With 7
// bits for order hints, up to 1 << 6 = 64 are kept. Without a sequence header or order hints the
// limit is 0, so the list is emptied and nothing counts as a repetition.
bool Av1Clip::ComesAgain(ByteView packet) {
    // A later picture may have the same data, but not within half the range of order hints.
    const size_t numbers =
        sequence_ && sequence_->orderHintBits != 0 ? 1u << (sequence_->orderHintBits - 1) : 0;
    while (latest_.size() > numbers) latest_.pop_front();
    return std::ranges::any_of(latest_, [packet](ByteView one) { return std::ranges::equal(one, packet); });
}

void Av1Clip::Take(const av1::Unit& unit) {
    switch (unit.type) {
        case av1::Unit::Sequence:
            // If the new header can't be read, the previous one stays in force.
            if (auto sequence = av1::ReadSequence(unit.payload)) sequence_ = std::move(sequence);
            break;
        case av1::Unit::Header:
        case av1::Unit::HeaderAgain: TakeHeader(unit.payload); break;
        // This unit has the header and the tiles in one payload, and `TakeHeader` returns where
        // the tiles begin. If the header began no frame, `TakeTiles` ignores the rest.
        case av1::Unit::Frame: TakeTiles(unit.payload.subspan(TakeHeader(unit.payload))); break;
        case av1::Unit::TileGroup: TakeTiles(unit.payload); break;
        default: break;
    }
}

// Returns the size of the header in bytes, or 0 if it was skipped or couldn't be read.
size_t Av1Clip::TakeHeader(ByteView payload) {
    if (inFrame_ || !sequence_) return 0;  // headers may be repeated between tile groups
    // Holds pointers to elements of `pictures_`, which are valid only until the `push_back` below.
    av1::Slots slots;
    std::ranges::transform(slots_, slots.begin(), [this](size_t slot) {
        return slot == kNoPicture ? nullptr : &pictures_[slot].header;
    });
    const auto frame = av1::ReadHeader(payload, *sequence_, slots);
    if (!frame) return 0;
    // Such a header only shows a picture decoded earlier. It adds no picture and no tiles follow,
    // so `inFrame_` stays false.
    if (frame->header.existing) {
        Show(*frame->header.existing);
        return frame->bytes;
    }
    Picture picture;
    picture.sequence = *sequence_;
    picture.header = frame->header;
    // Copied before the loop below changes the slots: `Describe` looks up references in this copy,
    // and `DropFrame` restores it.
    picture.slots = slots_;
    const size_t index = pictures_.size();
    for (size_t i = 0; i < slots_.size(); ++i) {
        // Bit i stands for slot i, so 5 refreshes slots 0 and 2. `index` is the place that the
        // picture takes a few lines below.
        if (frame->header.refreshedSlots >> i & 1) slots_[i] = index;
    }
    // A hidden frame gets into `order_` only when a later header shows it.
    if (frame->header.shown) order_.push_back(index);
    pictures_.push_back(std::move(picture));
    inFrame_ = true;
    return frame->bytes;
}

void Av1Clip::Show(uint32_t slot) {
    const size_t shown = slots_[slot];
    // An empty slot or a picture that isn't showable is ignored.
    if (shown == kNoPicture || !pictures_[shown].header.showable) return;
    order_.push_back(shown);
    // Showing a key frame this way refreshes all slots, as AV1 demands, so that decoding can start
    // from it.
    if (pictures_[shown].header.type == av1::FrameType::Key) slots_.fill(shown);
}

/// Removes a frame that lacks some of its tiles.
void Av1Clip::DropFrame() {
    // Undoes `TakeHeader`: first the slots, whose copy would be lost with the picture.
    slots_ = pictures_.back().slots;
    pictures_.pop_back();
    // After `pop_back`, the size equals the index of the removed picture. A hidden frame isn't in
    // `order_`, so the last entry may belong to another picture and has to stay.
    if (!order_.empty() && order_.back() == pictures_.size()) order_.pop_back();
    inFrame_ = false;
}

void Av1Clip::TakeTiles(ByteView group) {
    if (!inFrame_) return;
    Picture& picture = pictures_.back();
    const size_t columns = picture.header.tiles.columns.size();
    const auto [first, tiles] = av1::SplitTiles(group, picture.header.tiles);
    for (size_t i = 0; i < tiles.size(); ++i) {
        const size_t number = first + i;
        // The offset is the size before this tile's data is appended, so the entry has to be made
        // first.
        picture.tiles.push_back({.offset = static_cast<uint32_t>(picture.tileData.size()),
                                 .bytes = static_cast<uint32_t>(tiles[i].size()),
                                 .row = static_cast<uint16_t>(number / columns),
                                 .column = static_cast<uint16_t>(number % columns)});
        picture.tileData.insert(picture.tileData.end(), tiles[i].begin(), tiles[i].end());
    }
    // The frame is finished once a group reaches the last tile; further groups are ignored until a
    // new header.
    inFrame_ = first + tiles.size() < picture.header.tiles.Count();
}

mmd::HostAv1Parameters Av1Clip::Describe(size_t index) const {
    // `index` counts in decoding order, not in the order of showing. `at` throws if it is out of
    // range.
    const Picture& picture = pictures_.at(index);
    const av1::SequenceHeader& sequence = picture.sequence;
    const av1::FrameHeader& header = picture.header;
    constexpr uint8_t kNone = 0xFF;
    mmd::HostAv1Parameters host;
    host.width = header.width;
    host.height = header.height;
    host.maxWidth = sequence.maxWidth;
    host.maxHeight = sequence.maxHeight;
    host.picture = static_cast<uint8_t>(picture.surface);
    // The denominator of AV1's scale, whose numerator is 8. Thus 8 means no scaling, and the flag
    // in `coding` is set for other values.
    host.superResolution = static_cast<uint8_t>(header.superResolution);
    host.bitDepth = static_cast<uint8_t>(sequence.bitDepth);
    host.profile = static_cast<uint8_t>(sequence.profile);
    DescribeTiles(header.tiles, host.tiles);
    host.coding = {
        .largeSuperblocks = sequence.largeSuperblocks,
        .intraEdgeFilter = sequence.intraEdgeFilter,
        .interintraCompound = sequence.interintra,
        .maskedCompound = sequence.maskedCompound,
        .warpedMotion = header.warpedMotion,
        .dualFilter = sequence.dualFilter,
        .distanceWeights = sequence.distanceWeights,
        .screenContent = header.screenContent,
        .integerVectors = header.integerVectors,
        .cdef = sequence.cdef,
        .restoration = sequence.restoration,
        .filmGrain = sequence.filmGrain,
        .blockCopy = header.blockCopy,
        .highPrecisionVectors = header.highPrecisionVectors,
        .switchableMotion = header.switchableMotion,
        .filterIntra = sequence.filterIntra,
        .noCdfUpdateAtEnd = header.noCdfUpdateAtEnd,
        .noCdfUpdate = header.noCdfUpdate,
        .compoundReferences = header.compoundReferences,
        .skipMode = header.skipMode,
        .reducedTransforms = header.reducedTransforms,
        .superResolution = header.superResolution != 8,
        .transformMode = header.transformMode & 3,
        .useReferenceVectors = header.referenceVectors,
        .enableReferenceVectors = sequence.referenceVectors,
        .referenceFrameUpdate = header.refreshedSlots != 0,
    };
    host.format = {.frameType = static_cast<uint8_t>(static_cast<uint32_t>(header.type) & 3),
                   .showFrame = header.shown,
                   .showableFrame = header.showable,
                   .monochrome = sequence.monochrome};
    host.primaryReference = static_cast<uint8_t>(header.primaryReference);
    host.orderHint = static_cast<uint8_t>(header.orderHint);
    host.orderHintBits = static_cast<uint8_t>(sequence.orderHintBits);
    // The host wants surface numbers instead of indices into `pictures_`, and `kNone` for an empty
    // slot.
    std::ranges::transform(picture.slots, host.slots.begin(), [this](size_t slot) {
        return slot == kNoPicture ? kNone : static_cast<uint8_t>(pictures_[slot].surface);
    });
    // Intra frames have no references, so their entries keep the initial values.
    for (size_t i = 0; i < host.references.size() && !header.IsIntra(); ++i) {
        const uint32_t slot = header.references[i];
        // Goes through the picture's own copy of the slots, since `slots_` has the state after the
        // last packet by now. The slot has to hold a picture.
        const av1::FrameHeader& reference = pictures_[picture.slots[slot]].header;
        host.references[i] = {.width = reference.width,
                              .height = reference.height,
                              .matrix = header.motion[i].matrix,
                              .motionType = static_cast<uint8_t>(header.motion[i].type & 3),
                              .slot = static_cast<uint8_t>(slot)};
    }
    DescribeFilters(header, host);
    DescribeQuantizer(header, host.quantization);
    host.interpolation = static_cast<uint8_t>(header.interpolation);
    DescribeSegments(header.segmentation, host.segmentation);
    DescribeGrain(header.grain, host.filmGrain);
    // Counts from 1, so the first picture is distinct from 0.
    host.feedbackNumber = static_cast<uint32_t>(index + 1);
    return host;
}

}  // namespace sim
