// Commands of the host in the session "system", in addition to those about properties
#pragma once
#include "common/types.h"

enum SystemCommand : u16 {
  kGetServices = 128,    // returns the graph of services, beginning with the root
  kPrintServices = 129,  // writes the graph of services to the log
};

// Reports of the host that make the image write to its log
enum SystemReport : u16 {
  kPrintServicesToLog = 208,
  kPrintServicesWithPropertiesToLog = 209,
  kPrintPropertyToLog = 210,  // a dictionary with the "key", and optionally the "name" of the service
};
