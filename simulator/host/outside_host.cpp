#include "simulator/host/outside_host.h"

#include "simulator/host/adapter_records.h"
#include "simulator/host/dx9_host.h"

namespace sim {

struct OutsideHost::Parts {
    const mmd::HostAdapterRecordA recordA = MakeAdapterRecordA({});
    const mmd::HostAdapterRecordB recordB = MakeAdapterRecordB({});
    Host host{{}};
    Dx9Host dx9{host};
    Dx9Device* device = nullptr;
};

OutsideHost::OutsideHost() : parts_(std::make_unique<Parts>()) {}

OutsideHost::~OutsideHost() = default;

mmd::MmdllHostRecord OutsideHost::Callbacks() const { return parts_->dx9.Callbacks(); }

const mmd::HostAdapterRecordA& OutsideHost::RecordA() const { return parts_->recordA; }

const mmd::HostAdapterRecordB& OutsideHost::RecordB() const { return parts_->recordB; }

bool OutsideHost::OpenDevice(const mmd::MmdllEntryTable& entries, mmd::AdapterCore* adapter) {
    parts_->dx9.SetEntries(entries);
    parts_->device = &parts_->dx9.OpenDevice(adapter);
    return bool(*parts_->device);
}

void OutsideHost::CloseDevice() {
    parts_->dx9.CloseDevices();
    parts_->device = nullptr;
}

uint32_t OutsideHost::Call(mmd::DeviceEntry entry, void* record) {
    const Dx9Device& device = *parts_->device;
    const LibraryScope scope(parts_->host.journal);
    return device.Table().entries[static_cast<size_t>(entry)](device.Handle(), record);
}

mmd::HostHandle OutsideHost::CreateSurface(uint32_t width, uint32_t height, uint32_t format, uint32_t flags) {
    return parts_->device
        ->CreateSurface({.width = width, .height = height, .format = format, .use = static_cast<Use>(flags)})
        .resource;
}

std::span<std::byte> OutsideHost::Row(mmd::HostHandle surface, uint32_t plane, uint32_t row) {
    return parts_->device->View({surface}).Row(plane, row);
}

std::vector<std::string> OutsideHost::Problems() { return parts_->host.Problems(); }

}  // namespace sim
