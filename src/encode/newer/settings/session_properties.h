#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <vector>

#include "encode/framework/interface_handler.h"
#include "encode/framework/sent_config.h"
#include "encode/newer/settings/config_part.h"
#include "mmd/property_encoder_records.h"

namespace mmd {

enum class Settable : uint8_t { Always, WhileIdle, Never };

/// A property that applications can set: its type, and what it may hold. That is one of `choices` if there
/// are any, else a number from `minimum` to `maximum`, or any handle.
struct Property {
    uint8_t id = 0;
    PropertyType type = PropertyType::Unsigned;
    Settable settable = Settable::WhileIdle;
    bool perLayer = false;  ///< each temporal layer has a value of its own
    int64_t initial = 0, minimum = 0, maximum = 0;
    uint8_t choiceCount = 0;
    std::array<uint8_t, 16> choices{};
};

constexpr Property Range(uint8_t id, Settable settable, int64_t initial, int64_t minimum, int64_t maximum) {
    return {.id = id, .settable = settable, .initial = initial, .minimum = minimum, .maximum = maximum};
}
constexpr Property SignedRange(uint8_t id, int64_t minimum, int64_t maximum) {
    return {.id = id, .type = PropertyType::Signed, .minimum = minimum, .maximum = maximum};
}
constexpr Property Choice(uint8_t id, Settable settable, int64_t initial,
                          std::initializer_list<uint8_t> choices) {
    Property property{.id = id, .settable = settable, .initial = initial};
    for (const uint8_t choice : choices) property.choices[property.choiceCount++] = choice;
    return property;
}
constexpr Property Flag(uint8_t id, Settable settable, bool initial,
                        std::initializer_list<uint8_t> choices = {0, 1}) {
    Property property = Choice(id, settable, initial, choices);
    property.type = PropertyType::Flag;
    return property;
}
constexpr Property HandleOf(uint8_t id) {
    return {.id = id, .type = PropertyType::Handle, .settable = Settable::Always};
}
/// Gives each temporal layer a value of its own.
constexpr Property PerLayer(Property property) {
    property.perLayer = true;
    return property;
}

class SessionProperties;
class PropertyReader;

/// How other properties limit the property `id`, beyond its own bounds: by `bounds`, or `allows` for choices.
struct PropertyRule {
    uint8_t id;
    /// Narrows the bounds that are passed in. False: no value is allowed at present.
    bool (*bounds)(const SessionProperties&, int64_t& minimum, int64_t& maximum) = nullptr;
    bool (*allows)(const SessionProperties&, uint32_t choice) = nullptr;
};

/// The properties of an encode session. They also track which parts of the engine's configuration
/// (`ConfigPart`) have to be sent: `WriteIfDue` writes a part with a `PropertyReader`, which records that the
/// part depends on each property that it reads. Once one of these changes, the part is due again.
class SessionProperties {
public:
    static constexpr uint32_t kLayers = 4;

    struct Description {
        std::span<const Property> properties;
        std::span<const PropertyRule> rules;
        /// The property by which applications choose the temporal layer whose values they read and set.
        std::optional<uint8_t> layerSelect{};
        /// Setting a property to the value that it has makes nothing due.
        bool ignoresEqualValues = false;
    };

    explicit SessionProperties(const Description& description);

    // For what the GPU lacks or fixes. To be called before the application gets the session.
    /// Leaves the first `count` choices.
    void LimitChoices(uint8_t id, uint8_t count);
    void LimitRange(uint8_t id, int64_t minimum, int64_t maximum);
    void SetInitial(uint8_t id, int64_t value);
    void Fix(uint8_t id, int64_t value);

    // For applications. Without such a property in the selected layer, the answer is `Unknown`.
    bool Has(uint32_t id) const { return Find(id, SelectedLayer(id)) != nullptr; }
    ClientStatus Get(uint32_t id, PropertyValue& value) const;
    ClientStatus Set(uint32_t id, const PropertyValue& value);
    /// `fixed`: the bounds of the property alone, whatever the other properties hold.
    ClientStatus GetRange(uint32_t id, bool fixed, PropertyValue& minimum, PropertyValue& maximum) const;
    /// Writes as many choices as fit, and their `count`. With an empty span, that counts all of them.
    ClientStatus GetChoices(uint32_t id, bool fixed, uint32_t& count, std::span<PropertyValue> choices) const;

    // For the session, which knows that the property exists in that layer.
    uint32_t Value(uint8_t id, uint32_t layer = 0) const { return static_cast<uint32_t>(Value64(id, layer)); }
    uint64_t Value64(uint8_t id, uint32_t layer = 0) const;
    /// Whether the application has set the value.
    bool IsChosen(uint8_t id, uint32_t layer = 0) const;

    /// While the session runs, most properties can't be changed.
    void SetRunning(bool running) { isRunning_ = running; }
    bool IsRunning() const { return isRunning_; }

    SentConfig& Sent() { return sent_; }
    /// Calls `write` if the part is due, that is, if the engine lacks it or one of its properties has
    /// changed. `write` must read these through its `PropertyReader`, or their changes aren't noticed.
    template <std::invocable<const PropertyReader&> Write>
    void WriteIfDue(uint32_t part, Write write);

private:
    friend class PropertyReader;

    struct Slot {
        uint64_t value = 0, extra = 0;  ///< `extra`: set and read with the value, but never used
        uint32_t readers = 0;           ///< parts of the configuration that depend on it
        bool isChosen = false;
    };
    struct Entry {
        Property property;
        std::array<Slot, kLayers> slots{};
    };

    uint32_t SelectedLayer(uint32_t id) const;
    const Entry* Find(uint32_t id, uint32_t layer) const;
    Entry& At(uint8_t id);
    const PropertyRule* RuleOf(uint32_t id) const;
    bool Fits(const Property& property, uint64_t value, bool fixed) const;
    bool BoundsOf(const Property& property, bool fixed, int64_t& minimum, int64_t& maximum) const;

    const Description description_;
    std::vector<Entry> entries_;
    std::array<uint8_t, 256> indices_{};  ///< in `entries_`, by number, from 1 on; 0: no such property
    SentConfig sent_;
    bool isRunning_ = false;
};

/// Reads properties for one part of the configuration, and records that the part depends on them.
class PropertyReader {
public:
    PropertyReader(SessionProperties& session, uint32_t part) : session_(session), part_(part) {}

    uint32_t operator()(uint8_t id, uint32_t layer = 0) const;
    int32_t Signed(uint8_t id) const { return static_cast<int32_t>((*this)(id)); }

private:
    SessionProperties& session_;
    const uint32_t part_;
};

template <std::invocable<const PropertyReader&> Write>
void SessionProperties::WriteIfDue(uint32_t part, Write write) {
    if ((sent_.Due() & part) == 0) return;
    sent_.OnSent(part);
    write(PropertyReader(*this, part));
}

}  // namespace mmd
