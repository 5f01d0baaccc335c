#include "support/strict_h264.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "simulator/bitstream/nal_units.h"

namespace mmd::strict::h264 {
namespace {

/// The standard's table A-1 of level limits: macroblocks a second, macroblocks of a frame, macroblocks of the
/// decoded picture buffer, kbit/s, and kbits of the coded picture buffer.
struct Level {
    uint32_t level, rate, frame, stored, kilobits, bufferKilobits;
};
constexpr Level kLevels[] = {
    {10, 1485, 99, 396, 64, 175},
    {11, 3000, 396, 900, 192, 500},
    {12, 6000, 396, 2376, 384, 1000},
    {13, 11880, 396, 2376, 768, 2000},
    {20, 11880, 396, 2376, 2000, 2000},
    {21, 19800, 792, 4752, 4000, 4000},
    {22, 20250, 1620, 8100, 4000, 4000},
    {30, 40500, 1620, 8100, 10000, 10000},
    {31, 108000, 3600, 18000, 14000, 14000},
    {32, 216000, 5120, 20480, 20000, 20000},
    {40, 245760, 8192, 32768, 20000, 25000},
    {41, 245760, 8192, 32768, 50000, 62500},
    {42, 522240, 8704, 34816, 50000, 62500},
    {50, 589824, 22080, 110400, 135000, 135000},
    {51, 983040, 36864, 184320, 240000, 240000},
    {52, 2073600, 36864, 184320, 240000, 240000},
};
constexpr uint32_t kBaseline = 66, kMain = 77, kHigh = 100;
constexpr uint32_t kP = 0, kB = 1, kI = 2;  // slice_type
constexpr size_t kMostHeaderBytes = 512;    // of a slice

uint32_t TypeOf(sim::ByteView unit) { return std::to_integer<uint32_t>(unit[0]) & 31; }

bool IsSlice(uint32_t type) { return type == kSlice || type == kIdrSlice; }

std::optional<BufferModel> ReadBuffer(UnitReader& reader) {
    if (!reader.Flag()) return {};
    BufferModel buffer;
    const uint32_t schedules = reader.Unsigned() + 1;
    reader.DemandMost(schedules, 32, "the number of schedules");
    const uint32_t rateScale = 6 + reader.Bits(4), bufferScale = 4 + reader.Bits(4);
    for (uint32_t i = 0; i < std::min(schedules, 32u); ++i) {
        BufferModel::Schedule& schedule = buffer.schedules.emplace_back();
        schedule.bitRate = (uint64_t{reader.Unsigned()} + 1) << rateScale;
        schedule.bufferBits = (uint64_t{reader.Unsigned()} + 1) << bufferScale;
        schedule.isConstant = reader.Flag();
    }
    buffer.initialDelayBits = reader.Bits(5) + 1;
    buffer.removalDelayBits = reader.Bits(5) + 1;
    buffer.outputDelayBits = reader.Bits(5) + 1;
    buffer.timeOffsetBits = reader.Bits(5);
    return buffer;
}

Usability ReadUsability(UnitReader& reader, const SequenceSet& set) {
    Usability usability;
    usability.Read(reader);
    if (reader.Flag()) {
        Usability::Timing& timing = usability.timing.emplace();
        timing.unitsInTick = reader.Bits(32);
        timing.timeScale = reader.Bits(32);
        timing.isFixed = reader.Flag();
        reader.Demand(timing.unitsInTick != 0 && timing.timeScale != 0, "a rate of 0");
    }
    usability.unitBuffer = ReadBuffer(reader);
    usability.sliceBuffer = ReadBuffer(reader);
    if (usability.unitBuffer || usability.sliceBuffer) usability.isLowDelay = reader.Flag();
    usability.hasPictureStructure = reader.Flag();
    if (reader.Flag()) {
        reader.Flag();
        reader.DemandMost(reader.Unsigned(), 16, "the least share of bytes");
        reader.DemandMost(reader.Unsigned(), 16, "the least share of bits");
        for (int i = 0; i < 2; ++i) reader.DemandMost(reader.Unsigned(), 16, "the longest vector");
        Usability::Restriction& restriction = usability.restriction.emplace();
        restriction.reordered = reader.Unsigned();
        restriction.buffered = reader.Unsigned();
        reader.Demand(restriction.reordered <= restriction.buffered, "more reordered than buffered");
        reader.Demand(restriction.buffered >= set.referenceFrames, "less buffered than referred to");
    }
    return usability;
}

/// Checks the stream against the limits of its profile and level.
void CheckPromises(UnitReader& reader, const SequenceSet& set) {
    const auto claims = [&set](uint32_t bit) { return (set.constraints & bit) != 0; };
    constexpr uint32_t kIntraOr1b = 0x10, kOnlyFrames = 0x08, kNoPairs = 0x04;
    reader.Demand((set.constraints & 3) == 0, "reserved bits behind the constraints");
    if (set.profile == kBaseline) {
        reader.Demand(!claims(kOnlyFrames | kNoPairs), "constraints that Baseline reserves");
        reader.Demand(set.framesOnly, "fields in Baseline");
    }
    reader.Demand(!claims(kOnlyFrames) || set.framesOnly, "fields though it promises none");
    if (set.profile != kHigh) reader.Demand(!claims(kIntraOr1b) || set.level == 11, "a reserved constraint");

    const auto* const level = std::ranges::find(kLevels, set.level, &Level::level);
    if (level == std::end(kLevels)) return reader.Demand(false, "no level " + std::to_string(set.level));
    const std::string at = " at level " + std::to_string(set.level);
    const uint32_t blocks = set.columns * set.rows;
    reader.DemandMost(blocks, level->frame, "the frame's size in macroblocks" + at);
    reader.Demand(set.columns * set.columns <= 8 * level->frame && set.rows * set.rows <= 8 * level->frame,
                  "too long a side" + at);
    const uint32_t buffered = set.usability && set.usability->restriction
                                  ? std::max(set.referenceFrames, set.usability->restriction->buffered)
                                  : set.referenceFrames;
    reader.DemandMost(buffered, std::min(16u, level->stored / std::max(blocks, 1u)), "kept frames" + at);
    if (!set.usability) return;
    if (const auto rate = set.usability->PicturesPerSecond()) {
        reader.Demand(*rate * blocks <= level->rate, "too many macroblocks per second" + at);
    }
    const uint64_t scale = set.profile == kHigh ? 1250 : 1000;
    const auto checkBuffer = [&](const std::optional<BufferModel>& buffer, uint64_t bits) {
        if (!buffer) return;
        for (const BufferModel::Schedule& schedule : buffer->schedules) {
            reader.Demand(schedule.bitRate <= level->kilobits * bits, "too high a bit rate" + at);
            reader.Demand(schedule.bufferBits <= level->bufferKilobits * bits, "too large a buffer" + at);
        }
    };
    checkBuffer(set.usability->sliceBuffer, scale);
    checkBuffer(set.usability->unitBuffer, scale * 12 / 10);
}

class StreamReader {
public:
    void Take(sim::ByteView unit);
    Stream Finish();

private:
    UnitReader ReaderOf(sim::ByteView unit, const char* name) {
        return {unit, NameInPicture(name, stream_.pictures.size()), stream_.faults};
    }
    void TakeSequenceSet(sim::ByteView unit);
    void TakePictureSet(sim::ByteView unit);
    void TakeMessages(sim::ByteView unit);
    void TakePrefix(sim::ByteView unit);
    void TakeSlice(sim::ByteView unit);
    void ReadReferences(UnitReader& reader, uint32_t type, const PictureSet& set, bool isField) const;
    static void ReadWeights(UnitReader& reader, uint32_t lists, std::array<uint32_t, 2> references);
    static void ReadMarking(UnitReader& reader, bool isIdr);
    bool BeginsPicture(const Picture& slice) const;
    void CheckOrder(UnitReader& reader, const Picture& picture);
    static void CheckTiming(UnitReader& reader, const Picture& picture);
    void EndPicture();

    Stream stream_;
    std::map<uint32_t, SequenceSet> sequences_;
    std::map<uint32_t, PictureSet> pictureSets_;
    std::set<uint32_t> changed_;  ///< sequence sets whose contents changed while the stream runs
    /// the units that came since the last slice, which belong to the next picture
    Picture next_;
    std::optional<Picture> current_;
    std::optional<uint32_t> lastIdr_, lastReference_;
};

void StreamReader::TakeSequenceSet(sim::ByteView unit) {
    const SequenceSet set = ReadSequenceSet(unit, stream_.faults);
    const auto known = sequences_.find(set.id);
    if (known != sequences_.end() && known->second.unit != set.unit) changed_.insert(set.id);
    sequences_[set.id] = set;
}

void StreamReader::TakePictureSet(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "picture set");
    reader.Skip(8);
    PictureSet set;
    set.id = reader.Unsigned();
    reader.DemandMost(set.id, 255, "the number");
    set.sequence = reader.Unsigned();
    const auto sequence = sequences_.find(set.sequence);
    if (sequence == sequences_.end()) return reader.Demand(false, "no such sequence set");
    const bool isBaseline = sequence->second.profile == kBaseline;
    set.isArithmetic = reader.Flag();
    reader.Demand(!set.isArithmetic || !isBaseline, "arithmetic coding in Baseline");
    set.tellsOrderOfFields = reader.Flag();
    if (reader.Unsigned() != 0) return reader.Demand(false, "slice groups");
    for (uint32_t& count : set.references) {
        count = reader.Unsigned() + 1;
        reader.DemandMost(count, 32, "the number of references");
    }
    set.isWeighted = reader.Flag();
    set.weightedPairs = reader.Bits(2);
    reader.DemandMost(set.weightedPairs, 2, "the weights of pairs");
    reader.Demand(!isBaseline || (!set.isWeighted && set.weightedPairs == 0), "weights in Baseline");
    for (int i = 0; i < 2; ++i) {
        const int32_t quantizer = reader.Signed();
        reader.Demand(quantizer >= -26 && quantizer <= 25, "the first quantiser");
    }
    const int32_t chroma = reader.Signed();
    reader.Demand(chroma >= -12 && chroma <= 12, "the chroma's quantiser");
    set.tellsDeblocking = reader.Flag();
    reader.Flag();
    set.tellsRedundant = reader.Flag();
    if (reader.MoreData()) {
        reader.Demand(sequence->second.profile == kHigh, "fields of High profile");
        reader.Flag();
        reader.Demand(!reader.Flag(), "scaling lists, which this reader doesn't know");
        reader.Signed();
    }
    reader.End();
    pictureSets_[set.id] = set;
}

void StreamReader::TakeMessages(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "messages");
    reader.Skip(8);
    for (Message& message : ReadMessages(reader)) {
        if (message.type == kRecoveryPoint) {
            sim::BitReader bits(message.payload);
            next_.recoveryFrames = bits.Unsigned();
            bits.Skip(4);  // exact_match_flag, broken_link_flag, changing_slice_group_idc
            reader.Demand(!bits.Overrun(), "a recovery point is cut");
        }
        next_.messages.push_back(std::move(message));
    }
}

void StreamReader::TakePrefix(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit, "prefix");
    reader.Skip(8);
    if (!reader.Flag()) return reader.Demand(false, "not of layers");
    const bool isIdr = reader.Flag();
    reader.Skip(6 + 1 + 3 + 4);
    next_.layer = reader.Bits(3);
    reader.Demand(!isIdr || next_.layer == 0, "an IDR picture above the first layer");
    reader.Skip(3);
    reader.Demand(reader.Bits(2) == 3, "reserved bits");
    if ((std::to_integer<uint32_t>(unit[0]) >> 5) == 0) return;
    if (!reader.MoreData()) return reader.End();
    reader.Demand(reader.Bits(2) == 0, "fields that only other layers need");
    reader.End();
}

void StreamReader::ReadReferences(UnitReader& reader, uint32_t type, const PictureSet& set,
                                  bool isField) const {
    if (type == kI) return;
    const uint32_t lists = type == kB ? 2 : 1;
    std::array<uint32_t, 2> references = set.references;
    if (type == kB) reader.Flag();
    if (reader.Flag()) {
        for (uint32_t i = 0; i < lists; ++i) {
            references[i] = reader.Unsigned() + 1;
            reader.DemandMost(references[i], isField ? 32 : 16, "the number of references");
        }
    }
    for (uint32_t i = 0; i < lists; ++i) {
        if (!reader.Flag()) continue;
        for (uint32_t count = 0;; ++count) {
            const uint32_t operation = reader.Unsigned();
            if (operation == 3) break;
            if (operation > 3 || count > references[i]) return reader.Demand(false, "a wrong list");
            reader.Unsigned();
        }
    }
    if ((set.isWeighted && type == kP) || (set.weightedPairs == 1 && type == kB)) {
        ReadWeights(reader, lists, references);
    }
}

void StreamReader::ReadWeights(UnitReader& reader, uint32_t lists, std::array<uint32_t, 2> references) {
    reader.Unsigned();
    reader.Unsigned();
    for (uint32_t i = 0; i < lists; ++i) {
        for (uint32_t reference = 0; reference < references[i]; ++reference) {
            for (const int values : {2, 4}) {
                if (!reader.Flag()) continue;
                for (int value = 0; value < values; ++value) reader.Signed();
            }
        }
    }
}

void StreamReader::ReadMarking(UnitReader& reader, bool isIdr) {
    if (isIdr) {
        reader.Flag();
        reader.Flag();
        return;
    }
    if (!reader.Flag()) return;
    for (uint32_t count = 0; count < 66; ++count) {
        const uint32_t operation = reader.Unsigned();
        if (operation == 0) return;
        if (operation > 6) break;
        if (operation != 5) reader.Unsigned();
        if (operation == 3) reader.Unsigned();
    }
    reader.Demand(false, "wrong marking");
}

bool StreamReader::BeginsPicture(const Picture& slice) const {
    if (!current_ || !next_.units.empty()) return true;
    return slice.number != current_->number || slice.isIdr != current_->isIdr ||
           slice.isReference != current_->isReference || slice.isBottom != current_->isBottom ||
           slice.isField != current_->isField || (slice.isIdr && slice.idrId != current_->idrId) ||
           slice.order != current_->order;
}

/// Checks the order of the picture's NAL units, and that the picture may follow those before it.
void StreamReader::CheckOrder(UnitReader& reader, const Picture& picture) {
    const std::vector<uint32_t>& units = picture.units;
    for (size_t i = 1; i < units.size(); ++i) reader.Demand(units[i] != kDelimiter, "a delimiter within");
    if (changed_.erase(picture.sequence.id) != 0 && !stream_.pictures.empty()) {
        reader.Demand(picture.isIdr, "another sequence set without an IDR picture");
    }
    const bool isSecondField = picture.isField && current_ && current_->isField &&
                               current_->number == picture.number && current_->isBottom != picture.isBottom;
    if (picture.isIdr) {
        reader.Demand(picture.number == 0, "an IDR picture with a number");
        reader.Demand(lastIdr_ != picture.idrId || isSecondField, "two IDR pictures with the same id");
        lastIdr_ = picture.idrId;
    } else {
        if (!isSecondField) lastIdr_.reset();
        const uint32_t range = 1u << picture.sequence.numberBits;
        if (lastReference_ && !isSecondField) {
            reader.Demand(picture.number != *lastReference_, "the number of the last reference");
            reader.Demand(picture.sequence.allowsGaps || picture.number == (*lastReference_ + 1) % range,
                          "a gap in the frames' numbers");
        }
    }
    if (picture.isReference) lastReference_ = picture.number;
}

/// Checks that the picture's timing SEI message has the fields that its sequence parameter set promises.
void StreamReader::CheckTiming(UnitReader& reader, const Picture& picture) {
    const auto usability = picture.sequence.usability.value_or(Usability{});
    const auto& buffer = usability.unitBuffer;
    const auto message = std::ranges::find(picture.messages, kPictureTiming, &Message::type);
    const bool hasTiming = message != picture.messages.end();
    reader.Demand(hasTiming == (buffer || usability.hasPictureStructure),
                  "timing that nobody expects, or none");
    if (!hasTiming) return;
    sim::BitReader bits(message->payload);
    if (buffer) bits.Skip(buffer->removalDelayBits + buffer->outputDelayBits);
    if (usability.hasPictureStructure) {
        constexpr std::array<uint32_t, 16> kClocks{1, 1, 1, 2, 2, 3, 3, 2, 3};
        for (uint32_t left = kClocks[bits.Bits(4)]; left > 0; --left) {
            if (!bits.Flag()) continue;
            bits.Skip(2 + 1 + 5);
            const bool isFull = bits.Flag();
            bits.Skip(2 + 8);
            for (const uint32_t width : {6, 6, 5}) {
                if (!isFull && !bits.Flag()) break;
                bits.Skip(width);
            }
            bits.Skip(buffer ? buffer->timeOffsetBits : 24);
        }
    }
    reader.Demand((bits.Position() + 7) / 8 == message->payload.size(), "timing of another length");
}

void StreamReader::TakeSlice(sim::ByteView unit) {
    UnitReader reader = ReaderOf(unit.first(std::min(unit.size(), kMostHeaderBytes)), "slice");
    Picture slice = next_;
    slice.isReference = (std::to_integer<uint32_t>(unit[0]) >> 5) != 0;
    slice.isIdr = TypeOf(unit) == kIdrSlice;
    reader.Skip(8);
    reader.Unsigned();
    const uint32_t typeCode = reader.Unsigned(), type = typeCode % 5;
    reader.Demand(typeCode < 10 && type <= kI, "the type");
    slice.isIntra = type == kI;
    const auto set = pictureSets_.find(reader.Unsigned());
    if (set == pictureSets_.end()) return reader.Demand(false, "no such picture set");
    slice.sequence = sequences_[set->second.sequence];
    const SequenceSet& sequence = slice.sequence;
    reader.Demand(type != kB || sequence.profile != kBaseline, "a B slice in Baseline");
    slice.number = reader.Bits(sequence.numberBits);
    if (!sequence.framesOnly) {
        slice.isField = reader.Flag();
        if (slice.isField) slice.isBottom = reader.Flag();
    }
    if (slice.isIdr) {
        slice.idrId = reader.Unsigned();
        reader.DemandMost(slice.idrId, 0xFFFF, "the id");
        reader.Demand(slice.isIntra, "an IDR picture that refers to others");
    }
    if (sequence.orderType == 0) {
        slice.order = reader.Bits(sequence.orderBits);
        if (set->second.tellsOrderOfFields && !slice.isField) reader.Signed();
    } else if (sequence.orderType == 1 && !sequence.orderAlwaysZero) {
        reader.Signed();
        if (set->second.tellsOrderOfFields && !slice.isField) reader.Signed();
    }
    if (set->second.tellsRedundant) reader.Unsigned();
    ReadReferences(reader, type, set->second, slice.isField);
    if (slice.isReference) ReadMarking(reader, slice.isIdr);
    if (set->second.isArithmetic && type != kI) reader.DemandMost(reader.Unsigned(), 2, "the table");
    const int32_t quantizer = reader.Signed();
    reader.Demand(quantizer >= -51 && quantizer <= 51, "the quantiser");
    if (set->second.tellsDeblocking) {
        const uint32_t mode = reader.Unsigned();
        reader.DemandMost(mode, 2, "deblocking");
        for (int i = 0; i < 2 && mode != 1; ++i) {
            const int32_t offset = reader.Signed();
            reader.Demand(offset >= -6 && offset <= 6, "deblocking's offset");
        }
    }
    if (BeginsPicture(slice)) {
        CheckOrder(reader, slice);
        CheckTiming(reader, slice);
        EndPicture();
        current_ = std::move(slice);
    }
    current_->units.push_back(TypeOf(unit));
    next_ = {};
}

void StreamReader::EndPicture() {
    if (current_) stream_.pictures.push_back(std::move(*current_));
    current_.reset();
}

void StreamReader::Take(sim::ByteView unit) {
    constexpr size_t kStartCodeBits = 24;
    const uint32_t type = TypeOf(unit), importance = std::to_integer<uint32_t>(unit[0]) >> 5;
    const bool isInformation = type == kMessages || type == kDelimiter || type == kFiller;
    const bool isNeeded = type == kIdrSlice || type == kSequenceSet || type == kPictureSet;
    UnitReader header = ReaderOf(unit.first(1), "unit");
    header.Demand(importance < 4, "a forbidden bit");
    header.Demand((importance == 0 || !isInformation) && (importance != 0 || !isNeeded), "its importance");
    const size_t bits = 8 * unit.size() + kStartCodeBits;
    if (IsSlice(type)) {
        TakeSlice(unit);
        if (current_) current_->bits += bits;
        return;
    }
    next_.units.push_back(type);
    next_.bits += bits;
    if (type == kSequenceSet) TakeSequenceSet(unit);
    if (type == kPictureSet) TakePictureSet(unit);
    if (type == kMessages) TakeMessages(unit);
    if (type == kPrefix) TakePrefix(unit);
}

Stream StreamReader::Finish() {
    EndPicture();
    if (!stream_.pictures.empty()) {
        const Picture& first = stream_.pictures.front();
        if (!first.isIdr && !first.recoveryFrames) stream_.faults.emplace_back("nobody can begin here");
    }
    return std::move(stream_);
}

}  // namespace

SequenceSet ReadSequenceSet(sim::ByteView unit, Faults& faults) {
    UnitReader reader(unit, "sequence set", faults);
    reader.Demand(TypeOf(unit) == kSequenceSet, "another unit");
    reader.Skip(8);
    SequenceSet set;
    set.unit.assign(unit.begin(), unit.end());
    set.profile = reader.Bits(8);
    reader.Demand(set.profile == kBaseline || set.profile == kMain || set.profile == kHigh, "the profile");
    set.constraints = reader.Bits(8);
    set.level = reader.Bits(8);
    set.id = reader.Unsigned();
    reader.DemandMost(set.id, 31, "the number");
    if (set.profile == kHigh) {
        reader.Demand(reader.Unsigned() == 1, "chroma that High profile doesn't have");
        reader.Demand(reader.Unsigned() == 0 && reader.Unsigned() == 0, "more than 8 bits");
        reader.Demand(!reader.Flag(), "blocks without loss");
        reader.Demand(!reader.Flag(), "scaling lists, which this reader doesn't know");
    }
    set.numberBits = reader.Unsigned() + 4;
    reader.DemandMost(set.numberBits, 16, "the width of numbers");
    set.orderType = reader.Unsigned();
    reader.DemandMost(set.orderType, 2, "the kind of order");
    if (set.orderType == 0) {
        set.orderBits = reader.Unsigned() + 4;
        reader.DemandMost(set.orderBits, 16, "the width of orders");
    } else if (set.orderType == 1) {
        set.orderAlwaysZero = reader.Flag();
        reader.Signed();
        reader.Signed();
        for (uint32_t left = reader.Unsigned() & 255; left > 0; --left) reader.Signed();
    }
    set.referenceFrames = reader.Unsigned();
    reader.DemandMost(set.referenceFrames, 16, "the number of references");
    set.allowsGaps = reader.Flag();
    set.columns = reader.Unsigned() + 1;
    set.rows = reader.Unsigned() + 1;
    set.framesOnly = reader.Flag();
    if (!set.framesOnly) {
        set.rows *= 2;
        reader.Flag();
    }
    const bool has8x8 = reader.Flag();
    reader.Demand(has8x8 || set.framesOnly, "vectors of small blocks in fields");
    if (reader.Flag()) {
        const uint32_t step = set.framesOnly ? 2 : 4;
        for (size_t i = 0; i < set.crop.size(); ++i) set.crop[i] = reader.Unsigned() * (i < 2 ? 2 : step);
        reader.Demand(
            set.crop[0] + set.crop[1] < 16 * set.columns && set.crop[2] + set.crop[3] < 16 * set.rows,
            "nothing is left to show");
    }
    if (reader.Flag()) set.usability = ReadUsability(reader, set);
    reader.End();
    CheckPromises(reader, set);
    return set;
}

Stream Read(sim::ByteView stream) {
    StreamReader reader;
    for (const sim::ByteView unit : sim::SplitUnits(stream)) reader.Take(unit);
    return reader.Finish();
}

sim::ByteList DropLayers(sim::ByteView stream, uint32_t layer) {
    constexpr size_t kStartCode = 3;
    sim::ByteList kept, picture;
    uint32_t layerOfPicture = 0;
    for (const sim::ByteView unit : sim::SplitUnits(stream)) {
        const uint32_t type = TypeOf(unit);
        if (type == kPrefix) layerOfPicture = std::to_integer<uint32_t>(unit[3]) >> 5;
        picture.insert(picture.end(), unit.data() - kStartCode, unit.data() + unit.size());
        if (!IsSlice(type)) continue;
        if (layerOfPicture <= layer) kept.insert(kept.end(), picture.begin(), picture.end());
        picture.clear();
    }
    return kept;
}

}  // namespace mmd::strict::h264
