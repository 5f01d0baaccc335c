#include "encode/external/external_handler.h"
#include "encode/external/library_loader.h"
#include "encode/first/commands/h264_handler.h"
#include "encode/framework/interface_handler.h"
#include "encode/newer/commands/analysis_handler.h"
#include "encode/newer/commands/codec_handler.h"
#include "encode/simple/simple_encoder.h"

namespace mmd {

/// Creates the handler of the encoder interface with that number, or returns null. The interfaces `Messages`
/// and `Registers` have their handlers in `frontend/d3d11/`.
std::unique_ptr<InterfaceHandler> InterfaceHandler::Create(GpuDevice& device, uint32_t interfaceId) {
    switch (static_cast<EncoderInterface>(interfaceId)) {
        using enum EncoderInterface;
        case Libraries: return std::make_unique<LibraryLoader>(device);
        case FirstH264: return std::make_unique<first::H264Handler>(device);
        case Hevc: return std::make_unique<CodecHandler>(device, kHevcInterface);
        case H264: return std::make_unique<CodecHandler>(device, kH264Interface);
        case Simple: return std::make_unique<SimpleHandler>(device);
        case DecodeEngineHevc: return std::make_unique<CodecHandler>(device, kDecodeEngineHevcInterface);
        case Analysis: return std::make_unique<AnalysisHandler>(device);
        case External: return std::make_unique<ExternalHandler>(device);
        default: return nullptr;
    }
}

}  // namespace mmd
