#include "encode/newer/h264_session.h"

#include <algorithm>
#include <bit>

#include "encode/framework/h264_levels.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// log2_max_pic_order_cnt_lsb_minus4. A short range does, as no B pictures are coded, only signalled.
uint32_t OrderRangeFor(uint32_t bPictures) {
    constexpr uint32_t kLeastBits = 4, kMostBits = 16;
    if (bPictures == 0) return 1;
    if (bPictures <= 4) return 0;
    // As if they were coded: the pictures around them are 2 * (bPictures + 1) apart in POC, and half of the
    // range has to be more than that.
    const auto bits = static_cast<uint32_t>(std::bit_width(uint64_t{bPictures} * 4 + 7));
    return std::clamp(bits, kLeastBits, kMostBits) - kLeastBits;
}

}  // namespace

/// What `EncodeSession` has to know about H.264. The log is for the engine's statistics.
InterfaceProperties H264Session::InterfaceFor(GpuDevice& device, const EngineInstance& engine) {
    const auto& config = device.Get<EncodeConfig>();
    auto all = InterfaceProperties::Of<H264Property>(H264Property::Describe(config, engine.IsLast()));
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

/// Saves the state before a picture. `KeepLongTermMark` comes first, as what it notes has to outlast a
/// picture that is refused.
void H264Session::KeepState() {
    if (auto* const frames = std::get_if<H264Frames>(&*state_.references))
        frames->KeepLongTermMark(Request());
    savedState_ = state_;
}

/// The size as the engine gets it, with a few settings that go into the same packet.
FrameSize H264Session::SizeWithSettings() const {
    FrameSize size = SizeOfFrames();
    size.analysis = Properties().Value(kAnalysisMode);
    size.initFlag = Properties().Value(kInitFlag10) != 0;  // only the engine knows what it does
    size.usesLastEngine = Engine().IsLast();
    return size;
}

/// What SPS and PPS say, from the application's properties.
H264ParameterSets H264Session::Sets() const {
    const SessionProperties& values = Properties();
    const FrameSize size = SizeOfFrames();
    const uint32_t bPictures = values.Value(kBPictureCount);  // signalled, though none are encoded
    constexpr uint32_t kImplicitWeights = 2;                  // weighted_bipred_idc
    const uint32_t numberBits = H264Frames::FrameNumberBits(ReferenceSettings());
    const bool codesFields = values.Value(kFieldCoding) != 0;
    return {
        .profile = values.Value(kProfile),
        .constraints = values.Value(kConstraintFlags),
        .level = LevelOfStream(),
        .orderCountType = values.Value(kPocType),
        // Decoders that count frame_num over a gap also need an unambiguous POC, or don't show the frames.
        .log2MaxOrderCountLsbMinus4 = std::max(OrderRangeFor(bPictures), numberBits - 4),
        .frameNumberBits = numberBits,
        .referenceFrames = ReferenceFrames(),
        .allowsFrameNumberGaps = values.Value(kTemporalLayerCount) > 1 || values.Value(kLongTermCount) != 0,
        .width = size.width,
        .height = size.height,
        .cropRight = size.addedColumns / 2,
        .cropBottom = size.addedRows / 2,
        .framesOnly = !codesFields,
        .usesCabac = values.Value(kCabacEntropyCoding) != 0,
        .implicitWeights = bPictures != 0 && values.Value(kWeightedBipredMode) == kImplicitWeights &&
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
    // If no level allows the frame rate, signal the highest level, unless the size is too large even for
    // that.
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

/// The properties that decide about references and refreshes.
H264ReferenceSettings H264Session::ReferenceSettings() const {
    const SessionProperties& values = Properties();
    return {.referenceFrames = values.Value(kNumRefFrames),
            .temporalLayers = values.Value(kTemporalLayerCount),
            .longTermCount = values.Value(kLongTermCount),
            .keepsLongTerm = values.Value(kLongTermMode) == 1,
            .refresh = {.byPictureNumber = values.Value(kPeriodsByNumber) == 1,
                        .period = values.Value(kKeyPeriod),
                        .numberPeriod = values.Value(kKeyNumberPeriod),
                        .intraRefreshMode = values.Value(kRefreshMode),
                        .intraRefreshLength = values.Value(kRefreshPeriod),
                        .layerStep = 1u << (values.Value(kTemporalLayerCount) - 1),
                        .columns = SizeOfFrames().width / kMacroblock,
                        .refreshesNextColumn = values.Value(kDeblockingDisabled) == 0}};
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
    const FrameSize size = SizeWithSettings();
    const bool preEncodes = config.canPreEncode && Properties().Value(kPreEncodeMode) != 0;
    PoolNeeds needs{.size = size, .pictures = pictures, .hasSmaller = size.analysis != 0 || preEncodes};
    if (preEncodes) {
        // Pre-encoding has a 32-bit value for each macroblock, and four for each one of a copy with a quarter
        // of the width and height. For frames, both numbers of macroblocks are rounded up to multiples of 4.
        const uint64_t step = state_.sets.framesOnly ? 4 : 1;
        const auto blocksOf = [step](uint32_t width, uint32_t height) {
            return AlignUp(DivideUp(width, kMacroblock) * DivideUp(height, kMacroblock), step);
        };
        const uint64_t values =
            blocksOf(size.width, size.height) + 4 * blocksOf(size.width / 4, size.height / 4);
        needs.statisticsBytes = AlignUp(values * sizeof(uint32_t), FrameSize::kPitchStep);
    }
    if (config.buffersCodedPictures && Engine().IsLast()) needs.streamBytes = Rings().pictureBytes;
    return CreateReferences(needs);
}

/// Writes the parts of the configuration that the engine lacks. Only the engine knows what numbered flags do.
void H264Session::WriteConfiguration(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::FrameSize,
               [&](const PropertyReader&) { WriteFrameSize(packets, SizeWithSettings()); });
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
    // Only the engine knows what these values mean. Its modes for H.264 begin with 4.
    constexpr uint32_t kFirstMode = 4;
    packets.Write(Packet::EncodeMode,
                  packet::EncodeMode{.mode = read(kTuning58) + kFirstMode, .flag = read(kTuning80)});
    // From level 3.1 on, the engine expects three more bits in one value.
    constexpr uint32_t kLevel31 = 31, kBitsOfHighLevels = 0x70;
    const uint32_t levelBits = read(kLevel) >= kLevel31 ? kBitsOfHighLevels : 0;
    WriteH264Tuning(packets, {read(kTuning63), read(kTuning64), read(kTuning65), read(kTuning66),
                              read(kTuning67), read(kTuning68), read(kTuning69), read(kTuning70),
                              read(kTuning71) | levelBits, read(kTuning82), read(kTuning83), read(kTuning84),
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
            .dropsReferences = values.Value(kUseLongTermOnly) != 0,
            .longTermMask = values.Value(kLongTermMask),
            .field = field};
}

/// Writes a new SPS and returns true if timing or colours have changed since the last one, or if the stream
/// needs a higher level. For IDR pictures, as decoders accept a new SPS only there.
bool H264Session::RenewSequenceSet() {
    const H264ParameterSets sets = Sets();
    const VideoUsability &wanted = sets.usability, &signalled = state_.sets.usability;
    const bool isUpToDate = sets.level <= state_.sets.level && wanted.timing == signalled.timing &&
                            wanted.signal == signalled.signal &&
                            wanted.chromaLocation == signalled.chromaLocation;
    if (isUpToDate) return false;
    state_.sets = sets;
    state_.sequenceSet = WriteH264SequenceSet(sets);
    return true;
}

/// Whether the picture comes with SPS and PPS even if these haven't changed.
bool H264Session::NeedsParameterSets() const {
    constexpr uint32_t kEachPeriod = 1, kEachIdr = 2;  // values of `repeatMode_`
    const bool beginsPeriod = picture_.startsRefresh || picture_.recoveryFrameCount;
    // A requested IDR picture always has them, as a player may join the stream there.
    return picture_.isFirst || picture_.isRequestedIdr || Properties().Value(kRepeatHeaders) != 0 ||
           (repeatMode_ == kEachPeriod && beginsPeriod) || (repeatMode_ == kEachIdr && picture_.slice.isIdr);
}

/// Writes the access unit delimiter, if the application wants it, and SPS and PPS.
void H264Session::WriteUnits(EncodeTask& task, bool withParameterSets) {
    if (Properties().Value(kInsertDelimiters) != 0)
        WriteUnit(task, HeaderUnit::Delimiter, WriteH264Delimiter(picture_.type == PictureKind::Intra));
    if (!withParameterSets) return;
    WriteUnit(task, HeaderUnit::SequenceSet, state_.sequenceSet);
    WriteUnit(task, HeaderUnit::PictureSet, pictureSet_);
}

/// Decides about the picture, and writes its parameter sets, SEI messages and slice header.
void H264Session::WriteHeaders(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    const H264PictureRequest request = Request();
    const std::optional<H264Picture> picture =
        std::visit([&request](auto& order) { return order.Next(request); }, *state_.references);
    if (!picture) return packets.Refuse();
    picture_ = *picture;
    const H264SliceHeader& slice = picture_.slice;
    task.picture = {.type = picture_.type,
                    .isEntry = slice.isIdr,
                    .pictureTypeCode = slice.isIdr,
                    .layer = picture_.temporalLayer,
                    .longTermIndex = picture_.longTermIndex,
                    .usedLongTerm = picture_.usedLongTerm};

    const bool isSetNew = slice.isIdr && RenewSequenceSet();
    WriteUnits(task, isSetNew || NeedsParameterSets());
    if (picture_.recoveryFrameCount)
        WriteUnit(task, HeaderUnit::Other, WriteH264RecoveryPoint(*picture_.recoveryFrameCount));
    if (Properties().Value(kTemporalLayerCount) > 1 && state_.sets.framesOnly) {
        WriteUnit(task, HeaderUnit::Prefix,
                  WriteH264Prefix(slice.isIdr, slice.isReference, picture_.temporalLayer));
    }
    WriteSliceHeader(packets);
    if (state_.sets.framesOnly) {
        const auto& [mode, first, columns] = picture_.refresh;
        packets.Write(Packet::IntraRefresh, packet::IntraRefresh{mode, first, columns});
    }
    WriteReferencePool(packets, Pool());
}

/// Completes the slice header with what the properties say, and writes its template for the engine.
void H264Session::WriteSliceHeader(PacketBuilder& packets) {
    const SessionProperties& values = Properties();
    H264SliceHeader& slice = picture_.slice;
    slice.cabacInitIdc = values.Value(kCabacInitIdc);
    slice.deblockingDisabled = values.Value(kDeblockingDisabled) != 0;
    slice.alphaOffsetDiv2 = static_cast<int32_t>(values.Value(kDeblockingAlphaOffsetDiv2));
    slice.betaOffsetDiv2 = static_cast<int32_t>(values.Value(kDeblockingBetaOffsetDiv2));
    SliceTemplate header;
    if (!WriteH264SliceHeader(state_.sets, slice, header)) return packets.Refuse();
    packets.WriteSliceHeader(header);
}

/// Writes the input picture, and which fields it and its reference are.
void H264Session::WritePicture(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    WriteInputPicture(packets, *task.input,
                      {.type = picture_.type,
                       .outputBytes = Rings().pictureBytes,
                       .reference = picture_.reference.place,
                       .place = picture_.place});
    // The engine's codes for fields are those of `Field`. Its codes for how both fields lie in the input:
    enum Layout : uint32_t { kOneFrame = 0, kOneBelowTheOther = 1, kInterleaved = 2 };
    const bool isStacked = task.input->GetFormat() == SurfaceFormat::NV12Stacked;
    const Layout layout = state_.sets.framesOnly ? kOneFrame : isStacked ? kOneBelowTheOther : kInterleaved;
    const auto field = static_cast<uint32_t>(picture_.slice.field);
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
