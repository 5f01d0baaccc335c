/*
 * Supplies the callbacks for the library and opens devices under increasing handle numbers.
 */
#include "simulator/host/dx9_host.h"

#include <atomic>

#include "simulator/host/dx9_callbacks.h"

namespace sim {

mmd::MmdllHostRecord Dx9Host::Callbacks() const { return Dx9Callbacks(host_.faults); }

Dx9Device& Dx9Host::OpenDevice(mmd::AdapterCore* adapter) {
    static std::atomic<uint32_t> last = 0;
    const HostScope scope;
    const HostHandle handle = MakeHandle(HandleKind::Device, ++last);
    Dx9Device& device = Add(std::unique_ptr<Dx9Device>(new Dx9Device(host_, entries_, handle)));
    // Opened only once it is in the list, since callbacks find devices by handle.
    device.Open(adapter);
    return device;
}

}  // namespace sim
