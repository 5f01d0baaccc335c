#pragma once

#include <optional>

#include "encode/newer/hevc_session.h"
#include "encode/newer/settings/hevc_properties.h"

namespace mmd {

/// A session that encodes HEVC on the newer encode engines, or on the decode engine of GPUs without them.
/// Applications reach it through `EncoderInterface::Hevc`, whose number is 102.
class Hevc102Session final : public HevcSession {
public:
    Hevc102Session(GpuDevice& device, const EngineInstance& engine);

    ClientStatus SetDisplayMetadata(uint32_t kind, ClientRecord values, bool onlyAtEntries) override;

private:
    using enum Hevc102Property::Id;

    /// An SEI message with HDR metadata.
    struct Message {
        NalUnit unit;
        bool onlyAtEntries = false;  ///< it comes with random access points, not with each picture
    };

    HevcParameterSets Sets() const override;
    HevcReferenceSettings ReferenceSettings() const override;
    bool HasSmallReferences() const override { return HevcSession::HasSmallReferences() || PreEncodes(); }
    uint32_t StatisticsBytes() const override;
    bool WritesDelimiter() const override;
    void WriteInformation(EncodeTask& task) override;
    void WriteConfiguration(PacketBuilder& packets) override;
    void WriteTuning(PacketBuilder& packets, const PropertyReader& read) override;
    void WritePicture(EncodeTask& task) override;

    bool PreEncodes() const;
    bool HasTenBits() const;

    std::optional<Message> masteringDisplay_, contentLight_;
};

}  // namespace mmd
