/*
 * Chooses the feature table when it is created: `VqFeatureTableA` if the setting is exactly 1,
 * `VqFeatureTableB` for any other value.
 */
#include "capability/features/vq_feature_table_a.h"
#include "capability/features/vq_feature_table_b.h"

namespace mmd {

std::unique_ptr<VqFeatureTable> CreateListedFeatureTable(const Settings& settings) {
    if (settings.GetValue(Setting::QMXNextVideoSettings_NA) == 1)
        return std::make_unique<VqFeatureTableA>(settings);
    return std::make_unique<VqFeatureTableB>(settings);
}

}  // namespace mmd
