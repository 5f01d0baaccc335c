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

/// The packets as the driver writes them.
namespace driver = programs::first_encoder;

/// The first generation of encode engines: encodes H.264 as its packets say, and reports each task in a ring
/// of records. It stores reference pictures at offsets that the driver chooses, and reports a fault if a
/// packet refers to another picture than the one that is there, unless earlier pictures were lost: then it
/// uses what is there. It can also record displays on its own.
class FirstEncodeEngine : public VideoEngine {
public:
    void Run(Work& work) override;
    void CloseContext(uint64_t context) override;

    /// After this many pictures the engine answers that it executes nothing, until it is flushed.
    void StopAfter(uint32_t pictures) { left_ = pictures; }
    /// Least size of a display's next pictures, as with real ones that no rate limits.
    void FillPictures(uint32_t bytes) { leastBytes_ = bytes; }
    /// While `gives` is true, a display's pictures have no output; `fault` is the error that they report.
    void GiveNothing(bool gives, uint32_t fault = 0) {
        fault_ = fault;
        givesNothing_ = gives;
    }
    /// From now on the engine also reports a display's settings.
    void ReportSettings() { reportsSettings_ = true; }

    /// Luma of a display's simulated content: grey bands that identify the picture. The numbers continue when
    /// a stream restarts.
    static std::byte DisplaySample(uint32_t picture, uint32_t row) {
        return static_cast<std::byte>(32 + (row / 16 % 2 == 0 ? picture : picture / 12) % 12 * 16);
    }

private:
    /// A reference picture in the driver's buffer.
    struct Kept {
        uint64_t references;  // address of the buffer
        uint32_t frameNumber, order;
    };
    struct Stream {
        H264Coder::Stream properties;
        // For the VUI and SEI messages. Each picture may have a timing of its own.
        std::optional<driver::Usability> usability;
        std::optional<driver::BufferTiming> bufferTiming;
        std::optional<driver::PictureTiming> pictureTiming;
        uint32_t sinceBegin = 0;       // pictures since the last IDR picture
        uint32_t sincePeriod = 0;      // pictures since the last buffering period SEI
        uint32_t refreshedBlocks = 0;  // intra refresh: macroblocks of each picture
        uint32_t nextFresh = 0;        // intra refresh: next column
        bool hasB = false;             // B pictures, so output order differs
        uint32_t constantBits = 0;     // constant size of a picture; 0: variable
        size_t referencePitch = 0;
        std::map<uint32_t, Kept> kept;      // by offset in the buffer
        std::array<uint32_t, 2> written{};  // position in the output ring of each instance
        std::optional<TransportStream> display;
        // A display's second output. Only the start of a session refers to it, and the engine may write there
        // at any time, so it is kept alive.
        Memory::Pin secondMemory;
        std::span<std::byte> secondOutput;
        uint32_t secondWritten = 0;
        uint32_t shown = 0;          // pictures of a display since the start
        uint32_t nextPicture = 0;    // number that the next picture should have
        bool lacksPictures = false;  // some were lost since the last IDR picture

        H264Messages GetMessages() const {
            return {usability ? &*usability : nullptr, bufferTiming ? &*bufferTiming : nullptr,
                    pictureTiming ? &*pictureTiming : nullptr};
        }
    };
    /// What a group of packets says: one picture, or settings.
    struct Group {
        driver::Group head;
        uint32_t kind = 0;
        uint64_t references = 0, output = 0, reports = 0;
        uint32_t outputBytes = 0, records = 0;
        bool isReported = false;
        std::optional<driver::Reconstructed>
            reconstructed;                 // where the application wants the reconstructed picture
        std::optional<driver::Band> band;  // columns to refresh
        std::optional<driver::DriverAreas> areas;
        std::optional<driver::DirectReference> direct;  // reference outside the driver's buffer
    };

    static void NotePictures(Stream& stream, std::span<const EnginePacket> packets);
    void RunGroup(Work& work, std::span<const EnginePacket> packets, Stream& stream, Group& group);
    void Take(Work& work, const EnginePacket& packet, Stream& stream, Group& group);
    static void TakeSession(Work& work, const driver::Session& session, Stream& stream);
    static void TakeSettings(Work& work, const EnginePacket& packet, Stream& stream);
    /// They must be inside the buffer of references.
    static void CheckAreas(Work& work, const Group& group);
    static void TakeBuffer(Work& work, const EnginePacket& packet, Stream& stream, Group& group);
    void Code(Work& work, const driver::Picture& packet, Stream& stream, Group& group);
    // Find the memory of the picture and of its references. False if the packet's addresses are invalid.
    bool FindInput(Work& work, const driver::Picture& packet, const Stream& stream, const Group& group,
                   H264Coder::Picture& picture);
    static bool FindReferences(Work& work, const driver::Picture& packet, const Stream& stream,
                               const Group& group, H264Coder::Picture& picture);
    /// For columns of an intra refresh cycle that are coded separately; the picture may be the first one.
    bool FindDirectReference(Work& work, const driver::DirectReference& reference, const Stream& stream,
                             H264Coder::Picture& picture);
    /// Derives SEI messages from the pictures before and after this one.
    static void PlaceInStream(const driver::Picture& packet, const Group& group, Stream& stream,
                              H264Coder::Picture& picture);
    static void TellLongTerm(const driver::Picture& picture, driver::Report& report);
    static void Refresh(const driver::Picture& packet, const std::optional<driver::Band>& band,
                        Stream& stream, H264Coder::Picture& picture);
    static void GiveReconstructed(Work& work, const Stream& stream, const driver::Reconstructed& target,
                                  const PictureMemory& coded);
    /// Encodes the simulated content of a display, with sound if the driver wants it.
    void CodeDisplay(Work& work, Stream& stream, const Group& group);
    ByteList CodeShown(Stream& stream);
    static void TellOfDisplay(Work& work, const Group& group, const driver::DisplayReport& report);
    static std::span<std::byte> RecordAt(Work& work, const Group& group, uint32_t place);
    static bool WriteRecord(Work& work, const Group& group, uint32_t place,
                            std::span<const std::byte> report);
    void Report(Work& work, Group& group, driver::Report report);

    std::map<std::pair<uint64_t, uint32_t>, Stream> streams_;  // by context and the driver's session number
    uint32_t displayed_ = 0;                                   ///< number of pictures of all displays
    RgbInput rgb_;
    ByteList aside_;
    std::atomic<uint32_t> left_ = UINT32_MAX;
    std::atomic<uint32_t> leastBytes_ = 0, fault_ = 0;
    std::atomic<bool> givesNothing_ = false, reportsSettings_ = false;
    bool stopped_ = false;
};

}  // namespace sim
