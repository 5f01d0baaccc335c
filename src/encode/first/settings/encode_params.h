#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "encode/first/settings/encoder_caps.h"
#include "encode/first/settings/task_blocks.h"
#include "encode/framework/client_record.h"

namespace mmd::first {

struct GopConfig;

/// Where the parameters of a session lie in its record. Those without a name here are between the application
/// and the engine.
enum ParamOffset : size_t {
    kEntropyParam = 8,
    kOverlapParam = 16,
    kPaddingParam = 52,  ///< rows below the picture, halved
    kIdrPeriodParam = 28,
    kIPeriodParam = 32,
    kHeaderPeriodParam = 36,
    kSliceParam = 56,  ///< macroblocks
    kRefreshParam = 60,
    kRefreshModeParam = 64,
    kOrderParam = 84,
    kAlignmentParam = 96,
    kBFramesParam = 100,
    kBOptionParam = 120,
    kBSwitchParam = 128,
    kHighestQualityParam = 136,
    kHighestLayerParam = 140,
    kBaseMarkParam = 188,
    kWholeUnitsParam = 196,
    kRateParam = 200,  ///< the first of eight blocks, two for each layer
    kMotionParam = 1032,
    kSecondMotionParam = 1128,
    kToolParam = 1180,
    kVuiParam = 1184,
    kHasSignalParam = 1208,
    kFullRangeParam = 1216,
    kHasColorsParam = 1220,
    kPrimariesParam = 1224,
    kTransferParam = 1228,
    kMatrixParam = 1232,
    kHasTimingParam = 1248,
    kUnitsParam = 1252,
    kTimeScaleParam = 1256,
    kFixedRateParam = 1260,
    kHasBufferModelParam = 1264,
    kBufferCountParam = 1268,
    kBufferModelEndParam = 1684,
    kHasRestrictionParam = 1688,
    kReorderedParam = 1712,
    kDecodedBufferParam = 1716,
    kHrdParam = 1720,
    kHrdPeriodParam = 1724,
    kTimingParam = 1988,
    kClockEnableParam = 2004,
    kClockFlagsParam = 2016,
    kRegionParam = 2052,
    kAudioParam = 2132,
    kExtraParam = 2136,
};

/// Fields of a rate-control block.
enum RateOffset : size_t {
    kMethodRate = 0,
    kBitrate = 4,
    kPeakRate = 8,
    kNumeratorRate = 12,
    kPeriodRate = 16,
    kQpRate = 20,
    kBufferRate = 32,
    kDenominatorRate = 36,
    kFullnessRate = 40,
    kTargetRate = 52,
    kPeakBitsRate = 56,
    kSmoothingRate = 64,
    kMaxQpRate = 68,
    kHrdRate = 80,
    kQpOffsetRate = 84,
    kKeepsTargetRate = 92,
};

/// The groups into which the record is divided. Each has a bit in the record's first word.
enum ParamGroup : uint32_t {
    kPictureGroup = 0x1,
    kLayerGroup = 0x2,
    kRateGroup = 0x4,  ///< of the first block
    kAllRateGroups = 0x3FC,
    kMotionGroup = 0x400,
    kSecondMotionGroup = 0x800,
    kToolGroup = 0x1000,
    kVuiGroup = 0x2000,
    kHrdGroup = 0x4000,
    kTimingGroup = 0x8000,
    kRegionGroup = 0x10000,
    kLastGroup = 0x20000,
    kAudioGroup = 0x40000,
    kExtraGroup = 0x80000,
    kAllGroups = 0xFFFFF,
};

/// What a session was made with, as far as its parameters depend on it.
struct ParamContext {
    uint32_t width = 0, height = 0;
    uint32_t profile = 0, level = 0;
    uint32_t rateNumerator = 0, rateDenominator = 0;
    uint32_t usage = 5;
    uint32_t macroblocks = 0;
    uint32_t references = 1;
    EncodeMode mode{};
    uint32_t mostLayers = 1;  ///< that the references are enough for
    bool isWireless = false;  ///< the stream goes to a display, with little delay
    bool lowLatency = false;
    bool enforcesHrd = false;
    bool allowsB = false;
    bool keepsLongTerm = false;
    bool wasSent = false;  ///< the engine has had parameters before
    const EncoderCaps::Block* caps = nullptr;
};

/// A session's encoding parameters: one record, of which applications read and write groups.
class EncodeParams {
public:
    uint32_t Get(size_t offset) const { return words_[offset / 4]; }
    void Set(size_t offset, uint32_t value) { words_[offset / 4] = value; }
    /// A block of rate control, two for each layer.
    static constexpr uint32_t kRateBlocks = 8;
    static constexpr size_t RateBlock(uint32_t block) { return kRateParam + size_t{104} * block; }

    uint32_t Changed() const { return words_[0]; }
    void SetChanged(uint32_t groups) { words_[0] = groups; }

    void SetDefaults(const ParamContext& context);
    /// Corrects what can be corrected; false for what can't.
    bool Validate(const ParamContext& context);
    /// Takes the groups that `given` has changed, with what follows from them.
    void Merge(const EncodeParams& given, const ParamContext& context);
    void TakeLayers(const EncodeParams& given);
    /// The changed groups as the engine takes them. False when it can't.
    bool Write(TaskBlocks& blocks, const ParamContext& context) const;
    GopConfig MakeGopConfig(const ParamContext& context) const;
    /// Whether a stream with the other parameters tells players the same.
    bool HasSameHeaders(const EncodeParams& other) const;

    /// A group in an application's own record, in the version that it speaks. Each way leaves alone what that
    /// version doesn't have. False: no parameters have such values.
    bool ReadClient(uint32_t group, const ClientRecord& record, uint32_t version);
    void WriteClient(uint32_t group, const ClientRecord& record, uint32_t version,
                     uint32_t macroblocks) const;

private:
    static constexpr uint32_t kHighestQp = 51;

    /// How rate control keeps to a bit rate.
    enum Method : uint32_t {
        kFixedQp = 0,
        kOldConstant = 1,
        kOldVariable = 2,
        kConstant = 3,
        kVariable = 4,
        kOtherConstant = 5,
        kOtherVariable = 6
    };

    std::span<std::byte> Bytes(size_t offset, size_t size) {
        return std::as_writable_bytes(std::span(words_)).subspan(offset, size);
    }
    std::span<const std::byte> Bytes(size_t offset, size_t size) const {
        return std::as_bytes(std::span(words_)).subspan(offset, size);
    }
    // Of the first rate-control block.
    uint32_t Rate(size_t offset) const { return Get(kRateParam + offset); }
    void SetRate(size_t offset, uint32_t value) { Set(kRateParam + offset, value); }

    void SetStreamDefaults(const ParamContext& context);
    void SetDisplayDefaults(const ParamContext& context);
    void SetRateDefaults(const ParamContext& context, uint32_t layer);
    void SetMotionDefaults(const ParamContext& context);
    bool ValidatePicture(const ParamContext& context);
    bool ValidateDisplayPicture(const ParamContext& context) const;
    bool ValidateRate(const ParamContext& context, uint32_t block);
    void CorrectSearch(const ParamContext& context);
    void CorrectRates(const ParamContext& context, uint32_t block);
    bool IsUsable(const ParamContext& context) const;
    bool CorrectRestriction(const ParamContext& context);
    bool WritePictureGroup(TaskBlocks& blocks, const ParamContext& context) const;
    void ComputeTargets(uint32_t block);
    uint32_t DeriveFromRate(const EncodeParams& before, const ParamContext& context);
    void ComputeVui();
    void ComputeDelays();
    void ComputeTimingFlags();

    std::array<uint32_t, 535> words_{};
};

}  // namespace mmd::first
