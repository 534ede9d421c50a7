// Lets the host speak to the panel in packets, for whoever brings it up.
#pragma once
#include "display/av/host/ep_client.h"

Ref<PYXAVEPClient> make_mipi_controller_client();
