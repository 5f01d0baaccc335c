#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "mmd/h264_encoder_records.h"
#include "simulator/bitstream/bits.h"
#include "simulator/player/encoder_channel.h"
#include "simulator/player/frame.h"

namespace sim {

/// A record that a test builds from 32-bit values at given offsets, as applications compiled against other
/// headers do.
class ApplicationRecord {
public:
    using Words = std::initializer_list<std::pair<size_t, uint32_t>>;

    explicit ApplicationRecord(uint32_t size, Words words = {}) : bytes_(size) {
        Put(0, size);
        for (const auto& [offset, word] : words) Put(offset, word);
    }
    template <typename T>
    ApplicationRecord& Put(size_t offset, const T& value) {
        std::memcpy(bytes_.data() + offset, &value, sizeof value);
        return *this;
    }
    template <typename T = uint32_t>
    T Get(size_t offset) const {
        T value;
        std::memcpy(&value, bytes_.data() + offset, sizeof value);
        return value;
    }
    void* Address() { return bytes_.data(); }

private:
    std::vector<std::byte> bytes_;
};

/// An application that encodes H.264 with the first encode engine. Functions return the status in the
/// command's record; 0 is success.
class VideoEncoder {
public:
    using Picture = mmd::EncodeH264Picture;
    enum class Type : uint32_t {
        Automatic = Picture::kAutomatic,
        Disposable = Picture::kDisposable,
        Idr = Picture::kIdr,
        I = Picture::kI,
        P = Picture::kP,
        B = Picture::kB,
    };
    enum class Part : uint32_t {
        Frame = Picture::kFrame,
        TopField = Picture::kTopField,
        BottomField = Picture::kBottomField
    };
    enum Status : uint32_t {
        kFailed = static_cast<uint32_t>(mmd::ClientStatus::Failed),
        kInvalid = static_cast<uint32_t>(mmd::ClientStatus::InvalidArgument),
        kBusy = static_cast<uint32_t>(mmd::ClientStatus::Busy),
    };
    enum ParameterItem : uint32_t {
        kPictures = mmd::EncodeH264Items::kPictureSettings,
        kRate = mmd::EncodeH264Items::kRateSettings,
        kLayers = mmd::EncodeH264Items::kLayerSettings,
    };

    struct Properties {
        uint32_t width = 0, height = 0;
        uint32_t profile = 77, level = 40;
        uint32_t longTerm = 0;  ///< number of long-term references
        uint32_t references = 0;
        uint32_t layers = 0;      ///< temporal layers; 0: none
        bool isWireless = false;  ///< for a wireless display, with low latency
        bool hasLowLatency = false;
        void (*onPicture)(void* context) = nullptr;
        void* context = nullptr;
    };
    struct Request {
        Type type = Type::Automatic;
        std::optional<uint32_t> keepAs{};   ///< index of the long-term reference that it becomes
        std::optional<uint32_t> useOnly{};  ///< mask of the long-term references that it may use
        bool ends = false;                  ///< last picture of the stream
        Part part = Part::Frame;
        bool insertsHeaders = false;
        bool refreshes = false;            ///< starts an intra refresh cycle
        SurfaceHandle reconstructed{};     ///< gets the reconstructed picture
        std::span<const std::byte> map{};  ///< a quantiser for each macroblock
        /// References in surfaces of the application, for a picture that is encoded separately.
        std::array<SurfaceHandle, 2> direct{};
    };
    struct Output {
        uint32_t frameId = 0, status = 0, type = 0;
        ByteList data;
    };

    VideoEncoder(Dx9Device& device, const Properties& properties);
    VideoEncoder(Dx11Device& device, const Properties& properties);
    VideoEncoder(const VideoEncoder&) = delete;
    VideoEncoder& operator=(const VideoEncoder&) = delete;

    explicit operator bool() const { return session_ != 0; }
    /// Status of the session's creation.
    uint32_t Result() const { return result_; }

    /// Sends any command to the session, or to the interface itself.
    uint32_t Command(uint32_t number, ApplicationRecord* in, ApplicationRecord* out,
                     std::span<const SurfaceHandle> surfaces = {});
    uint32_t SetParameters(ParameterItem item, ApplicationRecord record);
    uint32_t Encode(SurfaceHandle picture, const Request& request, uint32_t* frameId = nullptr);
    uint32_t Encode(SurfaceHandle picture) { return Encode(picture, Request{}); }
    /// Encodes the pictures that the encoder has delayed for reordering.
    uint32_t Finish();
    /// Returns the output that is ready, and releases the encoder's memory for it.
    std::vector<Output> Take();
    /// Appends that output to `stream`.
    void Collect(ByteList& stream);

    mmd::HostHandle Extension() const { return channel_.Extension(); }

private:
    void Open(const Properties& properties);
    uint32_t Send(mmd::EncodeH264Command number, void* in, void* out,
                  std::span<const SurfaceHandle> surfaces = {});

    const EncoderChannel channel_;
    uint64_t session_ = 0;
    uint32_t result_ = kFailed;
};

}  // namespace sim
