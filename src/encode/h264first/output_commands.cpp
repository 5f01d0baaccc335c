#include <algorithm>
#include <optional>

#include "encode/h264first/client_commands.h"
#include "encode/h264first/h264_extension.h"
#include "services/bytes.h"

namespace mmd {

ClientStatus QorH264Extension::GetOutputs(Client& client, ClientRecord in, ClientRecord out) {
    ClientRecord record = out.Follow(kSecondField);
    if (!record) return ClientStatus::InvalidArgument;
    // There are never more than the engine has records.
    constexpr size_t kMost = 1024;
    outputs_.resize(std::min<size_t>(in.Get(kFirstField), kMost));
    constexpr uint32_t kFirstWithWaiting = 9;
    size_t count = 0;
    const bool waits = version_ >= kFirstWithWaiting && in.Get(kRecordFlags) & 1;
    const Status status =
        outputs_.empty() ? Status::Ok : client.session->QueryOutputs(count, outputs_, waits);
    out.Put(kFirstField, 0u);
    if (status != Status::Ok) return ClientStatusOf(status);
    outputs_.resize(count);
    feedback_.clear();
    for (const QorOutput& output : outputs_) {
        const ClientStatus described = DescribeOutput(output, *client.session, record);
        if (described != ClientStatus::Ok) return described;
        record = record.At(record.Get(0));
        feedback_.push_back(output.feedback);
    }
    out.Put(kFirstField, static_cast<uint32_t>(count));
    CopyFeedback(in);
    return ClientStatus::Ok;
}

ClientStatus QorH264Extension::DescribeOutput(const QorOutput& output, const QorSession& session,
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
    if (version_ >= 3 && !session.HasLayers()) {
        record.Put(28, output.statistics);
        flags |= 1;
    }
    if (version_ >= 4 && wanted & 2) {
        flags |= 2;
        const ClientRecord picture = record.Follow(40);
        const size_t needed = version_ >= 5 && session.GetRequest().keepsLongTerm ? 24 : 16;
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

/// For tools that know the key: the engine's own records, each word changed by it.
void QorH264Extension::CopyFeedback(ClientRecord in) {
    constexpr uint32_t kCopyItem = 1, kKeyStep = 0x9E3779B9;
    const ClientRecord item = FindTaggedBlock(in.Follow(kSecondField), kCopyItem);
    if (!item) return;
    item.Put(0, 0u);
    const ClientRecord to = item.Follow(16);
    if (item.Get(4) != in.Get(kFirstField) || feedback_.empty() || feedback_[0].empty() || !to) return;
    size_t at = 0;
    for (const std::span<const std::byte> copied : feedback_) {
        for (size_t i = 0; i + 4 <= copied.size(); i += 4, at += 4) {
            to.Put(at, At<uint32_t>(copied, i) ^ outputKey_);
            outputKey_ += kKeyStep;
        }
    }
    item.Put(8, static_cast<uint32_t>(feedback_.size()));
    item.Put(0, 1u);
}

}  // namespace mmd
