/*
 * Expands the row list into a constant table of rules and looks them up by row.
 */
#include "capability/features/vq_rows.h"

#include <array>

#include "services/settings.h"

namespace mmd {
namespace {

// VqRow is made from the same list, so a row's number is its index here. Trailing arguments fill
// Range in order, and omitted ones stay 0.
constexpr std::array<VqRowRule, kVqRowCount> kRows{{
#define MMD_VQ_ROW(name, group, category, scope, attributes, type, kind, notAvailable, usual, ...) \
    {#name,          group,                                                                        \
     category,       scope,                                                                        \
     attributes,     VqValueType::type,                                                            \
     kind,           Setting::notAvailable,                                                        \
     Setting::usual, {__VA_ARGS__}},
#include "capability/features/vq_rows.inc"
#undef MMD_VQ_ROW
}};

}  // namespace

const VqRowRule& RuleOf(VqRow row) { return kRows[static_cast<size_t>(row)]; }

}  // namespace mmd
