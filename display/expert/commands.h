// What the host tells the platform expert on endpoint 34.
#pragma once
#include "common/types.h"

enum ExpertCommand : u16 {
  kExpertPing = 0,          // answered with the same bytes
  kExpertBootStage = 0xC0,  // a word, the new one
};
