#include "platform/machine.h"

#include <algorithm>

namespace mmd::platform {

namespace {

// Guards the two pointers and every use of the machines behind them.
constinit Mutex machineMutex;
constinit const Machine* scopedMachine = nullptr;
constinit const Machine* attachedMachine = nullptr;

}  // namespace

void Machine::SetText(std::string_view key, std::string_view name, std::string_view value) {
    std::vector<StoredValue>& values = keys[std::string(key)];
    auto place = std::ranges::find(values, name, &StoredValue::name);
    if (place == values.end()) place = values.insert(place, {.name = std::string(name)});
    const auto bytes = std::as_bytes(std::span(value));
    place->type = ValueType::Text;
    place->data.assign(bytes.begin(), bytes.end());
}

void AttachPlatform() {}

void DetachPlatform() {}

MachineInForce::MachineInForce()
    : lock_(machineMutex), machine_(scopedMachine ? scopedMachine : attachedMachine) {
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
