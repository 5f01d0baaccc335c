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

/// How pictures are coded. Fields with a number go from the application to the engine as they are; the
/// numbers are those of the application's record.
struct PictureParams {
    uint32_t word0 = 0;
    uint32_t codesArithmetically = 0;
    uint32_t word2 = 0;
    uint32_t refreshesOnce = 0;
    uint32_t word4 = 0;
    uint32_t word5 = 0;
    uint32_t idrPeriod = 0;
    uint32_t iPeriod = 0;
    uint32_t headerPeriod = 0;
    std::array<uint32_t, 4> crop{};  ///< left, right, top, bottom
    uint32_t macroblocksPerSlice = 0;
    uint32_t refreshed = 0;  ///< macroblocks in each picture of a wave
    uint32_t refresh = 0;    ///< `EncodeH264PictureSettings::Refresh`
    uint32_t word16 = 0;
    std::array<uint32_t, 2> reserved72{};
    uint32_t word19 = 0;
    uint32_t orderCountType = 0;  ///< pic_order_cnt_type
    uint32_t word21 = 0;
    uint32_t word22 = 0;
    uint32_t constraintFlags = 0;
    uint32_t bFrames = 0;
    std::array<uint32_t, 4> reserved104{};
    uint32_t dropsBFrames = 0;
    uint32_t word30 = 0;
    uint32_t bSwitch = 0;
    uint32_t word32 = 0;
};

struct LayerParams {
    uint32_t highestQuality = 0;
    uint32_t highestLayer = 0;
    std::array<uint32_t, 7> words2{};
    std::array<uint32_t, 4> bytes{};
    uint32_t marksBase = 0;
    uint32_t word14 = 0;
    uint32_t hasWholeUnits = 0;
};

/// All parameters of a session, in groups.
struct ParamRecord {
    static constexpr uint32_t kRateBlocks = 8;

    uint32_t changed = 0;  ///< a bit for each group
    PictureParams picture;
    LayerParams layers;
    std::array<engine::Rates, kRateBlocks> rates{};  ///< two for each layer
    engine::Search search;
    std::array<uint32_t, 13> secondSearch{};
    uint32_t tools = 0;
    engine::Usability usability;
    engine::BufferTiming bufferTiming;
    engine::PictureTiming pictureTiming;
    engine::Regions regions;
    std::array<uint32_t, 2> switches{};
    uint32_t sound = 0;
    uint32_t extra = 0;
};
static_assert(sizeof(ParamRecord) == 2140 && offsetof(ParamRecord, picture.orderCountType) == 84 &&
              offsetof(ParamRecord, layers) == 136 && offsetof(ParamRecord, rates) == 200 &&
              offsetof(ParamRecord, search) == 1032 && offsetof(ParamRecord, usability) == 1184 &&
              offsetof(ParamRecord, bufferTiming) == 1720 && offsetof(ParamRecord, pictureTiming) == 1988 &&
              offsetof(ParamRecord, regions) == 2052 && offsetof(ParamRecord, sound) == 2132);

/// The groups into which the record is divided, as bits.
enum ParamGroup : uint32_t {
    kPictureGroup = 0x1,
    kLayerGroup = 0x2,
    kRateGroup = 0x4,  ///< of the first block
    kAllRateGroups = 0x3FC,
    kSearchGroup = 0x400,
    kSecondSearchGroup = 0x800,
    kToolGroup = 0x1000,
    kUsabilityGroup = 0x2000,
    kBufferTimingGroup = 0x4000,
    kPictureTimingGroup = 0x8000,
    kRegionGroup = 0x10000,
    kSwitchGroup = 0x20000,
    kSoundGroup = 0x40000,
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
    const ModeCaps* caps = nullptr;
};

/// A session's encoding parameters, of which applications read and write groups.
class EncodeParams : public ParamRecord {
public:
    void SetDefaults(const ParamContext& context);
    /// Corrects what can be corrected; false for what can't.
    bool Validate(const ParamContext& context);
    /// Takes the groups that `given` has changed, with what follows from them.
    void Merge(const EncodeParams& given, const ParamContext& context);
    /// The changed groups as the engine takes them. False when it can't.
    bool Write(TaskBlocks& blocks, const ParamContext& context) const;
    GopConfig MakeGopConfig(const ParamContext& context) const;
    /// Whether players that have heard this hear nothing new.
    bool HasSameHeaders(const EncodeParams& told) const;

    /// A group in an application's own record, in the version that it speaks. Each way leaves alone what that
    /// version doesn't have. False: no parameters have such values.
    bool ReadClient(uint32_t group, const ClientRecord& record, uint32_t version);
    void WriteClient(uint32_t group, const ClientRecord& record, uint32_t version,
                     uint32_t macroblocks) const;

private:
    static constexpr uint32_t kHighestQp = 51;

    void SetStreamDefaults(const ParamContext& context);
    void SetDisplayDefaults(const ParamContext& context);
    void SetRateDefaults(const ParamContext& context, uint32_t layer);
    /// Gives a layer its part of the stream's pictures, unless the application has said how many it has, and
    /// not just how many the stream has. Whether anything changed.
    bool SharePictures(const ParamContext& context, uint32_t layer);
    void SetSearchDefaults(const ParamContext& context);
    bool ValidatePicture(const ParamContext& context);
    bool ValidateDisplayPicture(const ParamContext& context) const;
    bool CanRefresh(const ParamContext& context) const;
    bool ShowsSomething(const ParamContext& context) const;
    bool ValidateRate(const ParamContext& context, uint32_t block);
    void CorrectSearch(const ParamContext& context);
    void CorrectRates(const ParamContext& context, uint32_t block);
    bool IsUsable(const ParamContext& context) const;
    bool CorrectRestriction(const ParamContext& context);
    bool WritePictureGroup(TaskBlocks& blocks, const ParamContext& context) const;
    void ComputeTargets(uint32_t block);
    uint32_t DeriveFromRate(const EncodeParams& before, const ParamContext& context);
    void ComputeUsability();
    void ComputeDelays();
    void ComputeTimingFlags();
};

}  // namespace mmd::first
