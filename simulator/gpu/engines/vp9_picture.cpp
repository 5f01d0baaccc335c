/*
 * Decodes VP9 frames after replacing their uncompressed header with one written from the message's
 * record and the segments' buffer. `Decode` checks the record, derives what it lacks (filter
 * deltas from levels, reference slots from surfaces, shown and refreshed slots from the original
 * header), and passes the new header with the rest of the frame to the decoder program. `slots_`
 * records which surface each of the decoder's slots holds and is updated after decoding, so frames
 * have to come in decoding order.
 */
#include "simulator/gpu/engines/vp9_picture.h"

#include <algorithm>

namespace sim {
namespace {

// With these sizes, the reads at fixed offsets stay inside: the record's last field is the 4 bytes
// at 112, and the buffer's last mask is at 2354.
constexpr size_t kRecordBytes = 116, kSegmentBytes = 2356;

/// Offsets in the picture record.
constexpr size_t kVp9Surface = 6, kLevel = 8, kLevels = 10, kVp9ReferenceList = 91, kSignBiases = 94;
/// Offsets in the segments' buffer.
constexpr size_t kFeatures = 2304, kTreeProbabilities = 2336, kPredictionProbabilities = 2343,
                 kAbsolute = 2346, kMasks = 2347;

vp9::Segmentation ReadSegmentation(uint32_t flags, ByteView buffer) {
    vp9::Segmentation segmentation;
    segmentation.enabled = flags >> 7 & 1;
    if (!segmentation.enabled) return segmentation;
    segmentation.updateMap = flags >> 8 & 1;
    segmentation.temporalUpdate = flags >> 9 & 1;
    segmentation.absoluteValues = ReadU8(buffer, kAbsolute) != 0;
    for (size_t i = 0; i < 7; ++i) {
        segmentation.treeProbabilities[i] = static_cast<uint8_t>(ReadU8(buffer, kTreeProbabilities + i));
    }
    for (size_t i = 0; i < 3; ++i) {
        segmentation.predictionProbabilities[i] =
            static_cast<uint8_t>(ReadU8(buffer, kPredictionProbabilities + i));
    }
    for (size_t i = 0; i < segmentation.segments.size(); ++i) {
        // A word packs a signed 16-bit value, a signed 8-bit one and two bits; the fourth feature
        // has no value. With 0x02FB000A and mask 3, features 0 and 1 become 10 and -5, and the 2
        // is ignored.
        const uint32_t word = ReadU32(buffer, kFeatures + 4 * i), mask = ReadU8(buffer, kMasks + i);
        const std::array<int32_t, vp9::Segment::kFeatures> values{static_cast<int16_t>(word),
                                                                  static_cast<int8_t>(word >> 16),
                                                                  static_cast<int32_t>(word >> 24 & 3), 0};
        for (size_t feature = 0; feature < values.size(); ++feature) {
            if (mask >> feature & 1) segmentation.segments[i].features[feature] = values[feature];
        }
    }
    return segmentation;
}

vp9::FrameHeader ReadFrame(const MessageView& message, ByteView record, ByteView buffer) {
    const uint32_t flags = ReadU32(record, 0);
    const auto delta = [record](size_t offset) { return static_cast<int8_t>(ReadU8(record, offset)); };
    vp9::FrameHeader header;
    header.bitDepth = message.BitDepth();
    // Profiles 0 and 2 are those for 4:2:0 samples, with 8 bits and with more.
    header.profile = header.bitDepth > 8 ? 2 : 0;
    header.size = {message.Width(), message.Height()};
    header.inter = flags >> 1 & 1;
    header.errorResilient = flags >> 2 & 1;
    header.intraOnly = flags >> 3 & 1;
    header.highPrecisionVectors = flags >> 4 & 1;
    header.refreshContext = flags >> 5 & 1;
    header.parallelDecoding = flags >> 6 & 1;
    header.contextIndex = ReadU8(record, 4);
    header.resetContext = ReadU8(record, 5);
    header.interpolation = ReadU8(record, 7);
    header.filter.level = ReadU8(record, kLevel);
    header.filter.sharpness = ReadU8(record, 9);
    header.filter.deltasEnabled = flags >> 11 & 1;
    header.quantizer = ReadU8(record, 74);
    header.lumaDcDelta = delta(75);
    header.chromaAcDelta = delta(76);
    header.chromaDcDelta = delta(77);
    header.log2TileColumns = ReadU8(record, 78);
    header.log2TileRows = ReadU8(record, 79);
    header.compressedBytes = ReadU32(record, 108);
    header.segmentation = ReadSegmentation(flags, buffer);
    return header;
}

// Checks that values fit the fields of a VP9 header, such as 16 bits for a size minus 1, 6 for the
// filter level and 4 for the magnitude of a delta. It has to pass before `FindFilterDeltas`, which
// computes with the level.
bool IsSound(const vp9::FrameHeader& header) {
    const auto isSmall = [](int32_t delta) { return std::abs(delta) < 16; };
    return header.size.width > 0 && header.size.width <= 0x10000 && header.size.height > 0 &&
           header.size.height <= 0x10000 && header.filter.level < 64 && header.contextIndex < 4 &&
           header.resetContext < 4 && header.interpolation <= 4 && isSmall(header.lumaDcDelta) &&
           isSmall(header.chromaDcDelta) && isSmall(header.chromaAcDelta);
}

/// The loop filter level of a segment, before the deltas of references and modes.
int GetSegmentLevel(const vp9::FrameHeader& header, size_t segment) {
    const auto& own = header.segmentation.segments[segment].features[1];
    const auto level = static_cast<int>(header.filter.level);
    if (!header.segmentation.enabled || !own) return level;
    // An absolute value replaces the level, a relative one is added to it: 60 and 10 give 63, not
    // 70.
    return std::clamp(header.segmentation.absoluteValues ? *own : level + *own, 0, 63);
}

}  // namespace

std::optional<PlanarPicture> Vp9Picture::Decode(const MessageView& message, ByteView bitstream,
                                                ByteView segments, Complaints& complaints) {
    const ByteView record = message.Record();
    if (record.size() < kRecordBytes || segments.size() < kSegmentBytes) {
        complaints.push_back("the message has no picture record, or the segments' buffer is missing");
        return {};
    }
    vp9::FrameHeader header = ReadFrame(message, record, segments);
    const uint32_t headerBytes = ReadU32(record, 112);
    if (!IsSound(header)) {
        complaints.push_back("the record holds impossible values");
        return {};
    }
    if (!FindFilterDeltas(record, header)) {
        complaints.push_back("no deltas lead to these filter levels");
        return {};
    }
    // Whether the picture is shown, and which slots it refreshes, isn't in the message.
    vp9::FrameHeader coded;
    // The part of the frame that is kept starts at `headerBytes`, so that mustn't exceed the data.
    // Failures up to here leave `slots_` unchanged.
    if (headerBytes > bitstream.size() || !vp9::ReadHeader(bitstream, {}, coded)) {
        complaints.damage = kIsDamaged;
        return {};
    }
    header.shown = coded.shown;
    header.refreshedSlots = coded.refreshedSlots;
    const uint32_t surface = ReadU8(record, kVp9Surface);
    // Has to precede `FindReferences`: a picture that names its own target as a reference then
    // lacks that reference.
    for (Slot& slot : slots_) {
        if (slot.surface == surface) slot = {};  // the surface gets other contents
    }
    const References references = header.IsIntra() ? References{} : FindReferences(record, coded, header);

    ByteList frame = vp9::WriteHeader(header);
    const ByteView rest = bitstream.subspan(headerBytes);
    frame.insert(frame.end(), rest.begin(), rest.end());
    images_ = program_.Decode({.kind = DecoderRequest::Vp9Picture}, frame);
    const bool isWhole = references.areThere && references.areWhole && program_.Trouble().empty();
    if (!isWhole) complaints.damage = program_.IsDamaged() ? program_.Trouble() : kLacksReference;
    // A picture counts as a reference even if it is damaged, as later ones refer to it.
    for (size_t i = 0; i < slots_.size(); ++i) {
        if (header.refreshedSlots >> i & 1) slots_[i] = {surface, isWhole};
    }
    if (images_.size() != 1 || !references.areThere) return {};
    return images_[0].Planes();
}

/// Finds the slots of the references: the message has their surfaces.
Vp9Picture::References Vp9Picture::FindReferences(ByteView record, const vp9::FrameHeader& coded,
                                                  vp9::FrameHeader& header) const {
    References found;
    for (size_t i = 0; i < header.references.size(); ++i) {
        const uint32_t surface = ReadU8(record, kVp9ReferenceList + i);
        header.references[i] = coded.references[i];
        header.signBiases[i] = ReadU8(record, kSignBiases + i) != 0;
        // The slot from the stream is preferred if it holds the surface. Otherwise the first slot
        // that does is used: for a surface in slots 4 and 6, that is 4. If there is none, the
        // stream's slot stays and the reference counts as missing.
        if (slots_[header.references[i]].surface != surface) {
            const auto other = std::ranges::find(slots_, surface, &Slot::surface);
            found.areThere &= other != slots_.end() && surface != kNoSurface;
            if (other != slots_.end()) header.references[i] = static_cast<uint32_t>(other - slots_.begin());
        }
        // Comes last, as the slot may have changed above.
        found.areWhole &= slots_[header.references[i]].isWhole;
    }
    return found;
}

/// Finds lf_ref_deltas and lf_mode_deltas. The message only has the resulting levels for each segment,
/// reference and mode, so any deltas that result in the same levels will do. Returns false if there are none.
bool Vp9Picture::FindFilterDeltas(ByteView record, vp9::FrameHeader& header) const {
    vp9::LoopFilter& filter = header.filter;
    if (filter.level == 0 || !filter.deltasEnabled) return true;
    constexpr int kMost = 63;
    // Deltas count double from level 32 on. The picture's level decides this for all segments,
    // even those with a level of their own.
    const int step = 1 << (filter.level >> 5);
    const auto fits = [&](size_t reference, size_t mode, int delta) {
        for (size_t segment = 0; segment < 8; ++segment) {
            const int level = std::clamp(GetSegmentLevel(header, segment) + delta * step, 0, kMost);
            // The level for segment 1, reference 2 and mode 1 is at 10 + 8 + 4 + 1 = 23.
            const auto told = static_cast<int>(ReadU8(record, kLevels + 8 * segment + 2 * reference + mode));
            if (level != told) return false;
        }
        return true;
    };
    const auto find = [](auto isRight) -> std::optional<int8_t> {
        // Tries 0, 1, -1, 2, -2 and so on, so the smallest fit wins. Several can fit, as levels
        // are clamped: with step 2, deltas 1 and 5 both turn 62 into 63.
        for (int8_t size = 0; size <= kMost; ++size) {
            if (isRight(size)) return size;
            if (isRight(-size)) return static_cast<int8_t>(-size);
        }
        return {};
    };
    // Intra blocks have no mode delta, so only the entry for mode 0 is compared.
    const auto intra = find([&](int delta) { return fits(0, 0, delta); });
    if (!intra) return false;
    filter.referenceDeltas[0] = *intra;
    // Other levels depend on the sum of a reference's and a mode's delta, so one mode delta can be
    // fixed while the references' deltas make up for it.
    filter.modeDeltas[0] = 0;
    // One mode delta has to suit references 1 to 3 at once. If level 20 should become 22 and 19
    // for the two modes, the search ends at mode delta -3 with reference delta 2. Each try writes
    // to `filter`, and the successful one is the last, so its values remain.
    const auto second = find([&](int modeDelta) {
        filter.modeDeltas[1] = static_cast<int8_t>(modeDelta);
        for (size_t reference = 1; reference < 4; ++reference) {
            const auto delta = find([&](int value) {
                return fits(reference, 0, value) && fits(reference, 1, value + modeDelta);
            });
            if (!delta) return false;
            filter.referenceDeltas[reference] = *delta;
        }
        return true;
    });
    return second.has_value();
}

}  // namespace sim
