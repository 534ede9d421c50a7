// Commands of the host to the platform expert on endpoint 34
#pragma once
#include "common/types.h"

enum ExpertCommand : u16 {
  kExpertPing = 0,          // answered with the same data
  kExpertBootStage = 0xC0,  // the host sends the new boot stage in a word
};
