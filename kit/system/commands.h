// What the host asks the session "system" besides properties.
#pragma once
#include "common/types.h"

enum SystemCommand : u16 {
  kGetServices = 128,    // the graph of services, from the root
  kPrintServices = 129,  // the same into the log
};
