#include <algorithm>
#include <array>
#include <utility>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/first/settings/config.h"
#include "encode/first/settings/encode_queries.h"
#include "gpu/packet_writer.h"
#include "mmd/h264_encoder_abilities.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

constexpr std::pair<EncodeMode, EncodeH264Codec> kCodecs[] = {
    {EncodeMode::Full, EncodeH264Codec::Plain},
    {EncodeMode::Layers, EncodeH264Codec::WithLayers},
    {EncodeMode::Entropy, EncodeH264Codec::Entropy}};
/// Display for what is no codec: nobody encodes that.
EncodeMode ModeOf(EncodeH264Codec codec) {
    const auto* const known =
        std::ranges::find(kCodecs, codec, &std::pair<EncodeMode, EncodeH264Codec>::second);
    return known == std::end(kCodecs) ? EncodeMode::Display : known->first;
}

/// Copies what an engine can do into an application's record.
class CapsWriter {
public:
    CapsWriter(const EncoderCaps::Block& caps, ClientRecord record, uint32_t version)
        : caps_(caps), record_(record), version_(version) {}

    uint32_t Word(size_t offset) const { return At<uint32_t>(caps_, offset); }
    uint32_t Flag(size_t offset) const { return caps_[offset] != std::byte{0}; }
    void Put(size_t offset, uint32_t value) { record_.Put(offset, value); }
    void PutFurther(uint32_t field, uint32_t value) { Put(Further(field), value); }
    void CopyList(size_t to, size_t from) {
        for (uint32_t i = 0; i <= Word(from); ++i) Put(to + 4 * i, Word(from + 4 * i));
    }
    /// Fields that only later versions know. Each group has a bit in the record's flags.
    void PutLater(uint32_t version, uint32_t field, std::initializer_list<uint32_t> values) {
        const uint32_t bit = nextBit_;
        nextBit_ <<= 1;
        if (version_ < version) return;
        flags_ |= bit;
        for (const uint32_t value : values) PutFurther(field++, value);
    }
    void Finish() { record_.Put(kRecordFlags, flags_); }

private:
    static size_t Further(uint32_t field) { return offsetof(EncodeH264Abilities, further) + 4 * field; }

    const EncoderCaps::Block& caps_;
    const ClientRecord record_;
    const uint32_t version_;
    uint32_t flags_ = 0, nextBit_ = 1;
};

using Abilities = EncodeH264Abilities;

void WriteCommonCaps(CapsWriter& writer) {
    for (size_t i = 0; i < 5; ++i) writer.Put(offsetof(Abilities, mostWidth) + 4 * i, writer.Word(4 * i));
    writer.CopyList(offsetof(Abilities, profileCount), kProfilesCaps);
    writer.CopyList(offsetof(Abilities, levelCount), kLevelsCaps);
    // Applications number differently how pictures may be made up.
    constexpr std::array<uint32_t, 5> kStructures{0, 1, 3, 4, 2};
    constexpr size_t kCount = offsetof(Abilities, structureCount);
    writer.Put(kCount, writer.Word(kStructuresCaps));
    for (uint32_t i = 1; i <= writer.Word(kStructuresCaps); ++i) {
        const uint32_t structure = writer.Word(kStructuresCaps + 4 * i);
        writer.Put(kCount + 4 * i, structure < kStructures.size() ? kStructures[structure] : 0);
    }
}

void WriteFullCaps(CapsWriter& writer) {
    WriteCommonCaps(writer);
    writer.CopyList(offsetof(Abilities, methodCount), kMethodsCaps);
    writer.Put(offsetof(Abilities, feature), 1 + writer.Flag(169));
    writer.PutLater(4, Abilities::kHasBFrames, {writer.Flag(kBFramesCaps)});
    writer.PutLater(5, Abilities::kMostReferences,
                    {writer.Word(kReferencesCaps), writer.Word(kReferencesCaps + 4)});
    writer.PutLater(6, Abilities::kFirstFeature, {writer.Flag(272)});
    writer.PutLater(8, Abilities::kIsForDisplays, {writer.Flag(kWirelessCaps)});
    writer.PutLater(9, Abilities::kSecondFeature, {writer.Flag(274), writer.Flag(275)});
    writer.PutLater(15, Abilities::kFourthFeature, {writer.Flag(276)});
    writer.PutLater(16, Abilities::kHasSecondRefresh, {writer.Flag(kRefreshCaps)});
}

void WriteLayerCaps(CapsWriter& writer) {
    WriteCommonCaps(writer);
    writer.CopyList(offsetof(Abilities, methodCount), kLayerMethodsCaps);
    writer.Put(offsetof(Abilities, feature), 1 + writer.Flag(185));
    writer.PutFurther(Abilities::kLayersHaveBFrames, writer.Flag(kBFramesCaps));
    writer.PutFurther(Abilities::kHighestLayer, writer.Word(kHighestLayerCaps));
    writer.PutFurther(Abilities::kHighestQuality, writer.Word(kHighestQualityCaps));
    writer.PutFurther(Abilities::kHasThirdMode, writer.Word(180));
    writer.PutFurther(Abilities::kHasSecondMode, writer.Flag(184));
    writer.PutLater(5, Abilities::kMostLayerReferences,
                    {writer.Word(kLayerReferencesCaps), writer.Word(kLayerReferencesCaps + 4)});
    writer.PutLater(6, Abilities::kLayerFeature, {writer.Flag(288)});
}

LimitsQuery ReadLimitsQuery(ClientRecord record) {
    using Query = EncodeH264LimitsQuery;
    const auto given = [&](uint32_t Query::*flag, uint32_t Query::*value) -> std::optional<uint32_t> {
        if (record.Get(flag) != 1) return {};
        return record.Get(value);
    };
    LimitsQuery query{.mode = ModeOf(record.Get(&Query::codec)),
                      .level = given(&Query::hasLevel, &Query::level),
                      .width = given(&Query::hasWidth, &Query::width),
                      .height = given(&Query::hasHeight, &Query::height),
                      .references = given(&Query::hasReferences, &Query::references),
                      .longTermCount = given(&Query::hasLongTermCount, &Query::longTermCount),
                      .layers = given(&Query::hasLayers, &Query::layers)};
    if (record.Get(&Query::hasBFrames) == 1) query.bFrames = record.Get(&Query::bFrames) == 1;
    return query;
}

}  // namespace

ClientStatus H264Handler::ExchangeVersions(bool isDisplay, ClientRecord in, ClientRecord out) {
    constexpr uint32_t kOwnVersion = 0x120003, kOwnDisplayVersion = 0x60000, kOldest = 2;
    const uint32_t newest = (isDisplay ? kOwnDisplayVersion : kOwnVersion) >> 16;
    const uint32_t wanted = in.Get(kFirstField), major = wanted >> 16, minor = wanted & 0xFFFF;
    if (major < kOldest) return ClientStatus::UnsupportedVersion;
    out.Put(kRecordFlags, 0u);
    out.Put(kFirstField, isDisplay ? kOwnDisplayVersion : kOwnVersion);
    if (minor != 0 && (isDisplay || wanted != kOwnVersion)) return ClientStatus::UnsupportedVersion;
    version_ = minor != 0 ? newest + 1 : std::min(major, newest);
    return ClientStatus::Ok;
}

ClientStatus H264Handler::ListCodecs(bool lists, ClientRecord in, ClientRecord out) const {
    std::vector<EncodeH264Codec> codecs;
    for (const auto& [mode, codec] : kCodecs) {
        const bool isKnown = mode != EncodeMode::Layers || version_ >= kFirstWithLayers;
        if (isKnown && QueryModeCaps(device_, mode)) codecs.push_back(codec);
    }
    out.Put(kRecordFlags, 0u);
    if (lists) {
        const ClientRecord list = out.Follow(kSecondField);
        if (!list) return ClientStatus::InvalidArgument;
        if (codecs.size() > in.Get(kFirstField)) return ClientStatus::ArrayTooSmall;
        for (size_t i = 0; i < codecs.size(); ++i) list.Put(4 * i, codecs[i]);
    }
    out.Put(kFirstField, static_cast<uint32_t>(codecs.size()));
    return ClientStatus::Ok;
}

ClientStatus H264Handler::DescribeCodec(ClientRecord in, ClientRecord out) const {
    out.Put(kRecordFlags, 0u);
    const ClientRecord record = out.Follow(kFirstField);
    const EncodeMode mode = ModeOf(in.Get<EncodeH264Codec>(kFirstField));
    if (!record || mode == EncodeMode::Display ||
        (mode == EncodeMode::Layers && version_ < kFirstWithLayers)) {
        return ClientStatus::InvalidArgument;
    }
    const auto caps = QueryModeCaps(device_, mode);
    if (!caps) return ClientStatus::Failed;
    CapsWriter writer(*caps, record, version_);
    if (mode == EncodeMode::Full) {
        WriteFullCaps(writer);
    } else if (mode == EncodeMode::Layers) {
        WriteLayerCaps(writer);
    } else {
        writer.Put(offsetof(EncodeH264EntropyAbilities, feature), 1 + writer.Flag(0));
        writer.Put(offsetof(EncodeH264EntropyAbilities, word), writer.Word(4));
    }
    writer.Finish();
    return ClientStatus::Ok;
}

ClientStatus H264Handler::Query(ClientRecord in, ClientRecord out) const {
    using Asked = EncodeH264Query;
    out.Put(kRecordFlags, 0u);
    const ClientRecord answer = out.Follow(kFirstField), details = in.Follow(&Asked::details);
    const uint32_t type = in.Get(&Asked::type);
    if (!answer || ((type == Asked::kThroughput || type == Asked::kLimits) && !details)) {
        return ClientStatus::InvalidArgument;
    }
    const auto& config = device_.Get<Config>();
    switch (type) {
        case Asked::kThroughput: {
            using Query = EncodeH264ThroughputQuery;
            const auto throughput =
                QueryThroughput(device_, {.usage = details.Get(&Query::usage),
                                          .mode = ModeOf(details.Get(&Query::codec)),
                                          .lowLatency = details.Get(&Query::hasLowLatency) != 0});
            if (throughput) answer.Put(kFirstField, *throughput);
            return throughput ? ClientStatus::Ok : ClientStatus::Failed;
        }
        case Asked::kLimits: {
            const auto limits = QueryLimits(device_, ReadLimitsQuery(details));
            if (!limits) return ClientStatus::Failed;
            answer.Put(kFirstField, std::array{limits->level, limits->highestLevel});
            answer.Put(offsetof(EncodeH264Limits, width),
                       std::array{limits->width, limits->height, limits->references, limits->longTermCount,
                                  limits->layers});
            answer.Put(&EncodeH264Limits::bFrames, uint32_t{limits->bFrames});
            return ClientStatus::Ok;
        }
        case Asked::kDisplays:
            answer.Put(kFirstField, config.CodesDisplays() ? 1u : 2u);
            return ClientStatus::Ok;
        case Asked::kNotices:
            answer.Put(kFirstField, uint32_t{config.softwarePhase2});
            return ClientStatus::Ok;
        case Asked::kEngineWords: {
            constexpr EngineKind kEngine{4};
            std::array<uint32_t, 2> words{};
            const Status status =
                device_.GetEngineWriter(kEngine)->Context().QueryEngineWords(words[0], words[1]);
            answer.Put(kFirstField, words);
            return ClientStatusOf(status);
        }
        default:
            return ClientStatus::InvalidArgument;
    }
}

}  // namespace mmd::first
