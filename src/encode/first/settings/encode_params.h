#pragma once

#include <array>
#include <cstdint>

#include "encode/first/settings/encoder_caps.h"
#include "encode/first/settings/task_blocks.h"
#include "encode/framework/client_record.h"

namespace mmd::first {

struct GopConfig;

/// How pictures are coded. The fields mean the same as in the application's `EncodeH264PictureSettings`.
/// Numbered ones (`word...`) are passed on to the engine.
struct PictureParams {
    enum BSwitch : uint32_t { kAllowsB = 1, kForbidsB = 2 };

    uint32_t word0 = 0;
    uint32_t codesArithmetically = 0;  ///< entropy_coding_mode_flag
    uint32_t word2 = 0;
    uint32_t refreshesOnce = 0;  ///< columns of an intra refresh don't overlap
    uint32_t word4 = 0;
    uint32_t word5 = 0;
    uint32_t idrPeriod = 0;  ///< pictures; 0: never, as for the next two
    uint32_t iPeriod = 0;
    uint32_t headerPeriod = 0;
    std::array<uint32_t, 4> crop{};  ///< frame_crop_left_offset, right, top, bottom
    uint32_t macroblocksPerSlice = 0;
    uint32_t refreshed = 0;  ///< macroblocks that each picture of an intra refresh refreshes
    uint32_t refresh = 0;    ///< `EncodeH264PictureSettings::Refresh`
    uint32_t word16 = 0;
    uint32_t word19 = 0;
    uint32_t orderCountType = 0;  ///< pic_order_cnt_type
    uint32_t word21 = 0;
    uint32_t word22 = 0;
    uint32_t constraintFlags = 0;  ///< constraint_set0_flag in bit 7, and so on
    uint32_t bFrames = 0;          ///< B pictures between two others
    uint32_t dropsBFrames = 0;     ///< 1: no picture refers to a B picture
    uint32_t word30 = 0;
    uint32_t bSwitch = 0;  ///< `kForbidsB`: no B pictures, whatever `bFrames` says
    uint32_t word32 = 0;
};

/// Temporal layers, as in `EncodeH264LayerSettings`. Numbered fields are passed on to the engine.
struct LayerParams {
    uint32_t highestQuality = 0;  ///< always 0: no engine has layers of quality
    uint32_t highestLayer = 0;
    std::array<uint32_t, 7> words2{};
    std::array<uint32_t, 4> bytes{};
    uint32_t marksBase = 0;  ///< always 0: only for layers of quality
    uint32_t word14 = 0;
    uint32_t hasWholeUnits = 0;  ///< `GopConfig::wholeUnits`
};

/// All parameters of a session, in groups that the engine gets one by one. It consists of 32-bit values only,
/// as client_params.cpp has tables of their offsets.
struct ParamRecord {
    static constexpr uint32_t kRateBlocks = 8;

    uint32_t changed = 0;  ///< `ParamGroup`s that are new, or that the engine has yet to get
    PictureParams picture;
    LayerParams layers;
    /// Rate control, two blocks for each temporal layer: the second one is for a layer of quality, and
    /// unused. Streams without layers have the first block only.
    std::array<engine::Rates, kRateBlocks> rates{};
    engine::Search search;
    std::array<uint32_t, 13> secondSearch{};  ///< `engine::SecondSearch`, without its last values
    uint32_t tools = 0;                       ///< passed on to the engine; only tools of its makers send it
    engine::Usability usability;
    engine::BufferTiming bufferTiming;
    engine::PictureTiming pictureTiming;
    engine::Regions regions;
    std::array<uint32_t, 2> switches{};  ///< passed on to the engine
    uint32_t sound = 0;                  ///< format of a display's sound, see `EncodeDisplaySettings`
    uint32_t extra = 0;                  ///< passed on to the engine
    // What `usability` signals in the application's units. Both follow from the rate settings.
    uint32_t signaledPeakBitrate = 0;  ///< bits per second
    uint32_t signaledBufferBits = 0;
};

/// The groups of `ParamRecord`, in its order.
enum ParamGroup : uint32_t {
    kPictureGroup = 0x1,
    kLayerGroup = 0x2,
    kRateGroup = 0x4,  ///< the first block of rate control; for the others, see `RateGroupOf`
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
/// The group of a block of rate control: `rates[block]`.
constexpr uint32_t RateGroupOf(uint32_t block) { return uint32_t{kRateGroup} << block; }

/// Properties of the session on which its parameters depend.
struct ParamContext {
    uint32_t width = 0, height = 0;
    uint32_t profile = 0, level = 0;
    uint32_t rateNumerator = 0, rateDenominator = 0;
    uint32_t usage = kNormalUsage;
    uint32_t macroblocks = 0;  ///< in a picture, that is a frame or a field
    uint32_t references = 1;   ///< reference frames
    EncodeMode mode{};
    uint32_t mostLayers = 1;  ///< the most temporal layers: those of the request, if the references suffice
    bool isWireless = false;  ///< the stream is for a wireless display
    bool lowLatency = false;
    bool enforcesHrd = false;  ///< a display's stream never overflows the players' buffer
    bool allowsB = false;      ///< the engine and the references allow B pictures
    bool keepsLongTerm = false;
    bool wasSent = false;  ///< the engine has got parameters before
    const ModeCaps* caps = nullptr;
};

/// A session's parameters. Groups that an application has changed are checked (`Validate`), copied with
/// updates of all that depends on them (`Merge`), and written into packets for the engine (`Write`).
class EncodeParams : public ParamRecord {
public:
    /// Sets the initial parameters of a session, with all groups as changed that it has.
    void SetDefaults(const ParamContext& context);
    bool Validate(const ParamContext& context);
    void Merge(const EncodeParams& given, const ParamContext& context);
    bool Write(TaskBlocks& blocks, const ParamContext& context) const;
    GopConfig MakeGopConfig(const ParamContext& context) const;
    bool LeavesVisiblePart(const ParamContext& context) const;
    bool HasSameHeaders(const EncodeParams& signaled) const;

    /// Reads or writes a group in the application's record. Fields that are newer than the application's
    /// interface `version` aren't touched. `ReadClient` returns false for invalid values.
    bool ReadClient(uint32_t group, const ClientRecord& record, uint32_t version);
    void WriteClient(uint32_t group, const ClientRecord& record, uint32_t version,
                     uint32_t macroblocks) const;

private:
    static constexpr uint32_t kHighestQp = 51;

    struct BufferValues {
        uint32_t bit_rate_value_minus1;
        uint32_t cpb_size_value_minus1;
    };

    /// Relative frame rate of a temporal layer: each has as many pictures as all layers below it together.
    static uint32_t PicturesOfLayer(uint32_t layer) { return layer == 0 ? 1 : 1u << (layer - 1); }
    void SetStreamDefaults(const ParamContext& context);
    void SetDisplayDefaults(const ParamContext& context);
    void SetRateDefaults(const ParamContext& context, uint32_t layer);
    bool SplitFrameRate(const ParamContext& context, uint32_t layer);
    void SetSearchDefaults(const ParamContext& context);
    bool ValidatePicture(const ParamContext& context);
    bool ValidateDisplayPicture(const ParamContext& context) const;
    bool CanRefresh(const ParamContext& context) const;
    bool ValidateRate(const ParamContext& context, uint32_t block);
    void CorrectSearch(const ParamContext& context);
    void CorrectRates(const ParamContext& context, uint32_t block);
    bool IsUsabilityValid(const ParamContext& context) const;
    bool CorrectRestriction(const ParamContext& context);
    bool WritePictureGroup(TaskBlocks& blocks, const ParamContext& context) const;
    void ComputeTargets(uint32_t block);
    uint32_t DeriveFromRate(const EncodeParams& before, const ParamContext& context);
    void ComputeUsability();
    BufferValues ComputeBufferValues() const;
    void ConvertBufferValues(const EncodeParams& before);
    void ComputeDelays();
    void ComputeTimingFlags();
};

}  // namespace mmd::first
