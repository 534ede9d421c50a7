// The second generation's requests to the optical device. They control its arbiter, which combines the measurements
// that the algorithms request.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kOpticalCoreRequests;
