#include <algorithm>
#include <array>
#include <utility>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/first/settings/config.h"
#include "encode/first/settings/encode_queries.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

constexpr std::pair<EncodeMode, ClientCodec> kCodecs[] = {{EncodeMode::Full, ClientCodec::Full},
                                                          {EncodeMode::Layers, ClientCodec::Layers},
                                                          {EncodeMode::Entropy, ClientCodec::Entropy}};
/// Display for what is no codec: nobody encodes that.
EncodeMode ModeOf(ClientCodec codec) {
    const auto* const known = std::ranges::find(kCodecs, codec, &std::pair<EncodeMode, ClientCodec>::second);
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
    void CopyList(size_t to, size_t from) {
        for (uint32_t i = 0; i <= Word(from); ++i) Put(to + 4 * i, Word(from + 4 * i));
    }
    /// Fields that only later versions know. Each group has a bit in the record's flags.
    void PutLater(uint32_t version, size_t offset, std::initializer_list<uint32_t> values) {
        const uint32_t bit = nextBit_;
        nextBit_ <<= 1;
        if (version_ < version) return;
        flags_ |= bit;
        for (const uint32_t value : values) {
            Put(offset, value);
            offset += 4;
        }
    }
    void Finish() { record_.Put(kRecordFlags, flags_); }

private:
    const EncoderCaps::Block& caps_;
    const ClientRecord record_;
    const uint32_t version_;
    uint32_t flags_ = 0, nextBit_ = 1;
};

void WriteCommonCaps(CapsWriter& writer) {
    for (size_t i = 0; i < 5; ++i) writer.Put(8 + 4 * i, writer.Word(4 * i));
    writer.CopyList(72, kProfilesCaps);
    writer.CopyList(332, kLevelsCaps);
    // Applications number differently how pictures may be made up.
    constexpr std::array<uint32_t, 5> kStructures{0, 1, 3, 4, 2};
    writer.Put(28, writer.Word(kStructuresCaps));
    for (uint32_t i = 1; i <= writer.Word(kStructuresCaps); ++i) {
        const uint32_t structure = writer.Word(kStructuresCaps + 4 * i);
        writer.Put(28 + 4 * i, structure < kStructures.size() ? kStructures[structure] : 0);
    }
}

void WriteFullCaps(CapsWriter& writer) {
    WriteCommonCaps(writer);
    writer.CopyList(592, kMethodsCaps);
    writer.Put(660, 1 + writer.Flag(169));
    writer.PutLater(4, 664, {writer.Flag(kBFramesCaps)});
    writer.PutLater(5, 668, {writer.Word(kReferencesCaps), writer.Word(kReferencesCaps + 4)});
    writer.PutLater(6, 676, {writer.Flag(272)});
    writer.PutLater(8, 680, {writer.Flag(kWirelessCaps)});
    writer.PutLater(9, 684, {writer.Flag(274), writer.Flag(275)});
    writer.PutLater(15, 692, {writer.Flag(276)});
    writer.PutLater(16, 696, {writer.Flag(kRefreshCaps)});
}

void WriteLayerCaps(CapsWriter& writer) {
    WriteCommonCaps(writer);
    writer.CopyList(592, kLayerMethodsCaps);
    writer.Put(660, 1 + writer.Flag(185));
    writer.Put(664, writer.Flag(kBFramesCaps));
    writer.Put(668, writer.Word(kHighestLayerCaps));
    writer.Put(672, writer.Word(kHighestQualityCaps));
    writer.Put(676, writer.Word(180));
    writer.Put(680, writer.Flag(184));
    writer.PutLater(5, 684, {writer.Word(kLayerReferencesCaps), writer.Word(kLayerReferencesCaps + 4)});
    writer.PutLater(6, 692, {writer.Flag(288)});
}

LimitsQuery ReadLimitsQuery(ClientRecord record) {
    const auto given = [&](size_t flag, size_t value) -> std::optional<uint32_t> {
        if (record.Get(flag) != 1) return {};
        return record.Get(value);
    };
    LimitsQuery query{.mode = ModeOf(record.Get<ClientCodec>(8)),
                      .level = given(12, 40),
                      .width = given(16, 44),
                      .height = given(20, 48),
                      .references = given(24, 52),
                      .longTermCount = given(28, 56),
                      .layers = given(32, 60)};
    if (record.Get(36) == 1) query.bFrames = record.Get(64) == 1;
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
    std::vector<ClientCodec> codecs;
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
    const EncodeMode mode = ModeOf(in.Get<ClientCodec>(kFirstField));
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
        writer.Put(8, 1 + writer.Flag(0));
        writer.Put(12, writer.Word(4));
    }
    writer.Finish();
    return ClientStatus::Ok;
}

ClientStatus H264Handler::Query(ClientRecord in, ClientRecord out) const {
    enum QueryType : uint32_t {
        kThroughput = 1,
        kLimits = 2,
        kDisplays = 3,
        kNotices = 4,
        kEngineWords = 5,
    };
    out.Put(kRecordFlags, 0u);
    const ClientRecord answer = out.Follow(kFirstField), details = in.Follow(kSecondField);
    const uint32_t type = in.Get(kFirstField);
    if (!answer || ((type == kThroughput || type == kLimits) && !details)) {
        return ClientStatus::InvalidArgument;
    }
    const auto& config = device_.Get<Config>();
    switch (type) {
        case kThroughput: {
            const auto throughput = QueryThroughput(device_, {.usage = details.Get(12),
                                                              .mode = ModeOf(details.Get<ClientCodec>(8)),
                                                              .lowLatency = details.Get(16) != 0});
            if (throughput) answer.Put(8, *throughput);
            return throughput ? ClientStatus::Ok : ClientStatus::Failed;
        }
        case kLimits: {
            const auto limits = QueryLimits(device_, ReadLimitsQuery(details));
            if (!limits) return ClientStatus::Failed;
            answer.Put(8, std::array{limits->level, limits->highestLevel});
            answer.Put(16, std::array{limits->width, limits->height, limits->references,
                                      limits->longTermCount, limits->layers});
            answer.Put(56, uint32_t{limits->bFrames});
            return ClientStatus::Ok;
        }
        case kDisplays:
            answer.Put(8, config.blocksDisplays ? 2u : 1u);
            return ClientStatus::Ok;
        case kNotices:
            answer.Put(8, uint32_t{config.softwarePhase2});
            return ClientStatus::Ok;
        case kEngineWords: {
            constexpr EngineKind kEngine{4};
            std::array<uint32_t, 2> words{};
            const Status status =
                device_.GetEngineWriter(kEngine)->Context().QueryEngineWords(words[0], words[1]);
            answer.Put(8, words);
            return ClientStatusOf(status);
        }
        default:
            return ClientStatus::InvalidArgument;
    }
}

}  // namespace mmd::first
