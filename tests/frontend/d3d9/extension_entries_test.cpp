#include <array>
#include <gtest/gtest.h>
#include <string>

#include "encode/framework/interface_handler.h"
#include "frontend/d3d9/extension_device.h"
#include "frontend/host_result.h"
#include "mmd/extension_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/testbed.h"

namespace mmd::extension_entries_test {
namespace {

using namespace host_result;
using enum DeviceEntry;

constexpr uint32_t kLibraryLoader = 1;  // an interface that loads other libraries with encoders

/// A request for a device with an interface, whose number stands in the field for the video's width.
HostExtensionRequest RequestFor(uint32_t interfaceId) {
    return {.guid = &private_device::kEncoders, .video = {.width = interfaceId}};
}

/// A command of the interface `kLibraryLoader`.
struct LibraryCommand {
    uint32_t number = 1;
    ClientStatus status{};
    uint64_t reserved8 = 0;
    std::array<uint64_t, 2>* answer = nullptr;  ///< its second value is the library's handle
};

TEST(PrivateExtensionDevice, RunsCommandsAndRejectsUnknownOnes) {
    sim::Testbed bed;
    bed.onProblem = [](const std::string&) {};  // reports the sample that isn't a surface
    sim::Dx9Device& dx9 = bed.OpenDx9();
    HostExtensionRequest request = RequestFor(kLibraryLoader);
    ASSERT_EQ(dx9.Call<CreateExtensionDevice>(request), kOk);
    // Command 1 loads a library, which isn't installed here. The interface reports that as the command's
    // status, and the call itself succeeds.
    std::array<uint64_t, 2> answer{1, 1};
    LibraryCommand command{.answer = &answer};
    HostExtensionBlit blit;
    blit.extension = request.extension;
    blit.data = &command;
    EXPECT_EQ(dx9.Call<ExtensionBeginFrame>(request.extension), kOk);
    EXPECT_EQ(dx9.Call<ExtensionExecute>(blit), kOk);
    EXPECT_EQ(command.status, ClientStatus::Failed) << "there is no such library";
    EXPECT_EQ(answer[1], 0u) << "no handle";
    constexpr uint32_t kUnknownCommand = 2;
    command.number = kUnknownCommand;
    EXPECT_EQ(dx9.Call<ExtensionExecute>(blit), kFailed);
    EXPECT_EQ(command.status, ClientStatus::UnknownCommand);

    // Samples from the second one on are surfaces that a command is about.
    const HostVideoSample unknown[2]{};
    blit.samples = unknown;
    blit.sampleCount = 2;
    command = {.answer = &answer};
    EXPECT_EQ(dx9.Call<ExtensionExecute>(blit), kFailed) << "the second sample is no surface";
    EXPECT_EQ(command.status, ClientStatus::Ok) << "the initial value, as the command didn't run";
    EXPECT_EQ(dx9.Call<DestroyExtensionDevice>(request.extension), kOk);
    EXPECT_EQ(dx9.Call<DestroyExtensionDevice>(request.extension), kInvalidArgument);
}

TEST(PrivateExtensionDevice, CreationFailsForUnknownInterfaces) {
    sim::Testbed bed;
    bed.onProblem = [](const std::string&) {};
    sim::Dx9Device& dx9 = bed.OpenDx9();
    constexpr Guid kUnknown{0x12345678};
    HostExtensionRequest unknown, none;
    unknown.guid = &kUnknown;
    EXPECT_EQ(dx9.Call<CreateExtensionDevice>(unknown), kNotImplemented);
    EXPECT_EQ(dx9.Call<CreateExtensionDevice>(none), kInvalidArgument);
    for (const uint32_t interfaceId : {0, 100, 202}) {  // there are no such interfaces
        HostExtensionRequest request = RequestFor(interfaceId);
        request.extension = 5;  // must be overwritten
        EXPECT_EQ(dx9.Call<CreateExtensionDevice>(request), kFailed) << interfaceId;
        EXPECT_EQ(request.extension, 0u);
    }
    // Calls each entry without its argument, without an extension device, and without the host's device.
    for (const DeviceEntry entry : {CreateExtensionDevice, DestroyExtensionDevice, ExtensionBeginFrame,
                                    ExtensionEndFrame, ExtensionSetRenderTarget, ExtensionExecute}) {
        const auto call = dx9.Table().entries[static_cast<size_t>(entry)];
        HostExtensionBlit nothing;
        EXPECT_EQ(call(dx9.Handle(), nullptr), kInvalidArgument);
        EXPECT_EQ(call(dx9.Handle(), &nothing), kInvalidArgument);
        EXPECT_EQ(call(0, &nothing), kInvalidArgument);
    }
}

}  // namespace
}  // namespace mmd::extension_entries_test
