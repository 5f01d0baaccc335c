#pragma once

#include <array>
#include <cstdint>

#include "encode/newer/encode_session.h"
#include "encode/newer/engine/picture_packets.h"

namespace mmd {

/// A session in which an encode engine compares two pictures for an encoder on the CPU. It writes results for
/// each block into a buffer of the application, and no stream. After `Start`, each `Run` takes two pictures.
class AnalysisSession final : public PropertySession {
public:
    using Part = AnalysisDescription::Part;

    AnalysisSession(GpuDevice& device, const EngineInstance& engine);
    ~AnalysisSession() override { Stop(); }

    Status Open() { return stream_.Open(); }
    Status Start() override;
    void Stop() override;

    /// Submits the analysis of the surfaces that the application has set as properties.
    Status Run();
    /// Describes the parts of the output buffer, and returns how many there are.
    size_t DescribeOutput(std::array<Part, 3>& parts) const;
    /// Has the engine use its default tuning again, instead of the application's.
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
    bool CanRead(VideoSurface* picture) const;
    void WriteReferencePool();
    void WriteInput(VideoSurface& input);
    bool HasRoom(VideoSurface& output) const;
    void WriteOutput(VideoSurface& second, VideoSurface& output);

    GpuDevice& device_;
    const EngineInstance engine_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    PacketBuilder packets_;
    OwnedSurface sessionBuffer_, codedBuffer_, references_;
    uint32_t pictureBytes_ = 0, outputBytes_ = 0;  ///< of a coded picture, at most, and of `codedBuffer_`
};

}  // namespace mmd
