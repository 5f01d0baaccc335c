#pragma once

namespace mmd {

class TweakParameters;
struct GpuFacts;
struct UserChoices;

/// Puts the values of the developers' tool in place of what the computer and the user say.
void Tune(GpuFacts& facts, const TweakParameters& tweaks);
void Tune(UserChoices& choices, const TweakParameters& tweaks);

}  // namespace mmd
