#include "encode/external/encoder_library.h"

#include <string>

#include "module/adapter_info.h"
#include "module/device_services.h"
#include "platform/dynamic_library.h"

namespace mmd {

uint64_t LoadEncoderLibrary(const GpuDevice& device, const char* name) {
    const std::string directory(InfoOf(device).GetDriverDirectory());
    auto library = platform::DynamicLibrary::Open(name, directory);
    return library ? library->Release() : 0;
}

}  // namespace mmd
