#include "encode/external/external_encoder_extension.h"
#include "encode/external/kel_library_extension.h"
#include "encode/first/commands/h264_extension.h"
#include "encode/framework/encode_extension.h"
#include "encode/newer/commands/analysis_extension.h"
#include "encode/newer/commands/h264_interface.h"
#include "encode/newer/commands/hevc_interfaces.h"
#include "encode/simple/simple_encode_extension.h"

namespace mmd {
namespace {

/// The numbers with which applications ask for an interface.
enum InterfaceNumber : uint32_t {
    kEncoderLibrary = 1,
    kFirstH264 = 101,
    kHevc = 102,
    kH264 = 103,
    kSimple = 104,
    kHevcOnDecodeEngine = 106,
    kAnalysis = 108,
    kExternalEncoder = 201,
};

}  // namespace

std::unique_ptr<EncodeExtension> EncodeExtension::Create(MmdDeviceBase& device, uint32_t interfaceId) {
    switch (interfaceId) {
        case kEncoderLibrary:
            return std::make_unique<KelLibraryExtension>(device);
        case kFirstH264:
            return std::make_unique<QorH264Extension>(device);
        case kHevc:
            return std::make_unique<PacketEncodeExtension>(device, kKelHevcInterface);
        case kH264:
            return std::make_unique<PacketEncodeExtension>(device, kKelH264Interface);
        case kSimple:
            return std::make_unique<SimpleEncodeExtension>(device);
        case kHevcOnDecodeEngine:
            return std::make_unique<PacketEncodeExtension>(device, kHevcEncInterface);
        case kAnalysis:
            return std::make_unique<AnalysisExtension>(device);
        case kExternalEncoder:
            return std::make_unique<ExternalEncoderExtension>(device);
        default:
            return nullptr;
    }
}

}  // namespace mmd
