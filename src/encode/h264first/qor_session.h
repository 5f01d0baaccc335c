#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "encode/h264first/encode_params.h"
#include "encode/h264first/gop_manager.h"
#include "encode/h264first/ring_engine.h"

namespace mmd {

/// An application's H.264 stream on the first encode engine.
class QorSession final : private PictureSink {
public:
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
        uint32_t mapKind = 0;
        std::span<const std::byte> map;
    };

    QorSession(MmdDeviceBase& device, const Request& request, std::function<void()> onPicture);
    ~QorSession() override;
    QorSession(const QorSession&) = delete;
    QorSession& operator=(const QorSession&) = delete;

    Status Init();
    /// Begins the stream anew with other properties.
    Status ReInitialize(const Request& request);

    const Request& GetRequest() const { return request_; }
    uint32_t Macroblocks() const { return params_.macroblocks; }
    const EncodeParams& Params() const { return values_; }
    /// `Busy` here and below: the application must release outputs first.
    Status SetParams(EncodeParams params);
    /// Tells the driver how much there is to do.
    Status ReportLoad();

    Status Encode(const Picture& picture, uint32_t& frameId);
    Status QueryOutputs(size_t& count, std::span<QorOutput> outputs, bool waits);
    Status ReleaseOutputs(uint32_t frameId);

    /// What the application gets to know of an encoding mode. Empty when there is none.
    static std::optional<EncoderCaps::Block> QueryCaps(MmdDeviceBase& device, uint32_t mode);

private:
    struct Waiting {
        uint32_t frameId = 0;
        InputPicture input;
        Ref<VideoSurface> reconstructed;
    };

    bool Validate();
    bool CheckLevel(uint32_t leastReferences);
    Status Build(uint16_t firstIdrId);
    Status SendStart();
    void SendEnd();
    uint32_t Demand() const;
    bool NeedsCopy(const Picture& picture) const;

    bool Submit(const PictureRecord& record) override;
    void DescribeSurfaces(const PictureRecord& record, const Waiting& waiting, QorTask& task) const;

    MmdDeviceBase& device_;
    const QorEncodeConfig& config_;
    Request request_;
    const std::function<void()> onPicture_;
    EncoderCaps::Block caps_{};
    ParamContext params_;
    uint32_t references_ = 0;
    bool codesB_ = false;
    EngineKind engineKind_{};
    EngineStream stream_;
    bool isOpen_ = false;

    // In the order in which they need each other.
    AllocationPool maps_;
    std::optional<AllocationPool> copies_;
    std::optional<InputPicture::Source> source_;
    std::unique_ptr<QorRingEngine> engine_;
    std::vector<Waiting> waiting_;
    std::unique_ptr<QorGopManager> gop_;
    EncodeParams values_;
};

}  // namespace mmd
