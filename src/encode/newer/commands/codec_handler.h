#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "encode/newer/commands/property_handler.h"
#include "encode/newer/encode_session.h"

namespace mmd {

/// Executes the commands of an encoder interface whose sessions are `EncodeSession`s: `H264`, `Hevc`, or
/// `DecodeEngineHevc`, which encodes HEVC on the decode engine. An `Interface` says in what they differ.
class CodecHandler final : public PropertyHandler {
public:
    /// A property by which applications read something about the output that was polled last.
    struct OutputProperty {
        uint8_t id;
        PropertyType type;
        uint64_t (*value)(const EncodeOutput& output);
        bool isAlwaysThere = false;  ///< can also be read before the first output, as 0
    };
    /// What differs between the interfaces.
    struct Interface {
        std::span<const PropertyCommand> commands;  ///< by their numbers, from 1 on
        uint32_t version;        ///< what applications are told; the major version is in the upper half
        uint64_t propertyCount;  ///< property numbers from here on are refused
        std::span<const OutputProperty> outputs;
        /// The engine for each value of `PropertySessionRequest::instance`. Engines are counted from 0.
        std::span<const uint8_t> instances;
        bool (*acceptsVersion)(uint16_t major, uint16_t minor);
        std::unique_ptr<EncodeSession> (*create)(GpuDevice& device, uint32_t instance);
        bool codesHevc = false;
        bool tellsMinimumFirst = false;  ///< `GetRange` returns the minimum first
    };

    CodecHandler(GpuDevice& device, const Interface& description)
        : PropertyHandler(description.commands, description.version, description.propertyCount),
          device_(device),
          interface_(description) {}

private:
    struct EncodeClient final : Client {
        PropertySession& Session() override { return *session; }
        void ForgetOutput() override { hasOutput = false; }

        std::unique_ptr<EncodeSession> session;
        /// The output that was polled last. After the session has stopped, only the properties that are
        /// always there can still be read from it: then `hasOutput` is false.
        std::optional<EncodeOutput> output;
        bool hasOutput = false;
    };

    bool AcceptsVersion(uint16_t major, uint16_t minor) const override {
        return interface_.acceptsVersion(major, minor);
    }
    std::unique_ptr<Client> Create(Request request) override;
    ClientStatus Run(PropertyCommand number, Client& client, ClientRecord command) override;
    std::optional<ClientStatus> GetOutput(Client& client, uint32_t id, PropertyValue& value) const override;
    bool IsOutput(uint32_t id) const override;
    bool TellsMinimumFirst() const override { return interface_.tellsMinimumFirst; }
    ClientStatus QueryEngine(ClientRecord command) const override;

    ClientStatus Encode(EncodeClient& client, ClientRecord command) const;
    ClientStatus PollOutput(EncodeClient& client) const;
    ClientStatus WriteSet(EncodeClient& client, HeaderUnit unit, ClientRecord command) const;
    ClientStatus SetUsability(EncodeClient& client, ClientRecord command) const;
    ClientStatus SetDisplayMetadata(EncodeClient& client, ClientRecord command) const;

    GpuDevice& device_;
    const Interface& interface_;
};

/// The output properties that all interfaces have, with the numbers from `kFirst` on, followed by an
/// interface's `own`. `IsFirst` and `IsLast` are about the pieces in which a picture's data comes.
template <uint8_t kFirst, size_t kCount>
constexpr auto WithCommonOutputs(const std::array<CodecHandler::OutputProperty, kCount>& own) {
    using enum OutputProperty;
    constexpr auto at = [](OutputProperty output) {
        return static_cast<uint8_t>(kFirst + static_cast<uint8_t>(output));
    };
    constexpr size_t kCommon = 8;
    std::array<CodecHandler::OutputProperty, kCommon + kCount> all{{
        {at(Number), PropertyType::Unsigned, [](const EncodeOutput& o) { return uint64_t{o.task}; }},
        {at(Data), PropertyType::Wide,
         [](const EncodeOutput& o) { return reinterpret_cast<uint64_t>(o.data.data()); }},
        {at(Bytes), PropertyType::Unsigned, [](const EncodeOutput& o) { return uint64_t{o.data.size()}; }},
        {at(IsFirst), PropertyType::Flag, [](const EncodeOutput& o) { return uint64_t{o.isFirst}; }},
        {at(IsLast), PropertyType::Flag, [](const EncodeOutput& o) { return uint64_t{o.isLast}; }},
        {at(Tag), PropertyType::Unsigned, [](const EncodeOutput& o) { return uint64_t{o.tag}; }},
        {at(LongTermIndex), PropertyType::Signed,
         [](const EncodeOutput& o) { return uint64_t{static_cast<uint32_t>(o.picture.longTermIndex)}; }},
        {at(LongTermMask), PropertyType::Unsigned,
         [](const EncodeOutput& o) { return uint64_t{o.picture.usedLongTerm}; }},
    }};
    std::copy(own.begin(), own.end(), all.begin() + kCommon);
    return all;
}

// The code calls the two HEVC interfaces by their numbers: 102 is `EncoderInterface::Hevc`, 106 is
// `DecodeEngineHevc`.
extern const CodecHandler::Interface kH264Interface, kHevcInterface, kDecodeEngineHevcInterface;

}  // namespace mmd
