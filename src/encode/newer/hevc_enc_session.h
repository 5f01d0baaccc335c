#pragma once

#include "encode/newer/hevc_session.h"
#include "encode/newer/settings/hevc_enc_properties.h"

namespace mmd {

/// An HEVC stream from the decode engine, through an interface of its own.
class HevcEncSession final : public HevcSession {
public:
    HevcEncSession(MmdDeviceBase& device, const Place& place);

    ClientStatus SetPreset(uint32_t level) override;

private:
    using enum HevcEncProperty::Id;

    HevcReferences::Settings ReferenceSettings() const override;
    EncodeRings::Sizes RingSizes() const override;
    void WriteConfiguration(IbBuilder& packets) override;
    void WriteTuning(IbBuilder& packets, const PropertyReader& read) override;
    void WritePicture(EncodeTask& task) override;
};

}  // namespace mmd
