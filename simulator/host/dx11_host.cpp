/*
 * Opens Direct3D 11 devices by filling the records that the library's create function expects and
 * handing them to a new device.
 */
#include "simulator/host/dx11_host.h"

#include <atomic>

#include "simulator/host/dx11_callbacks.h"

namespace sim {

Dx11Device& Dx11Host::OpenDevice(CreateDxxDevice create, const mmd::HostAdapterRecordA& a,
                                 const mmd::HostAdapterRecordB& b,
                                 const std::function<void(Records&)>& change) {
    static std::atomic<uint32_t> last = 0x8000;  // above the numbers of Direct3D 9 devices
    const HostScope scope;
    const HostHandle handle = MakeHandle(HandleKind::Device, ++last);
    // Joins the list before it is opened, so the device remains there even if the library refuses.
    Dx11Device& device = Add(std::unique_ptr<Dx11Device>(new Dx11Device(host_, handle)));
    Records records{.args = {.callbacks = Dx11Callbacks(host_.faults), .recordA = &a, .recordB = &b},
                    .table = {}};
    // Runs on filled records, before the library sees them.
    if (change) change(records);
    device.Open(create, records.args, records.table);
    return device;
}

}  // namespace sim
