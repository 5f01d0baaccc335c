#include "encode/external/external_encoder_extension.h"
#include "encode/external/kel_library_extension.h"
#include "encode/first/commands/h264_extension.h"
#include "encode/framework/encode_extension.h"
#include "encode/newer/commands/analysis_extension.h"
#include "encode/newer/commands/h264_interface.h"
#include "encode/newer/commands/hevc_interfaces.h"
#include "encode/simple/simple_encode_extension.h"

namespace mmd {

std::unique_ptr<EncodeExtension> EncodeExtension::Create(MmdDeviceBase& device, uint32_t interfaceId) {
    switch (static_cast<EncoderInterface>(interfaceId)) {
        using enum EncoderInterface;
        case Libraries:
            return std::make_unique<KelLibraryExtension>(device);
        case FirstH264:
            return std::make_unique<QorH264Extension>(device);
        case Hevc:
            return std::make_unique<PacketEncodeExtension>(device, kKelHevcInterface);
        case H264:
            return std::make_unique<PacketEncodeExtension>(device, kKelH264Interface);
        case Simple:
            return std::make_unique<SimpleEncodeExtension>(device);
        case DecodeEngineHevc:
            return std::make_unique<PacketEncodeExtension>(device, kHevcEncInterface);
        case Analysis:
            return std::make_unique<AnalysisExtension>(device);
        case External:
            return std::make_unique<ExternalEncoderExtension>(device);
        default:
            return nullptr;
    }
}

}  // namespace mmd
