/*
 * Decodes VC-1 pictures by writing the stream's headers anew and running the decoder program on
 * them and the picture's data. `Decode` checks the message, `Begin` looks up the references, and
 * `Finish` calls `Run` and records the result for later pictures. A first field waits in
 * `firstField_` until its partner or some other picture arrives. Messages must come in decoding
 * order, as `references_`, `header_` and the decoder carry over from one to the next.
 */
#include "simulator/gpu/engines/vc1_picture.h"

#include <algorithm>

namespace sim {
namespace {

/// Offsets in the picture record.
constexpr size_t kVc1Display = 8, kVc1Tools = 12, kVc1Structure = 16, kVc1ChromaFormat = 20, kVc1Target = 24,
                 kVc1Forward = 28, kVc1Backward = 30;
constexpr uint32_t kVc1NoSurface = 0xFFFF, kVc1Frame = 3;

vc1::Sequence ReadVc1Sequence(const MessageView& message, ByteView record) {
    // Values are taken as they are; `Decode` rejects an impossible profile or an empty size
    // afterwards.
    const uint32_t tools = ReadU32(record, kVc1Tools), display = ReadU32(record, kVc1Display);
    const auto tool = [tools](int bit) { return (tools >> bit & 1) != 0; };
    const auto shows = [display](int bit) { return (display >> bit & 1) != 0; };
    return {.profile = static_cast<vc1::Profile>(ReadU32(record, 0)),
            .width = message.Width(),
            .height = message.Height(),
            .variableTransform = tool(0),
            .quantizerChanges = static_cast<uint8_t>(tools >> 1 & 3),
            .extendedVectors = tool(3),
            .fastChromaVectors = tool(4),
            .loopFilter = tool(5),
            .overlaps = tool(11),
            .quantizer = static_cast<uint8_t>(tools >> 9 & 3),
            .interpolatesFrames = shows(3),
            .mostBFrames = static_cast<uint8_t>(tools >> 16 & 7),
            .reducesRange = tool(19),
            .hasSyncMarkers = tool(20),
            .changesResolution = tool(21),
            .hasReferenceDistance = tool(6),
            .hasPanScan = tool(7),
            .extendedDifferentialVectors = tool(8),
            .postProcesses = shows(7),
            .hasPulldown = shows(6),
            .interlaced = shows(5),
            .countsFrames = shows(4),
            .isSegmented = shows(1),
            .rangeMapping = static_cast<uint8_t>(tools >> 24)};
}

void Append(ByteList& stream, ByteView bytes) { stream.insert(stream.end(), bytes.begin(), bytes.end()); }

}  // namespace

Vc1Picture::Picture Vc1Picture::Begin(ByteView record, ByteView data) {
    const LastReferences::Names names{ReadU16(record, kVc1Forward), ReadU16(record, kVc1Backward)};
    // The data is copied, as a first field has to outlast its message.
    Picture picture{.surface = ReadU16(record, kVc1Target),
                    .isBetween = names.backward != kVc1NoSurface,
                    .areWhole = references_.AreWhole(names),
                    .data = {data.begin(), data.end()}};
    // A picture with a backward surface needs both references. Others need the forward one to be
    // the last reference, or have no forward surface at all.
    picture.hasReferences = picture.isBetween ? references_.AreBoth(names)
                                              : names.forward == kVc1NoSurface || references_.IsLast(names);
    // Comes after the lookups above, so that they still see the state from before this picture.
    references_.Lose(picture.surface);
    return picture;
}

std::optional<PlanarPicture> Vc1Picture::Decode(const MessageView& message, ByteView bitstream,
                                                Complaints& complaints) {
    const ByteView record = message.Record();
    const vc1::Sequence sequence = ReadVc1Sequence(message, record);
    constexpr uint32_t k420Format = 1;
    constexpr size_t kStartCodeBytes = 4;
    if (ReadU32(record, kVc1ChromaFormat) != k420Format || sequence.profile > vc1::Profile::Advanced ||
        sequence.width == 0 || sequence.height == 0 || bitstream.size() < kStartCodeBytes) {
        complaints.damage = "the picture has no size, no data or no 4:2:0 samples";
        return {};
    }
    const bool isField = ReadU32(record, kVc1Structure) != kVc1Frame;
    // Fields pair up by target surface. The references in the second message aren't looked at:
    // those of the first one stand for the whole frame.
    if (isField && firstField_ && firstField_->surface == ReadU16(record, kVc1Target)) {
        Picture frame = *std::exchange(firstField_, {});
        // If the first field has 1000 bytes, the byte changed below is 1003, the last one of the
        // second start code. The size check above ensures that it exists.
        const size_t start = frame.data.size();
        Append(frame.data, bitstream);
        // The second field comes with the start code of a frame; make it that of a field.
        frame.data[start + kStartCodeBytes - 1] = std::byte{vc1::kField};
        return Finish(sequence, frame, complaints);
    }
    // The second field is missing, but other pictures may refer to the first one.
    if (firstField_) {
        // Damage of the old field isn't the current picture's, so it stays out of `complaints`.
        // The field has to be finished before `Begin` checks the new picture, which may refer to
        // it.
        Complaints ofNobody;
        firstField_->areWhole = false;
        Finish(sequence, *std::exchange(firstField_, {}), ofNobody);
    }
    Picture picture = Begin(record, bitstream);
    if (!isField) return Finish(sequence, picture, complaints);
    if (!picture.hasReferences)
        complaints.damage = kLacksReference;  // other damage is found with the second field
    firstField_ = std::move(picture);
    return {};
}

std::optional<PlanarPicture> Vc1Picture::Finish(const vc1::Sequence& sequence, const Picture& picture,
                                                Complaints& complaints) {
    // Runs even if references are missing, so the decoder still gets the picture; the result is
    // dropped at the end.
    const auto decoded = Run(sequence, picture.data);
    // Damage is inherited: a picture that decodes without trouble still isn't whole if its
    // references weren't.
    const bool isWhole = picture.hasReferences && picture.areWhole && program_.Trouble().empty();
    if (!isWhole) complaints.damage = program_.IsDamaged() ? program_.Trouble() : kLacksReference;
    // A picture counts as a reference even if it is damaged, as later ones refer to it.
    if (!picture.isBetween) references_.Add(picture.surface, isWhole);
    return picture.hasReferences ? decoded : std::nullopt;
}

std::optional<PlanarPicture> Vc1Picture::Run(const vc1::Sequence& sequence, ByteView picture) {
    const bool isAdvanced = sequence.profile == vc1::Profile::Advanced;
    ByteList header, entryPoint;
    if (isAdvanced) {
        vc1::WriteSequence(header, sequence);
        vc1::WriteEntryPoint(entryPoint, sequence);
    } else {
        vc1::WriteShort(header, sequence);
    }
    // Decoding can't start without an entry point header, but those may change within a stream: only a new
    // sequence header counts as a new stream.
    if (!std::ranges::equal(header, ByteView(header_).first(std::min(header.size(), header_.size())))) {
        // The first picture gets here too, as `header_` is still empty. The comparison covers only
        // the length of the new sequence header, because the rest of `header_` is the entry point
        // with which the stream began.
        header_ = header;
        Append(header_, entryPoint);
    }
    ByteList stream = header_;
    // A changed entry point reaches the decoder here, ahead of its picture, while `headerBytes`
    // covers only the headers from the stream's start.
    Append(stream, entryPoint);
    Append(stream, picture);
    images_ =
        program_.Decode({.kind = isAdvanced ? DecoderRequest::Vc1Picture : DecoderRequest::Vc1MainPicture,
                         .headerBytes = static_cast<uint32_t>(header_.size()),
                         .width = sequence.width,
                         .height = sequence.height},
                        stream);
    if (images_.size() != 1) return {};
    return images_[0].Planes();
}

}  // namespace sim
