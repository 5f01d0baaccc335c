#include <algorithm>
#include <array>
#include <utility>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/first/settings/config.h"
#include "encode/first/settings/encode_queries.h"
#include "mmd/h264_encoder_abilities.h"
#include "module/device_base.h"

namespace mmd::first {
namespace {

constexpr std::pair<EncodeMode, EncodeH264Codec> kCodecs[] = {
    {EncodeMode::Full, EncodeH264Codec::Plain},
    {EncodeMode::Layers, EncodeH264Codec::WithLayers},
    {EncodeMode::Entropy, EncodeH264Codec::Entropy}};
/// The mode for an application's codec. `Display` if there is no such codec, as display encoding isn't one.
EncodeMode ModeOf(EncodeH264Codec codec) {
    const auto* const known =
        std::ranges::find(kCodecs, codec, &std::pair<EncodeMode, EncodeH264Codec>::second);
    return known == std::end(kCodecs) ? EncodeMode::Display : known->first;
}

using Abilities = EncodeH264Abilities;

/// Writes what an engine can do into the application's `EncodeH264Abilities`.
class AbilityWriter {
public:
    AbilityWriter(ClientRecord record, uint32_t version) : record_(record), version_(version) {}

    /// Writes the fields that all codecs have.
    void PutCommon(const ModeCaps& caps) {
        record_.Put(&Abilities::mostWidth, caps.mostWidth);
        record_.Put(&Abilities::leastWidth, caps.leastWidth);
        record_.Put(&Abilities::mostHeight, caps.mostHeight);
        record_.Put(&Abilities::leastHeight, caps.leastHeight);
        record_.Put(&Abilities::highestBitrate, caps.highestBitrate);
        // The application's numbers for frames and fields, by those of `ModeCaps`.
        constexpr std::array<uint32_t, 5> kStructures{0, 1, 3, 4, 2};
        std::array<uint32_t, 2> structures{};
        std::ranges::transform(caps.structures, structures.begin(),
                               [&](uint32_t structure) { return kStructures[structure]; });
        PutList(offsetof(Abilities, structureCount), std::span(structures).first(caps.structures.size()));
        PutList(offsetof(Abilities, profileCount), caps.profiles);
        PutList(offsetof(Abilities, levelCount), caps.levels);
        PutList(offsetof(Abilities, methodCount), caps.methods);
        record_.Put(&Abilities::feature, kYes);
    }
    /// Writes a value into `EncodeH264Abilities::further`, at an index that the record names.
    void PutFurther(uint32_t field, uint32_t value) {
        record_.Put(offsetof(Abilities, further) + 4 * field, value);
    }
    /// Writes such values if the application knows `version`, and sets a flag that says so in the record: 1
    /// for the first call, 2 for the next one, and so on.
    void PutLater(uint32_t version, uint32_t field, std::initializer_list<uint32_t> values) {
        const uint32_t bit = nextBit_;
        nextBit_ <<= 1;
        if (version_ < version) return;
        flags_ |= bit;
        for (const uint32_t value : values) PutFurther(field++, value);
    }
    void Finish() { record_.Put(kRecordFlags, flags_); }

    static constexpr uint32_t kYes = 2;  ///< in fields where 1 means no

private:
    /// Writes the number of values, and the values after it.
    void PutList(size_t offset, std::span<const uint32_t> values) {
        record_.Put(offset, static_cast<uint32_t>(values.size()));
        record_.CopyFrom(std::as_bytes(values), offset + 4);
    }

    const ClientRecord record_;
    const uint32_t version_;
    uint32_t flags_ = 0, nextBit_ = 1;
};

/// For features that the interface provides for, but that no first encode engine has.
constexpr uint32_t kMissing = 0;

void PutFullAbilities(AbilityWriter& writer, const ModeCaps& caps) {
    writer.PutCommon(caps);
    writer.PutLater(4, Abilities::kHasBFrames, {caps.hasBFrames});
    writer.PutLater(5, Abilities::kMostReferences, {caps.mostReferences, caps.leastReferences});
    writer.PutLater(6, Abilities::kFirstFeature, {kMissing});
    writer.PutLater(8, Abilities::kIsForDisplays, {caps.hasDisplays});
    writer.PutLater(9, Abilities::kSecondFeature, {kMissing, kMissing});
    writer.PutLater(15, Abilities::kFourthFeature, {kMissing});
    writer.PutLater(16, Abilities::kHasSecondRefresh, {EncoderCaps::kAbilities.secondRefresh});
}

void PutLayerAbilities(AbilityWriter& writer, const ModeCaps& caps) {
    writer.PutCommon(caps);
    writer.PutFurther(Abilities::kLayersHaveBFrames, caps.hasBFrames);
    writer.PutFurther(Abilities::kHighestLayer, caps.highestLayer);
    writer.PutFurther(Abilities::kHighestQuality, 0);
    writer.PutFurther(Abilities::kHasThirdMode, kMissing);
    writer.PutFurther(Abilities::kHasSecondMode, kMissing);
    writer.PutLater(5, Abilities::kMostLayerReferences, {caps.mostReferences, caps.leastReferences});
    writer.PutLater(6, Abilities::kLayerFeature, {kMissing});
}

/// Reads what the application has decided. Each value counts only if its flag is 1.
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

/// Exchanges versions with the application, and records the major one that both speak: 5 for 0x50000.
ClientStatus H264Handler::ExchangeVersions(bool isDisplay, ClientRecord in, ClientRecord out) {
    constexpr uint32_t kOwnVersion = 0x120003, kOwnDisplayVersion = 0x60000, kOldest = 2;
    const uint32_t newest = (isDisplay ? kOwnDisplayVersion : kOwnVersion) >> 16;
    const uint32_t wanted = in.Get(kFirstField), major = wanted >> 16, minor = wanted & 0xFFFF;
    if (major < kOldest) return ClientStatus::UnsupportedVersion;
    out.Put(kRecordFlags, 0u);
    out.Put(kFirstField, isDisplay ? kOwnDisplayVersion : kOwnVersion);
    // The only valid minor version is the library's own, 0x120003. It has all fields, also those that come
    // after the newest major version 0x12, so it counts as 0x13.
    if (minor != 0 && (isDisplay || wanted != kOwnVersion)) return ClientStatus::UnsupportedVersion;
    version_ = minor != 0 ? newest + 1 : std::min(major, newest);
    return ClientStatus::Ok;
}

/// Returns the number of codecs that the device has, and with `lists` also the codecs.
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

/// Describes what the engine can do with a codec.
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
    AbilityWriter writer(record, version_);
    if (mode == EncodeMode::Full) {
        PutFullAbilities(writer, *caps);
    } else if (mode == EncodeMode::Layers) {
        PutLayerAbilities(writer, *caps);
    } else {
        record.Put(&EncodeH264EntropyAbilities::feature, AbilityWriter::kYes);
        record.Put(&EncodeH264EntropyAbilities::word, 16u);
    }
    writer.Finish();
    return ClientStatus::Ok;
}

/// Answers an `EncodeH264Query`.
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
            answer.Put(kFirstField, config.EncodesDisplays() ? 1u : 2u);  // 2: no
            return ClientStatus::Ok;
        case Asked::kNotices:
            answer.Put(kFirstField, uint32_t{config.notifiesApplications});
            return ClientStatus::Ok;
        case Asked::kEngineWords: {
            std::array<uint32_t, 2> words{};
            const Status status =
                device_.GetContext(EngineKind::FirstEncode)->QueryEngineWords(words[0], words[1]);
            answer.Put(kFirstField, words);
            return ClientStatusOf(status);
        }
        default: return ClientStatus::InvalidArgument;
    }
}

}  // namespace mmd::first
