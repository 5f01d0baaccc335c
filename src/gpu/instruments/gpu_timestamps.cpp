#include "gpu/instruments/gpu_timestamps.h"

#include "gpu/packet_writer.h"
#include "module/adapter_info.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// Marks a time that the GPU hasn't written yet.
constexpr uint64_t kNotWritten = 0xFEEDBEEFDEADD0D0;

/// The GPU writes these words while the CPU reads them.
uint64_t Read(uint64_t& word) { return std::atomic_ref(word).load(std::memory_order_acquire); }
void Clear(uint64_t& word) { std::atomic_ref(word).store(kNotWritten, std::memory_order_release); }

}  // namespace

double GpuTicksToSeconds(const AdapterInfo& info, uint64_t ticks) {
    const uint32_t frequency = info.Hardware().clockFrequency;
    return frequency != 0 ? static_cast<double>(ticks) / frequency : 0;
}

/// The surface stays locked, so that the CPU can always read the times.
std::unique_ptr<GpuTimestamps> GpuTimestamps::Create(GpuDevice& device) {
    constexpr uint32_t kWidth = 4096, kHeight = 33;  // bytes: the entries take 32 rows
    static_assert(kWidth * kHeight >= kCapacity * sizeof(Entry));
    std::unique_ptr<GpuTimestamps> ring(new GpuTimestamps);
    OwnedSurface& surface = ring->surface_;
    if (CreateSurface(device, surface, kWidth, kHeight, SurfaceFormat::X8, kReadByCpu) != Status::Ok ||
        surface->Lock(0) != Status::Ok)
        return nullptr;
    ring->entries_ = {reinterpret_cast<Entry*>(surface->MainPlane()->cpuAddress), kCapacity};
    return ring;
}

/// Has the GPU write its clock to `word` of the next batch's entry. Returns false if the stream is full.
bool GpuTimestamps::WriteStamp(PacketWriter& writer, uint64_t Entry::*word) {
    constexpr size_t kPacket = 8;  // dwords of its longest form
    if (!writer.EnsureRoom(kPacket)) return false;
    Entry& entry = EntryOf(newest_ + 1);
    Clear(entry.*word);
    const auto index = static_cast<uint32_t>(&(entry.*word) - &entries_.front().begin);
    writer.WriteTimestamp(*surface_, index);
    return writer.Context().HasRoomFor(0);
}

void GpuTimestamps::Begin(PacketWriter& writer) {
    hasBegun_ = WriteStamp(writer, &Entry::begin) || hasBegun_;
}

/// Completes the batch, so that its times can be asked for. Returns false if the stream is full.
bool GpuTimestamps::End(PacketWriter& writer) {
    if (!hasBegun_) Clear(EntryOf(newest_ + 1).begin);  // the entry still has the time of an older batch
    // If the end isn't in the stream, the batch doesn't count yet, or threads would wait for it in vain.
    if (!WriteStamp(writer, &Entry::end)) return false;
    hasBegun_ = false;
    newest_.fetch_add(1, std::memory_order_release);
    return true;
}

/// Whether the ring still has a batch's times. The oldest entry is already in use for the next batch.
bool GpuTimestamps::IsInRing(uint64_t batch) const {
    const uint64_t newest = Newest();
    return batch != 0 && batch <= newest && newest - batch < kCapacity - 1;
}

bool GpuTimestamps::IsDone(uint64_t batch) const {
    return !IsInRing(batch) || Read(EntryOf(batch).end) != kNotWritten;
}

uint64_t GpuTimestamps::NewestDone() const {
    uint64_t batch = Newest();
    while (batch != 0 && !IsDone(batch)) --batch;
    return batch;
}

bool GpuTimestamps::WaitUntilDone(uint64_t batch, platform::ms limit) const {
    return platform::WaitUntil([&] { return IsDone(batch); }, limit, platform::ms{0});
}

/// A batch may leave the ring while its times are read, so this is checked again.
std::optional<GpuTimestamps::Times> GpuTimestamps::Find(uint64_t batch) const {
    if (!IsInRing(batch)) return {};
    Entry& entry = EntryOf(batch);
    const Times times{Read(entry.begin), Read(entry.end)};
    if (times.end == kNotWritten || !IsInRing(batch)) return {};
    return times.begin != kNotWritten ? times : Times{times.end, times.end};
}

}  // namespace mmd
