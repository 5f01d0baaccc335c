/*
 * Answers from the innermost trial if there is one, else from the adapter; trials nest like a
 * stack, so they must end in reverse order of creation.
 */
#include "capability/decision_basis.h"

#include <utility>

#include "capability/control_panel.h"
#include "capability/model/gpu_facts.h"
#include "module/adapter_core.h"

namespace mmd {

DecisionBasis::DecisionBasis(const AdapterCore& adapter) : adapter_(adapter) {}
// Defined here because the unique_ptr needs the complete GpuFacts to delete it.
DecisionBasis::~DecisionBasis() = default;

/// Returns the trial's facts, else reads the GPU's. Clocks that the driver doesn't report keep their values.
GpuFacts DecisionBasis::GetFacts(GpuDevice* device) {
    if (triedFacts_) return *triedFacts_;
    GpuFacts facts = GpuFacts::Read(adapter_, device);
    // These facts lack clocks, so storing them would lose the last known ones.
    if (!device) return facts;
    if (facts_) facts.KeepClocksOf(*facts_);
    facts_ = std::make_unique<GpuFacts>(facts);
    return facts;
}

UserChoices DecisionBasis::GetUserChoices() const {
    return triedChoices_ ? *triedChoices_ : adapter_.Panel().GetUserChoices();
}

// Null facts keep those of the enclosing trial. Only pointers are stored, so both arguments must
// outlive the trial.
DecisionBasis::Trial::Trial(DecisionBasis& basis, const UserChoices& choices, const GpuFacts* facts)
    : basis_(basis),
      outerChoices_(std::exchange(basis.triedChoices_, &choices)),
      outerFacts_(std::exchange(basis.triedFacts_, facts ? facts : basis.triedFacts_)) {}

DecisionBasis::Trial::~Trial() {
    basis_.triedChoices_ = outerChoices_;
    basis_.triedFacts_ = outerFacts_;
}

}  // namespace mmd
