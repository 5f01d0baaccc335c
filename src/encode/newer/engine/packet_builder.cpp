#include "encode/newer/engine/packet_builder.h"

#include <algorithm>

#include "gpu/hw_surface.h"
#include "services/bytes.h"

namespace mmd {

std::span<uint32_t> PacketBuilder::Append(uint32_t type, size_t bytes) {
    const size_t count = DivideUp(bytes, sizeof(uint32_t));
    if (used_ + count > words_.size()) {
        Refuse(Status::OutOfMemory);
        return {};
    }
    const std::span packet = std::span(words_).subspan(used_, count);
    std::ranges::fill(packet, 0);
    packet[0] = static_cast<uint32_t>(count * sizeof(uint32_t));
    packet[1] = type;
    used_ += count;
    return packet.subspan(kHeaderWords);
}

void PacketBuilder::Write(Packet packet, std::span<const PacketField> fields) {
    const auto [type, bytes] = dialect_.FormOf(packet);
    if (bytes == 0) return;
    const std::span payload = Append(type, bytes);
    const size_t begin = used_ - payload.size();
    size_t place = 0;
    for (const PacketField& field : fields) {
        const size_t end = place + field.Words();
        if (end > payload.size()) break;
        if (!field.Plane()) {
            payload[place] = field.Word();
        } else if (addressCount_ < addresses_.size()) {
            users_[addressCount_] = packet;
            addresses_[addressCount_++] = {.plane = field.Plane(),
                                           .dword = static_cast<uint32_t>(begin + place)};
        } else {
            Refuse(Status::OutOfMemory);
        }
        place = end;
    }
}

void PacketBuilder::TakeBack(Packet packet) {
    const uint32_t type = dialect_.FormOf(packet).type;
    for (size_t at = 0; at < used_; at += words_[at] / sizeof(uint32_t)) {
        const std::span whole = std::span(words_).subspan(at, words_[at] / sizeof(uint32_t));
        if (whole[1] == type) std::ranges::fill(whole.subspan(kHeaderWords), 0);
    }
    size_t kept = 0;
    for (size_t i = 0; i < addressCount_; ++i) {
        if (users_[i] == packet) continue;
        users_[kept] = users_[i];
        addresses_[kept++] = addresses_[i];
    }
    addressCount_ = kept;
}

void PacketBuilder::Begin(const TaskBegin& begin) {
    status_ = Status::Ok;
    used_ = addressCount_ = 0;
    isSubmission_ = begin.isSubmission && dialect_.FormOf(Packet::Submission).bytes != 0;
    if (isSubmission_) Write(Packet::Submission, {2});
    switch (dialect_.Engine()) {
        case PacketEngine::Decode:
            Write(Packet::Session, {0, dialect_.Version(), begin.sessionBuffer});
            break;
        case PacketEngine::Interface106:
            Write(Packet::Session, {begin.streamId, 0, begin.sessionBuffer});
            break;
        default:
            Write(Packet::Session, {dialect_.Version(), begin.sessionBuffer, 1});
    }
    task_ = used_;
    Write(Packet::Task, {0, begin.task, begin.records});
}

Status PacketBuilder::Finish() {
    if (status_ != Status::Ok) return status_;
    constexpr size_t kSubmissionLength = 3, kTaskLength = 2;
    if (isSubmission_) words_[kSubmissionLength] = static_cast<uint32_t>(used_ * sizeof(uint32_t));
    words_[task_ + kTaskLength] = static_cast<uint32_t>((used_ - task_) * sizeof(uint32_t));
    return Status::Ok;
}

void PacketBuilder::WriteHeaderUnit(HeaderUnit unit, std::span<const std::byte> bytes) {
    const std::optional<uint32_t> code = dialect_.CodeOf(unit);
    if (!code) return Refuse();
    const auto [type, size] = dialect_.FormOf(Packet::HeaderUnit);
    const std::span payload = Append(type, size + bytes.size());
    if (payload.empty()) return;
    payload[0] = *code;
    payload[1] = static_cast<uint32_t>(bytes.size());
    // The first byte is the highest of its word.
    for (size_t i = 0; i < bytes.size(); ++i)
        payload[2 + i / 4] |= std::to_integer<uint32_t>(bytes[i]) << (24 - i % 4 * 8);
}

void PacketBuilder::WriteSliceHeader(const SliceTemplate& header) {
    const auto [type, bytes] = dialect_.FormOf(Packet::SliceHeader);
    const std::span payload = Append(type, bytes);
    if (payload.empty()) return;
    std::ranges::copy(header.words, payload.begin());
    size_t place = header.words.size();
    for (const auto& [what, bits] : header.steps) {
        if (what == SliceStep::End) break;
        const std::optional<uint32_t> code = dialect_.CodeOf(what);
        if (!code) return Refuse();
        payload[place] = *code;
        payload[place + 1] = bits;
        place += 2;
    }
}

void PacketBuilder::ListAllocations(std::vector<MemoryUse>& read, std::vector<MemoryUse>& written) const {
    std::optional<MemoryUse> feedback;
    for (size_t i = 0; i < addressCount_; ++i) {
        const HwSurface* const plane = addresses_[i].plane;
        const MemoryUse whole{.plane = plane, .bytes = plane->GetSizeBytes()};
        switch (users_[i]) {
            case Packet::Session:
            case Packet::ReferencePool:
                break;
            case Packet::FeedbackRing:
                feedback = whole;
                break;
            case Packet::OutputRing:
            case Packet::WrittenPicture:
            case Packet::WrittenBuffer:
                written.push_back(whole);
                break;
            case Packet::AnalysisOutput: {
                const bool isOutput = i == 0 || users_[i - 1] != Packet::AnalysisOutput;
                (isOutput ? written : read).push_back(whole);
                break;
            }
            default:
                read.push_back(whole);
        }
    }
    if (!feedback) return;
    // The engine writes the reports, and how far it got; the other index is the library's.
    constexpr uint32_t kIndexBytes = 4, kHeaderBytes = 8;
    read.push_back(*feedback);
    written.push_back({feedback->plane, kHeaderBytes, feedback->bytes - kHeaderBytes});
    written.push_back({feedback->plane, kIndexBytes, kIndexBytes});
}

}  // namespace mmd
