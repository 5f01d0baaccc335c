#include "encode/newer/settings/session_properties.h"

#include <algorithm>

namespace mmd {
namespace {

/// The number that a property of that type holds, which only takes the lower half of the 64-bit value.
int64_t AsNumber(PropertyType type, uint64_t value) {
    if (type == PropertyType::Signed) return static_cast<int32_t>(value);
    return static_cast<uint32_t>(value);
}

PropertyValue AsClientValue(PropertyType type, int64_t number) {
    return {.type = type, .value = static_cast<uint32_t>(number)};
}

}  // namespace

SessionProperties::SessionProperties(const Description& description) : description_(description) {
    entries_.reserve(description.properties.size());
    for (const Property& property : description.properties) {
        entries_.push_back({property});
        indices_[property.id] = static_cast<uint8_t>(entries_.size());
        SetInitial(property.id, property.initial);
    }
}

SessionProperties::Entry& SessionProperties::At(uint8_t id) { return entries_[indices_[id] - 1u]; }

void SessionProperties::LimitChoices(uint8_t id, uint8_t count) {
    Property& property = At(id).property;
    property.choiceCount = std::min(property.choiceCount, count);
}

void SessionProperties::LimitRange(uint8_t id, int64_t minimum, int64_t maximum) {
    At(id).property.minimum = minimum;
    At(id).property.maximum = maximum;
}

void SessionProperties::SetInitial(uint8_t id, int64_t value) {
    for (Slot& slot : At(id).slots) slot.value = static_cast<uint32_t>(value);
}

void SessionProperties::Fix(uint8_t id, int64_t value) {
    LimitRange(id, value, value);
    SetInitial(id, value);
}

/// The temporal layer whose value the application reads or sets. The property by which it chooses the layer
/// has a value in layer 0 only.
uint32_t SessionProperties::SelectedLayer(uint32_t id) const {
    if (!description_.layerSelect || id == *description_.layerSelect) return 0;
    return Value(*description_.layerSelect);
}

/// The property with that number. Null if there is none, or if it has no value for that layer.
const SessionProperties::Entry* SessionProperties::Find(uint32_t id, uint32_t layer) const {
    if (id >= indices_.size() || indices_[id] == 0) return nullptr;
    const Entry& entry = entries_[indices_[id] - 1u];
    return layer == 0 || (entry.property.perLayer && layer < kLayers) ? &entry : nullptr;
}

const PropertyRule* SessionProperties::RuleOf(uint32_t id) const {
    const auto rule = std::ranges::find(description_.rules, id, &PropertyRule::id);
    return rule == description_.rules.end() ? nullptr : &*rule;
}

/// Gets the bounds of a property that has a range, which other properties may narrow. False if no value is
/// left.
bool SessionProperties::BoundsOf(const Property& property, bool ignoresOthers, int64_t& minimum,
                                 int64_t& maximum) const {
    minimum = property.minimum;
    maximum = property.maximum;
    const PropertyRule* const rule = ignoresOthers ? nullptr : RuleOf(property.id);
    return !rule || rule->bounds(*this, minimum, maximum);
}

/// Whether the property can have the value.
bool SessionProperties::Fits(const Property& property, uint64_t value, bool ignoresOthers) const {
    if (property.type == PropertyType::Handle) return true;
    const int64_t number = AsNumber(property.type, value);
    if (property.choiceCount == 0) {
        int64_t minimum = 0, maximum = 0;
        return BoundsOf(property, ignoresOthers, minimum, maximum) && number >= minimum && number <= maximum;
    }
    const std::span choices = std::span(property.choices).first(property.choiceCount);
    if (std::ranges::find(choices, number) == choices.end()) return false;
    const PropertyRule* const rule = ignoresOthers ? nullptr : RuleOf(property.id);
    return !rule || rule->allows(*this, static_cast<uint32_t>(number));
}

/// Reads a property for the application. Surfaces can't be read.
ClientStatus SessionProperties::Get(uint32_t id, PropertyValue& value) const {
    const uint32_t layer = SelectedLayer(id);
    const Entry* const entry = Find(id, layer);
    if (!entry) return ClientStatus::Unknown;
    if (entry->property.type == PropertyType::Handle) return ClientStatus::NotAllowed;
    const Slot& slot = entry->slots[layer];
    value = {.type = entry->property.type, .value = slot.value, .extra = slot.extra};
    return ClientStatus::Ok;
}

/// Sets a property, unless that would break its own limits or those between properties.
ClientStatus SessionProperties::Set(uint32_t id, const PropertyValue& value) {
    const uint32_t layer = SelectedLayer(id);
    if (!Find(id, layer)) return ClientStatus::Unknown;
    Entry& entry = At(static_cast<uint8_t>(id));
    const Property& property = entry.property;
    if (property.settable == Settable::Never) return ClientStatus::NotAllowed;
    if (property.settable == Settable::WhileIdle && isRunning_) return ClientStatus::NotAllowed;
    if (value.type != property.type) return ClientStatus::InvalidArgument;

    Slot& slot = entry.slots[layer];
    const bool isHandle = property.type == PropertyType::Handle;
    const uint64_t number = isHandle ? value.value : static_cast<uint32_t>(value.value);
    if (description_.ignoresEqualValues && !isHandle && number == slot.value) {
        slot.isChosen = true;
        return ClientStatus::Ok;
    }
    // Check the property's own limits first. Then set it and check all rules, as the new value may also
    // forbid what other properties hold.
    if (!Fits(property, number, /*ignoresOthers=*/true)) return ClientStatus::InvalidArgument;
    const Slot old = slot;
    slot = {.value = number, .extra = value.extra, .readers = old.readers, .isChosen = true};
    const bool allFit = std::ranges::all_of(description_.rules, [&](const PropertyRule& rule) {
        return Fits(At(rule.id).property, Value64(rule.id), /*ignoresOthers=*/false);
    });
    if (!allFit) {
        slot = old;
        return ClientStatus::InvalidArgument;
    }
    sent_.MarkDue(slot.readers);  // so that these parts of the configuration are sent again
    return ClientStatus::Ok;
}

ClientStatus SessionProperties::GetRange(uint32_t id, bool ignoresOthers, PropertyValue& minimum,
                                         PropertyValue& maximum) const {
    const Entry* const entry = Find(id, SelectedLayer(id));
    if (!entry) return ClientStatus::Unknown;
    const Property& property = entry->property;
    if (property.choiceCount != 0 || property.type == PropertyType::Handle) return ClientStatus::NotAllowed;
    int64_t least = 0, most = 0;
    if (!BoundsOf(property, ignoresOthers, least, most)) return ClientStatus::Failed;
    minimum = AsClientValue(property.type, least);
    maximum = AsClientValue(property.type, most);
    return ClientStatus::Ok;
}

/// Lists the choices of a property, and counts them. An empty span only counts.
ClientStatus SessionProperties::GetChoices(uint32_t id, bool ignoresOthers, uint32_t& count,
                                           std::span<PropertyValue> choices) const {
    const Entry* const entry = Find(id, SelectedLayer(id));
    if (!entry) return ClientStatus::Unknown;
    const Property& property = entry->property;
    if (property.choiceCount == 0) return ClientStatus::NotAllowed;
    count = 0;
    for (const uint8_t choice : std::span(property.choices).first(property.choiceCount)) {
        if (!Fits(property, choice, ignoresOthers)) continue;
        if (!choices.empty() && count == choices.size()) break;
        if (!choices.empty()) choices[count] = AsClientValue(property.type, choice);
        ++count;
    }
    return ClientStatus::Ok;
}

uint64_t SessionProperties::Value64(uint8_t id, uint32_t layer) const {
    return entries_[indices_[id] - 1u].slots[layer].value;
}

bool SessionProperties::IsChosen(uint8_t id, uint32_t layer) const {
    return entries_[indices_[id] - 1u].slots[layer].isChosen;
}

/// Reads a property, and records that this part of the configuration depends on it.
uint32_t PropertyReader::operator()(uint8_t id, uint32_t layer) const {
    session_.At(id).slots[layer].readers |= part_;
    return session_.Value(id, layer);
}

}  // namespace mmd
