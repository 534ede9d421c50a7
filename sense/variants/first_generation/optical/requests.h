// The host's requests to the optical device about the first generation's arbiter.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kOpticalCoreRequests;
