#include "encode/newer/engine/encode_rings.h"

#include <algorithm>
#include <cstring>

#include "encode/framework/shared_ring.h"

namespace mmd {
namespace {

using packet::ReportedPiece;
using packet::ReportIndices;

constexpr uint32_t kRingHeaderBytes = sizeof(ReportIndices);

/// Creates a buffer that stays locked for the CPU. Returns its CPU address, or null after a failure.
std::byte* CreateShared(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                        const SurfaceRequest& request) {
    if (CreateEngineBuffer(device, buffer, bytes, request) != Status::Ok) return nullptr;
    return buffer->Lock(/*flags=*/0) == Status::Ok ? buffer->MainPlane()->cpuAddress : nullptr;
}

}  // namespace

/// Creates the ring of reports, whose memory begins with its two indices, and the ring of coded data.
Status EncodeRings::Create(GpuDevice& device, const Sizes& sizes, const EngineMemory& memory) {
    sizes_ = sizes;
    const uint64_t outputBytes = uint64_t{sizes.pictureBytes} * sizes.pictures;
    const uint64_t feedbackBytes = uint64_t{sizes.records} * sizes.recordBytes + kRingHeaderBytes;
    // A picture's reports have to fit, and one place always stays free, as a full ring would look empty.
    if (sizes.recordsPerPicture >= sizes.records || outputBytes > UINT32_MAX) return Status::Failed;
    reports_ = CreateShared(device, feedback_, feedbackBytes, memory.feedback);
    if (!reports_) return Status::Failed;
    std::memset(reports_, 0, kRingHeaderBytes);
    pictures_ = CreateShared(device, output_, outputBytes, memory.output);
    return pictures_ ? Status::Ok : Status::Failed;
}

/// An index at the start of the ring of reports: `read` is the library's, `written` the engine's.
std::atomic_ref<uint32_t> EncodeRings::Index(uint32_t ReportIndices::*index) const {
    return std::atomic_ref(reinterpret_cast<ReportIndices*>(reports_)->*index);
}

/// The oldest report that hasn't been taken. Empty if there is none.
std::optional<FeedbackRecord> EncodeRings::Peek() const {
    const uint32_t read = Index(&ReportIndices::read).load(std::memory_order_relaxed) % sizes_.records;
    if (read == Index(&ReportIndices::written).load(std::memory_order_acquire) % sizes_.records) return {};
    FeedbackRecord record;
    const size_t bytes = std::min<size_t>(sizes_.recordBytes, sizeof record.words);
    std::memcpy(record.words.data(), reports_ + kRingHeaderBytes + size_t{read} * sizes_.recordBytes, bytes);
    return record;
}

/// Frees the oldest report, so that the engine can write another one there.
void EncodeRings::Take() {
    const uint32_t read = Index(&ReportIndices::read).load(std::memory_order_relaxed) % sizes_.records;
    // Note the reported task before the report leaves the ring: `IsReported`, which another thread may call,
    // looks for either.
    if (Load(read, &ReportedPiece::isLast) == 1) lastReported_ = Load(read, &ReportedPiece::task);
    Index(&ReportIndices::read).store((read + 1) % sizes_.records, std::memory_order_release);
}

/// Reads a field of the report with that index in the ring. The engine may be about to overwrite the report.
uint32_t EncodeRings::Load(uint32_t index, uint32_t ReportedPiece::*field) const {
    std::byte* const report = reports_ + kRingHeaderBytes + size_t{index} * sizes_.recordBytes;
    return std::atomic_ref(reinterpret_cast<ReportedPiece*>(report)->*field).load(std::memory_order_acquire);
}

/// Whether the engine has written the last report about a task.
bool EncodeRings::IsReported(uint32_t task) const {
    // Look for the last report about this task, or for any about a later one: the engine works in order, so
    // this task is done then, too. If the engine overwrites a report while this reads it, the answer is still
    // right, as the new report is about a later task.
    const uint32_t written = Index(&ReportIndices::written).load(std::memory_order_acquire) % sizes_.records;
    uint32_t index = Index(&ReportIndices::read).load(std::memory_order_acquire) % sizes_.records;
    for (; index != written; index = (index + 1) % sizes_.records) {
        const auto tasksLater = static_cast<int32_t>(Load(index, &ReportedPiece::task) - task);
        if (tasksLater > 0 || (tasksLater == 0 && Load(index, &ReportedPiece::isLast) == 1)) return true;
    }
    return static_cast<int32_t>(lastReported_ - task) >= 0;
}

std::span<std::byte> EncodeRings::Piece(uint32_t offset, uint32_t bytes,
                                        std::vector<std::byte>& joined) const {
    if (offset >= OutputBytes() || bytes > sizes_.pictureBytes) return {};
    return ReadRing({pictures_, OutputBytes()}, offset, bytes, joined);
}

}  // namespace mmd
