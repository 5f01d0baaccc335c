#include "module/adapter_info.h"

#include <utility>

#include "mmd/adapter_fields.h"
#include "platform/process.h"

namespace mmd {

AdapterInfo::AdapterInfo(const AdapterHwRecord& record, const HostAdapterRecordA& a,
                         const HostAdapterRecordB& b, FrontEnd frontEnd)
    : record_(record), frontEnd_(frontEnd), recordA_(a), recordB_(b) {
    platform::ProcessInfo process = platform::CurrentProcess();
    processId_ = process.id;
    processImagePath_ = std::move(process.imagePath);
}

std::string_view AdapterInfo::GetRegistryPath() const { return adapter_a::kRegistryPath.In(recordA_); }

std::string_view AdapterInfo::GetDriverDirectory() const { return adapter_b::kDriverFolder.In(recordB_); }

DisplayPipe AdapterInfo::GetEngineRecord(size_t pipe) const {
    return pipe < record_.pipes.size() ? record_.pipes[pipe] : DisplayPipe{};
}

}  // namespace mmd
