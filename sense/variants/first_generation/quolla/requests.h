// The host's requests with which it defines a measurement of its own. The heart-rate device answers them.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kQuollaRequests;
