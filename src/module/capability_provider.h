#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

#include "mmd/capability_provider.h"
#include "platform/sync.h"

namespace mmd {

/// The process's provider of capabilities: a program can register functions that say which features there
/// are, instead of the library. There is one provider at most.
class CapabilityProvider {
public:
    /// A provider's functions. `type` says which callback is set; without either, there is no provider.
    struct Registration {
        ProviderType type{};
        void* context = nullptr;
        CapabilityCallback callback = nullptr;         ///< asked for each feature
        FeatureTableCallback tableCallback = nullptr;  ///< returns a table of all features
    };

private:
    struct Provider {
        Registration registration;
        std::atomic<uint32_t> uses = 0;  ///< `Use` objects of all threads
    };

public:
    /// Access to the provider's functions. While it lives, `Register` on other threads waits, so that the
    /// provider's code can't be unloaded during a call.
    class Use {
    public:
        explicit Use(std::shared_ptr<Provider> provider) : provider_(std::move(provider)) {
            ++provider_->uses;
            ++usesHere;
        }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;
        ~Use() {
            --usesHere;
            --provider_->uses;
            provider_->uses.notify_all();
        }
        const Registration* operator->() const { return &provider_->registration; }

    private:
        const std::shared_ptr<Provider> provider_;
    };

    bool IsActive() const { return isActive_.load(std::memory_order_acquire); }
    /// Replaces the provider, or removes it if `registration` has no function. Returns once no other thread
    /// is in the functions of the earlier provider. These may call `Register` themselves.
    void Register(const Registration& registration) {
        auto provider = std::make_shared<Provider>();
        provider->registration = registration;
        {
            const std::scoped_lock lock(lock_);
            provider_.swap(provider);  // from here on, `provider` is the earlier one
            isActive_ = registration.callback != nullptr || registration.tableCallback != nullptr;
        }
        // Wait until only this thread's own uses are left.
        for (uint32_t uses; (uses = provider->uses) > usesHere;) provider->uses.wait(uses);
    }
    /// Returns access to the provider. No lock is held while its functions are called.
    Use Get() const {
        const std::scoped_lock lock(lock_);
        return Use(provider_);
    }

private:
    /// `Use` objects of this thread, for which `Register` needn't wait.
    static inline thread_local uint32_t usesHere = 0;

    std::atomic<bool> isActive_ = false;
    mutable platform::Mutex lock_;
    std::shared_ptr<Provider> provider_ = std::make_shared<Provider>();
};

}  // namespace mmd
