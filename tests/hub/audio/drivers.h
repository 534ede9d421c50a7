#pragma once
#include "common/types.h"

// Commands of the played service.
constexpr u32 kUseComponent = 32;  // ComponentRequest and its configuration
constexpr u32 kUseStream = 33;     // u32: whether it runs. It sends 24 bits by port 1 and hears 16 bits there
constexpr u32 kSendSamples = 34;   // u32 each
constexpr u32 kHearSamples = 35;   // u32: how many; answers them

enum class ComponentOperation : u32 { find, power_on, power_off, set_up, clear, enable, disable };
struct ComponentRequest {
  u32 id, type;
  ComponentOperation operation = ComponentOperation::find;
};
