#include "encode/framework/encode_extension.h"

#include "encode/framework/kel_library_extension.h"

namespace mmd {

std::unique_ptr<EncodeExtension> EncodeExtension::Create(MmdDeviceBase& device, uint32_t interfaceId) {
    switch (interfaceId) {
        case 1:
            return std::make_unique<KelLibraryExtension>(device);
        default:
            return nullptr;
    }
}

}  // namespace mmd
