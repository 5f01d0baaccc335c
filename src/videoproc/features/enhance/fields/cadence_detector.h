#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/fields/cadence_classifier.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/fields/field_window.h"

namespace mmd {

/// Adds to three counts in `counts` how the middle one of three fields differs from its neighbours. The other
/// two have the odd lines if `areOdd`.
Status MeasureFields(GpuDevice& device, const HwSurface& previous, const HwSurface& current,
                     const HwSurface& next, const HwSurface& counts, bool areOdd);

/// Finds film among the fields of a stream, and puts its pictures together again. One object for a stream.
class CadenceDetector {
public:
    explicit CadenceDetector(GpuDevice& device)
        : device_(device), counts_(device, kRecordBytes), joiner_(device) {}

    /// Some GPUs list the kernel, but have no program with it.
    static bool IsAvailable(GpuDevice& device);
    /// Looks at the fields after the present one; the present one was looked at the time before.
    void Detect(const FieldWindow& window);
    FilmPartner Partner() const { return partner_; }
    const CadenceMatch& Match() const { return classifier_.Match(); }
    /// Weaves the present field and its partner into a frame. `NotSupported` if it has none.
    Status WeaveFields(VideoSurface& frame, const FieldWindow& window);
    void Restart();

private:
    using Counts = std::array<uint32_t, 3>;
    static constexpr uint32_t kRecordBytes = 32;

    /// Counts in the fields after the present one, and reads what was counted in it. Empty after a failure.
    std::optional<FieldDifference> Measure(const FieldWindow& window);

    GpuDevice& device_;
    Readback<Counts> counts_;
    DeintStage joiner_;  ///< for GPUs that have no program to weave
    CadenceClassifier classifier_;
    FilmPartner partner_{};
    std::array<uint32_t, 2> size_{};
    std::optional<KnownField> newest_;  ///< the last field that was looked at
    bool hasCounts_ = false;            ///< of the fields before
};

}  // namespace mmd
