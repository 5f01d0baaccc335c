/*
 * Carries out command buffers made of numbered packets: it encodes pictures as H.264 or HEVC and
 * writes the coded bytes and the reports into rings in the driver's memory. Run picks a Dialect
 * from the session packet, finds the Stream for that context and session address, and gives both
 * to an EncodeRun. Most packets just store settings through Take; the encode packet makes Code use
 * them, so whatever a picture needs must come before it. What is in the Stream lasts from one
 * command buffer to the next, while the rest of an EncodeRun lasts for one. Reports are written
 * after the last packet, from what Code left behind.
 */
#include "simulator/gpu/engines/packet_encode_engine.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "programs/engines/newer_encoders/packets.h"
#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/depth_input.h"
#include "simulator/gpu/engines/h264_stream.h"
#include "simulator/gpu/engines/hevc_stream.h"
#include "simulator/gpu/engines/rgb_input.h"
#include "simulator/gpu/engines/simple_encode_engine.h"
#include "simulator/gpu/engines/slice_header.h"
#include "simulator/gpu/work.h"

namespace sim {

/// Packet numbers of an engine; 0: it has no such packet. Engines differ in these, while the packets
/// themselves are mostly the same.
struct PacketEncodeEngine::Dialect {
    // `isOwn` is set only together with `isDecode`, so code that chooses between record forms has
    // to test `isOwn` first.
    bool isDecode = false, isOwn = false;
    // The packets from here to `furtherMemory` are matched in Take and its helpers. A number left
    // at 0 matches nothing there, because As refuses type 0.
    uint32_t headerUnit = 0, sliceHeader = 0, picture = 0, refresh = 0, references = 0;
    uint32_t output = 0, feedback = 0, feedbackSections = 0;
    // The two encode dialects keep the default for `slices`; both decode dialects replace it with
    // 6.
    uint32_t slices = 0x100001, codingTools = 0, deblocking = 0, rateMethod = 0, rateOptions = 0,
             inputKind = 0;
    uint32_t codedPicture = 0x10000003;
    /// Packets with other memory that the engine reads or writes: a flag and an address.
    std::array<uint32_t, 5> furtherMemory{};
    // Run handles these three itself, so they don't reach EncodeRun::Take.
    uint32_t start = 0, end = 0, encode = 0;
};

namespace {

namespace records = programs::newer_encoders;

using Dialect = PacketEncodeEngine::Dialect;
using Stream = PacketEncodeEngine::Stream;
using Manner = PacketEncodeEngine::Manner;

/// Packets that have the same number on all engines.
enum PacketNumber : uint32_t {
    kSessionPacket = 1,
    kTaskPacket = 2,
    kFrameSizePacket = 3,
    kLayersPacket = 4,
    // The H.264 packets are tried on all dialects. They don't decide the codec of a picture: Code
    // asks the slice header for that.
    kH264Slices = 0x200001,
    kH264Options = 0x200002,
    kH264ReferencePacket = 0x200003,
    kAnalysisOutput = 0x17,
    kAnalyze = 0x100000A,
};

// Without `rateMethod` and `rateOptions`, `tellsQuantizer` is learned here from the picture
// parameter set in a header unit.
constexpr Dialect kEncodeDialect{.headerUnit = 10,
                                 .sliceHeader = 11,
                                 .picture = 15,
                                 .refresh = 16,
                                 .references = 17,
                                 .output = 18,
                                 .feedback = 21,
                                 .feedbackSections = 22,
                                 .codingTools = 0x100002,
                                 .deblocking = 0x100003,
                                 .inputKind = 12,
                                 .furtherMemory = {19, 20, 0x10000005, 0x10000009, 0x1000000A},
                                 .start = 0x1000001,
                                 .end = 0x1000002,
                                 .encode = 0x1000003};
// There is no `inputKind` here, so no packet of this dialect can announce another kind of input.
// The fifth entry of `furtherMemory` stays 0, which As ignores.
constexpr Dialect kEarlyEncodeDialect{.headerUnit = 32,
                                      .sliceHeader = 10,
                                      .picture = 11,
                                      .refresh = 12,
                                      .references = 13,
                                      .output = 14,
                                      .feedback = 16,
                                      .feedbackSections = 17,
                                      .codingTools = 0x100002,
                                      .deblocking = 0x100003,
                                      .furtherMemory = {15, 33, 0x10000008, 0x10000009},
                                      .start = 0x1000001,
                                      .end = 0x1000002,
                                      .encode = 0x1000003};
// `furtherMemory` is all 0 here and in the next dialect, so no packet is checked as further
// memory.
constexpr Dialect kDecodeDialect{.isDecode = true,
                                 .headerUnit = 19,
                                 .sliceHeader = 11,
                                 .picture = 12,
                                 .refresh = 15,
                                 .references = 16,
                                 .output = 17,
                                 .feedback = 18,
                                 .feedbackSections = 20,
                                 .slices = 6,
                                 .codingTools = 7,
                                 .deblocking = 14,
                                 .rateMethod = 8,
                                 .rateOptions = 13,
                                 .start = 0x8000001,
                                 .end = 0x8000002,
                                 .encode = 0x8000003};
// This dialect has no header unit, so nothing is read from parameter sets. It has no
// `feedbackSections` either, because its report has the fixed size of Report106.
constexpr Dialect kOwnDialect{.isDecode = true,
                              .isOwn = true,
                              .sliceHeader = 12,
                              .picture = 13,
                              .refresh = 16,
                              .references = 18,
                              .output = 19,
                              .feedback = 20,
                              .slices = 6,
                              .codingTools = 7,
                              .deblocking = 15,
                              .rateMethod = 8,
                              .codedPicture = 17,
                              .start = 0x8000001,
                              .end = 0x8000002,
                              .encode = 0x8000003};

// The high half is widened before the shift, as shifting a 32-bit value by 32 is undefined. High 1
// and low 0x10 give 0x100000010.
uint64_t ToAddress(const records::Address& address) { return uint64_t{address.high} << 32 | address.low; }

/// A command buffer for the engine: a picture, or the start or end of a session.
class EncodeRun {
public:
    // The stream is the entry in the engine's table, not a copy. When Run assigns a new value to
    // that entry at a session's start or end, this run sees it too.
    EncodeRun(Work& work, const Dialect& dialect, Stream& stream, const Manner& manner)
        : work_(work), dialect_(dialect), stream_(stream), manner_(manner) {}

    void Take(const EnginePacket& packet);
    void Code();
    /// Pre-analysis of a picture; the result is always empty.
    void Analyze() const;
    void Report();

private:
    // `records` is the number of records in the ring and `bytes` the distance from one to the
    // next. With 0 records there is no ring, and Report does nothing.
    struct Feedback {
        uint64_t address = 0;
        uint32_t records = 0, bytes = 0;
    };
    struct Output {
        uint64_t address = 0;
        uint32_t bytes = 0;
    };
    /// The driver's buffer of reference pictures.
    struct Pool {
        // On the own dialect only the address is filled in. The count stays 0 there, so PlaceOf
        // finds no slot and ReadTask takes the places from the picture's packet instead.
        uint64_t address = 0;
        records::PoolPitches pitches{};
        uint32_t count = 0;
        records::PoolPlaces places{};
    };
    // Full addresses, with the pool's start already added.
    struct Place {
        uint64_t luma = 0, chroma = 0;
    };
    /// The picture to encode, in the same form for all engines.
    struct Task {
        records::PictureType type{};
        uint32_t mostBytes = 0;
        uint64_t luma = 0, chroma = 0;
        // Pitches as the packet gives them, in samples; for chroma on the encode dialects, in
        // pairs of samples. Input turns them into bytes.
        uint32_t lumaPitch = 0, chromaPitch = 0;
        bool isTiled = false;
        // Empty if the packet names no slot of the pool. Code accepts an empty reference for intra
        // pictures only.
        std::optional<Place> coded{}, reference{};
    };
    struct Pictures {
        PictureMemory input, coded, reference;
    };

    /// Returns the packet's record if it has this type. The record may be shorter on some engines, but has at
    /// least `least` dwords.
    template <class Record>
    std::optional<Record> As(const EnginePacket& packet, uint32_t type,
                             size_t least = sizeof(Record) / sizeof(uint32_t)) const {
        // A packet that is too short gives the same empty result as one of another type, but is
        // reported first.
        if (type == 0 || packet.type != type) return std::nullopt;
        if (packet.payload.size() >= least) return records::Read<Record>(packet.payload);
        work_.Report(FaultKind::CutPacket, type, "too short for what it is");
        return std::nullopt;
    }
    // This only reports. The caller decides whether to go on, and some do with the values they
    // have.
    void Complain(uint64_t value, const char* what) const {
        work_.Report(FaultKind::BadMessage, value, what);
    }
    /// The packet's type if it is one of `furtherMemory`, else 0.
    uint32_t FurtherMemory(uint32_t type) const {
        // The array may hold zeros, and a packet of type 0 would match them; As then drops it,
        // because it refuses type 0.
        return std::ranges::find(dialect_.furtherMemory, type) != dialect_.furtherMemory.end() ? type : 0;
    }
    bool TakeSettings(const EnginePacket& packet);
    bool TakeH264Settings(const EnginePacket& packet);
    bool TakeHevcSettings(const EnginePacket& packet);
    bool TakeMemory(const EnginePacket& packet);
    void TakeFrameSize(const records::PictureSize& size);
    void TakeSlices(uint32_t mode, uint32_t perSlice, uint32_t perSegment);
    void TakeHeaderUnit(std::span<const uint32_t> words);
    Task ReadTask() const;
    std::optional<Place> PlaceOf(size_t slot) const;
    bool HasWords(uint64_t luma, uint32_t pitchInSamples) const;
    PictureMemory Input(const Task& task);
    PictureMemory MemoryAt(const Place& place) const;
    void CodeH264(const SliceHeaderPacket& header, const Pictures& pictures, bool isIntra);
    void CodeHevc(const SliceHeaderPacket& header, const Pictures& pictures, bool isIntra);
    std::pair<size_t, size_t> WriteHevcHeader(BitWriter& out, const SliceHeaderPacket& header,
                                              const HevcBlocks::Segment& segment) const;
    uint32_t MergeCandidatesOf(const SliceHeaderPacket& header, bool isIntra);
    bool IsDisposable(bool isH264) const;
    void GiveCoded(const PictureMemory& coded) const;
    void Put(uint32_t most);
    bool ReportPiece(uint32_t piece);

    Work& work_;
    const Dialect& dialect_;
    Stream& stream_;
    const Manner manner_;
    // The task's number goes into each report so that the driver can match them; `records_` is how
    // many reports the picture gets.
    uint32_t number_ = 0, records_ = 0;
    std::array<uint32_t, 2> refreshed_{};  // intra refresh: first column, and the one after the last
    // Views of packet payloads, not copies, so the payloads must stay in memory until Code has
    // run. Empty means that no such packet has come yet.
    std::span<const uint32_t> slice_, picture_;
    std::optional<Pool> pool_;
    records::Reconstructed reconstructed_;
    uint32_t mostBytes_ = 0;  // limit for the coded picture
    uint64_t analysis_ = 0;
    RgbInput rgb_;
    DepthInput depth_;
    uint32_t field_ = 0, referenceField_ = 0;  // 1 top, 2 bottom
    // Stacked: the second field lies below the whole first one. Otherwise the rows of the two
    // fields alternate.
    bool fieldsAreStacked_ = false;
    // Header units come first in the order of their packets, then the slices are appended. Put
    // writes them as one piece, so the size of the coded picture includes the headers.
    ByteList units_;
    Feedback feedback_;
    Output output_;
    std::optional<std::pair<uint32_t, uint32_t>> coded_;  // position in the output ring, and size
};

void EncodeRun::Take(const EnginePacket& packet) {
    if (const auto task = As<records::Task>(packet, kTaskPacket)) {
        // The length counts from this packet to the end of the buffer: a task at dword 6 of 100
        // must say 4 * 94 = 376 bytes. A wrong one is reported, but the task is still taken.
        if (task->bytes != 4 * (work_.GetDwords().size() - packet.dword))
            Complain(task->bytes, "the task's length");
        number_ = task->number;
        records_ = std::min(task->reports, manner_.mostReports);
    } else if (As<records::HeaderUnit>(packet, dialect_.headerUnit)) {
        TakeHeaderUnit(packet.payload);
    } else if (As<records::SliceHeader>(packet, dialect_.sliceHeader)) {
        // From now on TakeHeaderUnit no longer looks for parameter sets, since it does so only
        // while this is empty.
        slice_ = packet.payload;
    } else if (As<records::Picture>(packet, dialect_.picture)) {
        picture_ = packet.payload;
    } else if (const auto refresh = As<records::IntraRefresh>(packet, dialect_.refresh)) {
        // Mode 0 sets the end to 0, which leaves no columns to refresh. Otherwise first 2 and
        // count 3 give {2, 5}, the columns 2, 3 and 4.
        refreshed_ = {refresh->first, refresh->mode != 0 ? refresh->first + refresh->count : 0};
    } else if (const auto further = As<records::FurtherBuffer>(packet, FurtherMemory(packet.type))) {
        // The packet can't describe tiled memory.
        if (further->isThere != 0)
            work_.IsLinear(ToAddress(further->address), "what an encoder gets beside a picture");
    } else {
        // The chain stops at the first helper that returns true. TakeMemory must stay last because
        // it returns true for everything, also for packets that nobody knows.
        TakeSettings(packet) || TakeH264Settings(packet) || TakeHevcSettings(packet) || TakeMemory(packet);
    }
}

// Returns whether the packet was one of these. A frame size packet counts as taken even if it is
// too short, so no other helper tries it.
bool EncodeRun::TakeSettings(const EnginePacket& packet) {
    if (packet.type == kFrameSizePacket) {
        if (dialect_.isOwn) {
            if (const auto frame = As<records::FrameSize106>(packet, kFrameSizePacket)) {
                TakeFrameSize(frame->size);
                // The references packet of this dialect holds nothing but an address, so the pitch
                // of the pool's pictures has to come from here.
                stream_.referencePitch = frame->lumaPitch;
            }
        } else if (dialect_.isDecode) {
            if (const auto frame = As<records::DecodeFrameSize>(packet, kFrameSizePacket))
                TakeFrameSize(frame->size);
        } else if (const auto frame = As<records::FrameSize>(packet, kFrameSizePacket)) {
            TakeFrameSize(frame->size);
        }
    } else if (const auto layers = As<records::Layers>(packet, kLayersPacket)) {
        stream_.layers = layers->count;
    } else if (const auto method = As<records::RateMethod>(packet, dialect_.rateMethod)) {
        // Either of the two rate packets is enough to switch this on, and a later one with 0
        // doesn't switch it off. A new session or a picture parameter set does replace the value.
        stream_.tellsQuantizer |= method->method != 0;
    } else if (const auto rate = As<records::RateOptions>(packet, dialect_.rateOptions, 1)) {
        // One dword is enough here, as `adaptiveQp` may be all that the engine sends.
        stream_.tellsQuantizer |= rate->adaptiveQp != 0;
    } else if (const auto input = As<records::TableSelect>(packet, dialect_.inputKind)) {
        stream_.hasOtherInput = input->kind != 0;
    } else {
        return false;
    }
    return true;
}

bool EncodeRun::TakeH264Settings(const EnginePacket& packet) {
    constexpr size_t kShortOptions = 7, kShortReferences = 4;
    if (const auto slices = As<records::H264SliceControl>(packet, kH264Slices)) {
        // H.264 has no slice segments. The largest number stands for "no limit" and passes the
        // check for 0 in TakeSlices.
        TakeSlices(slices->mode, slices->macroblocksPerSlice, UINT32_MAX);
    } else if (const auto options = As<records::H264StreamOptions>(packet, kH264Options, kShortOptions)) {
        stream_.constrainedIntra = options->constrainedIntra != 0;
        stream_.isArithmetic = options->isArithmetic != 0;
        // Stored in the field that HEVC uses for its own table choice too; CodeH264 passes on the
        // number, CodeHevc looks only at its lowest bit.
        stream_.arithmeticTable = options->cabac_init_idc;
    } else if (packet.type == kH264ReferencePacket && packet.payload.size() > kShortReferences) {
        // Two forms share this packet number and only the length tells them apart: more than 4
        // dwords is the wide one. This branch has to come before the short form, which would also
        // accept a long packet.
        if (const auto wide = As<records::WideH264References>(packet, kH264ReferencePacket)) {
            field_ = wide->field;
            referenceField_ = wide->referenceField;
            fieldsAreStacked_ = wide->layout == 1;
        }
    } else if (const auto references = As<records::H264References>(packet, kH264ReferencePacket)) {
        field_ = references->field;
        referenceField_ = references->referenceField;
        fieldsAreStacked_ = references->layout == 1;
    } else {
        return false;
    }
    return true;
}

bool EncodeRun::TakeHevcSettings(const EnginePacket& packet) {
    constexpr size_t kShortDeblocking = 6;
    if (const auto slices = As<records::HevcSliceControl>(packet, dialect_.slices)) {
        TakeSlices(slices->mode, slices->blocksPerSlice, slices->blocksPerSegment);
    } else if (const auto deblocking =
                   As<records::HevcDeblocking>(packet, dialect_.deblocking, kShortDeblocking)) {
        stream_.deblocks = deblocking->isDisabled == 0;
        // The encode dialects take these offsets from the picture parameter set instead, in
        // TakeHeaderUnit.
        if (dialect_.isDecode) stream_.chromaQuantizer = {deblocking->cb_qp_offset, deblocking->cr_qp_offset};
    } else if (dialect_.isOwn) {
        const auto tools = As<records::HevcCodingTools106>(packet, dialect_.codingTools);
        if (!tools) return false;
        stream_.constrainedIntra = tools->constrained_intra_pred != 0;
        stream_.arithmeticTable = tools->cabac_init;
        // The limit of 4 keeps the result between 1 and 5: 2 gives 3, and 7 gives 1. It must not
        // become 0, which MergeCandidatesOf reads as "not known".
        stream_.mergeCandidates = 5 - std::min(tools->five_minus_max_num_merge_cand, 4u);
    } else if (const auto tools = As<records::HevcCodingTools>(packet, dialect_.codingTools)) {
        stream_.constrainedIntra = tools->constrained_intra_pred != 0;
        stream_.arithmeticTable = tools->cabac_init;
    } else {
        return false;
    }
    return true;
}

bool EncodeRun::TakeMemory(const EnginePacket& packet) {
    constexpr size_t kAnalysisWords = 7;
    if (packet.type == dialect_.references) {
        if (dialect_.isOwn) {
            // Pitches, count and places stay 0 here. MemoryAt and ReadTask have branches for this
            // dialect that don't use them.
            if (const auto pool = As<records::Address>(packet, packet.type)) pool_ = {ToAddress(*pool)};
        } else if (dialect_.isDecode) {
            if (const auto pool = As<records::DecodeReferencePool>(packet, packet.type))
                pool_ = {ToAddress(pool->memory), pool->pitches, pool->count, pool->pictures};
        } else if (const auto pool = As<records::ReferencePool>(packet, packet.type)) {
            pool_ = {ToAddress(pool->memory), pool->pitches, pool->count, pool->pictures};
        }
    } else if (const auto reconstructed = As<records::Reconstructed>(packet, dialect_.codedPicture)) {
        reconstructed_ = *reconstructed;
    } else if (dialect_.isOwn) {
        // The two rings share a record form, but `size` means bytes for the output and a number of
        // records for the reports.
        if (const auto output = As<records::Ring106>(packet, dialect_.output))
            output_ = {ToAddress(output->address), output->size};
        if (const auto reports = As<records::Ring106>(packet, dialect_.feedback))
            feedback_ = {ToAddress(reports->address), reports->size, sizeof(records::Report106)};
    } else if (const auto output = As<records::OutputRing>(packet, dialect_.output)) {
        output_ = {ToAddress(output->address), output->bytes};
    } else if (const auto reports = As<records::ReportRing>(packet, dialect_.feedback)) {
        // This replaces the size of a record, so the packet with further sections has to come
        // after it.
        feedback_ = {ToAddress(reports->address), reports->reports, reports->reportBytes};
    } else if (const auto more = As<records::ReportSections>(packet, dialect_.feedbackSections)) {
        // Each section makes every record longer: a record of 32 bytes with sections of 16 and 8
        // takes 56 bytes in the ring.
        for (const auto& section : more->sections) feedback_.bytes += section.bytes;
    } else if (!dialect_.isDecode) {
        if (const auto analysis = As<records::AnalysisOutput>(packet, kAnalysisOutput, kAnalysisWords))
            analysis_ = ToAddress(analysis->output);
    }
    return true;
}

// Width and height are those of the coded picture and include the padding. The part to show is
// 1920 x 1080 if the size is 1920 x 1088 with 8 added rows.
void EncodeRun::TakeFrameSize(const records::PictureSize& size) {
    stream_.width = size.width;
    stream_.height = size.height;
    stream_.paddingRight = size.addedColumns;
    stream_.paddingBottom = size.addedRows;
}

// Mode 0 means a fixed number of blocks per slice and per segment. Other modes are reported and
// then handled like it.
void EncodeRun::TakeSlices(uint32_t mode, uint32_t perSlice, uint32_t perSegment) {
    if (mode != 0 || perSlice == 0 || perSegment == 0) Complain(mode, "a kind of slices that nobody knows");
    stream_.perSlice = perSlice;
    stream_.perSegment = perSegment;
}

// Appends the unit's bytes to the output and learns from its parameter sets. The caller must have
// checked that the fixed part of the record is there, as the rest is cut off behind it.
void EncodeRun::TakeHeaderUnit(std::span<const uint32_t> words) {
    const uint32_t bytes = records::Read<records::HeaderUnit>(words).bytes;
    const std::span<const uint32_t> packed = words.subspan(sizeof(records::HeaderUnit) / 4);
    // The loop below reads `packed` without a check of its own and relies on this one.
    if (bytes > 4 * packed.size()) return Complain(bytes, "a header unit is cut");
    // Units of earlier packets have been read already, so only the bytes added now are searched.
    const size_t start = units_.size();
    for (uint32_t i = 0; i < bytes; ++i) {
        // The first byte is in the highest bits of a dword: 0x00000001 gives 0, 0, 0, 1. Byte 5 is
        // in dword 1, shifted by 16.
        units_.push_back(static_cast<std::byte>(packed[i / 4] >> (24 - 8 * (i % 4))));
    }
    // The coding tools of HEVC are in its parameter sets.
    hevc::ParameterSets sets;
    // A NAL unit of HEVC begins with a header of two bytes, so a unit must be longer than that to
    // have content.
    for (const ByteView unit : SplitUnits(ByteView(units_).subspan(start))) {
        if (slice_.empty() && unit.size() > 2) sets.Take(unit);
    }
    if (const hevc::SequenceSet* sequence = sets.FindSequence(0)) {
        stream_.hasTenBits = sequence->bitDepthLumaMinus8 == 2;
        // With this length known, MergeCandidatesOf doesn't have to search for it. A coded 4 means
        // 8 bits.
        stream_.orderBits = sequence->log2MaxOrderCountLsbMinus4 + 4;
    }
    if (const hevc::PictureSet* picture = sets.FindPicture(0)) {
        // This is assigned rather than added to, so the parameter set outweighs what the rate
        // packets said before.
        stream_.tellsQuantizer = picture->qpDelta;
        stream_.chromaQuantizer = {picture->cbQpOffset, picture->crQpOffset};
    }
}

// Needs `pool_` to be set, which Code checks before. The slot must be below the driver's count and
// also below the size of the record's table, whichever is smaller.
std::optional<EncodeRun::Place> EncodeRun::PlaceOf(size_t slot) const {
    if (slot >= std::min<size_t>(pool_->count, pool_->places.size())) return std::nullopt;
    return Place{pool_->address + pool_->places[slot].luma, pool_->address + pool_->places[slot].chroma};
}

// Covers the whole coded picture with its padding. Chroma has half the rows at the same pitch,
// with its two components side by side. For 1088 rows, a pitch of 2048 samples and ten bits, a row
// has 4096 bytes, luma 4456448 and chroma 2228224.
PictureMemory EncodeRun::MemoryAt(const Place& place) const {
    const size_t bytes = stream_.hasTenBits ? 2 : 1;
    const size_t pitch = bytes * (dialect_.isOwn ? stream_.referencePitch : pool_->pitches.luma);
    return {work_.Resolve(place.luma, pitch * stream_.height),
            work_.Resolve(place.chroma, pitch * stream_.height / 2), pitch, pitch};
}

EncodeRun::Task EncodeRun::ReadTask() const {
    // Reads the fields that have the same names in all picture records, so one lambda serves the
    // three types.
    const auto read = [](const auto& picture) {
        Task task{.type = picture.type,
                  .mostBytes = picture.outputBytes,
                  .luma = ToAddress(picture.luma),
                  .chroma = ToAddress(picture.chroma),
                  .lumaPitch = picture.lumaPitch,
                  .chromaPitch = picture.chromaPitch};
        // Chosen when compiling: a record has either a swizzle mode or a tiling field, and the
        // other name wouldn't compile. In both, 0 means linear memory.
        if constexpr (requires { picture.swizzleMode; })
            task.isTiled = picture.swizzleMode != 0;
        else
            task.isTiled = picture.tiling != 0;
        return task;
    };
    if (dialect_.isOwn) {
        const auto picture = records::Read<records::Picture106>(picture_);
        Task task = read(picture);
        const uint64_t pool = pool_->address;
        // These are distances from the pool's start rather than slot numbers.
        task.coded = {pool + picture.keptLuma, pool + picture.keptChroma};
        // `kNone` marks a picture without reference; added to the pool it would give a meaningless
        // address.
        if (picture.reference.luma != records::Picture106::kNone)
            task.reference = {pool + picture.reference.luma, pool + picture.reference.chroma};
        return task;
    }
    const auto readPlaced = [&](const auto& picture) {
        Task task = read(picture);
        task.coded = PlaceOf(picture.place);
        // A negative number becomes a very large slot, such as 4294967295 for -1, for which
        // PlaceOf returns nothing.
        task.reference = PlaceOf(static_cast<uint32_t>(picture.reference));
        return task;
    };
    return dialect_.isDecode ? readPlaced(records::Read<records::DecodePicture>(picture_))
                             : readPlaced(records::Read<records::Picture>(picture_));
}

/// Whether the input's samples have two bytes. Real engines are told so by a packet of the application; here
/// the surface's pitch shows it.
bool EncodeRun::HasWords(uint64_t luma, uint32_t pitchInSamples) const {
    // A luma pitch of 1920 samples on a surface with rows of 3840 bytes means two bytes each. If
    // no surface is known at the address, the answer is one byte.
    const auto block = work_.FindBlock(luma);
    return block && !block->planes.empty() && block->planes[0].pitch == 2 * pitchInSamples;
}

/// The application's picture, or the field of it that is to be encoded. Empty if it can't be read.
PictureMemory EncodeRun::Input(const Task& task) {
    // When fields are coded, the stream's height is that of one field, so this is also the number
    // of rows to skip to a stacked second field.
    const uint32_t shownRows = stream_.height - stream_.paddingBottom;
    const uint64_t luma = task.luma, chroma = task.chroma;
    // On the encode dialects a missing chroma address means RGB in one plane of 4 bytes per pixel.
    // On the decode dialects it is an error.
    const bool isRgb = chroma == 0 && !dialect_.isDecode;
    // The depth of the input can differ from that of the stream only if a packet has announced
    // another kind of input. Otherwise both are the same.
    const bool isDeep = !isRgb && stream_.hasOtherInput ? HasWords(luma, task.lumaPitch) : stream_.hasTenBits;
    const size_t bytes = isRgb ? 4 : isDeep ? 2 : 1;
    if (chroma == 0 && !isRgb) {
        Complain(0, "an input without chroma");
        return {};
    }
    if (isRgb && !stream_.hasOtherInput) {
        Complain(luma, "an input without chroma, of which nobody has told");
        return {};
    }
    size_t pitch = task.lumaPitch * bytes;
    // The encode dialects count chroma in pairs of samples and the others in single ones: 960
    // pairs and 1920 samples both give 1920 bytes with 8 bits.
    size_t chromaPitch = task.chromaPitch * bytes * (dialect_.isDecode ? 1 : 2);
    size_t lumaStart = 0, chromaStart = 0;
    if (field_ != 0) {
        // Field 1 has no offset. For field 2 with a pitch of 2048, alternating rows start at byte
        // 2048, while a field stacked below 540 rows starts at 1105920.
        const size_t second = field_ - 1;
        lumaStart = second * pitch * (fieldsAreStacked_ ? shownRows : 1);
        chromaStart = second * chromaPitch * (fieldsAreStacked_ ? shownRows / 2 : 1);
        // Every second row belongs to the other field, so the pitch doubles. This must come after
        // the starts, which are computed from the single pitch.
        if (!fieldsAreStacked_) {
            pitch *= 2;
            chromaPitch *= 2;
        }
    }
    const uint32_t shownColumns = stream_.width - stream_.paddingRight;
    const size_t shownBytes = bytes * shownColumns;
    if (isRgb) {
        return rgb_.Convert(work_, luma + lumaStart, pitch, shownColumns, shownRows, stream_.hasTenBits,
                            pool_->address, task.isTiled);
    }
    const auto resolve = [&](uint64_t address, size_t start, size_t rowPitch, size_t rows) {
        // The last row counts only its visible bytes, since a buffer may end right after them:
        // 1080 rows of 1920 bytes at a pitch of 2048 need 2211712 bytes.
        const size_t length = rowPitch * (rows - 1) + shownBytes;
        if (!task.isTiled) return work_.ResolveInput(address + start, length, pool_->address);
        // Tiling is that of the whole frame.
        const size_t framePitch = field_ != 0 && !fieldsAreStacked_ ? rowPitch / 2 : rowPitch;
        // An offset in rows has no meaning inside tiled memory, so the plane is resolved from its
        // first byte and the start is skipped afterwards. The halved pitch undoes the doubling for
        // alternating fields.
        const auto plane = work_.ResolveInput(address, start + length, pool_->address, framePitch);
        return plane.empty() ? plane : plane.subspan(start);
    };
    const PictureMemory picture{resolve(luma, lumaStart, pitch, shownRows),
                                resolve(chroma, chromaStart, chromaPitch, shownRows / 2), pitch, chromaPitch};
    // A plane that can't be read is not converted. The picture goes back as it is, and Code stops
    // at the empty plane.
    const bool isWhole = !picture.luma.empty() && !picture.chroma.empty();
    return isDeep == stream_.hasTenBits || !isWhole
               ? picture
               : depth_.Convert(picture, shownColumns, shownRows, stream_.hasTenBits);
}

// Encodes one picture from the settings taken so far. An early return leaves `coded_` empty;
// Report still answers the task then, but with records that point to no data.
void EncodeRun::Code() {
    // ReadTask and Input dereference `pool_` and read `picture_`, so this has to come first.
    if (slice_.empty() || picture_.empty() || !pool_) return Complain(0, "a picture without all it needs");
    if (stream_.width == 0 || stream_.height == 0) return Complain(0, "a picture before its size");
    const Task task = ReadTask();
    mostBytes_ = task.mostBytes;
    const bool isIntra = task.type == records::PictureType::Intra;
    const PictureMemory input = Input(task);
    if (input.luma.empty() || input.chroma.empty()) return;
    if (!task.coded || (!isIntra && !task.reference))
        return Complain(static_cast<uint32_t>(task.type), "a picture without its place");
    const PictureMemory coded = MemoryAt(*task.coded);
    const PictureMemory reference = isIntra ? PictureMemory{} : MemoryAt(*task.reference);
    // An intra picture has an empty reference on purpose, so that is checked for the others only.
    if (coded.luma.empty() || coded.chroma.empty() || (!isIntra && reference.luma.empty())) return;

    const SliceHeaderPacket header(slice_, dialect_.isDecode);
    ++stream_.pictures;
    // Intra pictures count but are not spared. With `sparesEach` 4, the pictures 4, 8 and 12 are
    // spared; if 8 is intra, it is encoded in full and 12 is the next one.
    const bool isSpared = !isIntra && manner_.sparesEach != 0 && stream_.pictures % manner_.sparesEach == 0;
    // A skipped picture without output: decoders repeat the last one.
    if (isSpared && IsDisposable(header.IsH264())) return GiveCoded(reference);
    // Other pictures may refer to a spared one, so it still has to be encoded and stored. With its
    // reference as the input there is hardly any difference to code.
    const Pictures pictures{isSpared ? reference : input, coded, reference};
    if (header.IsH264()) {
        CodeH264(header, pictures, isIntra);
    } else {
        CodeHevc(header, pictures, isIntra);
    }
    // The reconstruction is handed out even if the coded bytes turn out not to fit in the output
    // ring.
    GiveCoded(coded);
    Put(mostBytes_);
}

/// Whether this is a non-reference picture, as its NAL unit header says.
bool EncodeRun::IsDisposable(bool isH264) const {
    // The first byte of the NAL unit is in the highest bits. For H.264, 0x01 has a reference value
    // of 0 and is disposable, while 0x41 has 2. For HEVC, 0x00 is type 0 and disposable, while
    // 0x02 is type 1.
    const uint32_t unit = slice_[0] >> 24;
    if (isH264) return unit >> 5 == 0;
    const uint32_t type = unit >> 1;
    return type < 16 && type % 2 == 0;
}

/// Writes the reconstructed picture to the application's buffer, if it wants it.
void EncodeRun::GiveCoded(const PictureMemory& coded) const {
    if (reconstructed_.isWanted == 0 || field_ != 0) return;
    const size_t bytes = stream_.hasTenBits ? 2 : 1, pitch = bytes * reconstructed_.lumaPitch;
    const size_t width = bytes * (stream_.width - stream_.paddingRight);
    const size_t rows = stream_.height - stream_.paddingBottom;
    const uint64_t luma = ToAddress(reconstructed_.luma);
    const auto copy = [&](uint64_t to, std::span<const std::byte> from, size_t fromPitch, size_t count) {
        // If this memory can't be resolved, the span is empty and the loop below copies nothing.
        // The last row again needs only its visible bytes.
        const std::span<std::byte> target = work_.Resolve(to, pitch * (count - 1) + width);
        for (size_t row = 0; row < count && !target.empty(); ++row) {
            std::ranges::copy(from.subspan(row * fromPitch, width), target.subspan(row * pitch).begin());
        }
    };
    copy(luma, coded.luma, coded.lumaPitch, rows);
    // Chroma is found by its distance from luma and is written with the luma pitch.
    copy(luma + reconstructed_.chromaDistance, coded.chroma, coded.chromaPitch, rows / 2);
}

void EncodeRun::CodeH264(const SliceHeaderPacket& header, const Pictures& pictures, bool isIntra) {
    // The header holds a difference, so from a starting value of 26 this leads to quantizer 0.
    constexpr int32_t kToQuantizer0 = -26;
    const bool isOfOther = !isIntra && field_ != referenceField_;
    // The rows of the two fields lie at different heights, so chroma must be shifted when one is
    // predicted from the other: 2 for a bottom field from a top one, -2 the other way round.
    // Frames have 0 in both fields and get no shift.
    const int32_t shift = !isOfOther ? 0 : field_ == 2 ? 2 : -2;
    // The byte limit is what the task's limit leaves after the header units and 4 more bytes. With
    // 1000 and 30 bytes of units that is 966; the minimum stops the unsigned subtraction at 0 if
    // the units alone are over the limit.
    const H264Macroblocks blocks{.type = isIntra ? H264Macroblocks::Type::I : H264Macroblocks::Type::P,
                                 .width = stream_.width - stream_.paddingRight,
                                 .height = stream_.height - stream_.paddingBottom,
                                 .input = pictures.input,
                                 .coded = pictures.coded,
                                 .references = {pictures.reference},
                                 .chromaShift = shift,
                                 .isArithmetic = stream_.isArithmetic,
                                 .arithmeticTable = stream_.arithmeticTable,
                                 .constrainedIntra = stream_.constrainedIntra,
                                 .freshFrom = refreshed_[0],
                                 .freshEnd = refreshed_[1],
                                 .mostBytes = mostBytes_ - std::min<size_t>(units_.size() + 4, mostBytes_),
                                 .perSlice = stream_.perSlice};
    // Called for each slice. The driver's header is copied, with the gaps filled in that depend on
    // the slice. Arithmetic coding has to begin at a whole byte, so a header of 13 bits gets three
    // one bits.
    blocks.Write(units_, [&](BitWriter& out, uint32_t first) {
        header.Write(out, [&](SliceHeaderPacket::Gap gap) {
            if (gap == SliceHeaderPacket::Gap::FirstMacroblock) return out.Unsigned(first);
            if (gap == SliceHeaderPacket::Gap::MacroblockQuantizer) return out.Signed(kToQuantizer0);
            Complain(static_cast<uint64_t>(gap), "a gap that slices of H.264 don't have");
        });
        while (stream_.isArithmetic && out.Position() % 8 != 0) out.Flag(true);
    });
}

/// Writes the header of a slice segment. Returns the bit positions between which it has fields that dependent
/// segments lack.
std::pair<size_t, size_t> EncodeRun::WriteHevcHeader(BitWriter& out, const SliceHeaderPacket& header,
                                                     const HevcBlocks::Segment& segment) const {
    using Gap = SliceHeaderPacket::Gap;
    constexpr int32_t kToQuantizer = HevcBlocks::kQuantizer - 26;
    constexpr uint32_t kTreeBlock = 64;
    // Partial blocks at the edges count as whole ones. A picture of 1920 x 1088 has 30 * 17 = 510
    // blocks, and the number sets how many bits an address takes.
    const uint32_t blocks =
        (stream_.width + kTreeBlock - 1) / kTreeBlock * ((stream_.height + kTreeBlock - 1) / kTreeBlock);
    size_t begin = 0, end = 0;
    header.Write(out, [&](Gap gap) {
        switch (gap) {
            case Gap::FirstSegment: return out.Flag(segment.first == 0);
            case Gap::Address:
                // The first segment of a picture has neither an address nor the flag for dependent
                // segments, so nothing is written.
                if (segment.first == 0) return;
                out.Flag(segment.isDependent);
                return out.Bits(segment.first, WidthFor(blocks));
            case Gap::Begin: begin = out.Position(); return;
            // The position is taken before the quantizer is written, so the range that
            // MergeCandidatesOf parses stops in front of it.
            case Gap::Quantizer: end = out.Position(); return out.Signed(kToQuantizer);
            // Two zero flags, one for luma and one for chroma: no sample offsets are used.
            case Gap::SampleOffsets: return out.Bits(0, 2);
            case Gap::LoopFilter:
                // With sample offsets off, the syntax has this flag only if deblocking is on.
                // Writing it in the other case would shift all bits after it.
                if (stream_.deblocks) out.Flag(true);
                return;
            default: return Complain(static_cast<uint64_t>(gap), "a gap that slices of HEVC don't have");
        }
    });
    return {begin, end};
}

// Finds how many merge candidates the driver's slice header allows, as the blocks must be coded to
// match. 0 means none for an intra picture, and for others that the header couldn't be understood.
uint32_t EncodeRun::MergeCandidatesOf(const SliceHeaderPacket& header, bool isIntra) {
    if (stream_.mergeCandidates != 0) return stream_.mergeCandidates;
    constexpr uint32_t kIdr = 20;
    // The shift drops all but the forbidden bit and the six type bits: a first byte of 0x28 gives
    // 20. Such a slice header has no picture order count, so there is nothing to measure.
    if (slice_[0] >> 25 == kIdr) return 0;
    BitWriter out, slice;
    const auto [begin, end] = WriteHevcHeader(out, header, {});
    BitReader bits(out.Bytes());
    bits.Skip(begin);
    // Moves the fields to bit 0 of a new buffer, which is where the parser begins.
    slice.Copy(bits, end - begin);
    // The number of reference sets doubles with each layer: 1, 2, 4, 8. A count of 0, from a
    // stream that never told it, is handled like 1 layer.
    HevcSliceFormat format{.referenceSets = 1u << (std::clamp(stream_.layers, 1u, 4u) - 1),
                           .hasSampleOffsets = header.Has(SliceHeaderPacket::Gap::SampleOffsets)};
    // Only the driver knows the parameter sets of the decode engine's streams, so find the length.
    if (stream_.orderBits == 0) stream_.orderBits = FindOrderBits(slice.Bytes(), end - begin, format);
    format.orderBits = stream_.orderBits;
    // Intra pictures return only now, so that a length found in their header is already kept in
    // the stream for the next picture.
    return isIntra ? 0 : ReadMergeCandidates(slice.Bytes(), end - begin, format);
}

void EncodeRun::CodeHevc(const SliceHeaderPacket& header, const Pictures& pictures, bool isIntra) {
    const uint32_t candidates = MergeCandidatesOf(header, isIntra);
    // Slices coded with a wrong number of candidates couldn't be decoded, so the picture is
    // dropped.
    if (!isIntra && candidates == 0) return Complain(0, "a slice header of another length");
    const HevcBlocks blocks{.isIntra = isIntra,
                            .width = stream_.width,
                            .height = stream_.height,
                            .shownWidth = stream_.width - stream_.paddingRight,
                            .shownHeight = stream_.height - stream_.paddingBottom,
                            .hasTenBits = stream_.hasTenBits,
                            .input = pictures.input,
                            .coded = pictures.coded,
                            .reference = pictures.reference,
                            .usesOtherTable = (stream_.arithmeticTable & 1) != 0,
                            .mergeCandidates = candidates,
                            .tellsQuantizer = stream_.tellsQuantizer,
                            .chromaQuantizer = stream_.chromaQuantizer,
                            .constrainedIntra = stream_.constrainedIntra,
                            .freshFrom = refreshed_[0],
                            .freshEnd = refreshed_[1],
                            .mostBytes = mostBytes_,
                            .perSlice = stream_.perSlice,
                            .perSegment = stream_.perSegment};
    blocks.Write(units_, [&](BitWriter& out, const HevcBlocks::Segment& segment) {
        // The header is first written in full. A dependent segment keeps only the bits before
        // `begin`: if that is 24, the first 24 bits are copied and the rest is thrown away. Both
        // kinds are closed afterwards.
        const size_t independent = WriteHevcHeader(out, header, segment).first;
        if (segment.isDependent) {
            BitReader whole(out.Bytes());
            BitWriter shorter;
            shorter.Copy(whole, independent);
            out = shorter;
        }
        out.Close();
    });
}

// Copies the finished picture to the output ring. If it exceeds the task's limit or the ring,
// nothing is written and the ring's position stays, so the reports carry no data.
void EncodeRun::Put(uint32_t most) {
    const auto bytes = static_cast<uint32_t>(units_.size());
    if (bytes > most || bytes > output_.bytes) {
        return work_.Report(FaultKind::OutputFull, bytes, "the picture has ", most, " bytes");
    }
    const std::span<std::byte> ring = work_.Resolve(output_.address, output_.bytes);
    if (ring.empty()) return;
    uint32_t& written = stream_.written;
    // The position is kept from earlier pictures, and the driver may have given a smaller ring
    // since then.
    if (written >= ring.size()) written = 0;
    // The start has to be noted before the next line moves `written` to the end of the picture.
    coded_ = {written, bytes};
    written = WriteToRing(ring, written, units_);
}

// Uses the address that an earlier packet of the same command buffer has given.
void EncodeRun::Analyze() const {
    if (analysis_ == 0) return;  // the result isn't wanted
    if (work_.IsLinear(analysis_, "what an analysis finds"))
        std::ranges::fill(work_.ResolveRest(analysis_), std::byte{0});
}

/// Reports the picture in as many parts as the task requests.
void EncodeRun::Report() {
    // This also protects ReportPiece, which divides by the number of records.
    if (feedback_.records == 0) return;
    for (uint32_t piece = 0; piece < records_; ++piece) {
        if (!ReportPiece(piece)) return;
    }
}

// Appends one record to the report ring. The write and read indices lie at its start, with the
// records behind them. Returns false if the record can't be written, and Report then gives up on
// the remaining ones.
bool EncodeRun::ReportPiece(uint32_t piece) {
    using Indices = records::ReportIndices;
    const uint64_t written = feedback_.address + offsetof(Indices, written);
    const uint32_t index = work_.Load<uint32_t>(written).value_or(0);
    if (index >= feedback_.records) {
        Complain(index, "no such record");
        return false;
    }
    // One record always stays free, since equal indices mean an empty ring. With 4 records and a
    // write index of 3, the next is 0; if the read index is 0 too, the ring is full.
    const uint32_t next = (index + 1) % feedback_.records;
    if (next == work_.Load<uint32_t>(feedback_.address + offsetof(Indices, read))) {
        Complain(index, "too many records");
        return false;
    }
    const uint64_t record = feedback_.address + sizeof(Indices) + uint64_t{index} * feedback_.bytes;
    const std::span<std::byte> bytes = work_.Resolve(record, feedback_.bytes);
    if (bytes.empty()) return false;
    // The record may be longer than the report copied below, and the driver should find no old
    // data in the rest.
    std::ranges::fill(bytes, std::byte{0});
    // The longest form of the report. Other engines only have the first part of it.
    records::Report106 report;
    records::ReportedPiece& told = report.report.piece;
    told = {.task = number_, .isFirst = piece == 0, .isLast = piece + 1 == records_};
    if (coded_) {
        const auto [place, size] = *coded_;
        // The end of a piece is the start of the next, so nothing is lost in rounding: 10 bytes in
        // 3 pieces give 3, 3 and 4. The product is computed in 64 bits because it could exceed 32.
        const auto begin = static_cast<uint32_t>(uint64_t{size} * piece / records_);
        const auto end = static_cast<uint32_t>(uint64_t{size} * (piece + 1) / records_);
        told.hasData = 1;
        // A picture may run over the end of the ring. With 300 bytes at 900 in a ring of 1000, the
        // second of two pieces starts at 1050 % 1000 = 50.
        told.start = (place + begin) % output_.bytes;
        told.bytes = end - begin;
    }
    report.microseconds = 1000;
    report.mode = 1;
    const ByteView all = std::as_bytes(std::span(&report, 1));
    std::ranges::copy(all.first(dialect_.isOwn ? sizeof report : sizeof told), bytes.begin());
    // The index moves on last, so a driver that watches it finds a complete record.
    work_.Store(written, next);
    return true;
}

// Tells the dialect by the session's first dwords. Returns null for a session that is too short or
// has an unknown version.
const Dialect* DialectOf(std::span<const uint32_t> session) {
    constexpr uint32_t kVersionD = 0x1000D, kVersionB = 0x1000C, kVersionC = 0x1000E,
                       kVersionDecode = 0x10003;
    // The encode forms have the session's address in dwords 1 and 2 and need three; the others
    // have it in 2 and 3 and need four, which is checked below.
    if (session.size() < 3) return nullptr;
    if (session[0] == kVersionD || session[0] == kVersionC) return &kEncodeDialect;
    if (session[0] == kVersionB) return &kEarlyEncodeDialect;
    if (session.size() < 4) return nullptr;
    if (session[0] == 0 && session[1] == kVersionDecode) return &kDecodeDialect;
    return session[1] == 0 ? &kOwnDialect : nullptr;
}

}  // namespace

// The streams are kept by context and session address, so all sessions of the context go at once.
void PacketEncodeEngine::CloseContext(uint64_t context) {
    first_.CloseContext(context);
    std::erase_if(streams_, [context](const auto& entry) { return entry.first.first == context; });
}

// Sorts out buffers for the simple and the first encoder, then goes through the packets in their
// order and reports at the end. The returns inside the loop skip the report.
void PacketEncodeEngine::Run(Work& work) {
    const std::vector<EnginePacket> packets = ReadEnginePackets(work);
    if (IsForSimpleEncoder(packets)) return RunSimpleEncoder(work, packets);
    size_t start = 0;
    // This packet is optional. If it is there, its second dword must give the size of the whole
    // buffer in bytes; a wrong one is reported, but the work goes on.
    if (!packets.empty() && packets[0].type == programs::submission::kPacket) {
        if (packets[0].payload.size() != 2 || packets[0].payload[1] != 4 * work.GetDwords().size()) {
            work.Report(FaultKind::BadMessage, packets[0].type, "the submission's length");
        }
        start = 1;
    }
    if (start >= packets.size() || packets[start].type != kSessionPacket) return;
    const EnginePacket& session = packets[start];
    // A session packet with a single dword belongs to the other encoder, which reads the work from
    // its beginning again.
    if (session.payload.size() == 1) return first_.Run(work);
    const Dialect* const dialect = DialectOf(session.payload);
    if (!dialect) {
        const uint32_t version = session.payload.empty() ? 0 : session.payload[0];
        return work.Report(FaultKind::BadMessage, version, "no such version");
    }
    if (left_ == 0) return;
    // The same address in another context is another session.
    const std::pair key{work.GetSubmission().context, AddressIn(session.payload, dialect->isDecode ? 2 : 1)};
    EncodeRun run(work, *dialect, streams_[key], manner_);
    for (const EnginePacket& packet : std::span(packets).subspan(start + 1)) {
        work.SetPosition(packet.dword);
        if (packet.type == dialect->encode) {
            // UINT32_MAX means no limit and isn't counted down. The picture that brings the count
            // to 0 is itself neither encoded nor reported: with 3 left, two more are.
            if (left_ != UINT32_MAX && left_ != 0) --left_;
            if (left_ == 0) return;
            // A picture of an unknown session gets no report.
            if (!streams_[key].isStarted)
                return work.Report(FaultKind::BadMessage, packet.type, "a picture without a session");
            run.Code();
        } else if (packet.type == dialect->start) {
            // A start drops everything known of the stream: size, settings, count of pictures and
            // position in the output ring. Packets with settings must therefore follow it.
            streams_[key] = {.isStarted = true};
        } else if (packet.type == dialect->end) {
            streams_[key] = {};
        } else if (packet.type == kAnalyze) {
            run.Analyze();
        } else {
            run.Take(packet);
        }
    }
    // Runs for buffers without a picture too. If no task asked for reports, the count is 0 and
    // nothing is written.
    run.Report();
}

}  // namespace sim
