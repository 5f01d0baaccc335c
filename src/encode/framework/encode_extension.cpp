#include "encode/framework/encode_extension.h"

#include "encode/analysis/analysis_extension.h"
#include "encode/external/external_encoder_extension.h"
#include "encode/external/kel_library_extension.h"
#include "encode/h264first/h264_extension.h"
#include "encode/h264second/h264_interface.h"
#include "encode/hevc/hevc_interfaces.h"
#include "encode/simple/simple_encode_extension.h"

namespace mmd {

std::unique_ptr<EncodeExtension> EncodeExtension::Create(MmdDeviceBase& device, uint32_t interfaceId) {
    switch (interfaceId) {
        case 1:
            return std::make_unique<KelLibraryExtension>(device);
        case 101:
            return std::make_unique<QorH264Extension>(device);
        case 102:
            return std::make_unique<PacketEncodeExtension>(device, kKelHevcInterface);
        case 103:
            return std::make_unique<PacketEncodeExtension>(device, kKelH264Interface);
        case 104:
            return std::make_unique<SimpleEncodeExtension>(device);
        case 106:
            return std::make_unique<PacketEncodeExtension>(device, kHevcEncInterface);
        case 108:
            return std::make_unique<AnalysisExtension>(device);
        case 201:
            return std::make_unique<ExternalEncoderExtension>(device);
        default:
            return nullptr;
    }
}

}  // namespace mmd
