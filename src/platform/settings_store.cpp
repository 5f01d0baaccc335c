#include "platform/settings_store.h"

#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

/// Reads a key from the machine's description. If that doesn't contain `A\B\NAME`, `*\NAME` stands for it;
/// else the key is empty.
std::optional<std::vector<StoredValue>> ReadKey(std::string_view key) {
    return OrNothing([&]() -> std::optional<std::vector<StoredValue>> {
        const MachineInForce machine;
        auto found = machine->keys.find(key);
        if (found == machine->keys.end() && key.find('\\') != key.npos) {
            found = machine->keys.find(std::string("*").append(key.substr(key.rfind('\\'))));
        }
        return found != machine->keys.end() ? found->second : std::vector<StoredValue>{};
    });
}

}  // namespace mmd::platform
