/*
 * Decodes AV1 pictures with dav1d, from a record of fixed layout instead of the stream's own
 * headers. Decode translates the record, gathers the tiles, and turns the surfaces it names into
 * reference slots; Run writes a complete AV1 unit, decodes it and updates `slots_`, which has to
 * mirror the decoder's own slots. A picture that finds no free slot is shown but not stored; it
 * stays in `waiting_`, and the next call decodes it again if it is still wanted. Grain is added
 * last and only to the output, so references stay without it.
 */
#include "simulator/gpu/engines/av1_picture.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <dav1d/dav1d.h>
#include <new>

namespace sim {
namespace {

// The tables end with three scaling tables for grain: 18688 + 3 * 512 = 20224.
constexpr size_t kAv1RecordBytes = 3576, kAv1TableBytes = 20224;

/// Offsets in the picture record.
constexpr size_t kAv1Surface = 16, kAv1SlotList = 602, kAv1ReferenceList = 644, kAv1Grain = 1004,
                 kAv1GrainBytes = 168, kAv1Motion = 1220, kAv1MotionBytes = 44, kAv1Tiles = 1528,
                 kAv1TileEntries = 256;

int32_t ReadSigned8(ByteView bytes, size_t offset) { return static_cast<int8_t>(ReadU8(bytes, offset)); }
int32_t ReadSigned32(ByteView bytes, size_t offset) { return static_cast<int32_t>(ReadU32(bytes, offset)); }

/// The sequence header for this record. Tools that a frame can switch off are always enabled in it, since the
/// decoder drops its references when the sequence header changes.
av1::SequenceHeader ReadSequence(ByteView record) {
    const uint32_t flags = ReadU32(record, 0);
    const auto flag = [flags](int bit) { return (flags >> bit & 1) != 0; };
    av1::SequenceHeader sequence;
    sequence.maxWidth = ReadU32(record, 580);
    sequence.maxHeight = ReadU32(record, 584);
    sequence.largeSuperblocks = ReadU8(record, 17) != 0;
    sequence.filterIntra = flag(9);
    sequence.intraEdgeFilter = flag(10);
    sequence.interintra = flag(11);
    sequence.maskedCompound = flag(12);
    sequence.warpedMotion = true;
    sequence.dualFilter = flag(14);
    // Zero bits mean that the stream has no order hints, which also switches off the reference
    // vectors below.
    sequence.orderHintBits = flag(15) ? ReadU8(record, 601) : 0;
    sequence.distanceWeights = flag(16);
    sequence.referenceVectors = sequence.orderHintBits != 0;
    sequence.superResolution = sequence.cdef = sequence.restoration = true;
    sequence.bitDepth = 8 + ReadU8(record, 658);
    sequence.monochrome = flag(6);
    sequence.separateChromaDeltas = !sequence.monochrome;
    return sequence;
}

av1::Tiles ReadTiles(ByteView record) {
    av1::Tiles tiles;
    const auto read = [record](std::vector<uint32_t>& sizes, size_t count, size_t starts) {
        // The record holds start positions, one more than there are tiles, so sizes are
        // differences: starts 0, 4, 8, 10 give 4, 4, 2. The limit of 64 keeps the reads inside the
        // table: the 65 starts of the columns end at 60 + 260 = 320, where those of the rows
        // begin. A count of zero leaves the list empty, which IsSound refuses.
        for (size_t i = 0; i < std::min<size_t>(count, 64); ++i) {
            sizes.push_back(ReadU32(record, starts + 4 * (i + 1)) - ReadU32(record, starts + 4 * i));
        }
    };
    read(tiles.columns, ReadU8(record, 45), 60);
    read(tiles.rows, ReadU8(record, 46), 320);
    tiles.contextTile = ReadU32(record, 56);
    return tiles;
}

void ReadQuantizer(ByteView record, uint32_t flags, av1::FrameHeader& header) {
    av1::Quantizer& quantizer = header.quantizer;
    quantizer.base = ReadU8(record, 34);
    quantizer.lumaDc = ReadSigned8(record, 35);
    quantizer.chromaDc = {ReadSigned8(record, 36), ReadSigned8(record, 37)};
    quantizer.chromaAc = {ReadSigned8(record, 38), ReadSigned8(record, 39)};
    if (flags >> 8 & 1) quantizer.matrices = {ReadU8(record, 40), ReadU8(record, 41), ReadU8(record, 42)};
    const auto log2 = [record](size_t offset) {
        // The added bit 8 caps the result at 3 and gives a zero byte a defined result: 1, 2, 4 and
        // 8 give 0, 1, 2 and 3, and 0 gives 3 too.
        return static_cast<uint32_t>(std::countr_zero(ReadU8(record, offset) | 8));
    };
    if (flags >> 22 & 1) header.deltaQ = log2(43);
    if (flags >> 23 & 1) header.deltaFilter = log2(44);
    header.deltaFilterMulti = flags >> 28 & 1;
}

void ReadSegments(ByteView record, uint32_t flags, av1::Segmentation& segmentation) {
    segmentation.enabled = flags >> 25 & 1;
    segmentation.updateMap = flags >> 26 & 1;
    segmentation.temporalUpdate = flags >> 27 & 1;
    // The frame carries its own values, so it doesn't inherit those of a reference.
    segmentation.updateData = true;
    if (!segmentation.enabled) return;
    for (size_t i = 0; i < av1::kSegments; ++i) {
        for (size_t feature = 0; feature < av1::kFeatures; ++feature) {
            // Each segment has a byte with one bit per feature; 5 enables features 0 and 2. Values
            // whose bit is clear are ignored, whatever the record holds there.
            if (!(ReadU8(record, 916 + i) >> feature & 1)) continue;
            segmentation.segments[i][feature] = ReadSigned32(record, 660 + 32 * i + 4 * feature);
        }
    }
}

void ReadFilters(ByteView record, uint32_t flags, av1::FrameHeader& header) {
    av1::LoopFilter& filter = header.filter;
    for (size_t i = 0; i < filter.levels.size(); ++i) filter.levels[i] = ReadU8(record, 19 + i);
    filter.sharpness = ReadU8(record, 23);
    filter.deltasEnabled = flags >> 20 & 1;
    filter.deltasUpdate = true;
    for (size_t i = 0; i < filter.referenceDeltas.size(); ++i) {
        filter.referenceDeltas[i] = ReadSigned8(record, 24 + i);
    }
    for (size_t i = 0; i < filter.modeDeltas.size(); ++i) filter.modeDeltas[i] = ReadSigned8(record, 32 + i);

    header.cdef.damping = ReadU8(record, 924);
    header.cdef.bits = ReadU8(record, 925) & 3;
    const auto strength = [record](size_t offset) {
        const uint32_t value = ReadU16(record, offset);
        // Two strengths share one value, the second in the low two bits: 14 gives 3 and 2.
        return av1::Cdef::Strength{value >> 2, value & 3};
    };
    for (size_t i = 0; i < header.cdef.luma.size(); ++i) {
        header.cdef.luma[i] = strength(926 + 2 * i);
        header.cdef.chroma[i] = strength(958 + 2 * i);
    }
    for (size_t i = 0; i < 3; ++i) {
        header.restoration.types[i] = ReadU8(record, 990 + i);
        // The record stores the logarithm less 5, so 1 stands for units of 64 samples.
        header.restoration.log2Sizes[i] = ReadU8(record, 993 + i) + 5;
    }
}

av1::FrameHeader ReadFrame(ByteView record) {
    const uint32_t flags = ReadU32(record, 0);
    const auto flag = [flags](int bit) { return (flags >> bit & 1) != 0; };
    av1::FrameHeader header;
    header.type = static_cast<av1::FrameType>(ReadU8(record, 14) & 3);
    header.shown = flag(0);
    header.showable = !header.shown;
    header.noCdfUpdate = flag(1);
    // This bit has the opposite sense of the header's field, unlike bit 1 above.
    header.noCdfUpdateAtEnd = !flag(2);
    header.blockCopy = flag(4);
    header.highPrecisionVectors = flag(5);
    header.skipMode = flag(7);
    header.warpedMotion = flag(13);
    header.referenceVectors = flag(17);
    header.screenContent = flag(18);
    header.integerVectors = flag(19);
    header.reducedTransforms = flag(24);
    header.switchableMotion = flag(29);
    header.orderHint = ReadU32(record, 8);
    header.primaryReference = ReadU8(record, 15) & 7;
    header.interpolation = ReadU8(record, 18);
    header.transformMode = ReadU8(record, 47);
    header.compoundReferences = ReadU8(record, 48) != 0;
    // The height comes before the width here, while the sequence's largest sizes are stored the
    // other way round.
    header.width = ReadU32(record, 596);
    header.height = ReadU32(record, 592);
    header.superResolution = ReadU8(record, 600);
    header.tiles = ReadTiles(record);
    ReadQuantizer(record, flags, header);
    ReadSegments(record, flags, header.segmentation);
    ReadFilters(record, flags, header);
    for (size_t i = 0; i < av1::kReferences; ++i) {
        av1::GlobalMotion& motion = header.motion[i];
        const size_t place = kAv1Motion + kAv1MotionBytes * i;
        if (header.IsIntra()) continue;
        motion.type = ReadU32(record, place) & 3;
        // Type 0 is the identity, so the matrix keeps its defaults and the record's values are not
        // read.
        if (motion.type == 0) continue;
        for (size_t j = 0; j < motion.matrix.size(); ++j) {
            motion.matrix[j] = ReadSigned32(record, place + 4 + 4 * j);
        }
    }
    return header;
}

bool IsSound(const av1::SequenceHeader& sequence, const av1::FrameHeader& header) {
    constexpr uint32_t kLongestSide = 0x10000;
    const auto isSide = [](uint32_t side) { return side > 0 && side <= kLongestSide; };
    // Super-resolution is a denominator over 8: 8 leaves the width as it is, and 16 stands for
    // half of it. Empty lists of tiles come from a count of zero in the record.
    return isSide(header.width) && isSide(header.height) && isSide(sequence.maxWidth) &&
           isSide(sequence.maxHeight) && header.superResolution >= 8 && header.superResolution <= 16 &&
           sequence.orderHintBits <= 8 && (sequence.bitDepth == 8 || sequence.bitDepth == 10) &&
           !header.tiles.columns.empty() && !header.tiles.rows.empty();
}

/// Returns the tiles as they follow a frame header, or nothing if the message's table of tiles is invalid.
std::optional<ByteList> GatherTiles(ByteView record, const av1::Tiles& tiles, ByteView bitstream) {
    const size_t count = tiles.Count();
    if (count > kAv1TileEntries) return {};
    ByteList data;
    if (count > 1) data.push_back(std::byte{0});  // they are all there
    for (size_t i = 0; i < count; ++i) {
        const size_t offset = ReadU32(record, kAv1Tiles + 8 * i),
                     bytes = ReadU32(record, kAv1Tiles + 8 * i + 4);
        // Both values come from 32-bit fields, so their sum can't wrap in a 64-bit `size_t`.
        if (bytes == 0 || offset + bytes > bitstream.size()) return {};
        // Each tile but the last is preceded by its size less one, in four bytes with the lowest
        // first: 300 bytes are written as 43, 1, 0, 0. The last tile takes what remains of the
        // frame.
        if (i + 1 < count) {
            for (size_t shift = 0; shift < 32; shift += 8) data.push_back(std::byte((bytes - 1) >> shift));
        }
        const ByteView tile = bitstream.subspan(offset, bytes);
        data.insert(data.end(), tile.begin(), tile.end());
    }
    return data;
}

/// Whether a slot of the stream still references the picture in `surface`.
bool IsWanted(ByteView record, uint32_t surface) {
    for (size_t i = 0; i < av1::kSlots; ++i) {
        if (ReadU8(record, kAv1SlotList + i) == surface) return true;
    }
    return false;
}

}  // namespace

Av1Picture::Av1Picture() : output_(std::make_unique<Dav1dPicture>()) {
    Dav1dSettings settings;
    dav1d_default_settings(&settings);
    // One thread and a delay of one frame let Run fetch a picture right after sending its data.
    // Hidden frames have to be output as well, since Decode returns a picture for them too. Grain
    // is left to Av1Grain, which uses the driver's tables.
    settings.n_threads = 1;
    settings.max_frame_delay = 1;
    settings.apply_grain = 0;
    settings.output_invisible_frames = 1;
    settings.logger = {};
    if (dav1d_open(&decoder_, &settings) != 0) throw std::bad_alloc();
}

Av1Picture::~Av1Picture() {
    Release();
    dav1d_close(&decoder_);
}

void Av1Picture::Release() {
    // An empty picture has no data, so releasing twice in a row does nothing the second time.
    if (output_->data[0]) dav1d_picture_unref(output_.get());
    *output_ = {};
}

std::optional<PlanarPicture> Av1Picture::Decode(const MessageView& message, ByteView bitstream,
                                                ByteView tables, Complaints& complaints) {
    const ByteView record = message.Record();
    if (record.size() < kAv1RecordBytes || tables.size() < kAv1TableBytes) {
        complaints.push_back(
            "the message has no picture record, or the buffer for segments and grain is missing");
        return {};
    }
    const av1::SequenceHeader sequence = ReadSequence(record);
    Picture picture{{ReadU8(record, kAv1Surface), ReadFrame(record)}, {}};
    av1::FrameHeader& header = picture.slot.header;
    if (!IsSound(sequence, header)) {
        complaints.push_back("the record holds impossible values");
        return {};
    }
    auto tiles = GatherTiles(record, header.tiles, bitstream);
    if (!tiles) {
        complaints.push_back("a tile is missing, or lies outside of the bitstream");
        return {};
    }
    picture.tiles = std::move(*tiles);
    // Has to come before any search for slots, since it empties them just as the decoder drops its
    // references.
    if (sequence != sequence_) StartStream(sequence);

    // The previous picture found no slot, but this record may want fewer surfaces, so it is
    // decoded again with a slot to refresh. Its references are slot numbers, which still hold
    // because no slot has changed since; this has to stay ahead of the changes below. If there is
    // still no slot, the picture is lost as a reference.
    if (waiting_) {
        const auto slot = FindFreeSlot(record);
        if (IsWanted(record, waiting_->slot.surface) && slot) Run(*waiting_, slot);
        waiting_.reset();
    }
    // This surface is about to get a new picture, so slots with an older one must no longer be
    // found under its number. The waiting picture had to run first, as it may reference the older
    // one.
    for (Slot& slot : slots_) {
        if (slot.surface == picture.slot.surface) slot.surface = kNoSurface;
    }
    if (!header.IsIntra() && !FindReferences(record, header)) {
        complaints.damage = kLacksReference;
        return {};
    }
    // Searched anew, since the waiting picture may have taken a slot and the loop above may have
    // freed some. The slot may even be one that this frame references, because it is replaced only
    // after decoding.
    const auto slot = FindFreeSlot(record);
    if (!Run(picture, slot)) {
        complaints.damage = kIsDamaged;
        return {};
    }
    // `header` refers into `picture`, so it must not be read after this move.
    if (!slot) waiting_ = std::move(picture);

    PlanarPicture result{.planes = {}, .bitDepth = static_cast<uint32_t>(output_->p.bpc)};
    for (size_t i = 0; i < result.planes.size(); ++i) {
        const auto half = [i](int side) { return static_cast<uint32_t>(i == 0 ? side : (side + 1) / 2); };
        // The planes point into `output_`, so they are valid until the next Run releases it.
        // Chroma sides round up, 5 to 3, and both chroma planes share the second stride. A
        // monochrome picture has null chroma planes, which AddTo skips.
        result.planes[i] = {output_->data[i], static_cast<size_t>(output_->stride[i > 0]), half(output_->p.w),
                            half(output_->p.h)};
    }
    const ByteView grain = record.subspan(kAv1Grain, kAv1GrainBytes);
    if (ReadU8(grain, 0) == 0) return result;
    // `grain_` owns the planes that got grain and has to outlive the result; the others still
    // point into `output_`.
    return grain_.emplace(grain, tables, result.bitDepth).AddTo(result);
}

void Av1Picture::StartStream(const av1::SequenceHeader& sequence) {
    sequence_ = sequence;
    slots_ = {};
    waiting_.reset();
}

std::optional<uint32_t> Av1Picture::FindFreeSlot(ByteView record) const {
    for (uint32_t i = 0; i < av1::kSlots; ++i) {
        const uint32_t surface = slots_[i].surface;
        // A surface held by several slots can lose one of them even if it is wanted. After a shown
        // key frame, which fills each slot, this lets the next picture take slot 0 while the
        // others keep the key frame.
        const bool isOnly = std::ranges::count(slots_, surface, &Slot::surface) == 1;
        if (surface == kNoSurface || !isOnly || !IsWanted(record, surface)) return i;
    }
    return {};
}

bool Av1Picture::FindReferences(ByteView record, av1::FrameHeader& header) const {
    for (size_t i = 0; i < av1::kReferences; ++i) {
        const auto found = std::ranges::find(slots_, ReadU8(record, kAv1ReferenceList + i), &Slot::surface);
        // A number in the record could equal `kNoSurface` and match an empty slot, so a match
        // alone isn't enough. On failure the references may be partly filled, and the caller drops
        // the picture.
        if (found == slots_.end() || found->surface == kNoSurface) return false;
        header.references[i] = static_cast<uint32_t>(found - slots_.begin());
    }
    return true;
}

bool Av1Picture::Run(Picture& picture, std::optional<uint32_t> slot) {
    av1::FrameHeader& header = picture.slot.header;
    // A mask with one bit per slot: slot 3 gives 8. Without a slot it is 0, and the picture is
    // decoded but not stored.
    header.refreshedSlots = slot ? 1u << *slot : 0;
    av1::Slots slots;
    std::ranges::transform(slots_, slots.begin(),
                           [](const Slot& one) { return one.surface == kNoSurface ? nullptr : &one.header; });
    ByteList frame = av1::WriteHeader(header, sequence_, slots);
    frame.insert(frame.end(), picture.tiles.begin(), picture.tiles.end());
    ByteList stream;
    // Each frame is sent as a unit of its own, with the sequence header repeated; as long as that
    // is unchanged, the decoder keeps its references.
    av1::AppendUnit(stream, av1::Unit::Delimiter, {});
    av1::AppendUnit(stream, av1::Unit::Sequence, av1::WriteSequence(sequence_));
    av1::AppendUnit(stream, av1::Unit::Frame, frame);

    Release();
    Dav1dData data{};
    uint8_t* const bytes = dav1d_data_create(&data, stream.size());
    if (!bytes) throw std::bad_alloc();
    std::memcpy(bytes, stream.data(), stream.size());
    const bool isTaken = dav1d_send_data(decoder_, &data) == 0;
    // The decoder takes over the data that it consumes; what it leaves still belongs to this
    // function.
    if (data.sz > 0) dav1d_data_unref(&data);
    if (!isTaken || dav1d_get_picture(decoder_, output_.get()) != 0) {
        // After a failure the decoder's content of this slot is uncertain, so it counts as empty,
        // and later frames that need it are reported as lacking a reference.
        if (slot) slots_[*slot].surface = kNoSurface;
        return false;
    }
    // A key frame that is shown refreshes all slots.
    const bool isStart = header.type == av1::FrameType::Key && header.shown;
    // An empty `slot` equals no number, so without one the slots change only for a shown key
    // frame.
    for (uint32_t i = 0; i < av1::kSlots; ++i) {
        if (isStart || slot == i) slots_[i] = picture.slot;
    }
    return true;
}

}  // namespace sim
