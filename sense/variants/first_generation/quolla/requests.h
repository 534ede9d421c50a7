// What the host asks the heart-rate device about its own measurement.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kQuollaRequests;
