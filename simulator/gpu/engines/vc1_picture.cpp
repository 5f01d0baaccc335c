#include "simulator/gpu/engines/vc1_picture.h"

#include <algorithm>

namespace sim {
namespace {

/// Places in the picture record.
constexpr size_t kVc1Display = 8, kVc1Tools = 12, kVc1Structure = 16, kVc1ChromaFormat = 20, kVc1Target = 24,
                 kVc1Forward = 28, kVc1Backward = 30;
constexpr uint32_t kVc1NoSurface = 0xFFFF, kVc1Frame = 3;

vc1::Sequence ReadVc1Sequence(const MessageView& message, ByteView record) {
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

bool Vc1Picture::HasReferences(ByteView record) const {
    const LastReferences::Names names{ReadU16(record, kVc1Forward), ReadU16(record, kVc1Backward)};
    if (names.backward != kVc1NoSurface) return references_.AreBoth(names);
    return names.forward == kVc1NoSurface || references_.IsLast(names);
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
    const uint32_t target = ReadU16(record, kVc1Target);
    const std::optional<Field> firstField = std::exchange(firstField_, {});
    Field picture{target, HasReferences(record), {bitstream.begin(), bitstream.end()}};
    if (ReadU32(record, kVc1Structure) != kVc1Frame) {
        if (!firstField || firstField->surface != target) {
            references_.Lose(target);
            firstField_ = std::move(picture);
            return {};
        }
        // Without a code of its own it came with a frame's.
        picture.data[kStartCodeBytes - 1] = std::byte{vc1::kField};
        picture.data.insert(picture.data.begin(), firstField->data.begin(), firstField->data.end());
        picture.hasReferences = firstField->hasReferences;
    } else {
        references_.Lose(target);
    }
    if (!picture.hasReferences) {
        complaints.damage = kLacksReference;
        return {};
    }
    const auto decoded = Run(sequence, picture.data);
    if (!decoded) complaints.damage = program_.Trouble();
    if (decoded && ReadU16(record, kVc1Backward) == kVc1NoSurface) references_.Add(target);
    return decoded;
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
    // Entry points may change in the middle of a stream, but the decoder can't begin without one.
    if (!std::ranges::equal(header, ByteView(header_).first(std::min(header.size(), header_.size())))) {
        header_ = header;
        Append(header_, entryPoint);
    }
    ByteList stream = header_;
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
