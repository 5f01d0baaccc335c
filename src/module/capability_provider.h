#pragma once

#include <atomic>
#include <mutex>

#include "mmd/capability_provider.h"
#include "platform/sync.h"

namespace mmd {

/// The process's one provider of capabilities, if a program has registered any.
class CapabilityProvider {
public:
    struct Registration {
        ProviderType type{};
        void* context = nullptr;
        CapabilityCallback callback = nullptr;         ///< of a provider that is asked
        FeatureTableCallback tableCallback = nullptr;  ///< of one with a table
    };

    bool IsActive() const { return isActive_.load(std::memory_order_acquire); }
    /// Without a function it ends the registration.
    void Register(const Registration& registration) {
        const std::scoped_lock lock(lock_);
        registration_ = registration;
        isActive_ = registration.callback != nullptr || registration.tableCallback != nullptr;
    }
    /// Its functions are called with no lock held.
    Registration Get() const {
        const std::scoped_lock lock(lock_);
        return registration_;
    }

private:
    std::atomic<bool> isActive_ = false;
    mutable platform::Mutex lock_;
    Registration registration_;
};

}  // namespace mmd
