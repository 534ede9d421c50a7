// What the host asks the session "system" besides properties.
#pragma once
#include "common/types.h"

enum SystemCommand : u16 {
  kGetServices = 128,    // the graph of services, from the root
  kPrintServices = 129,  // the same into the log
};

// Reports: the image writes into its log what it is told to.
enum SystemReport : u16 {
  kLogServices = 208,
  kLogServicesWithProperties = 209,
  kLogProperty = 210,  // a dictionary: the "key", and perhaps the "name" of the service
};
