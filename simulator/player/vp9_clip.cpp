/*
 * Turns VP9 packets into a list of pictures in decoding order and a list of indices in output
 * order, and fills in a decoder's parameters for a chosen picture. The constructor does all the
 * parsing. It passes frames on in stream order, because each header is read against what earlier
 * frames left behind: the last header and the picture in each of the eight slots. Describing a
 * picture only reads the result, including the surface number planned after the last packet.
 */
#include "simulator/player/vp9_clip.h"

#include <algorithm>
#include <stdexcept>

namespace sim {

Vp9Clip::Vp9Clip(const std::vector<ByteView>& packets) {
    slots_.fill(kNoPicture);
    for (const ByteView packet : packets) {
        // Length of the order before this packet. If it is 5 and the packet adds three entries,
        // entries 5 and 6 go and the last stays; if it adds one, the erased range is empty. Only
        // `order_` shrinks, since slots hold indices into `pictures_`.
        const auto shown = static_cast<std::ptrdiff_t>(order_.size());
        for (const ByteView frame : vp9::SplitFrames(packet)) Take(frame);
        // Spatial layers: a packet contains the picture in several sizes, of which only the last one is
        // shown.
        if (std::ssize(order_) > shown) order_.erase(order_.begin() + shown, order_.end() - 1);
    }
    if (order_.empty()) throw std::runtime_error("no VP9 picture that could be read");
    PlaceInSurfaces(pictures_, order_);
}

// Each early return comes before `slots_`, `last_` and `lastShown_` change, so the next frame is
// read as if a dropped one had not been there.
void Vp9Clip::Take(ByteView frame) {
    vp9::SlotSizes sizes;
    // An inter picture may take its size from a reference instead of coding it, so the parser gets
    // the sizes of the filled slots.
    for (size_t i = 0; i < sizes.size(); ++i) {
        if (slots_[i] != kNoPicture) sizes[i] = pictures_[slots_[i]].header.size;
    }
    Picture picture;
    // Loop filter deltas and segmentation data persist between VP9 pictures, so parsing starts
    // from the last accepted header.
    picture.header = last_;
    const auto headerBytes = vp9::ReadHeader(frame, sizes, picture.header);
    if (!headerBytes) return;
    if (!picture.header.IsIntra()) picture.header.profile = last_.profile;  // only key pictures can change it
    const vp9::FrameHeader& header = picture.header;
    // Shows a picture that a slot already holds. This adds no entry to `pictures_`, so an index
    // can occur more than once in `order_`.
    if (header.existing) {
        if (slots_[*header.existing] == kNoPicture) return;
        order_.push_back(slots_[*header.existing]);
        return;
    }
    const auto isThere = [this](uint32_t slot) { return slots_[slot] != kNoPicture; };
    if (!header.size.IsSound() || (!header.IsIntra() && !std::ranges::all_of(header.references, isThere))) {
        return;
    }
    const auto isOfThisKind = [&header](const Picture& one) {
        return one.header.profile == header.profile && one.header.bitDepth == header.bitDepth;
    };
    // The first accepted picture fixes the profile and bit depth of the whole clip.
    if (!pictures_.empty() && !isOfThisKind(pictures_[0])) return;
    picture.headerBytes = *headerBytes;
    picture.frame = frame;
    // Copied before the refresh below, as references mean the slots' contents before this picture
    // is decoded.
    picture.slots = slots_;
    // Compares with the previous accepted picture, so this must run before `last_` and
    // `lastShown_` are replaced.
    picture.usesPreviousVectors = !pictures_.empty() && !header.errorResilient && lastShown_ &&
                                  !last_.intraOnly && header.size == last_.size;
    const size_t index = pictures_.size();
    for (size_t i = 0; i < slots_.size(); ++i) {
        // Bit i stands for slot i: a mask of 5 puts this picture in slots 0 and 2.
        if (header.refreshedSlots >> i & 1) slots_[i] = index;
    }
    if (header.shown) order_.push_back(index);
    lastShown_ = header.shown;
    // `header` refers into `picture`, so it is copied before the move.
    last_ = header;
    pictures_.push_back(std::move(picture));
}

// Throws std::out_of_range if there is no such picture.
mmd::HostVp9Parameters Vp9Clip::Describe(size_t index) const {
    const Picture& picture = pictures_.at(index);
    const vp9::FrameHeader& header = picture.header;
    // The decoder knows pictures by surface, not by their index in the clip.
    const auto placeOf = [this](size_t other) {
        return other == kNoPicture
                   ? mmd::HostPicture{}
                   : mmd::HostPicture{.index = static_cast<uint8_t>(pictures_[other].surface), .mark = 0};
    };
    mmd::HostVp9Parameters host;
    host.picture = placeOf(index);
    host.profile = static_cast<uint8_t>(header.profile);
    host.flags = {
        .interFrame = header.inter,
        .showFrame = header.shown,
        .errorResilient = header.errorResilient,
        .refreshContext = header.refreshContext,
        .parallelDecoding = header.parallelDecoding,
        .intraOnly = header.intraOnly,
        .contextIndex = static_cast<uint16_t>(header.contextIndex & 3),
        .resetContext = static_cast<uint16_t>(header.resetContext & 3),
        .highPrecisionVectors = header.highPrecisionVectors,
    };
    host.width = header.size.width;
    host.height = header.size.height;
    host.bitDepthLumaMinus8 = host.bitDepthChromaMinus8 = static_cast<uint8_t>(header.bitDepth - 8);
    host.interpolation = static_cast<uint8_t>(header.interpolation);
    for (size_t i = 0; i < host.slots.size(); ++i) {
        const size_t slot = picture.slots[i];
        host.slots[i] = placeOf(slot);
        if (slot == kNoPicture) continue;
        host.slotWidths[i] = pictures_[slot].header.size.width;
        host.slotHeights[i] = pictures_[slot].header.size.height;
    }
    if (!header.IsIntra()) {
        for (size_t i = 0; i < host.references.size(); ++i) {
            // A reference is a slot number: 3 selects the entry of slot 3. Sign biases are shifted
            // by one because VP9 numbers intra prediction as reference 0.
            host.references[i] = host.slots[header.references[i]];
            host.signBiases[i + 1] = header.signBiases[i];
        }
    }

    const vp9::LoopFilter& filter = header.filter;
    host.filterLevel = static_cast<int8_t>(filter.level);
    host.sharpness = static_cast<int8_t>(filter.sharpness);
    host.control = {.deltasEnabled = filter.deltasEnabled,
                    .deltasUpdate = filter.deltasUpdate,
                    .usePreviousVectors = picture.usesPreviousVectors};
    host.referenceDeltas = filter.referenceDeltas;
    host.modeDeltas = filter.modeDeltas;
    host.quantizer = static_cast<int16_t>(header.quantizer);
    host.lumaDcDelta = header.lumaDcDelta;
    host.chromaDcDelta = header.chromaDcDelta;
    host.chromaAcDelta = header.chromaAcDelta;

    const vp9::Segmentation& segmentation = header.segmentation;
    host.segmentFlags = {.enabled = segmentation.enabled,
                         .updateMap = segmentation.updateMap,
                         .temporalUpdate = segmentation.temporalUpdate,
                         .absoluteValues = segmentation.absoluteValues};
    host.treeProbabilities = segmentation.treeProbabilities;
    host.predictionProbabilities = segmentation.predictionProbabilities;
    for (size_t i = 0; i < segmentation.segments.size(); ++i) {
        const auto& features = segmentation.segments[i].features;
        const auto value = [&features](size_t feature) {
            return static_cast<int16_t>(features[feature].value_or(0));
        };
        host.segments[i] = {value(0), value(1), value(2), value(3)};
        for (size_t feature = 0; feature < features.size(); ++feature) {
            // An absent feature and one coded as 0 give the same value above; the mask tells them
            // apart. With features 0 and 2 present it is 5.
            host.segmentMasks[i] |= static_cast<uint8_t>(features[feature].has_value() << feature);
        }
    }
    host.log2TileColumns = static_cast<uint8_t>(header.log2TileColumns);
    host.log2TileRows = static_cast<uint8_t>(header.log2TileRows);
    host.headerBytes = static_cast<uint16_t>(picture.headerBytes);
    host.firstPartitionBytes = static_cast<uint16_t>(header.compressedBytes);
    host.feedbackNumber = static_cast<uint32_t>(index + 1);
    return host;
}

}  // namespace sim
