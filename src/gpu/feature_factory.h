/*
 * Holds one `GpuVariant` as its only state and hands it to the parts that depend on it, so that
 * they agree on the GPU. The methods can be called in any order, and each creation gives a new
 * object.
 */
#pragma once

#include <memory>

#include "gpu/gpu_variant.h"
#include "gpu/small_config66.h"

namespace mmd {

// Declarations are enough for `unique_ptr` results, but code that destroys one needs the full
// type.
class AdapterInfo;
class BindingTable;
class ChipQuirks;
class DecodeCaps;
class GpuJobContext;
class HwSurface;
class MmdDeviceBase;
class PacketWriter;
class Settings;

/// Makes everything that differs between GPUs. Callers own what they get.
class FeatureFactory {
public:
    /// Null for a GPU that the library doesn't drive.
    static std::unique_ptr<FeatureFactory> CreateForAdapter(const AdapterInfo& info);

    explicit FeatureFactory(GpuVariant variant) : variant_(variant) {}

    GpuVariant Variant() const { return variant_; }

    std::unique_ptr<ChipQuirks> CreateChipQuirks() const;
    // Returned by value from an inline body, which is why its header is included above.
    SmallConfig66 CreateSmallConfig66() const { return SmallConfig66(variant_); }
    std::unique_ptr<DecodeCaps> CreateDecodeCaps(const Settings& settings, const AdapterInfo& info) const;
    std::unique_ptr<PacketWriter> CreatePacketWriter(MmdDeviceBase& device,
                                                     std::unique_ptr<GpuJobContext> context) const;
    std::unique_ptr<HwSurface> CreateHwSurface(MmdDeviceBase& device) const;
    std::unique_ptr<BindingTable> CreateBindingTable(MmdDeviceBase& device) const;

private:
    GpuVariant variant_;
};

}  // namespace mmd
