#pragma once

#include <optional>

#include "encode/newer/hevc_session.h"
#include "encode/newer/settings/hevc102_properties.h"

namespace mmd {

/// An HEVC stream from the newer encode engines, or from the decode engine where there are none: that of
/// `EncoderInterface::Hevc`, whose number is 102.
class Hevc102Session final : public HevcSession {
public:
    Hevc102Session(GpuDevice& device, const Place& place);

    ClientStatus SetDisplayMetadata(uint32_t kind, ClientRecord values, bool onlyAtEntries) override;

private:
    using enum Hevc102Property::Id;

    /// A message about the film, which goes with every picture or only with those where players can begin.
    struct Message {
        NalUnit unit;
        bool onlyAtEntries = false;
    };

    HevcParameterSets Sets() const override;
    HevcReferences::Settings ReferenceSettings() const override;
    bool HasSmallerPictures() const override { return HevcSession::HasSmallerPictures() || PreEncodes(); }
    uint32_t StatisticsBytes() const override;
    bool WritesDelimiter() const override;
    void WriteInformation(EncodeTask& task) override;
    EncodeRings::Sizes RingSizes() const override;
    void WriteConfiguration(PacketBuilder& packets) override;
    void WriteTuning(PacketBuilder& packets, const PropertyReader& read) override;
    void WritePicture(EncodeTask& task) override;

    bool PreEncodes() const;
    bool HasTenBits() const;

    std::optional<Message> masteringDisplay_, contentLight_;
};

}  // namespace mmd
