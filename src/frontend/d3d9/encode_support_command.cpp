#include "frontend/d3d9/encode_support_command.h"

#include <cstring>

#include "decode/encode_support.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/host_result.h"
#include "module/adapter_core.h"

namespace mmd {
namespace {

/// Answers a question with `query`, on a copy of the program's record, which may be unaligned.
template <typename Record, typename Source>
uint32_t AnswerQuestion(void* data, void (*query)(Source&, Record&), Source& source) {
    Record record;
    std::memcpy(&record, data, sizeof(record));
    query(source, record);
    std::memcpy(data, &record, sizeof(record));
    return host_result::kOk;
}

}  // namespace

uint32_t EncodeSupportCommand::BeginFrame() {
    if (!pause_) pause_.emplace(Device());
    return host_result::kOk;
}

uint32_t EncodeSupportCommand::EndFrame(const HostExtensionFrame& /*frame*/) {
    pause_.reset();
    return host_result::kOk;
}

uint32_t EncodeSupportCommand::Execute(const HostExtensionBlit& blit) {
    if (!blit.data) return host_result::kOk;  // why this is no failure isn't known
    switch (static_cast<EncodeSupportQuestion>(blit.function)) {
        case EncodeSupportQuestion::Streams:  // which videos can the GPU decode?
            return AnswerQuestion(blit.data, QueryEncodeFeatureSupport, Device().Adapter().Quality());
        case EncodeSupportQuestion::Copies:  // can the CPU read copies of decoded pictures?
            return AnswerQuestion<EncodeCopySupport, GpuDevice>(blit.data, QueryCopySupport, Device());
    }
    return host_result::kFailed;
}

}  // namespace mmd
