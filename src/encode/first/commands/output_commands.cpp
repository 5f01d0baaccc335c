#include <algorithm>

#include "encode/first/commands/client_commands.h"
#include "encode/first/commands/h264_handler.h"
#include "mmd/display_encoder_records.h"
#include "services/bytes.h"

namespace mmd::first {

/// Whether the command waits until there is an output.
bool H264Handler::WaitsForOutputs(ClientRecord in) const {
    constexpr uint32_t kFirstWithWaiting = 9, kWaits = 1;  // version and flag
    return version_ >= kFirstWithWaiting && in.Get(kRecordFlags) & kWaits;
}

ClientStatus H264Handler::CountOutputs(SessionBase& session, bool waits, ClientRecord out) const {
    size_t count = 0;
    const Status status = session.QueryOutputs(count, {}, waits);
    out.Put(kFirstField, static_cast<uint32_t>(status == Status::Ok ? count : 0));
    return ClientStatusOf(status);
}

/// Lists as many outputs as the application has records for. `describesDisplays`: `EncodeDisplayOutput`s.
ClientStatus H264Handler::GetOutputs(Client& client, bool describesDisplays, ClientRecord in,
                                     ClientRecord out) {
    ClientRecord record = out.Follow(kSecondField);
    if (!record) return ClientStatus::InvalidArgument;
    // The application's number may be anything. More outputs than that are never pending.
    constexpr size_t kMost = 1024;
    outputs_.resize(std::min<size_t>(in.Get(kFirstField), kMost));
    const bool waits = !describesDisplays && WaitsForOutputs(in);
    size_t count = 0;
    const Status status =
        outputs_.empty() ? Status::Ok : client.session->QueryOutputs(count, outputs_, waits);
    out.Put(kFirstField, 0u);
    if (status != Status::Ok) return ClientStatusOf(status);
    outputs_.resize(count);
    for (const Output& output : outputs_) {
        const ClientStatus described = describesDisplays ? DescribeDisplayOutput(output, record)
                                                         : DescribeOutput(output, client.stream, record);
        if (described != ClientStatus::Ok) return described;
        const size_t step = describesDisplays ? sizeof(EncodeDisplayOutput) : record.Get(0);
        // The application's records say how long they are. With less, the next one would overwrite this one.
        const bool isLast = &output == &outputs_.back();
        if (!isLast && step < offsetof(EncodeH264Output, statistics)) return ClientStatus::InvalidArgument;
        record = record.At(step);
    }
    out.Put(kFirstField, static_cast<uint32_t>(count));
    CopyFeedback(in);
    return ClientStatus::Ok;
}

/// Fills an `EncodeH264Output`. `stream` is null for displays. Groups of fields are filled if the application
/// wants them and its version has them; `flags` returns which.
ClientStatus H264Handler::DescribeOutput(const Output& output, const Session* stream,
                                         ClientRecord record) const {
    const uint32_t wanted = record.Get(&EncodeH264Output::flags);
    const bool isReady = output.status == Output::kDone || output.status >= Output::kFirstClass;
    uint32_t flags = 0;
    record.Put(&EncodeH264Output::flags, flags);
    record.Put(&EncodeH264Output::number, output.frameId);
    record.Put(&EncodeH264Output::status, isReady                                 ? EncodeH264Output::kReady
                                          : output.status == Output::kNotExecuted ? EncodeH264Output::kLater
                                                                                  : EncodeH264Output::kLost);
    if (!isReady) return ClientStatus::Ok;
    record.Put(&EncodeH264Output::data, output.data.data());
    record.Put(&EncodeH264Output::bytes, static_cast<uint32_t>(output.data.size()));
    if (version_ >= 3 && stream && !stream->HasLayers()) {
        record.Put(&EncodeH264Output::statistics, output.statistics);
        flags |= EncodeH264Output::kHasStatistics;
    }
    if (version_ >= 4 && wanted & EncodeH264Output::kWantsPicture && stream) {
        using Picture = EncodeH264Output::Picture;
        flags |= EncodeH264Output::kWantsPicture;
        const ClientRecord picture = record.Follow(&EncodeH264Output::picture);
        const bool hasLongTerm = version_ >= 5 && stream->GetRequest().keepsLongTerm;
        const size_t needed = hasLongTerm ? sizeof(Picture) : offsetof(Picture, longTermMask);
        if (!picture || picture.Get(&Picture::size) < needed) return ClientStatus::InvalidArgument;
        picture.Put(&Picture::type, output.pictureType - 1);  // applications count from 0 on
        // Other streams have no mask, but `kHasMask` stays as the application has set it.
        uint32_t pictureFlags = (picture.Get(&Picture::pictureFlags) & Picture::kHasMask) | output.flags;
        if (hasLongTerm) {
            pictureFlags = output.flags | (output.longTermMask ? Picture::kHasMask : 0u);
            if (output.longTermMask) picture.Put(&Picture::longTermMask, *output.longTermMask);
            picture.Put(&Picture::longTermIndex, output.longTermIndex);
            constexpr uint32_t kHasLongTerm = 1;  // the two fields above are valid
            picture.Put(&Picture::flags, picture.Get(&Picture::flags) | kHasLongTerm);
        }
        picture.Put(&Picture::pictureFlags, pictureFlags);
    }
    if (version_ >= 8 && wanted & EncodeH264Output::kWantsRegion) {
        using Region = EncodeH264Output::Region;
        flags |= EncodeH264Output::kWantsRegion;
        const ClientRecord region = record.Follow(&EncodeH264Output::region);
        if (!region || region.Get(&Region::size) < sizeof(Region)) return ClientStatus::InvalidArgument;
        region.Put(&Region::data, output.secondRegion.data());
        region.Put(&Region::bytes, static_cast<uint32_t>(output.secondRegion.size()));
    }
    record.Put(&EncodeH264Output::flags, flags);
    return ClientStatus::Ok;
}

/// Fills an `EncodeDisplayOutput` in the same way.
ClientStatus H264Handler::DescribeDisplayOutput(const Output& output, ClientRecord record) const {
    using Record = EncodeDisplayOutput;
    const uint32_t wanted = record.Get(&Record::flags);
    record.Put(&Record::number, output.frameId);
    const bool isReady = output.status == Output::kDone;
    record.Put(&Record::status, isReady ? EncodeH264Output::kReady : EncodeH264Output::kLost);
    uint32_t flags = 0;
    record.Put(&Record::flags, flags);
    if (!isReady) return ClientStatus::Ok;
    record.Put(&Record::type, output.type);
    record.Put(&Record::data, output.data.data());
    record.Put(&Record::bytes, static_cast<uint32_t>(output.data.size()));
    record.Put(&Record::word, output.display.word);
    // Four pointers to further records, which the application can set: picture, and three of statistics.
    struct Detail {
        uint32_t version;   // first interface version with the record
        size_t leastBytes;  // smallest size that is accepted; 0: not checked
    };
    using TwoWords = Record::Details<2>;
    constexpr std::array<Detail, 4> kDetails{{{3, sizeof(TwoWords)}, {4, sizeof(TwoWords)}, {4, 0}, {4, 0}}};
    constexpr size_t kWords = offsetof(TwoWords, words);  // in all four
    constexpr size_t kSecondWord = kWords + sizeof(uint32_t);
    for (uint32_t i = 0; i < kDetails.size(); ++i) {
        if (!(wanted >> i & 1) || version_ < kDetails[i].version) continue;
        const ClientRecord detail = record.Follow(offsetof(Record, picture) + sizeof(void*) * i);
        if (!detail || detail.Get(0) < kDetails[i].leastBytes) return ClientStatus::InvalidArgument;
        const auto& statistics = output.display.statistics;
        switch (i) {
            case 0: {
                constexpr uint32_t kB = 4;
                // The application's numbers by `Output::pictureType`.
                constexpr std::array<uint32_t, 6> kTypes{0, 0, 1, 2, 0, 3};
                if (output.pictureType == kB) return ClientStatus::Failed;  // no display has them
                if (output.pictureType != 0) detail.Put(kWords, kTypes[output.pictureType]);
                detail.Put(kSecondWord, output.flags);
                break;
            }
            case 1: detail.Put(kWords, std::array{statistics[0], output.display.statisticsFlags}); break;
            case 2: detail.CopyFrom(std::as_bytes(std::span(statistics).subspan(1, 4)), kWords); break;
            default: detail.CopyFrom(std::as_bytes(std::span(statistics).subspan(5, 5)), kWords); break;
        }
        if (i < 2) flags |= 1u << i;  // the last two have no flag to return
    }
    record.Put(kRecordFlags, flags);
    return ClientStatus::Ok;
}

/// Copies the engine's reports for tools that know the key: each value is combined with it by XOR.
void H264Handler::CopyFeedback(ClientRecord in) {
    constexpr uint32_t kCopyItem = 1, kCopyItemBytes = 24, kKeyStep = 0x9E3779B9;
    // Offsets in the item: whether it was filled, how many outputs the command expects, how many were copied,
    // and the address for the copies.
    constexpr size_t kIsFilled = 0, kExpected = 4, kCopied = 8, kTarget = 16;
    const ClientRecord item = FindTaggedBlock(in.Follow(kSecondField), kCopyItem, kCopyItemBytes);
    if (!item) return;
    item.Put(kIsFilled, 0u);
    const ClientRecord to = item.Follow(kTarget);
    if (item.Get(kExpected) != in.Get(kFirstField) || outputs_.empty() || outputs_[0].feedback.empty() || !to)
        return;
    size_t at = 0;
    for (const Output& output : outputs_) {
        for (size_t i = 0; i + 4 <= output.feedback.size(); i += 4, at += 4) {
            to.Put(at, At<uint32_t>(output.feedback, i) ^ outputKey_);
            outputKey_ += kKeyStep;
        }
    }
    item.Put(kCopied, static_cast<uint32_t>(outputs_.size()));
    item.Put(kIsFilled, 1u);
}

}  // namespace mmd::first
