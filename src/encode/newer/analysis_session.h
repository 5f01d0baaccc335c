#pragma once

#include <array>
#include <cstdint>

#include "encode/newer/encode_session.h"
#include "encode/newer/engine/picture_packets.h"

namespace mmd {

/// A session in which an encode engine analyses pictures without a stream coming out: it writes how it would
/// encode them, block by block, into a buffer of the application. Encoders that run on the CPU use this.
class AnalysisSession final : public PropertySession {
public:
    using Part = AnalysisDescription::Part;

    AnalysisSession(GpuDevice& device, const EncodeSession::EngineInstance& engine);
    ~AnalysisSession() override { Stop(); }

    Status Open() { return stream_.Open(); }
    Status Start() override;
    void Stop() override;

    /// Submits the analysis of the picture that the properties name, together with a second picture.
    Status Run();
    /// Describes the parts of the output buffer, and returns how many there are.
    size_t DescribeOutput(std::array<Part, 3>& parts) const;
    /// Has the engine use its own tuning again.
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
    bool HasRoom(VideoSurface& output) const;
    void WriteOutput(VideoSurface& second, VideoSurface& output);

    GpuDevice& device_;
    const EncodeSession::EngineInstance engine_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    PacketBuilder packets_;
    OwnedSurface sessionBuffer_, codedBuffer_, references_;
    uint32_t pictureBytes_ = 0, outputBytes_ = 0;  ///< of a coded picture, at most, and of `codedBuffer_`
};

}  // namespace mmd
