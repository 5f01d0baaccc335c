#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <utility>

#include "programs/engines/first_encoder/packets.h"
#include "programs/engines/first_encoder/settings.h"
#include "simulator/gpu/engines/h264_coder.h"
#include "simulator/gpu/engines/rgb_input.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/transport_stream.h"
#include "simulator/gpu/engines/video_engine.h"
#include "simulator/gpu/memory.h"

namespace sim {

/// As the driver writes it.
namespace driver = programs::first_encoder;

/// The first encode engine: codes H.264 as its packets say, and reports each task in a ring of records. It
/// keeps what it coded where the driver says, and complains when it is to refer to something else there,
/// unless pictures have got lost on their way: then it takes what there is.
class FirstEncodeEngine : public VideoEngine {
public:
    void Run(Work& work) override;
    void CloseContext(uint64_t context) override;

    /// After so many pictures the engine answers that it executes nothing, until it is flushed.
    void StopAfter(uint32_t pictures) { left_ = pictures; }
    /// A display's next pictures need at least so many bytes, as some do where no rate limits them.
    void FillPictures(uint32_t bytes) { leastBytes_ = bytes; }
    /// A display's next pictures have neither outputs nor, unless it says so, a fault.
    void GiveNothing(bool gives, uint32_t fault = 0) {
        fault_ = fault;
        givesNothing_ = gives;
    }
    /// From now on the engine tells of a display's settings, too.
    void ReportSettings() { reportsSettings_ = true; }

    /// What a display shows: bands of grey that tell which picture it is. It goes on where a stream begins
    /// anew.
    static std::byte DisplaySample(uint32_t picture, uint32_t row) {
        return static_cast<std::byte>(32 + (row / 16 % 2 == 0 ? picture : picture / 12) % 12 * 16);
    }

private:
    struct Kept {
        uint64_t references;  // the buffer
        uint32_t frameNumber, order;
    };
    struct Stream {
        H264Coder::Stream properties;
        // For its messages to players. Each picture has a timing of its own, or none.
        std::optional<driver::Usability> usability;
        std::optional<driver::BufferTiming> bufferTiming;
        std::optional<driver::PictureTiming> pictureTiming;
        uint32_t sinceBegin = 0;       // pictures since the last IDR picture
        uint32_t sincePeriod = 0;      // and since a period of the buffer model began
        uint32_t refreshedBlocks = 0;  // of each picture in a wave
        uint32_t nextFresh = 0;        // column of the wave
        bool hasB = false;             // pictures, which are shown before others in front of them
        uint32_t constantBits = 0;     // that each picture is to have; 0: any number
        size_t referencePitch = 0;
        std::map<uint32_t, Kept> kept;      // by where it lies
        std::array<uint32_t, 2> written{};  // of each instance's output
        std::optional<TransportStream> display;
        // The second output of a display. Only the start names it: the engine may write there at any time.
        Memory::Pin secondMemory;
        std::span<std::byte> secondOutput;
        uint32_t secondWritten = 0;
        uint32_t shown = 0;          // pictures of a display since the start
        uint32_t nextPicture = 0;    // by the driver's count
        bool lacksPictures = false;  // that never came, since the last IDR picture

        H264Messages GetMessages() const {
            return {usability ? &*usability : nullptr, bufferTiming ? &*bufferTiming : nullptr,
                    pictureTiming ? &*pictureTiming : nullptr};
        }
    };
    /// What a group of packets is about.
    struct Group {
        driver::Group head;
        uint32_t kind = 0;
        uint64_t references = 0, output = 0, reports = 0;
        uint32_t outputBytes = 0, records = 0;
        bool isReported = false;
        std::optional<driver::Reconstructed> reconstructed;  // where to write what decoders will see
        std::optional<driver::Band> band;                    // the columns that the driver wants anew
        std::optional<driver::DriverAreas> areas;
        std::optional<driver::DirectReference> direct;  // of a picture that is coded by itself
    };

    static void NotePictures(Stream& stream, std::span<const EnginePacket> packets);
    void RunGroup(Work& work, std::span<const EnginePacket> packets, Stream& stream, Group& group);
    void Take(Work& work, const EnginePacket& packet, Stream& stream, Group& group);
    static void TakeSession(Work& work, const driver::Session& session, Stream& stream);
    static void TakeSettings(Work& work, const EnginePacket& packet, Stream& stream);
    /// They have to lie in the buffer of references.
    static void CheckAreas(Work& work, const Group& group);
    static void TakeBuffer(Work& work, const EnginePacket& packet, Stream& stream, Group& group);
    void Code(Work& work, const driver::Picture& packet, Stream& stream, Group& group);
    // Where the packet says that its picture and those that it refers to are. False: they can't be there.
    bool FindInput(Work& work, const driver::Picture& packet, const Stream& stream, const Group& group,
                   H264Coder::Picture& picture);
    static bool FindReferences(Work& work, const driver::Picture& packet, const Stream& stream,
                               const Group& group, H264Coder::Picture& picture);
    /// Columns that a wave brings anew, whose picture may be the first one.
    bool FindDirectReference(Work& work, const driver::DirectReference& reference, const Stream& stream,
                             H264Coder::Picture& picture);
    /// What comes before and behind the picture decides about its messages.
    static void PlaceInStream(const driver::Picture& packet, const Group& group, Stream& stream,
                              H264Coder::Picture& picture);
    static void TellLongTerm(const driver::Picture& picture, driver::Report& report);
    static void Refresh(const driver::Picture& packet, const std::optional<driver::Band>& band,
                        Stream& stream, H264Coder::Picture& picture);
    static void GiveReconstructed(Work& work, const Stream& stream, const driver::Reconstructed& target,
                                  const PictureMemory& coded);
    /// Codes what a display would show: the engine has nothing but its own pictures and sounds.
    void CodeDisplay(Work& work, Stream& stream, const Group& group);
    ByteList CodeShown(Stream& stream);
    static void TellOfDisplay(Work& work, const Group& group, const driver::DisplayReport& report);
    static std::span<std::byte> RecordAt(Work& work, const Group& group, uint32_t place);
    static bool WriteRecord(Work& work, const Group& group, uint32_t place,
                            std::span<const std::byte> report);
    void Report(Work& work, Group& group, driver::Report report);

    std::map<std::pair<uint64_t, uint32_t>, Stream> streams_;  // by context and the driver's name
    uint32_t displayed_ = 0;                                   ///< pictures of all displays
    RgbInput rgb_;
    ByteList aside_;
    std::atomic<uint32_t> left_ = UINT32_MAX;
    std::atomic<uint32_t> leastBytes_ = 0, fault_ = 0;
    std::atomic<bool> givesNothing_ = false, reportsSettings_ = false;
    bool stopped_ = false;
};

}  // namespace sim
