#include <algorithm>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/h264_extension.h"
#include "services/bytes.h"

namespace mmd {

bool QorH264Extension::WaitsForOutputs(ClientRecord in) const {
    constexpr uint32_t kFirstWithWaiting = 9;
    return version_ >= kFirstWithWaiting && in.Get(kRecordFlags) & 1;
}

ClientStatus QorH264Extension::CountOutputs(QorSessionBase& session, bool waits, ClientRecord out) const {
    size_t count = 0;
    const Status status = session.QueryOutputs(count, {}, waits);
    out.Put(kFirstField, static_cast<uint32_t>(status == Status::Ok ? count : 0));
    return ClientStatusOf(status);
}

ClientStatus QorH264Extension::GetOutputs(Client& client, bool describesDisplays, ClientRecord in,
                                          ClientRecord out) {
    ClientRecord record = out.Follow(kSecondField);
    if (!record) return ClientStatus::InvalidArgument;
    // There are never more than the engine has records.
    constexpr size_t kMost = 1024, kDisplayRecordBytes = 80;
    outputs_.resize(std::min<size_t>(in.Get(kFirstField), kMost));
    const bool waits = !describesDisplays && WaitsForOutputs(in);
    size_t count = 0;
    const Status status =
        outputs_.empty() ? Status::Ok : client.session->QueryOutputs(count, outputs_, waits);
    out.Put(kFirstField, 0u);
    if (status != Status::Ok) return ClientStatusOf(status);
    outputs_.resize(count);
    for (const QorOutput& output : outputs_) {
        const ClientStatus described = describesDisplays ? DescribeDisplayOutput(output, record)
                                                         : DescribeOutput(output, client.stream, record);
        if (described != ClientStatus::Ok) return described;
        record = record.At(describesDisplays ? kDisplayRecordBytes : record.Get(0));
    }
    out.Put(kFirstField, static_cast<uint32_t>(count));
    CopyFeedback(in);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeOutput(const QorOutput& output, const QorSession* stream,
                                              ClientRecord record) const {
    const uint32_t wanted = record.Get(kRecordFlags);
    const bool isReady = output.status == QorOutput::kDone || output.status >= QorOutput::kFirstClass;
    uint32_t flags = 0;
    record.Put(kRecordFlags, flags);
    record.Put(8, output.frameId);
    record.Put(12, isReady ? 1u : output.status == QorOutput::kNotExecuted ? 3u : 2u);
    if (!isReady) return ClientStatus::Ok;
    record.Put(16, output.data.data());
    record.Put(24, static_cast<uint32_t>(output.data.size()));
    if (version_ >= 3 && stream && !stream->HasLayers()) {
        record.Put(28, output.statistics);
        flags |= 1;
    }
    if (version_ >= 4 && wanted & 2 && stream) {
        flags |= 2;
        const ClientRecord picture = record.Follow(40);
        const size_t needed = version_ >= 5 && stream->GetRequest().keepsLongTerm ? 24 : 16;
        if (!picture || picture.Get(0) < needed) return ClientStatus::InvalidArgument;
        picture.Put(8, output.pictureType - 1);
        uint32_t pictureFlags = (picture.Get(12) & 8) | output.flags;
        if (needed == 24) {
            pictureFlags = output.flags | uint32_t{output.longTermMask.has_value()} << 3;
            if (output.longTermMask) picture.Put(16, *output.longTermMask);
            picture.Put(20, uint32_t{output.longTermIndex});
            picture.Put(kRecordFlags, picture.Get(kRecordFlags) | 1);
        }
        picture.Put(12, pictureFlags);
    }
    if (version_ >= 8 && wanted & 4) {
        flags |= 4;
        const ClientRecord region = record.Follow(48);
        if (!region || region.Get(0) < 24) return ClientStatus::InvalidArgument;
        region.Put(8, output.secondRegion.data());
        region.Put(16, static_cast<uint32_t>(output.secondRegion.size()));
    }
    record.Put(kRecordFlags, flags);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeDisplayOutput(const QorOutput& output, ClientRecord record) const {
    const uint32_t wanted = record.Get(kRecordFlags);
    record.Put(8, output.frameId);
    const bool isReady = output.status == QorOutput::kDone;
    record.Put(12, isReady ? 1u : 2u);
    uint32_t flags = 0;
    record.Put(kRecordFlags, flags);
    if (!isReady) return ClientStatus::Ok;
    record.Put(16, output.type);
    record.Put(24, output.data.data());
    record.Put(32, static_cast<uint32_t>(output.data.size()));
    record.Put(40, output.display.word);
    // Four records of their own, each with its place, its size and the version that brought it.
    struct Detail {
        uint32_t version;
        size_t leastBytes;
    };
    constexpr std::array<Detail, 4> kDetails{{{3, 16}, {4, 16}, {4, 0}, {4, 0}}};
    for (uint32_t i = 0; i < kDetails.size(); ++i) {
        if (!(wanted >> i & 1) || version_ < kDetails[i].version) continue;
        const ClientRecord detail = record.Follow(48 + 8 * i);
        if (!detail || detail.Get(0) < kDetails[i].leastBytes) return ClientStatus::InvalidArgument;
        const auto& statistics = output.display.statistics;
        switch (i) {
            case 0: {
                constexpr uint32_t kB = 4;
                constexpr std::array<uint32_t, 6> kTypes{0, 0, 1, 2, 0, 3};
                if (output.pictureType == kB) return ClientStatus::Failed;  // no display has them
                if (output.pictureType != 0) detail.Put(8, kTypes[output.pictureType]);
                detail.Put(12, output.flags);
                break;
            }
            case 1:
                detail.Put(8, std::array{statistics[0], output.display.statisticsFlags});
                break;
            case 2:
                detail.Put(8, std::array{statistics[1], statistics[2], statistics[3], statistics[4]});
                break;
            default:
                detail.Put(
                    8, std::array{statistics[5], statistics[6], statistics[7], statistics[8], statistics[9]});
                break;
        }
        if (i < 2) flags |= 1u << i;
    }
    record.Put(kRecordFlags, flags);
    return ClientStatus::Ok;
}

/// For tools that know the key: the engine's own records, each word changed by it.
void QorH264Extension::CopyFeedback(ClientRecord in) {
    constexpr uint32_t kCopyItem = 1, kCopyItemBytes = 24, kKeyStep = 0x9E3779B9;
    const ClientRecord item = FindTaggedBlock(in.Follow(kSecondField), kCopyItem, kCopyItemBytes);
    if (!item) return;
    item.Put(0, 0u);
    const ClientRecord to = item.Follow(16);
    if (item.Get(4) != in.Get(kFirstField) || outputs_.empty() || outputs_[0].feedback.empty() || !to) return;
    size_t at = 0;
    for (const QorOutput& output : outputs_) {
        for (size_t i = 0; i + 4 <= output.feedback.size(); i += 4, at += 4) {
            to.Put(at, At<uint32_t>(output.feedback, i) ^ outputKey_);
            outputKey_ += kKeyStep;
        }
    }
    item.Put(8, static_cast<uint32_t>(outputs_.size()));
    item.Put(0, 1u);
}

}  // namespace mmd
