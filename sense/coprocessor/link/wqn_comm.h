// The link to the second sensing coprocessor: messages on three endpoints, through a pair of rings in this processor's
// memory. The other processor requests the rings and registers its endpoints. The link's thread handles its messages.
// The other processor may restart and repeat the setup at any time. Violations of the protocol stop the image, since
// they can only be faults of the system's own firmware.
#pragma once
#include "sense/coprocessor/protocol.h"

// Handles a message. Called on the link's thread.
using wqn_message_handler = void (*)(const void* payload, u32 length, u32 opcode, u32 detail);
// Reports whether the other side has registered the endpoint.
using wqn_state_handler = void (*)(u32 is_registered);

// These functions return 2 if the endpoint does not exist.
u32 wqn_comm_ep_attach(u32 endpoint, wqn_message_handler message, wqn_state_handler state);
u32 wqn_comm_ep_set(u32 endpoint, wqn_message_handler message, u32 is_local);

// Sends a message. Waits while the ring has no space for it. Returns 2 if the endpoint is not ready, or if it was reset
// during the wait.
u32 iop_smd_write_vec(u32 endpoint, const void* payload, u32 length, u32 opcode);
u32 wqn_comm_rx_free();  // returns the number of free bytes in the receiving ring

// Called when the other processor was switched off or restarted.
void wqn_comm_reset_endpoints();
