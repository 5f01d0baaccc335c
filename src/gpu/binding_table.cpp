#include "gpu/binding_table.h"

namespace mmd {

BindingTable::BindingTable(MmdDeviceBase& device, GpuVariant gpu)
    : device_(device), isNewer_(gpu >= GpuVariant::Gpu143a) {}

}  // namespace mmd
