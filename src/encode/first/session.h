#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "encode/first/engine/kept_outputs.h"
#include "encode/first/engine/ring_engine.h"
#include "encode/first/pictures/gop_manager_base.h"
#include "encode/first/pictures/layered_gop_manager.h"
#include "encode/first/session_base.h"

namespace mmd::first {

/// The temporal layers of a stream. Players can drop the highest ones.
struct StreamLayers {
    uint32_t mode = 0;                ///< must be 0: others add layers of quality, which no engine has
    std::array<uint32_t, 2> words{};  ///< passed on to the engine
    uint32_t count = 4;               ///< the most layers that the stream can have
};

/// The stream that an application wants, from an `EncodeH264Stream` or `EncodeH264LayerStream`.
struct StreamRequest {
    uint32_t width = 0, height = 0;
    uint32_t profile = 0, level = 0;                  ///< profile_idc and level_idc
    uint32_t rateNumerator = 0, rateDenominator = 0;  ///< frames, and the seconds that they take
    uint32_t usage = 0;                               ///< see `kFastUsage`
    bool field = false;                               ///< each picture is a field
    bool lowLatency = false;
    uint32_t references = 0;     ///< reference frames; 0: as many as the stream needs
    bool keepsLongTerm = false;  ///< there are long-term references
    uint32_t longTermCount = 0;
    bool singleInstance = false;           ///< only one engine instance encodes
    bool isWireless = false;               ///< the stream is for a wireless display, with little delay
    std::optional<StreamLayers> layers{};  ///< empty: there are none
    /// For the engine: a mode, two switches and a percentage. A mode with the first switch needs a black
    /// picture in the reference buffer.
    std::array<uint8_t, 4> auxiliary{};
    uint32_t auxiliaryWord = 0;  ///< passed on to the engine
};

/// A picture of the application's, with its surfaces. Without an input it only ends the stream.
struct PictureToEncode {
    PictureRequest request;
    PlaneRole view = PlaneRole::Frame;  ///< the frame or the field of `input` that it is
    VideoSurface* input = nullptr;
    VideoSurface* reconstructed = nullptr;  ///< gets the picture as decoders see it; null if not wanted
    bool mayKeepInput = false;              ///< the application won't change `input` before it was encoded
    /// The two references of a picture that is coded on its own (`PictureRequest::direct`).
    std::array<VideoSurface*, 2> direct{};
    bool HasDirectSurfaces() const { return direct[0] || direct[1]; }
    /// Quantisers, as a byte for each macroblock. A picture can have several maps, which are combined.
    struct Map {
        uint32_t kind = 0;  ///< an `EncodeH264Map::Kind`: quantisers, or offsets to them
        std::span<const std::byte> values;
    };
    std::vector<Map> maps;
};

/// A session that encodes the application's pictures as an H.264 stream. A picture goes from `Encode` to the
/// GOP manager, which decides about its type and references. The manager passes it back to `Submit`, which
/// makes a task of it for the `RingEngine`. From that, the application gets the outputs.
///
/// The engine can lose tasks: Direct3D 9 hosts drop commands silently, and the GPU can be reset. The session
/// then sends again what the engine lacks, and continues with an IDR picture.
class Session : public SessionBase, private PictureSink {
public:
    /// `onPicture` is called on another thread whenever a picture was encoded; it can be empty.
    Session(GpuDevice& device, const StreamRequest& request, std::function<void()> onPicture);
    ~Session() override;

    Status Init() override;
    virtual Status ReInitialize(const StreamRequest& request);
    Status TurnToFields();

    const StreamRequest& GetRequest() const { return request_; }
    bool HasLayers() const { return request_.layers.has_value(); }
    bool HasLayer(uint32_t layer, uint32_t quality) const override;
    Status SetParams(EncodeParams params) override;
    Status Control(uint32_t request) override;

    /// Encodes a picture, or queues it. `frameId`: the number that its output will have.
    virtual Status Encode(const PictureToEncode& picture, uint32_t& frameId);
    Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) override;
    Status ReleaseOutputs(uint32_t frameId) override;

protected:
    uint32_t Demand() const;
    Status StartEngine(const RingEngine::Session& session);
    void SendEnd(bool waits = true);
    bool KeepOutputs();

    StreamRequest request_;
    std::optional<AllocationPool> copies_, protectedCopies_, maps_;
    std::optional<InputPicture::Source> source_;  ///< these pools, and the size of the pictures
    std::unique_ptr<RingEngine> engine_;

private:
    /// A picture that the GOP manager hasn't passed on yet.
    struct Waiting {
        uint32_t frameId = 0;
        InputPicture input;
        Ref<VideoSurface> reconstructed;
        std::array<Ref<VideoSurface>, 2> direct;
    };

    EncodeMode Mode() const { return HasLayers() ? EncodeMode::Layers : EncodeMode::Full; }
    EngineKind ChooseEngine() const;
    bool Validate();
    bool ValidateFull(uint32_t& leastReferences);
    bool ValidateLayers();
    bool CheckLevel(uint32_t leastReferences);
    Status Build(uint16_t firstIdrId);
    std::unique_ptr<GopManagerBase> MakeGopManager(uint16_t firstIdrId);
    Status SendStart();
    Status QueryEngine(size_t& count, std::span<Output> outputs, bool waits);
    void CheckForLoss();
    Status RecoverFromLoss();
    bool HasRoom();
    Status Postpone(EncodeParams params);
    Status SendParams(EncodeParams params, bool keepsLayers);
    Status SendParamsFor(const PictureToEncode& picture);
    bool DefersLayers(const EncodeParams& params) const;
    bool CanCode(const PictureToEncode& picture) const;
    bool NeedsHeaders() const;
    /// Whether the engine reads RGB surfaces and converts them itself, instead of the library. That is so if
    /// settings want no copies, and the application doesn't say which colours the stream has.
    bool LeavesRgbToEngine() const {
        return !config_.copiesInput && params_.usability.video_signal_type_present_flag == 0;
    }
    engine::Usability SignaledUsability(engine::Usability vui) const;
    StreamColors SignaledColors() const;
    Status SignalColorsOf(const VideoSurface& picture);
    bool NeedsCopy(VideoSurface& surface, bool mayKeepInput) const;
    Status TakeInput(const PictureToEncode& picture, bool mayKeepInput, Waiting& waiting);
    Status PrepareReferences(const PictureToEncode& picture, PictureRequest& request);
    Status AddPicture(const PictureToEncode& picture, PictureRequest& request, bool mayKeepInput,
                      uint32_t& frameId);

    engine::Picture DescribePicture(const PictureRecord& record) const;
    bool Submit(const PictureRecord& record) override;
    bool TakesReconstructed(VideoSurface& surface, PlaneRole role) const;
    bool DescribeReconstructed(const PictureRecord& record, VideoSurface& surface, Task& task) const;

    const std::function<void()> onPicture_;
    uint32_t references_ = 0;       ///< reference frames
    bool allowsB_ = false;          ///< there can be B pictures
    bool needsProtection_ = false;  ///< the engine wants references in protected memory
    bool needsIdr_ = false;         ///< the next picture must be an IDR picture
    bool hasConvertedRgb_ = false;  ///< there were RGB pictures, which the library has converted
    bool hasYuv_ = false;           ///< there were YUV pictures
    EncodeParams sentParams_;       ///< parameters that the engine has got
    EncodeParams signaledParams_;   ///< parameters in the headers of the last IDR picture
    std::optional<StreamColors> signaledColors_;  ///< conversion of RGB that these headers signal
    bool missesStart_ = false;                    ///< the engine may not know the session
    std::vector<Waiting> waiting_;                ///< in the order in which they came
    KeptOutputs kept_;                            ///< copied outputs of earlier engine objects
    uint32_t nextFrameId_ = 1;                    ///< for the next engine object, so that numbers continue
    uint16_t nextIdrId_ = 0;                      ///< idr_pic_id for the next engine object
    uint32_t pictures_ = 0;  ///< since the start, including those that wait for the engine
    std::unique_ptr<GopManagerBase> gop_;
    LayeredGopManager* layeredGop_ = nullptr;  ///< `gop_`, if there are layers
};

}  // namespace mmd::first
