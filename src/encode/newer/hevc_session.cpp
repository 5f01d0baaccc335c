#include "encode/newer/hevc_session.h"

#include <algorithm>
#include <bit>

#include "encode/newer/settings/hevc_levels.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr uint32_t kTreeBlock = 64;  // side of a coding tree block, in samples
constexpr std::array kSetKinds{HeaderUnit::VideoSet, HeaderUnit::SequenceSet, HeaderUnit::PictureSet};

/// Writes one of the three parameter sets.
NalUnit WriteSet(HeaderUnit kind, const HevcParameterSets& sets) {
    if (kind == HeaderUnit::VideoSet) return WriteHevcVideoSet(sets);
    return kind == HeaderUnit::SequenceSet ? WriteHevcSequenceSet(sets) : WriteHevcPictureSet(sets);
}

}  // namespace

/// Writes the numbers of temporal layers and how pictures are divided into slices, if the engine lacks these
/// parts of the configuration. `ids_` has the numbers of the interface's properties.
void HevcSession::WriteLayersAndSlices(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::Layers, [&](const PropertyReader& read) {
        packets.Write(Packet::Layers,
                      packet::Layers{.count = read(ids_.layers), .active = read(ids_.activeLayers)});
    });
    WriteIfDue(ConfigPart::SliceControl, [&](const PropertyReader& read) {
        packets.Write(Packet::HevcSliceControl,
                      packet::HevcSliceControl{.mode = read(ids_.sliceMode) == 1,
                                               .blocksPerSlice = read(ids_.treeBlocksPerSlice),
                                               .blocksPerSegment = read(ids_.treeBlocksPerSegment)});
    });
}

/// Writes the settings of the loop filters and the QP offsets of chroma, if the engine lacks them.
void HevcSession::WriteDeblocking(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::Deblocking, [&](const PropertyReader& read) {
        packets.Write(
            Packet::HevcDeblocking,
            packet::HevcDeblocking{.filtersAcrossSlices = read(ids_.filtersAcrossSlices),
                                   .isDisabled = read(ids_.deblockingDisabled),
                                   .beta_offset_div2 = read.Signed(ids_.betaOffset),
                                   .tc_offset_div2 = read.Signed(ids_.tcOffset),
                                   .cb_qp_offset = read.Signed(ids_.cbQpOffset),
                                   .cr_qp_offset = read.Signed(ids_.crQpOffset),
                                   .isSaoDisabled = ids_.saoDisabled ? read(*ids_.saoDisabled) : 0});
    });
}

/// How many of the POC's lowest bits slice headers have.
uint32_t HevcSession::OrderBits() const {
    constexpr uint32_t kUsualBits = 4, kMostBits = 16;
    // With intra refresh, players that join the stream wait for the POC at the end of the refresh. With
    // long-term references, decoders that have lost many pictures still have to know the POC of the next one,
    // or they look for these references at a wrong POC. So the bits mustn't repeat too soon.
    const bool needsMost = Value(ids_.refreshMode) != 0 || Value(ids_.longTermSlots) != 0;
    return needsMost ? kMostBits : kUsualBits;
}

/// What VPS, SPS and PPS say, from the application's properties.
HevcParameterSets HevcSession::Sets() const {
    const FrameSize size = SizeOfFrames();
    const auto log2MergeLevel = static_cast<uint32_t>(std::countr_zero(Value(ids_.parallelMergeLevel)));
    const auto offset = [this](uint8_t id) { return static_cast<int32_t>(Value(id)); };
    return {.tier = Value(ids_.tier),
            .level = LevelOfStream(),
            .width = size.width,
            .height = size.height,
            .cropRight = size.addedColumns / 2,
            .cropBottom = size.addedRows / 2,
            .layers = Value(ids_.layers),
            .longTermSlots = Value(ids_.longTermSlots),
            .maxDecPicBufferingMinus1 = ReferenceSettings().MaxReferences(),
            .log2MaxOrderCountLsb = OrderBits(),
            .asymmetricPartitions = Value(ids_.asymmetricPartitions) != 0,
            .strongSmoothing = Value(ids_.strongSmoothing) != 0,
            .constrainedIntra = Value(ids_.constrainedIntra) != 0,
            .qpDeltaEnabled = Value(ids_.rateMethod) != 0,
            .cbQpOffset = offset(ids_.cbQpOffset),
            .crQpOffset = offset(ids_.crQpOffset),
            .filtersAcrossSlices = Value(ids_.filtersAcrossSlices) != 0,
            .deblockingDisabled = Value(ids_.deblockingDisabled) != 0,
            .betaOffsetDiv2 = offset(ids_.betaOffset),
            .tcOffsetDiv2 = offset(ids_.tcOffset),
            .log2MergeLevelMinus2 = log2MergeLevel - 2,
            .usability = UsabilityOfStream()};
}

/// The level to signal: the application's, or a higher one if the stream needs it.
uint32_t HevcSession::LevelOfStream() const {
    const FrameSize size = SizeOfFrames();
    HevcLevelNeeds needs{.width = size.width,
                         .height = size.height,
                         .dpbPictures = ReferenceSettings().Slots(),
                         .isHighTier = Value(ids_.tier) != 0};
    // Only size and DPB can raise a level that the application has set. Else both rates count as well.
    if (Properties().IsChosen(ids_.level)) return HevcLevelFor(needs, Value(ids_.level));
    const auto [pictures, seconds] = Rates().HighestFrameRate();
    needs.secondSamples = DivideUp(uint64_t{size.width} * size.height * pictures, seconds);
    // Without rate control, the bit rate isn't known.
    if (Value(ids_.rateMethod) != 0) needs.kilobits = Rates().HighestBitrate() / 1000;
    constexpr uint32_t kAnyLevel = 0;
    return HevcLevelFor(needs, kAnyLevel);
}

/// The properties that decide about references and refreshes.
HevcReferenceSettings HevcSession::ReferenceSettings() const {
    return {.layers = Value(ids_.layers),
            .activeLayers = Value(ids_.activeLayers),
            .longTermSlots = Value(ids_.longTermSlots),
            .idrInterval = Value(ids_.idrInterval),
            .refresh = {.byPictureNumber = Value(ids_.periodsByNumber) != 0,
                        .period = Value(ids_.intraPeriod),
                        .numberPeriod = Value(ids_.numberPeriod),
                        .intraRefreshMode = Value(ids_.refreshMode),
                        .intraRefreshLength = Value(ids_.refreshPeriod),
                        .layerStep = 1u << (Value(ids_.layers) - 1),
                        .columns = SizeOfFrames().width / kTreeBlock,
                        .refreshesNextColumn = Value(ids_.deblockingDisabled) == 0}};
}

std::optional<NalUnit> HevcSession::ParameterSet(HeaderUnit unit) {
    if (std::ranges::find(kSetKinds, unit) == kSetKinds.end()) return {};
    return WriteSet(unit, Sets());
}

/// Writes the parameter sets for the session, and creates the references. Refuses a stream that needs a
/// larger DPB than levels allow, or that shows nothing.
Status HevcSession::BeginStream() {
    const HevcReferenceSettings settings = ReferenceSettings();
    constexpr uint32_t kMostPictures = 16;  // the largest DPB that any level allows
    if (settings.Slots() > kMostPictures) return Status::NotSupported;
    state_ = {};
    MakeSets();
    // Refuse a default display window that leaves nothing of the picture.
    if (const auto& window = state_.sets.usability.displayWindow) {
        const auto& [left, right, top, bottom] = *window;  // in units of two samples
        const bool showsSomething = uint64_t{2} * left + uint64_t{2} * right < Value(ids_.width) &&
                                    uint64_t{2} * top + uint64_t{2} * bottom < Value(ids_.height);
        if (!showsSomething) return Status::NotSupported;
    }
    state_.references.emplace(settings);
    return CreateReferences({.size = SizeOfFrames(),
                             .sampleBytes = state_.sets.hasTenBits ? 2u : 1u,
                             .pictures = settings.Slots(),
                             .hasSmaller = HasSmallReferences(),
                             .statisticsBytes = StatisticsBytes()});
}

/// Saves the state before a picture. `KeepLongTermMark` comes first, as what it notes has to outlast a
/// picture that is refused.
void HevcSession::KeepState() {
    state_.references->KeepLongTermMark(Request());
    savedState_ = state_;
}

/// Writes the parameter sets for the present properties.
void HevcSession::MakeSets() {
    state_.sets = Sets();
    for (size_t i = 0; i < kSetKinds.size(); ++i) state_.units[i] = WriteSet(kSetKinds[i], state_.sets);
}

/// Whether timing or colours have changed since they were signalled, or the stream needs a higher level.
bool HevcSession::HasNewSets() const {
    const VideoUsability wanted = UsabilityOfStream(), &signalled = state_.sets.usability;
    return wanted.timing != signalled.timing || wanted.signal != signalled.signal ||
           wanted.chromaLocation != signalled.chromaLocation || LevelOfStream() > state_.sets.level;
}

/// What the properties ask of the next picture.
HevcPictureRequest HevcSession::Request() const {
    HevcPictureRequest request;
    request.type = Value(ids_.type);
    request.number = Value(ids_.number);
    request.activeLayers = Value(ids_.activeLayers);
    if (Value(ids_.marksLongTerm) != 0) request.keepAs = Value(ids_.longTermIndex);
    if (Value(ids_.usesLongTerm) != 0) request.longTermMask = Value(ids_.longTermMask);
    return request;
}

/// Writes VPS, SPS and PPS if they are due with this picture or were due before.
void HevcSession::WriteParameterSets(EncodeTask& task) {
    constexpr uint32_t kEachPeriod = 1, kEachIdr = 2;  // when to repeat them
    const uint32_t mode = Value(ids_.headerRepeatMode);
    // An IDR picture that the application asks for always has them, as a player may join the stream there.
    const bool isRequestedIdr = Value(ids_.type) == HevcPictureRequest::kIdr;
    state_.areSetsDue |= picture_.isFirst || Value(ids_.repeatHeaders) != 0 ||
                         (mode == kEachPeriod && (picture_.startsRefresh || picture_.recoveryOrderCount)) ||
                         (picture_.type == HevcPictureType::Idr && (mode == kEachIdr || isRequestedIdr));
    // Pictures of upper layers may be dropped with all that comes with them: wait for the lowest layer.
    if (!state_.areSetsDue || picture_.layer != 0) return;
    for (size_t i = 0; i < kSetKinds.size(); ++i) WriteUnit(task, kSetKinds[i], state_.units[i]);
    state_.areSetsDue = false;
}

/// Decides about the picture, and writes its parameter sets, SEI messages and slice header.
void HevcSession::WriteHeaders(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    HevcPictureRequest request = Request();
    request.hasNewSets = HasNewSets();
    if (const Status status = state_.references->Decide(request, picture_); status != Status::Ok) {
        return packets.Refuse(status);
    }
    const bool isIdr = picture_.type == HevcPictureType::Idr;
    if (request.hasNewSets && isIdr) {
        MakeSets();
        state_.areSetsDue = true;
    }
    constexpr uint32_t kNoLongTerm = 0xFFFF;  // what applications get if there is none
    task.picture = {
        .type = picture_.kind,
        .isEntry = isIdr || picture_.type == HevcPictureType::Cra,
        .pictureTypeCode = static_cast<uint32_t>(picture_.type),
        .layer = picture_.layer,
        .longTermIndex = picture_.longTermIndex ? static_cast<int32_t>(*picture_.longTermIndex) : -1,
        .usedLongTerm = picture_.longTermReference.value_or(kNoLongTerm)};
    if (WritesDelimiter()) {
        WriteUnit(task, HeaderUnit::Delimiter,
                  WriteHevcDelimiter(picture_.kind == PictureKind::Intra, picture_.layer));
    }
    WriteParameterSets(task);
    // Signal when an intra refresh ends. recovery_poc_cnt has to be less than half of the POC's range.
    const uint32_t farthest = 1u << (state_.sets.log2MaxOrderCountLsb - 1);
    if (picture_.recoveryOrderCount && *picture_.recoveryOrderCount < farthest) {
        // As `Other`, the only kind of SEI messages that all engines know.
        WriteUnit(task, HeaderUnit::Other, WriteHevcRecoveryPoint(*picture_.recoveryOrderCount));
    }
    WriteInformation(task);
    WriteSliceHeader(packets);
    // Interface 106, the decode engine's own, expects the next two packets in the other order.
    if (!Dialect().IsInterface106()) WriteReferencePool(packets, Pool());
    const auto& [mode, first, columns] = picture_.refresh;
    packets.Write(Packet::IntraRefresh, packet::IntraRefresh{mode, first, columns});
    if (Dialect().IsInterface106()) WriteReferencePool(packets, Pool());
}

/// Writes the template of the picture's slice headers for the engine.
void HevcSession::WriteSliceHeader(PacketBuilder& packets) const {
    const HevcSliceHeader slice{.type = picture_.type,
                                .isIntra = picture_.kind == PictureKind::Intra,
                                .layer = picture_.layer,
                                .orderCount = picture_.orderCount,
                                .referenceSet = picture_.referenceSet,
                                .longTerm = picture_.longTerm,
                                .longTermCount = picture_.longTermCount,
                                .cabacInitMode = Value(ids_.cabacInitMode),
                                .maxMergeCandidates = Value(ids_.maxMergeCandidates)};
    SliceTemplate header;
    if (!WriteHevcSliceHeader(state_.sets, slice, header)) return packets.Refuse();
    packets.WriteSliceHeader(header);
}

}  // namespace mmd
