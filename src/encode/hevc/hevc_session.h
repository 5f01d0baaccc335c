#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/hevc/hevc_headers.h"
#include "encode/hevc/hevc_references.h"
#include "encode/packets/encode_session.h"
#include "encode/packets/picture_packets.h"

namespace mmd {

/// An HEVC stream, through either interface: its parameter sets, the order of its pictures, and the headers
/// in front of them.
class HevcSession : public EncodeSession {
public:
    /// The numbers of the properties that both interfaces have.
    struct Ids {
        uint8_t width, height, tier, level, analysis;
        uint8_t sliceMode, treeBlocksPerSlice, treeBlocksPerSegment;
        uint8_t asymmetricPartitions, strongSmoothing, constrainedIntra, mergeLevel;
        uint8_t arithmeticTable, mergeCandidates;
        uint8_t filtersAcrossSlices, deblockingDisabled, betaOffset, tcOffset, cbQuantizer, crQuantizer;
        uint8_t rateMethod;
        uint8_t layers, activeLayers, longTermSlots;
        uint8_t intraByNumber, idrInterval, intraPeriod, numberPeriod, repeatMode, refreshMode, refreshPeriod;
        // Of each picture.
        uint8_t number, type, repeatsSets;
        uint8_t marksLongTerm, longTermIndex, longTermMask, usesLongTerm;
    };

    std::optional<NalUnit> ParameterSet(HeaderUnit unit) override;

protected:
    HevcSession(MmdDeviceBase& device, const Interface& description, const Place& place, const Ids& ids)
        : EncodeSession(device, description, place), ids_(ids) {}

    // What else the interfaces differ in.
    virtual HevcSetRecord Sets() const;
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
    void WriteLayersAndSlices(IbBuilder& packets);
    uint32_t Value(uint8_t id) const { return Properties().Value(id); }
    FrameSize SizeOfFrames() const;
    /// To the engine, or where it doesn't write headers itself, in front of its output.
    void WriteUnit(EncodeTask& task, HeaderUnit kind, const NalUnit& unit) const;

    const HevcReferences::Picture& Picture() const { return picture_; }

private:
    HevcReferences::Request Request() const;
    uint32_t LevelOfStream() const;
    void MakeSets();
    /// Whether players were told something that is no longer true.
    bool HasNewSets() const;
    void WriteParameterSets(EncodeTask& task);

    /// What pictures change besides their references.
    struct State {
        HevcSetRecord sets;
        std::array<NalUnit, 3> units;  ///< of the sets
        bool owesSets = false;         ///< with the next picture that has a place for them
    };

    const Ids& ids_;
    State state_, kept_;
    std::optional<HevcReferences> references_;
    HevcReferences::State keptReferences_;
    HevcReferences::Picture picture_;
};

}  // namespace mmd
