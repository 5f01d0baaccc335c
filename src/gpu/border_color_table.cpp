#include "gpu/border_color_table.h"

#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {

Status BorderColorTable::Allocate() {
    if (table_) return Status::Ok;
    return CreateSurface(device_, table_, kEntries, 1, SurfaceFormat::X32B32G32R32F, PictureRequest(false));
}

/// The GPU takes the address divided by 256, in one register on family 110 and in two on later ones. In the
/// packet, the values are dwords 2 and 3, after its header and the first register's number.
Status BorderColorTable::BindTable(PacketWriter& writer) {
    isBound_ = false;
    if (const Status status = Allocate(); status != Status::Ok) return status;
    const HwSurface& plane = *table_->MainPlane();
    const uint64_t address = plane.GetGpuAddress() >> 8;
    const std::array halves{static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32)};
    Relocation relocation{
        .allocation = plane.allocation, .lowValue = halves[0], .lowKind = field::kBuffer.low, .lowDword = 2};
    const bool hasHighHalf = InfoOf(device_).GetFamilyId() != 110;
    if (hasHighHalf) {
        relocation.highValue = halves[1];
        relocation.highKind = field::kBuffer.high;
        relocation.highDword = 3;
    }
    writer.WriteRelocation(relocation);
    writer.SetContextRegRange(reg::kBorderColors, std::span(halves).first(hasHighHalf ? 2 : 1));
    isBound_ = true;
    return Status::Ok;
}

/// Has the GPU write an entry of the table, between the draws before and after.
Status BorderColorTable::WriteEntry(uint32_t index, const Entry& entry) {
    if (index >= kEntries) {
        TraceFailure(TraceCategory::Commands);
        return Status::Failed;
    }
    if (const Status status = Allocate(); status != Status::Ok) return status;
    const auto writer = device_.MainWriter();
    const HwSurface& plane = *table_->MainPlane();
    writer->WriteIdleSync();  // earlier draws may still read the entry
    // When the stream began, there was no memory for the table.
    if (!isBound_) BindTable(*writer);
    writer->WriteWriteData(plane.allocation, plane.GetGpuAddress() + index * sizeof(Entry), entry);
    return Status::Ok;
}

}  // namespace mmd
