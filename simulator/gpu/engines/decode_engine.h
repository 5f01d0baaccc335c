#pragma once

#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "simulator/gpu/engines/tiled_target.h"
#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// The video decode engine. The driver sends it a message and a bitstream for each picture; it decodes into
/// the target surface, and writes a report into the feedback buffer.
class DecodeEngine : public VideoEngine {
public:
    /// `decodes` false: it draws test pictures instead (`test_picture.h`), for input that shouldn't reach
    /// real decoders.
    explicit DecodeEngine(bool decodes = true);
    ~DecodeEngine() override;

    void Run(Work& work) override;
    void CloseContext(uint64_t context) override;

    /// The next report gets this status instead of 0 (success), and this number instead of the picture's, to
    /// test how the driver handles errors. Not while work runs.
    void AnswerNext(uint32_t status, std::optional<uint32_t> feedbackNumber = {});

    /// Sets the tiling of targets that a test tiles itself; without it, they are a fault. Not while work
    /// runs.
    void SetTileAddress(TileAddress address) { tileAddress_ = std::move(address); }

private:
    class Stream;
    struct Answer {
        std::optional<uint32_t> status, feedbackNumber;
    };

    const bool decodes_;
    std::map<std::pair<uint64_t, uint32_t>, std::unique_ptr<Stream>>
        streams_;  // by context and stream handle
    Answer next_;
    TileAddress tileAddress_;
};

}  // namespace sim
