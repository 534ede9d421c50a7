// Lets the host exchange packets with the panel, for bring-up.
#pragma once
#include "display/av/host/ep_client.h"

Ref<PYXAVEPClient> make_mipi_controller_client();
