#include "encode/newer/h264_session.h"

#include <algorithm>
#include <bit>

#include "encode/framework/h264_levels.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// The third encode engine, which has limits and memory of its own.
constexpr uint32_t kLastInstance = 2;

/// log2_max_pic_order_cnt_lsb_minus4, by the number of B pictures in a row: more reordering, larger POCs.
uint32_t OrderRangeFor(uint32_t reordered) {
    constexpr uint32_t kLeastBits = 4, kMostBits = 16;
    if (reordered == 0) return 1;  // more than with a few; why isn't known
    if (reordered <= 4) return 0;
    const auto bits = static_cast<uint32_t>(std::bit_width(uint64_t{reordered} * 4 + 7));
    return std::clamp(bits, kLeastBits, kMostBits) - kLeastBits;
}

}  // namespace

EncodeSession::Interface H264Session::InterfaceFor(GpuDevice& device, const EngineInstance& engine) {
    const auto& config = device.Get<EncodeConfig>();
    Interface all =
        Interface::Of<H264Property>(H264Property::Describe(config, engine.instance == kLastInstance));
    all.tuning->choose = ChooseH264Table;
    if (config.logDumpEnabled) all.logName = "kelh264_log.txt";
    return all;
}

H264Session::H264Session(GpuDevice& device, const EngineInstance& engine)
    : EncodeSession(device, InterfaceFor(device, engine), engine) {
    H264Property::Limit(Properties(), device.Get<EncodeConfig>());
    WatchTuning();
}

void H264Session::RestartStream() {
    std::visit([](auto& order) { order.RestartStream(); }, *state_.references);
}

void H264Session::KeepState() {
    if (auto* const frames = std::get_if<H264Frames>(&*state_.references))
        frames->KeepLongTermMark(Request());
    savedState_ = state_;
}

FrameSize H264Session::SizeOfFrames() const {
    const SessionProperties& values = Properties();
    FrameSize size = FrameSize::Of(values.Value(kWidth), values.Value(kHeight), kMacroblock, kMacroblock);
    size.analysis = values.Value(kAnalysisMode);
    size.flag = values.Value(kInitFlag10) != 0;
    size.isLastInstance = Instance() == kLastInstance;
    return size;
}

/// What SPS and PPS say, from the application's properties.
H264ParameterSets H264Session::Sets() const {
    const SessionProperties& values = Properties();
    const FrameSize size = SizeOfFrames();
    const uint32_t reordered = values.Value(kBPictureCount);
    const uint32_t numberBits = H264Frames::NumberBitsFor(ReferenceSettings());
    const bool codesFields = values.Value(kFieldCoding) != 0;
    return {
        .profile = values.Value(kProfile),
        .constraints = values.Value(kConstraintFlags),
        .level = LevelOfStream(),
        .orderCountType = values.Value(kPocType),
        // Decoders that count frame_num over a gap also need an unambiguous POC, or don't show the frames.
        .log2MaxOrderCountLsbMinus4 = std::max(OrderRangeFor(reordered), numberBits - 4),
        .frameNumberBits = numberBits,
        .referenceFrames = ReferenceFrames(),
        .allowsFrameNumberGaps = values.Value(kTemporalLayerCount) > 1 || values.Value(kLongTermCount) != 0,
        .width = size.width,
        .height = size.height,
        .cropRight = size.addedColumns / 2,
        .cropBottom = size.addedRows / 2,
        .framesOnly = !codesFields,
        .usesCabac = values.Value(kCabacEntropyCoding) != 0,
        .implicitWeights = reordered != 0 && values.Value(kWeightedBipredMode) == 2 &&
                           values.Value(kProfile) != kH264Baseline,
        .constrainedIntra = values.Value(kConstrainedIntraPred) != 0,
        .usability = UsabilityOfStream()};
}

/// The level to signal: the application's, or a higher one if the stream needs it. 0: none is high enough.
uint32_t H264Session::LevelOfStream() const {
    const SessionProperties& values = Properties();
    const FrameSize size = SizeOfFrames();
    const uint32_t level = values.Value(kLevel);
    LevelNeeds needs{.columns = size.width / kMacroblock,
                     .rows = size.height / kMacroblock * PicturesPerSurface(),
                     .storedFrames = ReferenceFrames()};
    // Without a level from the application, choose one by frame rate and bit rate. With one, only the size
    // counts: some applications signal a lower level on purpose.
    if (!values.IsChosen(kLevel)) {
        const auto [pictures, seconds] = Rates().HighestFrameRate();
        needs.secondMacroblocks = DivideUp(uint64_t{needs.columns} * needs.rows * pictures,
                                           uint64_t{seconds} * PicturesPerSurface());
        // Without rate control, the bit rate isn't known. The High profile allows 1.25 times as much.
        constexpr uint32_t kHighProfile = 100;
        const uint32_t bits = values.Value(kRateControlMethod) != 0 ? Rates().HighestBitrate() : 0;
        needs.bitrate = values.Value(kProfile) == kHighProfile ? bits / 5 * 4 : bits;
    }
    if (const uint32_t enough = LevelFor(needs, level); enough != 0) return enough;
    // If no level allows the frame rate, signal the highest one that the size allows.
    constexpr uint32_t kHighest = 52;
    needs.secondMacroblocks = 0;
    return LevelFor(needs, kHighest);
}

/// max_num_ref_frames.
uint32_t H264Session::ReferenceFrames() const {
    // Fields need two frames: they refer to the previous frame's, and the current frame counts as well.
    const uint32_t least = Properties().Value(kFieldCoding) != 0 ? 2 : 0;
    return std::max(Properties().Value(kNumRefFrames), least);
}

std::optional<NalUnit> H264Session::ParameterSet(HeaderUnit unit) {
    if (unit == HeaderUnit::SequenceSet) return WriteH264SequenceSet(Sets());
    if (unit == HeaderUnit::PictureSet) return WriteH264PictureSet(Sets());
    return {};
}

EncodeRings::Sizes H264Session::RingSizes() const {
    const FrameSize size = SizeOfFrames();
    // Only generation C returns a picture in several pieces.
    const bool hasSlices = Dialect().Engine() == PacketEngine::GenerationC;
    return RingSizesFor(uint64_t{size.width} * size.height * 3 / 2,
                        hasSlices ? Properties().Value(kOutputsPerPicture) : 1);
}

/// The properties that decide about references and refreshes.
H264ReferenceSettings H264Session::ReferenceSettings() const {
    const SessionProperties& values = Properties();
    return {.referenceFrames = values.Value(kNumRefFrames),
            .temporalLayers = values.Value(kTemporalLayerCount),
            .longTermCount = values.Value(kLongTermCount),
            .keepsLongTerm = values.Value(kLongTermMode) == 1,
            .refresh = {.byNumber = values.Value(kPeriodsByNumber) == 1,
                        .period = values.Value(kKeyPeriod),
                        .numberPeriod = values.Value(kKeyNumberPeriod),
                        .intraRefreshMode = values.Value(kRefreshMode),
                        .intraRefreshLength = values.Value(kRefreshPeriod),
                        .layerStep = 1u << (values.Value(kTemporalLayerCount) - 1),
                        .columns = SizeOfFrames().width / kMacroblock,
                        .overlaps = values.Value(kDeblockingDisabled) == 0}};
}

/// Writes the parameter sets for the session, and creates the references. Refuses streams that are invalid.
Status H264Session::BeginStream() {
    // The decode engine doesn't encode H.264. The session only exists so that properties can be read.
    if (Dialect().IsDecodeEngine()) return Status::NotSupported;
    H264ParameterSets& sets = state_.sets;
    sets = Sets();
    if (sets.level == 0) return Status::NotSupported;
    // The Baseline profile has no CABAC and no fields: players couldn't decode the stream.
    if (sets.profile == kH264Baseline && (sets.usesCabac || !sets.framesOnly)) return Status::NotSupported;
    state_.sequenceSet = WriteH264SequenceSet(sets);
    pictureSet_ = WriteH264PictureSet(sets);
    repeatMode_ = Properties().Value(kHeaderRepeatMode);
    // If the session has run before, continue its idr_pic_id, as a file may have both streams.
    H264ReferenceSettings settings = ReferenceSettings();
    if (state_.references) {
        settings.firstIdrId =
            std::visit([](const auto& order) { return order.NextIdrId(); }, *state_.references);
    }
    if (!sets.framesOnly) {
        state_.references = H264Fields(settings);
        return CreatePool(H264Fields::kPlaces);
    }
    // The pattern and the long-term references must not need more frames than max_num_ref_frames allows.
    const uint32_t places = H264Frames::PlacesFor(settings);
    if (places > sets.referenceFrames + 1) return Status::NotSupported;
    state_.references = H264Frames(settings, Properties().Value(kActiveTemporalLayers));
    return CreatePool(places);
}

/// Creates the memory for so many reconstructed pictures, and for what the engine keeps with them: downscaled
/// copies, statistics of pre-encoding and coded pictures.
Status H264Session::CreatePool(uint32_t pictures) {
    const auto& config = Device().Get<EncodeConfig>();
    PoolNeeds needs{.size = SizeOfFrames(), .pictures = pictures};
    needs.hasSmaller = needs.size.analysis != 0;
    if (config.canPreEncode && Properties().Value(kPreEncodeMode) != 0) {
        // Pre-encoding has a 32-bit value for each macroblock, and four for each one of a picture of a
        // quarter of the width and height. For frames, both counts are rounded up to a multiple of 4.
        needs.hasSmaller = true;
        const uint64_t step = state_.sets.framesOnly ? 4 : 1;
        const auto blocksOf = [step](uint32_t width, uint32_t height) {
            return AlignUp(DivideUp(width, kMacroblock) * DivideUp(height, kMacroblock), step);
        };
        const auto& [width, height] = std::pair(needs.size.width, needs.size.height);
        needs.statisticsBytes = AlignUp((blocksOf(width, height) + 4 * blocksOf(width / 4, height / 4)) * 4,
                                        FrameSize::kPitchStep);
    }
    if (config.keepsStreams && Instance() == kLastInstance) needs.streamBytes = Rings().pictureBytes;
    return CreateReferences(needs);
}

/// Writes the parts of the configuration that the engine lacks. Only the engine knows flags with a number.
void H264Session::WriteConfiguration(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::FrameSize,
               [&](const PropertyReader&) { WriteFrameSize(packets, SizeOfFrames()); });
    WriteIfDue(ConfigPart::SessionWord, [&](const PropertyReader& read) {
        packets.Write(Packet::SessionWord, packet::SessionWord{read(kSessionWord)});
    });
    WriteIfDue(ConfigPart::Layers, [&](const PropertyReader& read) {
        packets.Write(Packet::Layers, packet::Layers{.count = read(kTemporalLayerCount),
                                                     .active = read(kActiveTemporalLayers)});
    });
    WriteIfDue(ConfigPart::SliceControl, [&](const PropertyReader& read) {
        packets.Write(Packet::H264SliceControl,
                      packet::H264SliceControl{.mode = read(kSliceMode),
                                               .macroblocksPerSlice = read(kMacroblocksPerSlice)});
    });
    WriteIfDue(ConfigPart::StreamOptions, [&](const PropertyReader& read) {
        packets.Write(Packet::H264StreamOptions,
                      packet::H264StreamOptions{.constrainedIntra = read(kConstrainedIntraPred),
                                                .isArithmetic = read(kCabacEntropyCoding),
                                                .cabac_init_idc = read(kCabacInitIdc),
                                                .flag60 = read(kCodingToolFlag60),
                                                .flag61 = read(kCodingToolFlag61),
                                                .profile_idc = read(kProfile),
                                                .level_idc = read(kLevel),
                                                .reorders = read(kBPictureCount) != 0,
                                                .weighted_bipred_idc = read(kWeightedBipredMode)});
    });
    WriteIfDue(ConfigPart::Deblocking, [&](const PropertyReader& read) {
        packets.Write(Packet::H264Deblocking,
                      packet::H264Deblocking{.isDisabled = read(kDeblockingDisabled),
                                             .alphaOffsetDiv2 = read.Signed(kDeblockingAlphaOffsetDiv2),
                                             .betaOffsetDiv2 = read.Signed(kDeblockingBetaOffsetDiv2)});
    });
    WriteTuningOrPreset(packets);
}

/// Writes the values that control how thoroughly the engine searches.
void H264Session::WriteTuning(PacketBuilder& packets, const PropertyReader& read) {
    // Only the engine knows these values. From level 3.1 on, it expects three more bits in one of them.
    constexpr uint32_t kFirstMode = 4, kFirstWithVectors = 31, kVectorBits = 0x70;
    packets.Write(Packet::EncodeMode,
                  packet::EncodeMode{.mode = read(kTuning58) + kFirstMode, .flag = read(kTuning80)});
    const uint32_t vectors = read(kLevel) >= kFirstWithVectors ? kVectorBits : 0;
    WriteH264Tuning(packets, {read(kTuning63), read(kTuning64), read(kTuning65), read(kTuning66),
                              read(kTuning67), read(kTuning68), read(kTuning69), read(kTuning70),
                              read(kTuning71) | vectors, read(kTuning82), read(kTuning83), read(kTuning84),
                              read(kTuning85), read(kTuning86), read(kTuning87), read(kTuning88)});
}

/// What the properties ask of the next picture.
H264PictureRequest H264Session::Request() const {
    const SessionProperties& values = Properties();
    auto field = H264SliceHeader::Field::None;
    if (!state_.sets.framesOnly) {
        const bool isBottom = values.Value(kIsBottomField) != 0;
        field = isBottom ? H264SliceHeader::Field::Bottom : H264SliceHeader::Field::Top;
    }
    return {.type = values.Value(kPictureTypeRequest),
            .frameNumber = values.Value(kPictureNumber),
            .activeLayers = values.Value(kActiveTemporalLayers),
            .marksLongTerm = values.Value(kMarkLongTerm) != 0,
            .longTermIndex = values.Value(kLongTermIndex),
            .longTermMask = values.Value(kLongTermMask),
            .dropsReferences = values.Value(kUseLongTermOnly) != 0,
            .field = field};
}

/// Writes a new SPS and returns true if timing or colours have changed since the last one, or if the stream
/// needs a higher level. For IDR pictures, as decoders accept a new SPS only there.
bool H264Session::RenewSequenceSet() {
    const VideoUsability& told = state_.sets.usability;
    const H264ParameterSets sets = Sets();
    const bool isEnough = sets.level <= state_.sets.level;
    if (isEnough && sets.usability.timing == told.timing && sets.usability.signal == told.signal &&
        sets.usability.chromaLocation == told.chromaLocation)
        return false;
    state_.sets = sets;
    state_.sequenceSet = WriteH264SequenceSet(sets);
    return true;
}

/// Writes the access unit delimiter and, with `repeatHeaders`, SPS and PPS.
void H264Session::WriteUnits(EncodeTask& task, bool repeatHeaders) {
    // The engine only puts units in front of frames. Those of fields go in front of its output.
    const auto write = [&](HeaderUnit kind, const NalUnit& unit) {
        if (state_.sets.framesOnly) {
            task.Packets().WriteHeaderUnit(kind, unit.Bytes());
        } else {
            task.AddHeader(unit.Bytes());
        }
    };
    if (Properties().Value(kInsertDelimiters) != 0)
        write(HeaderUnit::Delimiter, WriteH264Delimiter(picture_.type == 0));
    if (!repeatHeaders) return;
    write(HeaderUnit::SequenceSet, state_.sequenceSet);
    write(HeaderUnit::PictureSet, pictureSet_);
}

/// Decides about the picture, and writes its parameter sets, SEI messages and slice header.
void H264Session::WriteHeaders(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    const H264PictureRequest request = Request();
    const std::optional<H264Picture> picture =
        std::visit([&request](auto& order) { return order.Next(request); }, *state_.references);
    if (!picture) return packets.Refuse();
    picture_ = *picture;
    H264SliceHeader& slice = picture_.slice;
    task.picture = {.type = picture_.type,
                    .isEntry = slice.isIdr,
                    .code = slice.isIdr,
                    .layer = picture_.temporalLayer,
                    .longTermIndex = picture_.longTermIndex,
                    .longTermMask = picture_.longTermMask};

    constexpr uint32_t kEachPeriod = 1, kEachIdr = 2;
    // A requested IDR picture always has parameter sets, as a player may join the stream there.
    const bool isRepeatPoint =
        picture_.isRequestedIdr ||
        (repeatMode_ == kEachPeriod && (picture_.startsRefresh || picture_.recoveryFrameCount)) ||
        (repeatMode_ == kEachIdr && slice.isIdr);
    const bool isNew = slice.isIdr && RenewSequenceSet();
    WriteUnits(task, picture_.isFirst || isNew || isRepeatPoint || Properties().Value(kRepeatHeaders) != 0);
    if (picture_.recoveryFrameCount) {
        packets.WriteHeaderUnit(HeaderUnit::Other,
                                WriteH264RecoveryPoint(*picture_.recoveryFrameCount).Bytes());
    }
    if (Properties().Value(kTemporalLayerCount) > 1 && state_.sets.framesOnly) {
        const NalUnit prefix = WriteH264Prefix(slice.isIdr, slice.isReference, picture_.temporalLayer);
        packets.WriteHeaderUnit(HeaderUnit::Prefix, prefix.Bytes());
    }
    // Complete the slice header with what the properties say.
    const SessionProperties& values = Properties();
    slice.cabacInitIdc = values.Value(kCabacInitIdc);
    slice.deblockingDisabled = values.Value(kDeblockingDisabled) != 0;
    slice.alphaOffsetDiv2 = static_cast<int32_t>(values.Value(kDeblockingAlphaOffsetDiv2));
    slice.betaOffsetDiv2 = static_cast<int32_t>(values.Value(kDeblockingBetaOffsetDiv2));
    SliceTemplate header;
    if (!WriteH264SliceHeader(state_.sets, slice, header)) return packets.Refuse();
    packets.WriteSliceHeader(header);
    if (state_.sets.framesOnly) {
        const auto& [mode, first, columns] = picture_.refresh;
        packets.Write(Packet::IntraRefresh, packet::IntraRefresh{mode, first, columns});
    }
    WriteReferencePool(packets, Pool());
}

void H264Session::WritePicture(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    WriteInputPicture(packets, *task.input,
                      {.type = picture_.type,
                       .outputBytes = Rings().pictureBytes,
                       .reference = picture_.reference.place,
                       .place = picture_.place});
    // The engine's codes. Fields: 0 frame, 1 top, 2 bottom. Layout: 1 one below the other, 2 line by line.
    const auto field = static_cast<uint32_t>(picture_.slice.field);
    const uint32_t stacked = task.input->GetFormat() == SurfaceFormat::NV12Stacked ? 1 : 2;
    const uint32_t layout = field == 0 ? 0 : stacked;
    const H264Picture::Reference& reference = picture_.reference;
    const auto referenceField = static_cast<uint32_t>(reference.field);
    if (Dialect().Engine() == PacketEngine::GenerationD) {
        packets.Write(Packet::H264References,
                      packet::WideH264References{.field = field,
                                                 .order = picture_.slice.orderCount,
                                                 .layout = layout,
                                                 .referenceType = PictureTypeCode(reference.type),
                                                 .isLongTerm = reference.isLongTerm,
                                                 .referenceField = referenceField,
                                                 .referenceOrder = reference.orderCount,
                                                 // Types of further references, which pictures don't have.
                                                 .noneType = packet::PictureType::Intra,
                                                 .otherNoneType = packet::PictureType::Intra});
    } else {
        packets.Write(
            Packet::H264References,
            packet::H264References{.field = field, .layout = layout, .referenceField = referenceField});
    }
}

}  // namespace mmd
