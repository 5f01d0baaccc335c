/*
 * Answers a single command, which opens an encoder library from the driver's directory and hands
 * its handle to the application.
 */
#include "encode/external/kel_library_extension.h"

#include <string>

#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "platform/dynamic_library.h"

namespace mmd {
namespace {

constexpr uint32_t kLoadLibrary = 1;
// The status and the answer's address are at these offsets in the command, but the handle is in
// the record at that address.
constexpr size_t kLibraryStatus = 4, kLibraryAnswer = 16, kLibraryHandle = 8;

}  // namespace

bool KelLibraryExtension::Execute(ClientRecord command, std::span<VideoSurface* const>) {
    if (command.Get(0) != kLoadLibrary) {
        command.Put(kLibraryStatus, ClientStatus::UnknownCommand);
        return false;
    }
    ClientStatus status = ClientStatus::Failed;
    if (const ClientRecord answer = command.Follow(kLibraryAnswer)) {
        const std::string directory(device_.Adapter().Info().GetDriverDirectory());
        auto library = platform::DynamicLibrary::Open("vyrkel64.dll", directory);
        // `Release` passes ownership to the application. Without a library, 0 is written and the
        // status stays `Failed`.
        answer.Put(kLibraryHandle, library ? library->Release() : uint64_t{0});
        if (library) status = ClientStatus::Ok;
    }
    command.Put(kLibraryStatus, status);
    return true;
}

}  // namespace mmd
