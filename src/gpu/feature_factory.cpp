/*
 * Turns an adapter's family and revision into a `GpuVariant` once, then builds the parts of the
 * GPU code from it.
 */
#include "gpu/feature_factory.h"

#include <utility>

#include "decode/decode_caps.h"
#include "gpu/binding_table.h"
#include "gpu/chip_quirks.h"
#include "gpu/hw_surface.h"
#include "gpu/packet_writer.h"
#include "module/adapter_info.h"

namespace mmd {

std::unique_ptr<FeatureFactory> FeatureFactory::CreateForAdapter(const AdapterInfo& info) {
    // Family 110 with revision 25 gives `Gpu110b`, for example. Family 120 with revision 10 is in
    // no range, so the result is null.
    const auto variant = FindGpuVariant(info.GetFamilyId(), info.GetRevisionId());
    return variant ? std::make_unique<FeatureFactory>(*variant) : nullptr;
}

std::unique_ptr<ChipQuirks> FeatureFactory::CreateChipQuirks() const {
    return std::make_unique<ChipQuirks>(variant_);
}

std::unique_ptr<DecodeCaps> FeatureFactory::CreateDecodeCaps(const Settings& settings,
                                                             const AdapterInfo& info) const {
    return std::make_unique<DecodeCaps>(DecodeCaps::ReadTraits(variant_, settings, info));
}

// The caller gives up `context` with the call, even if creation throws, as the pointer is taken by
// value.
std::unique_ptr<PacketWriter> FeatureFactory::CreatePacketWriter(
    MmdDeviceBase& device, std::unique_ptr<GpuJobContext> context) const {
    return std::make_unique<PacketWriter>(device, std::move(context), variant_);
}

// Needs no variant, as `HwSurface` looks up its rules with `VariantOf` from the device.
std::unique_ptr<HwSurface> FeatureFactory::CreateHwSurface(MmdDeviceBase& device) const {
    return std::make_unique<HwSurface>(device);
}

std::unique_ptr<BindingTable> FeatureFactory::CreateBindingTable(MmdDeviceBase& device) const {
    return std::make_unique<BindingTable>(device, variant_);
}

}  // namespace mmd
