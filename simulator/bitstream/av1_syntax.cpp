/*
 * Splits AV1 packets into units and tile groups into tiles, and both reads and writes sequence
 * headers. The header's layout exists once, in templates that take a reader or a writer: a read
 * fills the variable passed in, a write emits its value, so the order of calls is the order of
 * fields in the stream. Values that `SequenceHeader` doesn't keep sit in locals, whose initial
 * values are what a write emits.
 */
#include "simulator/bitstream/av1_syntax.h"

#include <algorithm>

#include "simulator/bitstream/fields.h"

namespace sim::av1 {
namespace {

/// timing_info and decoder_model_info. Returns the length of the buffer delays that follow for some operating
/// points.
uint32_t CodeTiming(auto& coder, SequenceHeader& sequence) {
    coder.Skip(32 + 32);
    bool isRegular = false, hasModel = false;
    coder.Flag(isRegular);
    if (isRegular) {
        uint32_t zeros = 0;
        // As many bits follow the first one as there were zeros before it: in 00101 the loop
        // counts two zeros, and the last two bits are skipped. The limit of 32 bounds the loop.
        for (bool one = true; coder.Flag(one), !one && zeros < 32;) ++zeros;
        coder.Skip(zeros);
    }
    coder.Flag(hasModel);
    if (!hasModel) return 0;
    uint32_t delayBits = 0, removalBits = 0, presentationBits = 0;
    coder.Bits(delayBits, 5);
    coder.Skip(32);
    coder.Bits(removalBits, 5);
    coder.Bits(presentationBits, 5);
    // Lengths are coded minus one. With equal picture intervals, frame headers have no
    // presentation time, hence the 0.
    sequence.timing = {0, removalBits + 1, isRegular ? 0 : presentationBits + 1};
    return delayBits + 1;
}

/// The operating points. Returns false if their pictures differ in size or quality, as such streams aren't
/// supported.
bool CodeOperatingPoints(auto& coder, SequenceHeader& sequence) {
    bool hasTiming = false, hasDelays = false;
    coder.Flag(hasTiming);
    const uint32_t delayBits = hasTiming ? CodeTiming(coder, sequence) : 0;
    coder.Flag(hasDelays);
    uint32_t points = 0;
    coder.Bits(points, 5);
    for (uint32_t i = 0; i <= points; ++i) {
        uint32_t layers = 0, level = 0;
        coder.Bits(layers, 12);
        // Bits 8 to 11 are a mask: 0x100, the lowest layer alone, passes, while 0x200 and 0x300
        // don't. A mask of 0, for a stream without layers, passes too.
        if (layers >> 8 > 1) return false;  // spatial layers; the lower bits are temporal layers
        coder.Bits(level, 5);
        if (level > 7) coder.Skip(1);
        bool hasModel = false, hasDelay = false;
        if (sequence.timing) coder.Flag(hasModel);
        if (hasModel && layers != 0)
            return false;  // frame headers then have times for some operating points only
        if (hasModel) {
            // Two buffer delays and a flag: 21 bits if `delayBits` is 10.
            coder.Skip(2 * delayBits + 1);
            ++sequence.timing->models;
        }
        if (hasDelays) coder.Flag(hasDelay);
        if (hasDelay) coder.Skip(4);
    }
    return true;
}

// A `frameIdBits` of 0 stands for no frame IDs. The length of the differences is coded minus 2,
// and the IDs' own length as what it has beyond that, minus 1: codes 12 and 0 give 14 and 15 bits.
// So a header to be written needs `frameIdBits` above `frameIdDeltaBits`.
void CodeFrameIds(auto& coder, SequenceHeader& sequence) {
    bool hasIds = sequence.frameIdBits != 0;
    coder.Flag(hasIds);
    if (!hasIds) return;
    uint32_t deltaBits = sequence.frameIdDeltaBits - 2,
             more = sequence.frameIdBits - sequence.frameIdDeltaBits - 1;
    coder.Bits(deltaBits, 4);
    coder.Bits(more, 3);
    sequence.frameIdDeltaBits = deltaBits + 2;
    sequence.frameIdBits = sequence.frameIdDeltaBits + more + 1;
}

void CodeInterTools(auto& coder, SequenceHeader& sequence) {
    coder.Flag(sequence.interintra);
    coder.Flag(sequence.maskedCompound);
    coder.Flag(sequence.warpedMotion);
    coder.Flag(sequence.dualFilter);
    bool hasOrder = sequence.orderHintBits != 0;
    coder.Flag(hasOrder);
    if (hasOrder) {
        coder.Flag(sequence.distanceWeights);
        coder.Flag(sequence.referenceVectors);
    }
    // A set flag leaves the choice to each frame header; otherwise one more bit fixes it to 0 or 1
    // for the whole sequence.
    const auto choice = [&coder](uint32_t& value) {
        bool each = value == SequenceHeader::kEachFrame;
        coder.Flag(each);
        if (each) {
            value = SequenceHeader::kEachFrame;
        } else {
            coder.Bits(value, 1);
        }
    };
    choice(sequence.screenContent);
    if (sequence.screenContent > 0) {
        choice(sequence.integerVectors);
    } else {
        sequence.integerVectors = SequenceHeader::kEachFrame;
    }
    // The length comes only here, after both choices, although its flag came before them. Three
    // bits hold it minus one, so it is 1 to 8.
    if (hasOrder) {
        uint32_t bits = sequence.orderHintBits - 1;
        coder.Bits(bits, 3);
        sequence.orderHintBits = bits + 1;
    }
}

/// Returns false for features that no engine decodes.
bool CodeSequence(auto& coder, SequenceHeader& sequence) {
    coder.Bits(sequence.profile, 3);
    coder.Skip(1);  // still_picture
    coder.Flag(sequence.isStill);
    if (sequence.isStill) {
        coder.Skip(5);  // seq_level_idx
    } else if (!CodeOperatingPoints(coder, sequence)) {
        return false;
    }
    uint32_t widthBits = sequence.widthBits - 1, heightBits = sequence.heightBits - 1;
    coder.Bits(widthBits, 4);
    coder.Bits(heightBits, 4);
    sequence.widthBits = widthBits + 1;
    sequence.heightBits = heightBits + 1;
    // The sizes are as long as the two lengths just coded, so those must be set first. A width of
    // 1920 is coded as 1919, which needs at least 11 bits.
    uint32_t width = sequence.maxWidth - 1, height = sequence.maxHeight - 1;
    coder.Bits(width, sequence.widthBits);
    coder.Bits(height, sequence.heightBits);
    sequence.maxWidth = width + 1;
    sequence.maxHeight = height + 1;
    if (!sequence.isStill) CodeFrameIds(coder, sequence);
    coder.Flag(sequence.largeSuperblocks);
    coder.Flag(sequence.filterIntra);
    coder.Flag(sequence.intraEdgeFilter);
    if (!sequence.isStill) CodeInterTools(coder, sequence);
    coder.Flag(sequence.superResolution);
    coder.Flag(sequence.cdef);
    coder.Flag(sequence.restoration);

    bool deep = sequence.bitDepth > 8;
    coder.Flag(deep);
    sequence.bitDepth = deep ? 10 : 8;
    // The fields from here on depend on the profile, and the code below follows the layout of
    // profile 0.
    if (sequence.profile != 0) return false;
    coder.Flag(sequence.monochrome);
    bool colors = false;
    coder.Flag(colors);
    if (colors) coder.Skip(24);
    coder.Skip(1);  // color_range
    if (!sequence.monochrome) {
        coder.Skip(2);  // chroma_sample_position
        coder.Flag(sequence.separateChromaDeltas);
    }
    coder.Flag(sequence.filmGrain);
    return true;
}

/// leb128: seven bits in each byte, the lowest first.
std::optional<size_t> ReadLength(ByteView& bytes) {
    size_t length = 0;
    // Eight bytes at most, so the shifts stay within 64 bits. 0xAC 0x02 gives 44 + (2 << 7) = 300.
    // `bytes` moves past what was read, even if no final byte turns up.
    for (uint32_t shift = 0; shift < 56 && !bytes.empty(); shift += 7) {
        const auto byte = std::to_integer<size_t>(bytes[0]);
        bytes = bytes.subspan(1);
        length |= (byte & 0x7F) << shift;
        if (byte < 0x80) return length;
    }
    return {};
}

}  // namespace

std::vector<Unit> SplitUnits(ByteView packet) {
    std::vector<Unit> units;
    while (!packet.empty()) {
        const auto header = std::to_integer<uint32_t>(packet[0]);
        const bool hasExtension = header >> 2 & 1, hasLength = header >> 1 & 1;
        packet = packet.subspan(std::min<size_t>(hasExtension ? 2 : 1, packet.size()));
        // A unit without a length takes the rest of the packet. An unreadable length counts as 0
        // and gives an empty unit; the loop still ends, as each pass removes at least the header
        // byte.
        const size_t length = hasLength ? ReadLength(packet).value_or(0) : packet.size();
        const size_t whole = std::min(length, packet.size());
        units.push_back({header >> 3 & 15, packet.first(whole)});
        packet = packet.subspan(whole);
    }
    return units;
}

// Always writes a length, so that further units can follow. `payload` mustn't point into `stream`,
// which grows before the payload is copied.
void AppendUnit(ByteList& stream, Unit::Type type, ByteView payload) {
    constexpr uint32_t kHasLength = 2;
    stream.push_back(static_cast<std::byte>(type << 3 | kHasLength));
    size_t length = payload.size();
    for (; length > 0x7F; length >>= 7)
        stream.push_back(static_cast<std::byte>(length & 0x7F) | std::byte{0x80});
    stream.push_back(static_cast<std::byte>(length));
    stream.insert(stream.end(), payload.begin(), payload.end());
}

std::optional<SequenceHeader> ReadSequence(ByteView payload) {
    FieldReader in(payload);
    SequenceHeader sequence;
    // Running out of bytes doesn't stop the parsing, so it is checked once at the end.
    if (!CodeSequence(in, sequence) || in.Overrun()) return {};
    return sequence;
}

ByteList WriteSequence(const SequenceHeader& sequence) {
    FieldWriter out;
    // The shared code takes its header by mutable reference, hence the copy.
    SequenceHeader copy = sequence;
    CodeSequence(out, copy);
    // The one bit that starts the trailing bits of a unit.
    bool closing = true;
    out.Flag(closing);
    return out.Bytes();
}

TileGroup SplitTiles(ByteView group, const Tiles& tiles) {
    const uint32_t all = static_cast<uint32_t>(tiles.Count()), bits = tiles.NumberBits();
    uint32_t first = 0, last = all - 1;
    if (all > 1) {
        FieldReader in(group);
        bool isPart = false;
        in.Flag(isPart);
        if (isPart) {
            in.Bits(first, bits);
            in.Bits(last, bits);
        }
        // Tile data starts at a whole byte: a flag and two numbers of 2 bits make 5 bits, so one
        // byte is dropped.
        group = group.subspan(std::min((in.Position() + 7) / 8, group.size()));
    }
    TileGroup part{first, {}};
    // An impossible range gives a group without tiles.
    if (last >= all || first > last) return part;
    for (; first < last && group.size() >= tiles.sizeBytes; ++first) {
        // Sizes are stored minus one, lowest byte first: 0x2B 0x01 gives 1 + 43 + 256 = 300.
        size_t length = 1;
        for (uint32_t i = 0; i < tiles.sizeBytes; ++i) length += std::to_integer<size_t>(group[i]) << 8 * i;
        group = group.subspan(tiles.sizeBytes);
        part.tiles.push_back(group.first(std::min(length, group.size())));
        group = group.subspan(part.tiles.back().size());
    }
    // The last tile has no size field and takes all that remains. If the data ends before a size
    // field, the loop stops early and there are fewer tiles than the range says.
    part.tiles.push_back(group);
    return part;
}

}  // namespace sim::av1
