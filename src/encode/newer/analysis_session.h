#pragma once

#include <array>
#include <cstdint>

#include "encode/newer/encode_session.h"
#include "encode/newer/engine/picture_packets.h"

namespace mmd {

/// Has an encode engine look at pictures without coding them: it tells how it would code them, block by
/// block.
class AnalysisSession final : public PropertySession {
public:
    using Part = AnalysisDescription::Part;

    AnalysisSession(GpuDevice& device, const EncodeSession::Place& place);
    ~AnalysisSession() override { Stop(); }

    Status Open() { return stream_.Open(); }
    Status Start() override;
    void Stop() override;

    /// Looks at the picture that the properties name, beside a second one.
    Status Run();
    /// The parts that the output will have; their number is the answer.
    size_t DescribeOutput(std::array<Part, 3>& parts) const;
    /// Brings the engine's own settings back.
    void RestoreDefaults();

private:
    FrameSize SizeOfPictures() const;
    bool CodesHevc() const;
    Status CreateBuffers();
    void BeginTask();
    Status Send(std::span<VideoSurface* const> surfaces);
    void WriteConfiguration();
    void WriteStream(const PropertyReader& read);
    void WriteTuning(const PropertyReader& read);
    void WriteInput(VideoSurface& input);
    /// For all that the engine will write.
    bool HasRoom(VideoSurface& output) const;
    void WriteOutput(VideoSurface& second, VideoSurface& output);

    GpuDevice& device_;
    const EncodeSession::Place place_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    PacketBuilder packets_;
    OwnedSurface sessionBuffer_, codedBuffer_, references_;
    uint32_t pictureBytes_ = 0, outputBytes_ = 0;
};

}  // namespace mmd
