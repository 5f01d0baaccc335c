/*
 * Opens encoder libraries from the driver's directory and gives their handles away.
 * `LibraryLoader` does so for its one command, and `ExternalHandler` calls the same
 * `LoadEncoderLibrary` with another name.
 */
#include "encode/external/library_loader.h"

#include <string>

#include "mmd/external_encoder_records.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "platform/dynamic_library.h"

namespace mmd {

/// Loads the encoder library for the application, which then calls it itself. False for any other command.
bool LibraryLoader::Execute(ClientRecord command, std::span<VideoSurface* const>) {
    if (command.Get(&LibraryCommandRecord::number) != LibraryCommandRecord::kLoad) {
        command.Put(&LibraryCommandRecord::status, ClientStatus::UnknownCommand);
        return false;
    }
    // This stays the status both if the command has no address for the answer and if the library
    // can't be opened.
    ClientStatus status = ClientStatus::Failed;
    if (const ClientRecord answer = command.Follow(&LibraryCommandRecord::answer)) {
        const uint64_t library = LoadEncoderLibrary(device_, "vyrkel64.dll");
        answer.Put(&LibraryCommandRecord::Answer::library, library);
        if (library != 0) status = ClientStatus::Ok;
    }
    command.Put(&LibraryCommandRecord::status, status);
    return true;
}

uint64_t LoadEncoderLibrary(const GpuDevice& device, const char* name) {
    const std::string directory(InfoOf(device).GetDriverDirectory());
    auto library = platform::DynamicLibrary::Open(name, directory);
    // After `Release` the caller owns the library, and `library` no longer closes it at the end of
    // this scope.
    return library ? library->Release() : 0;
}

}  // namespace mmd
