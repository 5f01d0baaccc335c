#pragma once

#include <memory>

namespace mmd {

class AdapterCore;
class GpuDevice;
struct GpuFacts;
struct UserChoices;

/// Whom the capability engine decides for: this computer and its user, or those that a program tries out.
class DecisionBasis {
public:
    explicit DecisionBasis(const AdapterCore& adapter);
    DecisionBasis(const DecisionBasis&) = delete;
    DecisionBasis& operator=(const DecisionBasis&) = delete;
    ~DecisionBasis();

    /// Without a device, its clocks are unknown.
    GpuFacts GetFacts(GpuDevice* device);
    UserChoices GetUserChoices() const;

    /// Has the engine decide for another user, perhaps at another computer, while it lives.
    class Trial {
    public:
        Trial(DecisionBasis& basis, const UserChoices& choices, const GpuFacts* facts = nullptr);
        Trial(const Trial&) = delete;
        Trial& operator=(const Trial&) = delete;
        ~Trial();

    private:
        DecisionBasis& basis_;
        const UserChoices* const outerChoices_;
        const GpuFacts* const outerFacts_;
    };

private:
    const AdapterCore& adapter_;
    std::unique_ptr<GpuFacts> facts_;  ///< as a device read them last
    const UserChoices* triedChoices_ = nullptr;
    const GpuFacts* triedFacts_ = nullptr;
};

}  // namespace mmd
