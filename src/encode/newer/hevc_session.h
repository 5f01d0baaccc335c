#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/encode_session.h"
#include "encode/newer/pictures/hevc_headers.h"
#include "encode/newer/pictures/hevc_references.h"
#include "encode/newer/settings/hevc_common_properties.h"

namespace mmd {

/// What both sessions that encode HEVC have in common: the parameter sets, the decisions about pictures, and
/// their headers. `Hevc106Session` only runs on the decode engine, `Hevc102Session` also on encode engines.
class HevcSession : public EncodeSession {
public:
    std::optional<NalUnit> ParameterSet(HeaderUnit unit) override;

protected:
    HevcSession(GpuDevice& device, const InterfaceProperties& description, const EngineInstance& engine,
                const HevcPropertyIds& ids)
        : EncodeSession(device, description, engine), ids_(ids) {}

    // What the derived classes may change.
    /// What VPS, SPS and PPS say for the present properties.
    virtual HevcParameterSets Sets() const;
    virtual HevcReferenceSettings ReferenceSettings() const;
    /// Whether the engine keeps downscaled copies of reconstructed pictures, for a first motion search.
    virtual bool HasSmallReferences() const { return Value(ids_.analysis) != 0; }
    /// Size of the engine's statistics, in front of the reconstructed pictures.
    virtual uint32_t StatisticsBytes() const { return 0; }
    virtual bool WritesDelimiter() const { return true; }
    /// Writes SEI messages, between the parameter sets and the slices.
    virtual void WriteInformation(EncodeTask&) {}

    Status BeginStream() override;
    void WriteHeaders(EncodeTask& task) override;
    void KeepState() override;
    void RestoreState() override { state_ = savedState_; }
    void RestartStream() override { state_.references->RestartStream(); }

    /// Write these parts of the configuration if they are due.
    void WriteLayersAndSlices(PacketBuilder& packets);
    void WriteDeblocking(PacketBuilder& packets);
    uint32_t Value(uint8_t id) const { return Properties().Value(id); }

    const HevcPicture& Picture() const { return picture_; }

private:
    HevcPictureRequest Request() const;
    uint32_t LevelOfStream() const;
    uint32_t OrderBits() const;
    void MakeSets();
    bool HasNewSets() const;
    void WriteParameterSets(EncodeTask& task);
    void WriteSliceHeader(PacketBuilder& packets) const;

    /// What changes from picture to picture, and is restored if one is refused.
    struct State {
        std::optional<HevcReferences> references;
        HevcParameterSets sets;        ///< what the stream has signalled last
        std::array<NalUnit, 3> units;  ///< VPS, SPS and PPS
        bool areSetsDue = false;       ///< with the next picture of the lowest temporal layer
    };

    const HevcPropertyIds& ids_;  ///< the interface's property numbers
    State state_, savedState_;
    HevcPicture picture_;  ///< the one that is being written
};

}  // namespace mmd
