#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/fields/cadence_classifier.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/fields/field_window.h"

namespace mmd {

/// Adds the counts of `FieldDifference` for `current` to `counts`. `areOdd`: its neighbours have odd lines.
Status MeasureFields(GpuDevice& device, const HwSurface& previous, const HwSurface& current,
                     const HwSurface& next, const HwSurface& counts, bool areOdd);

/// Finds film among the fields of one stream, and weaves its pictures from them, which removes the pulldown.
/// The GPU compares fields. With the next field, `CadenceClassifier` recognises film by the result.
class CadenceDetector {
public:
    explicit CadenceDetector(GpuDevice& device)
        : device_(device), counts_(device, kRecordBytes), joiner_(device) {}

    /// Whether the GPU can compare fields. Some GPUs list the kernel, but lack its program.
    static bool IsAvailable(GpuDevice& device);
    /// Finds the partner of the present field, which the last call has compared, and compares the next one.
    void Detect(const FieldWindow& window);
    /// The partner of the present field.
    FilmPartner Partner() const { return partner_; }
    const CadenceMatch& Match() const { return classifier_.Match(); }
    /// Weaves the present field and its partner into a frame. `NotSupported` if it has none.
    Status WeaveFields(VideoSurface& frame, const FieldWindow& window);
    void Restart();

private:
    using Counts = std::array<uint32_t, 3>;
    static constexpr uint32_t kRecordBytes = 32;  ///< it begins with `Counts`; the rest isn't read

    bool Continues(const FieldWindow& window) const;
    std::optional<FieldDifference> Measure(const FieldWindow& window);

    GpuDevice& device_;
    Readback<Counts> counts_;
    DeintStage joiner_;  ///< weaves on GPUs that have no program for it
    CadenceClassifier classifier_;
    FilmPartner partner_{};             ///< of the present field
    std::array<uint32_t, 2> size_{};    ///< of the fields
    std::optional<KnownField> newest_;  ///< the last field of the last call
    bool hasCounts_ = false;            ///< the last call has compared fields
};

}  // namespace mmd
