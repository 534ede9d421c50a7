// Wakes the main loop. May be called from interrupt handlers.
#pragma once

void request_transfer_work();
