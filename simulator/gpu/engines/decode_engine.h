#pragma once

#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "simulator/gpu/engines/tiled_target.h"
#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// The video decode engine: follows the messages that the driver sends, decodes pictures into their targets
/// and reports each in its feedback buffer.
class DecodeEngine : public VideoEngine {
public:
    /// Without `decodes` all pictures are test pictures, for input that decoders had better not see.
    explicit DecodeEngine(bool decodes = true);
    ~DecodeEngine() override;

    void Run(Work& work) override;
    void CloseContext(uint64_t context) override;

    /// The next picture's feedback carries this status, 0 being success whatever the picture is like, and
    /// this number in place of its own. For tests of what the driver makes of errors; not while work runs.
    void AnswerNext(uint32_t status, std::optional<uint32_t> feedbackNumber = {});

    /// From now on pictures may go into tiled targets, which are a fault otherwise. Not while work runs.
    void SetTileAddress(TileAddress address) { tileAddress_ = std::move(address); }

private:
    class Stream;
    struct Answer {
        std::optional<uint32_t> status, feedbackNumber;
    };

    const bool decodes_;
    std::map<std::pair<uint64_t, uint32_t>, std::unique_ptr<Stream>> streams_;  // by context and handle
    Answer next_;
    TileAddress tileAddress_;
};

}  // namespace sim
