#include "encode/newer/engine/packet_builder.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "gpu/hw_surface.h"
#include "services/bytes.h"

namespace mmd {

/// Appends a packet of `bytes`, header included. Returns its payload, which is all 0, or an empty one if the
/// task gets too long.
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

/// Appends a packet with the engine's type and size for it. If that is too short for `words`, the last ones
/// are left out, as the engine doesn't know them. Appends nothing if the engine has no such packet.
std::span<uint32_t> PacketBuilder::WriteWords(Packet packet, std::span<const uint32_t> words) {
    const auto [type, bytes] = dialect_.FormOf(packet);
    if (bytes == 0) return {};
    const std::span payload = Append(type, bytes);
    std::ranges::copy(words.first(std::min(words.size(), payload.size())), payload.begin());
    return payload;
}

/// Has the submitter write the address of `plane` into the payload, from `word` on. Does nothing without a
/// plane, or if the engine's packet ends before that.
void PacketBuilder::PutAddress(Packet packet, std::span<const uint32_t> payload, size_t word,
                               const HwSurface* plane) {
    constexpr size_t kAddressWords = 2;
    if (!plane || word + kAddressWords > payload.size()) return;
    if (addressCount_ == addresses_.size()) return Refuse(Status::OutOfMemory);
    users_[addressCount_] = packet;
    const auto begin = static_cast<uint32_t>(payload.data() - words_.data());
    addresses_[addressCount_++] = {.plane = plane, .dword = begin + static_cast<uint32_t>(word)};
}

/// Overwrites the payload of a packet with 0, so that the engine doesn't use the surface that it was for.
void PacketBuilder::DisablePacket(Packet packet) {
    const uint32_t type = dialect_.FormOf(packet).type;
    for (size_t at = 0; at < used_; at += words_[at] / sizeof(uint32_t)) {
        const std::span whole = std::span(words_).subspan(at, words_[at] / sizeof(uint32_t));
        if (whole[1] == type) std::ranges::fill(whole.subspan(kHeaderWords), 0);
    }
    // Drop the packet's addresses as well, or the submitter would still write them.
    size_t kept = 0;
    for (size_t i = 0; i < addressCount_; ++i) {
        if (users_[i] == packet) continue;
        users_[kept] = users_[i];
        addresses_[kept++] = addresses_[i];
    }
    addressCount_ = kept;
}

/// Writes the packets that each task begins with: `Submission` for engines that have it, `Session` and
/// `Task`.
void PacketBuilder::Begin(const TaskBegin& begin) {
    status_ = Status::Ok;
    used_ = addressCount_ = 0;
    hasSubmissionPacket_ = begin.hasSubmissionPacket && dialect_.FormOf(Packet::Submission).bytes != 0;
    if (hasSubmissionPacket_) Write(Packet::Submission, packet::Submission{});
    if (dialect_.IsDecodeEngine()) {
        // Only through interface 106 does the decode engine get a stream id.
        const packet::DecodeSession session{.stream = dialect_.IsInterface106() ? begin.streamId : 0,
                                            .version = dialect_.Version()};
        Write(Packet::Session, session, {{&packet::DecodeSession::buffer, begin.sessionBuffer}});
    } else {
        Write(Packet::Session, packet::Session{.version = dialect_.Version()},
              {{&packet::Session::buffer, begin.sessionBuffer}});
    }
    task_ = used_;
    Write(Packet::Task, packet::Task{.number = begin.task, .reports = begin.records});
}

/// Writes the lengths of the submission and the task, which are only known at the end.
Status PacketBuilder::Finish() {
    if (status_ != Status::Ok) return status_;
    constexpr size_t kSubmissionLength =
        kHeaderWords + offsetof(packet::Submission, bytes) / sizeof(uint32_t);
    constexpr size_t kTaskLength = kHeaderWords + offsetof(packet::Task, bytes) / sizeof(uint32_t);
    if (hasSubmissionPacket_) words_[kSubmissionLength] = static_cast<uint32_t>(used_ * sizeof(uint32_t));
    words_[task_ + kTaskLength] = static_cast<uint32_t>((used_ - task_) * sizeof(uint32_t));
    return Status::Ok;
}

/// Appends the packet with a NAL unit: the engine's code for its kind, its length, and its bytes.
void PacketBuilder::WriteHeaderUnit(HeaderUnit unit, std::span<const std::byte> bytes) {
    const std::optional<uint32_t> code = dialect_.CodeOf(unit);
    if (!code) return Refuse();
    const auto [type, size] = dialect_.FormOf(Packet::HeaderUnit);
    const std::span payload = Append(type, size + bytes.size());
    if (payload.empty()) return;
    const packet::HeaderUnit head{.kind = *code, .bytes = static_cast<uint32_t>(bytes.size())};
    std::memcpy(payload.data(), &head, sizeof head);
    // Four bytes to a word, the first one in the highest bits.
    const std::span packed = payload.subspan(sizeof head / sizeof(uint32_t));
    for (size_t i = 0; i < bytes.size(); ++i)
        packed[i / 4] |= std::to_integer<uint32_t>(bytes[i]) << (24 - i % 4 * 8);
}

/// Appends the packet with the template of the slice headers. Refuses the task if the engine lacks a step of
/// it.
void PacketBuilder::WriteSliceHeader(const SliceTemplate& header) {
    packet::SliceHeader record{.words = header.words};
    for (size_t i = 0; i < header.steps.size() && header.steps[i].what != SliceStep::End; ++i) {
        const std::optional<uint32_t> code = dialect_.CodeOf(header.steps[i].what);
        if (!code) return Refuse();
        record.steps[i] = {.code = *code, .bits = header.steps[i].bits};
    }
    Write(Packet::SliceHeader, record);
}

/// Sorts the memory that the packets reference by whether the engine reads or writes it.
void PacketBuilder::ListAllocations(std::vector<MemoryUse>& read, std::vector<MemoryUse>& written) const {
    std::optional<MemoryUse> feedback;
    for (size_t i = 0; i < addressCount_; ++i) {
        const HwSurface* const plane = addresses_[i].plane;
        const MemoryUse whole{.plane = plane, .bytes = plane->GetSizeBytes()};
        switch (users_[i]) {
            case Packet::Session:
            case Packet::ReferencePool: break;  // only the engine itself uses this memory
            case Packet::FeedbackRing: feedback = whole; break;
            case Packet::OutputRing:
            case Packet::WrittenPicture:
            case Packet::WrittenBuffer: written.push_back(whole); break;
            case Packet::AnalysisOutput: {
                // The packet's first address is that of the results, the others belong to a picture.
                const bool isOutput = i == 0 || users_[i - 1] != Packet::AnalysisOutput;
                (isOutput ? written : read).push_back(whole);
                break;
            }
            default: read.push_back(whole);
        }
    }
    if (!feedback) return;
    // The ring begins with two indices: the engine reads the library's, and writes its own and the reports.
    constexpr uint32_t kHeaderBytes = sizeof(packet::ReportIndices);
    read.push_back(*feedback);
    written.push_back({feedback->plane, kHeaderBytes, feedback->bytes - kHeaderBytes});
    written.push_back({feedback->plane, offsetof(packet::ReportIndices, written), sizeof(uint32_t)});
}

}  // namespace mmd
