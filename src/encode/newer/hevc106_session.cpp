#include "encode/newer/hevc106_session.h"

#include <array>
#include <bit>

#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr HevcPropertyIds kIds106 = HevcPropertyIds::Of<Hevc106Property>();

/// What `EncodeSession` has to know about this interface. The log is for the engine's statistics.
InterfaceProperties DescribeInterface106(GpuDevice& device) {
    auto all = InterfaceProperties::Of<Hevc106Property>(Hevc106Property::kDescription);
    all.codesHevc = true;
    if (device.Get<Hevc106Config>().dumpsLog) all.logName = "hevc_enc_log.txt";
    return all;
}

}  // namespace

Hevc106Session::Hevc106Session(GpuDevice& device, const EngineInstance& engine)
    : HevcSession(device, DescribeInterface106(device), engine, kIds106) {}

/// The properties that decide about references, with what this interface does differently.
HevcReferenceSettings Hevc106Session::ReferenceSettings() const {
    HevcReferenceSettings settings = HevcSession::ReferenceSettings();
    settings.isInterface106 = true;
    settings.refresh.refreshesNextColumn = true;  // also without the deblocking filter
    // The property `kIdrInterval` has no effect here. Only the first picture, requested ones, and those with
    // new parameter sets are IDR pictures.
    settings.idrInterval = 0;
    return settings;
}

/// Sets the tuning properties for a `PropertyPreset`: this engine has no presets of its own.
ClientStatus Hevc106Session::SetPreset(uint32_t level) {
    enum Column : size_t { kGoodQuality, kFastWithLargePictures, kFastWithSmallPictures, kColumns };
    // A property and its value for each column. Only the engine knows what they mean.
    struct Row {
        uint8_t id;
        std::array<uint8_t, kColumns> values;
    };
    constexpr Row kRows[] = {
        {kTuning64, {2, 2, 2}},       {kTuning65, {0, 0, 0}},       {kTuning66, {1, 1, 1}},
        {kTuning67, {1, 1, 1}},       {kTuning68, {1, 1, 1}},       {kTuning69, {1, 1, 1}},
        {kTuning70, {1, 1, 1}},       {kTuning71, {4, 4, 8}},       {kTuning72, {4, 4, 8}},
        {kTuning73, {8, 12, 8}},      {kTuning74, {8, 12, 8}},      {kTuning75, {32, 32, 16}},
        {kTuning76, {32, 32, 16}},    {kTuning77, {12, 16, 8}},     {kTuning78, {12, 16, 8}},
        {kTuning79, {2, 2, 2}},       {kTuning80, {255, 240, 240}}, {kTuning81, {240, 240, 240}},
        {kTuning82, {240, 240, 240}}, {kTuning83, {255, 0, 0}},     {kTuning84, {0, 0, 0}},
        {kTuning85, {0, 0, 0}},       {kTuning86, {1, 0, 0}},       {kTuning87, {0, 0, 0}},
        {kTuning88, {0, 0, 0}},       {kTuning89, {0, 0, 1}},       {kTuning107, {0, 0, 1}},
        {kTuning108, {0, 0, 1}}};
    Column column = Value(kHeight) > 480 ? kFastWithLargePictures : kFastWithSmallPictures;
    if (level == PropertyPreset::kGood) {
        column = kGoodQuality;
    } else if (level != PropertyPreset::kFast && level != PropertyPreset::kMedium) {
        return ClientStatus::InvalidArgument;
    }
    SessionProperties& properties = Properties();
    for (const auto& [id, values] : kRows) {
        // A preset switches the last two properties on, but not off: applications may have switched them on.
        const bool isOnlySwitchedOn = id == kTuning107 || id == kTuning108;
        if (isOnlySwitchedOn && values[column] == 0) continue;
        PropertyValue value;
        properties.Get(id, value);  // for the property's type
        value.value = values[column];
        if (const ClientStatus status = properties.Set(id, value); status != ClientStatus::Ok) return status;
    }
    return ClientStatus::Ok;
}

/// The space for coded pictures, and for as many reports as these can have.
EncodeRings::Sizes Hevc106Session::RingSizes() const {
    const FrameSize size = SizeOfFrames();
    const uint32_t pictures = Device().Get<Hevc106Config>().outputBufferPictures;
    const uint32_t recordsEach = Value(kOutputsPerPicture);
    // Reserve half of the bytes of an uncompressed picture for a coded one.
    const uint64_t pictureBytes = AlignUp(uint64_t{size.width} * size.height * 3 / 4, FrameSize::kPitchStep);
    return {.pictureBytes = static_cast<uint32_t>(pictureBytes),
            .pictures = pictures,
            .records = pictures * recordsEach,
            .recordBytes = sizeof(packet::Report106),
            .recordsPerPicture = recordsEach};
}

/// Writes the parts of the configuration that the engine lacks.
void Hevc106Session::WriteConfiguration(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::FrameSize, [&](const PropertyReader& read) {
        FrameSize size = SizeOfFrames();
        size.analysis = read(kAnalysisMode);
        size.initFlag = read(kInitFlag105) != 0;
        size.initFlag106 = read(kInitFlag106) != 0;
        WriteFrameSize(packets, size);
    });
    WriteLayersAndSlices(packets);
    WriteIfDue(ConfigPart::StreamOptions, [&](const PropertyReader& read) {
        const auto parallelMergeLevel = static_cast<uint32_t>(std::countr_zero(read(kParallelMergeLevel)));
        packets.Write(
            Packet::HevcCodingTools,
            packet::HevcCodingTools106{.amp_enabled = read(kAmpEnabled),
                                       .strong_intra_smoothing = read(kStrongIntraSmoothing),
                                       .constrained_intra_pred = read(kConstrainedIntraPred),
                                       .log2_parallel_merge_level_minus2 = parallelMergeLevel - 2,
                                       .cabac_init = read(kCabacInitMode),
                                       .five_minus_max_num_merge_cand = 5 - read(kMaxMergeCandidates)});
    });
    WriteIfDue(ConfigPart::Tuning, [&](const PropertyReader& read) { WriteTuning(packets, read); });
    WriteDeblocking(packets);
}

/// Writes the values that control how thoroughly the engine searches.
void Hevc106Session::WriteTuning(PacketBuilder& packets, const PropertyReader& read) {
    // Bit 0 of four values switches on the engine's workaround for a fault with chroma.
    const uint32_t fix = Device().Get<Hevc106Config>().fixesChroma ? 1 : 0;
    constexpr uint32_t kUnused = 0;  // no property sets this value
    packets.Write(
        Packet::HevcTuning,
        std::array{read(kTuning64),       read(kTuning65),       read(kTuning66),       read(kTuning67),
                   read(kTuning68),       read(kTuning69),       read(kTuning70),       read(kTuning71),
                   read(kTuning72),       read(kTuning73),       read(kTuning74),       read(kTuning77),
                   read(kTuning78),       read(kTuning75),       read(kTuning76),       kUnused,
                   read(kTuning79),       read(kTuning80) | fix, read(kTuning81) | fix, read(kTuning82) | fix,
                   read(kTuning83) | fix, read(kTuning84),       read(kTuning89),       read(kTuning85),
                   read(kTuning86),       read(kTuning87),       read(kTuning88),       read(kTuning107),
                   read(kTuning108)});
}

/// Writes the input picture, and where the engine finds the reference and keeps the reconstructed picture.
/// Other engines get indices in the pool, this one offsets.
void Hevc106Session::WritePicture(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    WriteWrittenPicture(packets, UseSurface(task, Packet::WrittenPicture, kReconstructed));
    const HevcPicture& picture = Picture();
    const ReferencePool& pool = Pool();
    const packet::PoolPlace& kept = pool.pictures[picture.slot];
    packet::Picture106 record{.outputBytes = Rings().pictureBytes,
                              .type = PictureTypeCode(picture.kind),
                              .keptLuma = kept.luma,
                              .keptChroma = kept.chroma};
    if (picture.reference) record.reference = pool.pictures[*picture.reference];
    // The engine first searches for motion in downscaled copies. `extra` is for its own use.
    if (HasSmallReferences()) {
        record.extra = {.luma = pool.extra[0], .chroma = pool.extra[1]};
        record.smallerKept = pool.smaller[picture.slot];
        if (picture.reference) record.smallerReference = pool.smaller[*picture.reference];
    }
    WriteInputPicture106(packets, *task.input, record, Device().Get<Hevc106Config>().tellsSwizzleMode);
}

}  // namespace mmd
