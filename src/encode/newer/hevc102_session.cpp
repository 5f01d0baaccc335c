#include "encode/newer/hevc102_session.h"

#include <algorithm>
#include <array>

#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr HevcPropertyIds kIds102 = HevcPropertyIds::Of<Hevc102Property>();

/// What `EncodeSession` has to know about this interface. The log is for the engine's statistics.
InterfaceProperties DescribeInterface102(GpuDevice& device) {
    auto all = InterfaceProperties::Of<Hevc102Property>(Hevc102Property::kDescription);
    all.tuning->choose = ChooseHevcTable;
    all.codesHevc = true;
    if (device.Get<EncodeConfig>().logDumpEnabled) all.logName = "kelhevc_log.txt";
    return all;
}

}  // namespace

Hevc102Session::Hevc102Session(GpuDevice& device, const EngineInstance& engine)
    : HevcSession(device, DescribeInterface102(device), engine, kIds102) {
    Hevc102Property::Limit(Properties(), device.Get<EncodeConfig>());
    WatchTuning();
}

bool Hevc102Session::HasTenBits() const { return Value(kHasTenBits) == 1; }

/// Whether the engine first encodes a smaller copy of each picture, to plan its bits.
bool Hevc102Session::PreEncodes() const {
    return Device().Get<EncodeConfig>().canPreEncode && Value(kPreEncodeMode) != 0;
}

/// The parameter sets for the present properties, with what only this interface offers.
HevcParameterSets Hevc102Session::Sets() const {
    HevcParameterSets sets = HevcSession::Sets();
    sets.hasTenBits = HasTenBits();
    // With four temporal layers, pictures refer up to 8 pictures back. Half of the POC's range has to be more
    // than that: 16, with five bits.
    if (sets.layers == 4) sets.log2MaxOrderCountLsb = std::max(sets.log2MaxOrderCountLsb, 5u);
    sets.sampleAdaptiveOffset = Value(kSaoDisabled) == 0;
    sets.transformSkip = Device().Get<EncodeConfig>().generationD;
    // QPs also differ within a picture if the application passes a map of them, or has the engine adapt them.
    sets.qpDeltaEnabled |= Value(kQpMapMode) != 0 || Value(kAdaptiveQp) == 1;
    return sets;
}

HevcReferenceSettings Hevc102Session::ReferenceSettings() const {
    HevcReferenceSettings settings = HevcSession::ReferenceSettings();
    // In mode 1, a long-term reference that one picture may not use stays for later ones.
    settings.keepsLongTerm = Value(kLongTermMode) == 1;
    return settings;
}

/// Bytes that pre-encoding needs in front of the reconstructed pictures.
uint32_t Hevc102Session::StatisticsBytes() const {
    if (!PreEncodes()) return 0;
    const FrameSize size = SizeOfFrames();
    const auto blocksOf = [](uint32_t width, uint32_t height) {
        constexpr uint32_t kTreeBlock = 64;
        return DivideUp(width, kTreeBlock) * DivideUp(height, kTreeBlock);
    };
    // The engine has 52 values for each tree block of a copy with a quarter of width and height, and one for
    // each tree block of the picture, whose number it rounds up to a multiple of 4.
    const uint32_t values =
        52 * blocksOf(size.width / 4, size.height / 4) + AlignUp(blocksOf(size.width, size.height), 4u);
    return AlignUp(values * uint32_t{sizeof(uint32_t)}, FrameSize::kPitchStep);
}

bool Hevc102Session::WritesDelimiter() const { return Value(kInsertDelimiters) != 0; }

ClientStatus Hevc102Session::SetDisplayMetadata(uint32_t kind, ClientRecord values, bool onlyAtEntries) {
    if (kind == PropertyDisplayMetadata::kContentLight) {
        contentLight_ = {WriteHevcContentLight(values.Get<EncodeContentLight>(0)), onlyAtEntries};
    } else {
        masteringDisplay_ = {WriteHevcMasteringDisplay(values.Get<EncodeMasteringDisplay>(0)), onlyAtEntries};
    }
    return ClientStatus::Ok;
}

/// Writes the SEI messages with HDR metadata.
void Hevc102Session::WriteInformation(EncodeTask& task) {
    if (Dialect().Engine() == PacketEngine::GenerationB) return;  // it has no code for these messages
    const HevcPicture& picture = Picture();
    // Pictures of upper temporal layers may be dropped, with all that comes with them.
    if (picture.layer != 0) return;
    const bool isEntry = picture.type == HevcPictureType::Idr || picture.type == HevcPictureType::Cra ||
                         picture.recoveryOrderCount;
    const auto write = [&](HeaderUnit kind, const std::optional<Message>& message) {
        if (message && (isEntry || !message->onlyAtEntries)) WriteUnit(task, kind, message->unit);
    };
    write(HeaderUnit::MasteringDisplay, masteringDisplay_);
    write(HeaderUnit::ContentLight, contentLight_);
}

/// Writes the parts of the configuration that the engine lacks. Only the engine knows what numbered flags do.
void Hevc102Session::WriteConfiguration(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::FrameSize, [&](const PropertyReader& read) {
        FrameSize size = SizeOfFrames();
        size.analysis = read(kAnalysisMode);
        size.initFlag = read(kInitFlag10) != 0;
        WriteFrameSize(packets, size);
    });
    WriteIfDue(ConfigPart::SessionWord, [&](const PropertyReader& read) {
        packets.Write(Packet::SessionWord, packet::SessionWord{read(kSessionWord)});
    });
    WriteLayersAndSlices(packets);
    WriteIfDue(ConfigPart::StreamOptions, [&](const PropertyReader& read) {
        packets.Write(Packet::HevcCodingTools,
                      packet::HevcCodingTools{.amp_disabled = read(kAmpEnabled) == 0,
                                              .strong_intra_smoothing = read(kStrongIntraSmoothing),
                                              .constrained_intra_pred = read(kConstrainedIntraPred),
                                              .cabac_init = read(kCabacInitMode),
                                              .flag68 = read(kCodingToolFlag68),
                                              .flag69 = read(kCodingToolFlag69)});
    });
    WriteDeblocking(packets);
    WriteTuningOrPreset(packets);
}

/// Writes the values that control how thoroughly the engine searches. Only the engines know what they mean.
void Hevc102Session::WriteTuning(PacketBuilder& packets, const PropertyReader& read) {
    const uint32_t mode = read(kTuning66);
    constexpr uint32_t kUnused = 0;  // no property sets this value
    // The decode engine gets all values in one packet, with mode 1 instead of 3.
    const std::array<uint32_t, 27> all{
        mode == 3 ? 1u : mode, read(kTuning67), read(kTuning70), read(kTuning71), read(kTuning72),
        read(kTuning73),       read(kTuning74), read(kTuning75), read(kTuning76), read(kTuning77),
        read(kTuning78),       read(kTuning79), read(kTuning80), kUnused,         read(kTuning81),
        read(kTuning82),       read(kTuning83), read(kTuning84), read(kTuning85), read(kTuning86),
        read(kTuning91),       read(kTuning87), read(kTuning88), read(kTuning89), read(kTuning90),
        read(kTuning92),       read(kTuning93)};
    if (Dialect().IsDecodeEngine()) return packets.Write(Packet::HevcTuning, all);
    // Encode engines get fewer values, and the mode in a packet of its own.
    packets.Write(Packet::EncodeMode, packet::EncodeMode{.mode = mode, .flag = read(kTuning91)});
    packets.Write(Packet::HevcTuning,
                  std::array{read(kTuning73), read(kTuning74), read(kTuning75), read(kTuning76),
                             read(kTuning77), read(kTuning78), read(kTuning79), read(kTuning80),
                             read(kTuning82), read(kTuning83), read(kTuning84), read(kTuning85),
                             read(kTuning89), read(kTuning90), read(kTuning92), read(kTuning93)});
}

/// Writes the input picture, what it refers to, and where the reconstructed picture is kept.
void Hevc102Session::WritePicture(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    const HevcPicture& picture = Picture();
    WriteInputPicture(packets, *task.input,
                      {.type = picture.kind,
                       .outputBytes = Rings().pictureBytes,
                       .reference = picture.reference ? static_cast<int32_t>(*picture.reference) : -1,
                       .place = picture.slot,
                       .isHevc = true},
                      Device().Get<EncodeConfig>().tellsSwizzleMode);
}

}  // namespace mmd
