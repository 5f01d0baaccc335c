/*
 * Decodes one MPEG-4 picture per call, from the picture's own data and a layer header made from
 * the message. Decode parses the picture's header with the help of that layer, compares it with
 * the record, checks the references and then sends the stream to the decoder program. The layer
 * header sent last, the recorded references and the program's own pictures carry over between
 * calls and have to stay in step, so pictures must come in decoding order.
 */
#include "simulator/gpu/engines/mpeg4_picture.h"

#include <algorithm>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

/// Offsets in the picture record. Some applications leave the fields from `kMpeg4Header` on empty.
constexpr size_t kMpeg4Target = 0, kMpeg4Forward = 4, kMpeg4Backward = 8, kMpeg4Version = 17,
                 kMpeg4TimeResolution = 24, kMpeg4Flags = 28, kMpeg4HasMatrices = 32, kMpeg4IntraMatrix = 36,
                 kMpeg4InterMatrix = 100, kMpeg4Header = 189, kMpeg4End = 216;

std::optional<mpeg4::Matrix> ReadMpeg4Matrix(ByteView record, bool isThere, size_t offset) {
    if (!isThere) return {};
    mpeg4::Matrix matrix;
    for (size_t i = 0; i < matrix.size(); ++i) matrix[i] = static_cast<uint8_t>(ReadU8(record, offset + i));
    return matrix;
}

mpeg4::Layer ReadMpeg4Layer(const MessageView& message, ByteView record) {
    // Each flag is one bit: 0x24 sets bits 2 and 5, so the layer is interlaced and has
    // quarter-sample vectors.
    const uint32_t flags = ReadU32(record, kMpeg4Flags);
    mpeg4::Layer layer;
    layer.version = static_cast<uint8_t>(ReadU8(record, kMpeg4Version));
    layer.lowDelay = true;  // else the decoder would delay pictures for reordering
    layer.timeResolution = ReadU16(record, kMpeg4TimeResolution);
    layer.width = message.Width();
    layer.height = message.Height();
    layer.interlaced = flags >> 2 & 1;
    // This has a byte of its own, while bits 3 and 4 of the flags tell which matrices the record
    // holds. So it can be set with neither matrix given.
    layer.hasMatrices = ReadU8(record, kMpeg4HasMatrices) != 0;
    layer.intra = ReadMpeg4Matrix(record, flags >> 3 & 1, kMpeg4IntraMatrix);
    layer.inter = ReadMpeg4Matrix(record, flags >> 4 & 1, kMpeg4InterMatrix);
    layer.quarterSample = flags >> 5 & 1;
    layer.withoutResyncMarkers = flags >> 7 & 1;
    layer.dataPartitioned = flags >> 8 & 1;
    layer.reversibleVlc = flags >> 9 & 1;
    return layer;
}

// Needs a record of at least kMpeg4End bytes, which Decode ensures. Differences are only reported;
// decoding goes by the picture's own header.
void CheckHeader(ByteView record, const mpeg4::Picture& picture, Complaints& complaints) {
    const ByteView told = record.subspan(kMpeg4Header, kMpeg4End - kMpeg4Header);
    // Zeros throughout mean that the application filled in nothing, so there is nothing to
    // compare.
    if (std::ranges::all_of(told, [](std::byte value) { return value == std::byte{}; })) return;
    // The order is that of the record's bytes, as entry i is compared with byte 189 + i:
    // forwardFCode, at index 7, belongs to byte 196.
    const std::array<uint32_t, 9> header{static_cast<uint32_t>(picture.type),
                                         picture.quantizer,
                                         picture.coded,
                                         picture.roundingType,
                                         picture.intraDcVlcThreshold,
                                         picture.topFieldFirst,
                                         picture.alternateScan,
                                         picture.forwardFCode,
                                         picture.backwardFCode};
    for (size_t i = 0; i < header.size(); ++i) {
        if (ReadU8(told, i) == header[i]) continue;
        complaints.push_back("byte " + std::to_string(kMpeg4Header + i) +
                             " of the record is not what the picture says");
    }
}

}  // namespace

std::optional<PlanarPicture> Mpeg4Picture::Decode(const MessageView& message, ByteView bitstream,
                                                  Complaints& complaints) {
    const ByteView record = message.Record();
    const mpeg4::Layer layer = ReadMpeg4Layer(message, record);
    const std::vector<ByteView> units = SplitUnits(bitstream);
    // The order counts: the record's size is what lets CheckHeader cut out its part, and the list
    // must not be empty when its first unit is read. The time resolution is needed to parse the
    // picture, since it sets the width of a field in the header. No member has changed yet if this
    // fails.
    if (record.size() < kMpeg4End || layer.timeResolution == 0 || units.empty() ||
        std::to_integer<uint8_t>(units[0][0]) != mpeg4::kPicture) {
        complaints.push_back("the bitstream does not begin with a picture");
        return {};
    }
    const mpeg4::Picture picture = mpeg4::ReadPicture(units[0], layer);
    CheckHeader(record, picture, complaints);
    const uint32_t target = ReadU32(record, kMpeg4Target);
    const LastReferences::Names names{ReadU32(record, kMpeg4Forward), ReadU32(record, kMpeg4Backward)};
    const bool isBidirectional = picture.type == mpeg4::PictureType::Bidirectional;
    const bool isIntra = picture.type == mpeg4::PictureType::Intra;
    const bool hasReferences =
        isIntra || (isBidirectional ? references_.AreBoth(names) : references_.IsLast(names));
    // Damage is passed on: a picture with a damaged reference is itself recorded as not whole, and
    // so are those that refer to it, until an intra picture needs no reference.
    const bool areWhole = isIntra || references_.AreWhole(names);
    // Has to follow the checks above, which must see the references as they were before this
    // picture takes over the surface.
    references_.Lose(target);
    // Only send the layer's header if it has changed: after it, the decoder forgets the time of the last
    // pictures.
    ByteList stream, header;
    mpeg4::Write(header, layer);
    // An unchanged header leaves the stream empty at this point, so that it begins with the
    // picture.
    if (header != layer_) stream = layer_ = header;
    // The units come without start codes, as their first byte is already the code of their type,
    // so the prefix is put back here.
    constexpr std::byte kStartCode[]{std::byte{0}, std::byte{0}, std::byte{1}};
    stream.insert(stream.end(), std::begin(kStartCode), std::end(kStartCode));
    stream.insert(stream.end(), units[0].begin(), units[0].end());
    images_ = program_.Decode({.kind = DecoderRequest::Mpeg4Picture}, stream);
    const bool isDecoded = images_.size() == 1;
    // Without an image, the decoder can't be relied on to still have the layer. Forgetting the
    // header makes the next call send it again.
    if (!isDecoded) layer_.clear();
    // A picture counts as a reference even if it is damaged, as later ones refer to it.
    const bool isWhole = hasReferences && areWhole && program_.Trouble().empty();
    if (!isWhole) complaints.damage = program_.IsDamaged() ? program_.Trouble() : kLacksReference;
    // Bidirectional pictures are left out, as no other picture refers to them.
    if (!isBidirectional) references_.Add(target, isWhole);
    if (!isDecoded || !hasReferences) return {};
    return images_[0].Planes();
}

}  // namespace sim
