#pragma once

#include "encode/newer/hevc_session.h"
#include "encode/newer/settings/hevc_properties.h"

namespace mmd {

/// Encodes HEVC on the decode engine, through its interface `DecodeEngineHevc`, whose number is 106.
class Hevc106Session final : public HevcSession {
public:
    Hevc106Session(GpuDevice& device, const EngineInstance& engine);

    ClientStatus SetPreset(uint32_t level) override;

private:
    using enum Hevc106Property::Id;

    HevcReferenceSettings ReferenceSettings() const override;
    EncodeRings::Sizes RingSizes() const override;
    void WriteConfiguration(PacketBuilder& packets) override;
    void WriteTuning(PacketBuilder& packets, const PropertyReader& read) override;
    void WritePicture(EncodeTask& task) override;
};

}  // namespace mmd
