#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "mmd/vq_feature_records.h"

namespace mmd {

enum class Setting : uint32_t;

/// The switches and sliders of the panel for video quality ("Vq"). `vq_rows.inc` explains their names.
enum class VqRow : uint8_t {
#define MMD_VQ_ROW(name, ...) name,
#include "capability/features/vq_rows.inc"
#undef MMD_VQ_ROW
};
inline constexpr size_t kVqRowCount = 81;

/// What never changes of a row.
struct VqRowRule {
    struct Range {
        float minimum = 0;
        float maximum = 0;
        float step = 0;
        uint32_t choices = 0;  ///< a mask, for rows with a choice
    };

    std::string_view name;
    // The next four, and `kind`, only have a meaning for the control panel.
    uint32_t group;
    uint32_t category;
    uint32_t scope;
    uint32_t attributes;
    VqValueType type;
    int32_t kind;
    Setting notAvailable;  ///< hides the row unless it is 0
    Setting usual;         ///< has the default value
    Range range;
};

const VqRowRule& RuleOf(VqRow row);

}  // namespace mmd
