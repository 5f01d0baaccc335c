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

/// An application's H.264 stream on the first encode engine.
class Session : public SessionBase, private PictureSink {
public:
    /// A stream whose highest layers can be left out.
    struct Layers {
        uint32_t mode = 0;  ///< how layers differ in more than their pictures; no engine has that
        std::array<uint32_t, 2> words{};
        uint32_t count = 4;
    };
    struct Request {
        uint32_t width = 0, height = 0;
        uint32_t profile = 0, level = 0;
        uint32_t rateNumerator = 0, rateDenominator = 0;
        uint32_t usage = 0;  ///< 1 speed, 5 both, 10 quality
        bool field = false;
        bool lowLatency = false;
        uint32_t references = 0;  ///< 0: as many as the stream needs
        bool keepsLongTerm = false;
        uint32_t longTermCount = 0;
        bool singleInstance = false;
        bool isWireless = false;  ///< the stream goes to a display, with little delay
        std::optional<Layers> layers{};
        std::array<uint8_t, 4> auxiliary{};  ///< a mode, two switches and a percentage, for the engine
        uint32_t auxiliaryWord = 0;
    };
    /// A picture with what the application gives and wants for it. Without an input it is the stream's end.
    struct Picture {
        PictureRequest request;
        PlaneRole view = PlaneRole::Frame;
        VideoSurface* input = nullptr;
        VideoSurface* reconstructed = nullptr;
        bool mayKeepInput = false;  ///< the engine may read the application's surface
        /// What a picture refers to that is coded by itself.
        std::array<VideoSurface*, 2> direct{};
        bool HasDirectSurfaces() const { return direct[0] || direct[1]; }
        /// Numbers for the macroblocks. Several maps become one.
        struct Map {
            uint32_t kind = 0;
            std::span<const std::byte> values;
        };
        std::vector<Map> maps;
    };

    Session(GpuDevice& device, const Request& request, std::function<void()> onPicture);
    ~Session() override;

    Status Init() override;
    /// Begins the stream anew with other properties. What was coded until then stays to be taken.
    virtual Status ReInitialize(const Request& request);
    /// Begins it anew with the same settings, for fields.
    Status TurnToFields();

    const Request& GetRequest() const { return request_; }
    bool HasLayers() const { return request_.layers.has_value(); }
    bool HasLayer(uint32_t layer, uint32_t quality) const override;
    Status SetParams(EncodeParams params) override;
    /// The start tells the driver how much there is to do.
    Status Control(uint32_t request) override;

    virtual Status Encode(const Picture& picture, uint32_t& frameId);
    Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) override;
    Status ReleaseOutputs(uint32_t frameId) override;

protected:
    uint32_t Demand() const;
    Status Open(EngineKind engine) { return OpenStream(engine, Demand()); }
    Status StartEngine(const RingEngine::Session& session);
    void SendEnd(bool waits = true);
    bool KeepOutputs();

    Request request_;
    std::optional<AllocationPool> copies_, protectedCopies_, maps_;
    std::optional<InputPicture::Source> source_;
    std::unique_ptr<RingEngine> engine_;

private:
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
    void NoteLoss();
    Status MakeUpForLoss();
    bool HasRoom();
    Status Postpone(EncodeParams params);
    /// Whether the number of layers can't change now.
    bool DefersLayers(const EncodeParams& params) const;
    bool CanCode(const Picture& picture) const;
    /// Which converts it in its own way: only where settings want no copies, and the application no colours.
    bool LeavesRgbToEngine() const {
        return !config_.copiesInput && values_.usability.video_signal_type_present_flag == 0;
    }
    engine::Usability SignaledUsability(engine::Usability told) const;
    StreamColors SignaledColors() const;
    Status TellColorsOf(const VideoSurface& picture);
    bool NeedsCopy(VideoSurface& surface, bool mayKeepInput) const;
    Status TakeInput(const Picture& picture, bool mayKeepInput, Waiting& waiting);
    /// Has references of the kind that a display's pictures need. New ones are empty.
    Status PrepareReferences(const Picture& picture, PictureRequest& request);

    engine::Picture DescribePicture(const PictureRecord& record) const;
    bool Submit(const PictureRecord& record) override;
    bool TakesReconstructed(VideoSurface& surface, PlaneRole role) const;
    /// False when the surface can't take the picture that later ones refer to.
    bool DescribeReconstructed(const PictureRecord& record, VideoSurface& surface, Task& task) const;

    const std::function<void()> onPicture_;
    uint32_t references_ = 0;
    bool codesB_ = false;
    bool protectsPictures_ = false;                   ///< what the engine said about the last output
    bool needsIdr_ = false;                           ///< the next picture must be an IDR one
    bool convertsRgb_ = false, takesPlanes_ = false;  ///< what the application's pictures were until now
    EncodeParams sentParams_;                         ///< as the engine has got them
    EncodeParams shown_;                              ///< as decoders have heard them
    std::optional<StreamColors> signaledColors_;      ///< of RGB, as decoders have heard
    bool missesStart_ = false;                        ///< the engine may not know the stream
    std::vector<Waiting> waiting_;
    KeptOutputs kept_;
    uint32_t nextFrameId_ = 1;  ///< of an engine to come
    uint16_t nextIdrId_ = 0;    ///< once a new start succeeds
    uint32_t pictures_ = 0;     ///< that the engine has got, or will get once it has room
    std::unique_ptr<GopManagerBase> gop_;
    LayeredGopManager* layeredGop_ = nullptr;  ///< the same, where there are layers
};

}  // namespace mmd::first
