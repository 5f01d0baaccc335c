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

/// When a property may be set.
enum class Settable : uint8_t { Always, WhileIdle, Never };

/// What a property may hold: a number within bounds, one of up to 16 choices, or any handle.
struct Property {
    uint8_t id = 0;
    PropertyType type = PropertyType::Unsigned;
    Settable settable = Settable::WhileIdle;
    bool perLayer = false;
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
/// Each temporal layer has a value of its own.
constexpr Property PerLayer(Property property) {
    property.perLayer = true;
    return property;
}

class SessionProperties;
class PropertyReader;

/// What the values of one property mean for another, beyond its own bounds.
struct PropertyRule {
    uint8_t id;
    /// Narrows the bounds. False: no value is right.
    bool (*bounds)(const SessionProperties&, int64_t& minimum, int64_t& maximum) = nullptr;
    /// Whether a choice is right.
    bool (*allows)(const SessionProperties&, uint32_t choice) = nullptr;
};

/// All that an application can choose about an encode session, and what the engine has of it.
class SessionProperties {
public:
    static constexpr uint32_t kLayers = 4;

    struct Description {
        std::span<const Property> properties;
        std::span<const PropertyRule> rules;
        std::optional<uint8_t> layerSelect{};  ///< the property that says whose values applications get
        /// Setting what is set already changes nothing.
        bool ignoresEqualValues = false;
    };

    explicit SessionProperties(const Description& description);

    // What the GPU lacks, and what it fixes. Before the first use.
    void LimitChoices(uint8_t id, uint8_t count);
    void LimitRange(uint8_t id, int64_t minimum, int64_t maximum);
    void SetInitial(uint8_t id, int64_t value);
    void Fix(uint8_t id, int64_t value);

    // For applications.
    bool Has(uint32_t id) const { return Find(id, SelectedLayer(id)) != nullptr; }
    ClientStatus Get(uint32_t id, PropertyValue& value) const;
    ClientStatus Set(uint32_t id, const PropertyValue& value);
    /// `fixed`: whatever the other properties hold.
    ClientStatus GetRange(uint32_t id, bool fixed, PropertyValue& minimum, PropertyValue& maximum) const;
    /// Writes as many choices as there is room for; without any room it tells their number.
    ClientStatus GetChoices(uint32_t id, bool fixed, uint32_t& count, std::span<PropertyValue> choices) const;

    // For the session. The property exists, in that layer.
    uint32_t Value(uint8_t id, uint32_t layer = 0) const { return static_cast<uint32_t>(Wide(id, layer)); }
    uint64_t Wide(uint8_t id, uint32_t layer = 0) const;
    /// Whether the value is the application's own.
    bool IsChosen(uint8_t id, uint32_t layer = 0) const;

    /// Most properties can't be changed meanwhile.
    void SetRunning(bool running) { isRunning_ = running; }
    bool IsRunning() const { return isRunning_; }

    SentConfig& Sent() { return sent_; }
    /// Has `write` write a part of the configuration if that is due. It is due again when a property changes
    /// that `write` asks its reader for, which it does with all that may change while the session runs.
    template <std::invocable<const PropertyReader&> Write>
    void Bring(uint32_t part, Write write);

private:
    friend class PropertyReader;

    struct Slot {
        uint64_t value = 0, extra = 0;
        uint32_t readers = 0;  ///< parts of the configuration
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
    std::array<uint8_t, 256> places_{};  ///< of each id in `entries_`, counted from 1
    SentConfig sent_;
    bool isRunning_ = false;
};

/// Reads properties for one part of the configuration, which is due when one of them changes.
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
void SessionProperties::Bring(uint32_t part, Write write) {
    if ((sent_.Due() & part) == 0) return;
    sent_.OnSent(part);
    write(PropertyReader(*this, part));
}

}  // namespace mmd
