#include "encode/external/library_loader.h"

#include "encode/external/encoder_library.h"

namespace mmd {
namespace {

constexpr uint32_t kLoadLibrary = 1;
constexpr size_t kLibraryStatus = 4, kLibraryAnswer = 16, kLibraryHandle = 8;

}  // namespace

bool LibraryLoader::Execute(ClientRecord command, std::span<VideoSurface* const>) {
    if (command.Get(0) != kLoadLibrary) {
        command.Put(kLibraryStatus, ClientStatus::UnknownCommand);
        return false;
    }
    ClientStatus status = ClientStatus::Failed;
    if (const ClientRecord answer = command.Follow(kLibraryAnswer)) {
        const uint64_t library = LoadEncoderLibrary(device_, "vyrkel64.dll");
        answer.Put(kLibraryHandle, library);
        if (library != 0) status = ClientStatus::Ok;
    }
    command.Put(kLibraryStatus, status);
    return true;
}

}  // namespace mmd
