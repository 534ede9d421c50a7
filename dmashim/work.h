// Wakes the main loop. May be called from interrupt handlers.
#pragma once

void wake_transfer_thread();
