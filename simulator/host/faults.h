#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>

namespace sim {

/// Where the host departs from what it usually does. A test may add to it at any time that the host is idle.
class FaultPlan {
public:
    using EscapeReply =
        std::function<uint32_t(std::span<const std::byte> input, std::span<std::byte> output)>;

    /// Refuses the next escapes that carry this code or command.
    FaultPlan& FailEscape(uint32_t codeOrCommand, uint32_t status = 1, int times = 1) {
        failures_[codeOrCommand] = {status, times};
        return *this;
    }
    /// Answers them in the driver's place from now on. The output arrives as the library preset it.
    FaultPlan& Reply(uint32_t codeOrCommand, EscapeReply reply) {
        replies_[codeOrCommand] = std::move(reply);
        return *this;
    }

    /// The status of a planned refusal, which is then used up.
    std::optional<uint32_t> TakeEscapeFailure(uint32_t codeOrCommand) {
        const auto failure = failures_.find(codeOrCommand);
        if (failure == failures_.end() || failure->second.times <= 0) return {};
        --failure->second.times;
        return failure->second.status;
    }
    /// Empty without a planned answer.
    EscapeReply FindEscapeReply(uint32_t codeOrCommand) const {
        const auto reply = replies_.find(codeOrCommand);
        return reply == replies_.end() ? nullptr : reply->second;
    }

private:
    struct Failure {
        uint32_t status = 1;
        int times = 0;
    };

    std::map<uint32_t, Failure> failures_;
    std::map<uint32_t, EscapeReply> replies_;
};

}  // namespace sim
