/*
 * Describes the layout of a VP9 uncompressed header once, as templates that either a FieldReader
 * or a FieldWriter runs through. Fields go by reference: a reader overwrites them, while a writer
 * sends what they hold, so flags are first worked out from the header and then passed to the
 * coder. Code calls the helpers in the order of the bitstream, and that order is the format.
 * ReadHeader works on the header of the frame before, so fields that a frame leaves out keep their
 * values. WriteHeader sends enough to need no earlier frame. SplitFrames stands apart and cuts a
 * packet into frames before their headers are read.
 */
#include "simulator/bitstream/vp9_syntax.h"

#include <algorithm>

#include "simulator/bitstream/fields.h"

namespace sim::vp9 {
namespace {

constexpr uint32_t kMarker = 2, kSync = 0x498342;
constexpr uint8_t kNoProbability = 255;
constexpr std::array<uint32_t, Segment::kFeatures> kFeatureBits{8, 6, 2, 0};
constexpr std::array<bool, Segment::kFeatures> kFeatureSigned{true, true, false, false};

/// Magnitude and sign.
template <class Value>
void Signed(auto& coder, Value& value, uint32_t bits) {
    // The magnitude goes first, then the sign: -3 in 6 bits is sent as 3 and a set flag. When
    // reading, both locals are overwritten and the value is built anew from them.
    auto magnitude = static_cast<uint32_t>(std::abs(value));
    bool negative = value < 0;
    coder.Bits(magnitude, bits);
    coder.Flag(negative);
    value = static_cast<Value>(negative ? -static_cast<int32_t>(magnitude) : static_cast<int32_t>(magnitude));
}

/// A value that stays `otherwise` when its flag isn't set.
template <class Value>
void Optional(auto& coder, Value& value, Value otherwise, auto code) {
    // Derived from the value for a writer; a reader replaces it with the flag in the stream, and a
    // clear flag then resets the value instead of keeping the old one.
    bool present = value != otherwise;
    coder.Flag(present);
    if (present) {
        code(value);
    } else {
        value = otherwise;
    }
}

// Codes a copy, so that a reader can compare what it found with what must be there. The result is
// combined with &=, so a later match can't hide an earlier mismatch.
void Constant(auto& coder, uint32_t value, uint32_t bits, bool& sound) {
    uint32_t coded = value;
    coder.Bits(coded, bits);
    sound &= coded == value;
}

void Colors(auto& coder, FrameHeader& header) {
    constexpr uint32_t kTenBitProfile = 2;
    header.bitDepth = std::max(header.bitDepth, 8u);
    if (header.profile >= kTenBitProfile) {
        bool twelve = header.bitDepth == 12;
        coder.Flag(twelve);
        header.bitDepth = twelve ? 12 : 10;
    } else {
        header.bitDepth = 8;
    }
    coder.Skip(3 + 1);  // colour space and range say how the picture is shown
}

// Sides are stored less one, so 16 bits reach from 1 to 65536: a width of 1920 is coded as 1919.
void PictureSize(auto& coder, Size& size) {
    uint32_t width = size.width - 1, height = size.height - 1;
    coder.Bits(width, 16);
    coder.Bits(height, 16);
    size = {width + 1, height + 1};
}

// A writer sends a clear flag, meaning that the shown size is the coded one. A reader passes over
// the 32 bits of a different size, since nothing here uses it.
void ShownSize(auto& coder) {
    bool differs = false;
    coder.Flag(differs);
    if (differs) coder.Skip(32);
}

void References(auto& coder, const SlotSizes& slots, FrameHeader& header) {
    for (size_t i = 0; i < header.references.size(); ++i) {
        coder.Bits(header.references[i], 3);
        coder.Flag(header.signBiases[i]);
    }
    // One flag per reference, up to the first that is set, whose picture lends its size. A writer
    // starts from false and so sends three clear flags and an explicit size, which is why it needs
    // no slot sizes.
    bool found = false;
    for (size_t i = 0; i < header.references.size() && !found; ++i) {
        coder.Flag(found);
        if (found) header.size = slots[header.references[i]];
    }
    if (!found) PictureSize(coder, header.size);
    ShownSize(coder);
    coder.Flag(header.highPrecisionVectors);

    constexpr uint32_t kSwitchable = 4;
    constexpr std::array<uint32_t, 4> kCodes{1, 0, 2, 3};  // its own inverse
    bool switchable = header.interpolation == kSwitchable;
    coder.Flag(switchable);
    // The mask keeps the index within the table when a reader still holds 4 from the frame before;
    // the code worked out here is then overwritten by the one read.
    uint32_t code = switchable ? 0 : kCodes[header.interpolation & 3];
    if (!switchable) coder.Bits(code, 2);
    header.interpolation = switchable ? kSwitchable : kCodes[code];
}

void Filter(auto& coder, LoopFilter& filter) {
    coder.Bits(filter.level, 6);
    coder.Bits(filter.sharpness, 3);
    coder.Flag(filter.deltasEnabled);
    if (filter.deltasEnabled) {
        coder.Flag(filter.deltasUpdate);
    } else {
        filter.deltasUpdate = false;
    }
    // Without an update the deltas of the frame before stay in force.
    if (!filter.deltasUpdate) return;
    const auto code = [&coder](int8_t& delta) {
        // A writer sends every delta, even an unchanged one. A reader that finds the flag clear
        // leaves that delta as it was.
        bool present = true;
        coder.Flag(present);
        if (present) Signed(coder, delta, 6);
    };
    std::ranges::for_each(filter.referenceDeltas, code);
    std::ranges::for_each(filter.modeDeltas, code);
}

void Segments(auto& coder, Segmentation& segmentation) {
    const auto probability = [&coder](uint8_t& value) {
        Optional(coder, value, kNoProbability, [&coder](uint8_t& coded) { coder.Bits(coded, 8); });
    };
    coder.Flag(segmentation.enabled);
    if (!segmentation.enabled) {
        // Features and probabilities are left alone here; only the flags that would have been
        // coded next are cleared.
        segmentation.updateMap = segmentation.temporalUpdate = false;
        return;
    }
    coder.Flag(segmentation.updateMap);
    if (segmentation.updateMap) {
        std::ranges::for_each(segmentation.treeProbabilities, probability);
        coder.Flag(segmentation.temporalUpdate);
        if (segmentation.temporalUpdate) {
            std::ranges::for_each(segmentation.predictionProbabilities, probability);
        } else {
            segmentation.predictionProbabilities.fill(kNoProbability);
        }
    } else {
        segmentation.temporalUpdate = false;
    }
    // A writer sends the full set of features. A reader that finds this clear keeps those of the
    // frame before.
    bool update = true;
    coder.Flag(update);
    if (!update) return;
    coder.Flag(segmentation.absoluteValues);
    for (Segment& segment : segmentation.segments) {
        for (size_t i = 0; i < Segment::kFeatures; ++i) {
            std::optional<int32_t>& feature = segment.features[i];
            // An update replaces the whole set: a feature whose flag is clear is removed, not
            // kept.
            bool present = feature.has_value();
            coder.Flag(present);
            int32_t value = present ? feature.value_or(0) : 0;
            if (present && kFeatureSigned[i]) Signed(coder, value, kFeatureBits[i]);
            // The last feature has a width of 0 bits, so its flag is all that is coded for it.
            if (present && !kFeatureSigned[i]) coder.Bits(value, kFeatureBits[i]);
            feature = present ? std::optional(value) : std::nullopt;
        }
    }
}

void Tiles(auto& coder, FrameHeader& header) {
    constexpr uint32_t kMostBlocks = 64, kFewestBlocks = 4;
    // The width in blocks of 64 pixels bounds the number of tile columns. A width of 1920 gives 30
    // blocks: least stays 0, most stops at 3 because 30 >> 3 is below 4, and is then lowered to 2.
    const uint32_t blocks = (header.size.width + 63) / 64;
    uint32_t least = 0, most = 1;
    while (kMostBlocks << least < blocks) ++least;
    while (blocks >> most >= kFewestBlocks) ++most;
    --most;
    // Counts up from the least, one set flag per step. A clear flag ends the count, but none
    // follows once most is reached: with a range of 0 to 2, a value of 1 is sent as 1, 0 and a
    // value of 2 as 1, 1.
    uint32_t columns = least;
    for (bool more = true; columns < most; ++columns) {
        more = header.log2TileColumns > columns;
        coder.Flag(more);
        if (!more) break;
    }
    header.log2TileColumns = columns;
    // Rows take one or two flags: 0 is sent as 0, 1 as 1, 0 and 2 as 1, 1.
    bool first = header.log2TileRows > 0, second = header.log2TileRows > 1;
    coder.Flag(first);
    if (first) coder.Flag(second);
    header.log2TileRows = first ? 1u + second : 0;
}

/// False when a fixed part is another.
bool Code(auto& coder, const SlotSizes& slots, FrameHeader& header) {
    bool sound = true;
    Constant(coder, kMarker, 2, sound);
    // The low bit of the profile comes first, so profile 2 is sent as 0, 1.
    uint32_t low = header.profile & 1, high = header.profile >> 1;
    coder.Bits(low, 1);
    coder.Bits(high, 1);
    header.profile = high << 1 | low;
    if (header.profile == 3) coder.Skip(1);
    bool shows = header.existing.has_value();
    coder.Flag(shows);
    if (shows) {
        uint32_t slot = header.existing.value_or(0);
        coder.Bits(slot, 3);
        header.existing = slot;
        return sound;
    }
    // The header may still hold the slot that the frame before showed.
    header.existing.reset();

    coder.Flag(header.inter);
    coder.Flag(header.shown);
    coder.Flag(header.errorResilient);
    if (!header.inter) {
        Constant(coder, kSync, 24, sound);
        Colors(coder, header);
        PictureSize(coder, header.size);
        ShownSize(coder);
        header.refreshedSlots = 0xFF;
        header.intraOnly = false;
        header.resetContext = 0;
    } else {
        // The flag is coded only for hidden frames, so a shown one must clear what an earlier
        // frame left.
        if (header.shown) {
            header.intraOnly = false;
        } else {
            coder.Flag(header.intraOnly);
        }
        if (header.errorResilient) {
            header.resetContext = 0;
        } else {
            coder.Bits(header.resetContext, 2);
        }
        if (header.intraOnly) {
            Constant(coder, kSync, 24, sound);
            if (header.profile > 0) Colors(coder, header);
            coder.Bits(header.refreshedSlots, 8);
            PictureSize(coder, header.size);
            ShownSize(coder);
        } else {
            coder.Bits(header.refreshedSlots, 8);
            References(coder, slots, header);
        }
    }
    if (header.errorResilient) {
        header.refreshContext = false;
        header.parallelDecoding = true;
    } else {
        coder.Flag(header.refreshContext);
        coder.Flag(header.parallelDecoding);
    }
    coder.Bits(header.contextIndex, 2);
    // These frames must not depend on earlier ones, so a reader drops the inherited deltas and
    // features before it parses changes to them. A writer must not, as the header holds the values
    // that it is to send.
    if (!coder.kWrites && (header.IsIntra() || header.errorResilient)) {
        header.filter = {};
        header.segmentation = {};
    }
    Filter(coder, header.filter);
    coder.Bits(header.quantizer, 8);
    for (int8_t* delta : {&header.lumaDcDelta, &header.chromaDcDelta, &header.chromaAcDelta}) {
        Optional(coder, *delta, int8_t{0}, [&coder](int8_t& coded) { Signed(coder, coded, 4); });
    }
    Segments(coder, header.segmentation);
    Tiles(coder, header);
    coder.Bits(header.compressedBytes, 16);
    return sound;
}

}  // namespace

std::optional<size_t> ReadHeader(ByteView frame, const SlotSizes& slots, FrameHeader& header) {
    FieldReader in(frame);
    // Code has to run first, as Overrun can only tell of bits already taken. On failure the header
    // may be partly overwritten.
    if (!Code(in, slots, header) || in.Overrun()) return {};
    // Rounds up to whole bytes: a header of 97 bits takes 13.
    return (in.Position() + 7) / 8;
}

ByteList WriteHeader(FrameHeader header) {
    // Makes Filter send the deltas in full; it clears this again if deltas are disabled. The
    // header is a copy, so the caller's stays unchanged.
    header.filter.deltasUpdate = true;
    FieldWriter out;
    Code(out, {}, header);
    return out.Bytes();
}

std::vector<ByteView> SplitFrames(ByteView packet) {
    const auto byteAt = [packet](size_t at) { return std::to_integer<uint32_t>(packet[at]); };
    const uint32_t mark = packet.empty() ? 0 : byteAt(packet.size() - 1);
    // The last byte has 110 at its top, then two bits for the bytes per length and three for the
    // number of frames, both less one. 0xC9 means two frames with lengths of 2 bytes, so the index
    // takes 2 + 2 * 2 = 6 bytes.
    const size_t lengthBytes = (mark >> 3 & 3) + 1, count = (mark & 7) + 1,
                 listBytes = 2 + lengthBytes * count;
    // The same byte must also open the index. The size is tested first, so that the position can't
    // fall before the packet.
    const bool isList =
        mark >> 5 == 6 && packet.size() >= listBytes && byteAt(packet.size() - listBytes) == mark;
    if (!isList) return {packet};
    std::vector<ByteView> frames;
    size_t entry = packet.size() - listBytes + 1;
    for (size_t i = 0, start = 0; i < count; ++i) {
        size_t length = 0;
        for (size_t j = 0; j < lengthBytes; ++j) length |= size_t{byteAt(entry++)} << 8 * j;
        // A length is cut to what is left before the index, so start can't run into it. Frames
        // left with no bytes are dropped.
        length = std::min(length, packet.size() - listBytes - start);
        if (length > 0) frames.push_back(packet.subspan(start, length));
        start += length;
    }
    return frames;
}

}  // namespace sim::vp9
