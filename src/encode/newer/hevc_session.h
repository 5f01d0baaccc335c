#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/encode_session.h"
#include "encode/newer/engine/picture_packets.h"
#include "encode/newer/pictures/hevc_headers.h"
#include "encode/newer/pictures/hevc_references.h"
#include "encode/newer/settings/hevc_common_properties.h"

namespace mmd {

/// An HEVC stream, through either interface: its parameter sets, the order of its pictures, and the headers
/// in front of them.
class HevcSession : public EncodeSession {
public:
    std::optional<NalUnit> ParameterSet(HeaderUnit unit) override;

protected:
    HevcSession(GpuDevice& device, const Interface& description, const Place& place,
                const HevcPropertyIds& ids)
        : EncodeSession(device, description, place), ids_(ids) {}

    // What else the interfaces differ in.
    virtual HevcParameterSets Sets() const;
    virtual HevcReferences::Settings ReferenceSettings() const;
    /// Whether pictures have smaller copies for a first search, and how much memory comes before all
    /// pictures.
    virtual bool HasSmallerPictures() const { return Value(ids_.analysis) != 0; }
    virtual uint32_t StatisticsBytes() const { return 0; }
    virtual bool WritesDelimiter() const { return true; }
    /// Units between the parameter sets and the slices.
    virtual void WriteInformation(EncodeTask&) {}

    Status BeginStream() override;
    void WriteHeaders(EncodeTask& task) override;
    void KeepState() override;
    void RestoreState() override;
    void BeginAnew() override { references_->BeginAnew(); }

    /// These parts of the configuration, where the engine doesn't have them.
    void WriteLayersAndSlices(PacketBuilder& packets);
    void WriteDeblocking(PacketBuilder& packets);
    uint32_t Value(uint8_t id) const { return Properties().Value(id); }
    FrameSize SizeOfFrames() const;
    /// To the engine, or where it doesn't write headers itself, in front of its output.
    void WriteUnit(EncodeTask& task, HeaderUnit kind, const NalUnit& unit) const;

    const HevcReferences::Picture& Picture() const { return picture_; }

private:
    HevcReferences::Request Request() const;
    uint32_t LevelOfStream() const;
    uint32_t OrderBits() const;
    void MakeSets();
    /// Whether players were told something that is no longer true.
    bool HasNewSets() const;
    void WriteParameterSets(EncodeTask& task);

    /// What pictures change besides their references.
    struct State {
        HevcParameterSets sets;
        std::array<NalUnit, 3> units;  ///< of the sets
        bool owesSets = false;         ///< with the next picture that has a place for them
    };

    const HevcPropertyIds& ids_;
    State state_, kept_;
    std::optional<HevcReferences> references_;
    HevcReferences::State keptReferences_;
    HevcReferences::Picture picture_;
};

}  // namespace mmd
