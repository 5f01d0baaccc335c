#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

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

private:
    struct Provider {
        Registration registration;
        std::atomic<uint32_t> uses = 0;
    };

public:
    /// Keeps a provider from going while its functions are called.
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
    /// Without a function it ends the registration. Afterwards no other thread is in the earlier provider's
    /// functions, which may themselves register another one.
    void Register(const Registration& registration) {
        auto provider = std::make_shared<Provider>();
        provider->registration = registration;
        {
            const std::scoped_lock lock(lock_);
            provider_.swap(provider);
            isActive_ = registration.callback != nullptr || registration.tableCallback != nullptr;
        }
        for (uint32_t uses; (uses = provider->uses) > usesHere;) provider->uses.wait(uses);
    }
    /// Its functions are called with no lock held.
    Use Get() const {
        const std::scoped_lock lock(lock_);
        return Use(provider_);
    }

private:
    static inline thread_local uint32_t usesHere = 0;

    std::atomic<bool> isActive_ = false;
    mutable platform::Mutex lock_;
    std::shared_ptr<Provider> provider_ = std::make_shared<Provider>();
};

}  // namespace mmd
