// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image without the services for motion and gestures. Their requests to the sensors would depend on how
// long the wearer has rested.
#include "hub/framework/services/registry.h"

namespace {
struct Absent final : HMXService {};
constinit Absent motion, gesture;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) {
  return name == "qvra" ? &motion : name == "gesture" ? &gesture : nullptr;
}
