#pragma once

#include <memory>

namespace mmd {

class AdapterCore;
class GpuDevice;
struct GpuFacts;
struct UserChoices;

/// The facts about the GPU and the choices of the user by which the capability engine decides. A `Trial`
/// replaces them, to find out how the engine would decide in another situation.
class DecisionBasis {
public:
    explicit DecisionBasis(const AdapterCore& adapter);
    DecisionBasis(const DecisionBasis&) = delete;
    DecisionBasis& operator=(const DecisionBasis&) = delete;
    ~DecisionBasis();

    /// Without a device (null), the facts lack clocks and displays.
    GpuFacts GetFacts(GpuDevice* device);
    UserChoices GetUserChoices() const;

    /// While it exists, the engine decides by these choices, and by these facts unless they are null.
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
    std::unique_ptr<GpuFacts> facts_;            ///< the last ones with a device; null before
    const UserChoices* triedChoices_ = nullptr;  ///< of the innermost `Trial`; null for none
    const GpuFacts* triedFacts_ = nullptr;       ///< likewise
};

}  // namespace mmd
