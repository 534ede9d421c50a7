#pragma once
#include "common/types.h"

// Commands of the test service.
constexpr u32 kUseComponent = 32;  // payload: ComponentRequest and its configuration
// payload: u32, 1 to start or 0 to stop a stream that sends 24-bit samples on port 1 and receives 16-bit samples there
constexpr u32 kUseStream = 33;
constexpr u32 kSendSamples = 34;     // payload: u32 for each sample
constexpr u32 kReceiveSamples = 35;  // payload: u32, the number of samples to return

enum class ComponentOperation : u32 { find, power_on, power_off, set_up, clear, enable, disable };
struct ComponentRequest {
  u32 id, type;
  ComponentOperation operation = ComponentOperation::find;
};
