// The description of the machine comes from a `ScopedMachine`, else from the user's file, else from the
// defaults.

#include "platform/machine.h"

#include <memory>
#include <span>
#include <utility>

#include "platform/callback_thread.h"
#include "platform/files.h"
#include "platform/machine_file.h"
#include "platform/no_throw.h"

namespace mmd::platform {

namespace {

// Guards both pointers, and each use of the descriptions that they point to.
constinit Mutex machineMutex;
constinit const Machine* scopedMachine = nullptr;

/// The description in the user's file.
struct DescribedMachine {
    std::string file;
    Machine machine;
};
constinit DescribedMachine* attachedMachine = nullptr;

/// Reads and parses a description, or returns nothing if there is no such file.
std::optional<Machine> ReadMachine(const std::string& path) {
    std::optional<File> file = File::Open(path, Mode::Read);
    if (!file) return {};
    std::string text(file->Size(), '\0');
    text.resize(file->Read(std::as_writable_bytes(std::span(text))));
    return ParseMachine(text);
}

}  // namespace

void AttachPlatform() {
    OrNothing([] {
        auto described = std::make_unique<DescribedMachine>(MachineFilePath());
        if (auto machine = ReadMachine(described->file)) described->machine = std::move(*machine);
        const std::scoped_lock lock(machineMutex);
        delete std::exchange(attachedMachine, described.release());
    });
}

/// Only the registry keys are read again.
void RefreshKeys() {
    OrNothing([] {
        const std::scoped_lock lock(machineMutex);
        if (!attachedMachine) return;
        if (auto machine = ReadMachine(attachedMachine->file))
            attachedMachine->machine.keys = std::move(machine->keys);
    });
}

void DetachPlatform() {
    timerThread.End();
    powerThread.End();
    const std::scoped_lock lock(machineMutex);
    delete std::exchange(attachedMachine, nullptr);
}

MachineInForce::MachineInForce() : lock_(machineMutex), machine_(scopedMachine) {
    if (!machine_ && attachedMachine) machine_ = &attachedMachine->machine;
    if (!machine_) machine_ = &defaults_.emplace();
}

ScopedMachine::ScopedMachine(Machine machine) : machine_(std::move(machine)) {
    const std::scoped_lock lock(machineMutex);
    previous_ = std::exchange(scopedMachine, &machine_);
}

ScopedMachine::~ScopedMachine() {
    const std::scoped_lock lock(machineMutex);
    scopedMachine = previous_;
}

}  // namespace mmd::platform
