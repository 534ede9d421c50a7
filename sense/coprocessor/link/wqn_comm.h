// The link to the second sensing coprocessor: messages on three endpoints, through a pair of rings in our memory. That
// processor asks for the rings and registers its endpoints; a thread of ours follows its words and reads its messages. It may
// be started again and ask anew at any time.
// It is part of this system, so whoever breaks the protocol stops the image.
#pragma once
#include "sense/coprocessor/protocol.h"

// Both are called on the link's thread.
using wqn_message_handler = void (*)(const void* payload, u32 length, u32 opcode, u32 detail);
using wqn_state_handler = void (*)(u32 is_registered);  // by the other side

// 2: there is no such endpoint.
u32 wqn_comm_ep_attach(u32 endpoint, wqn_message_handler message, wqn_state_handler state);
u32 wqn_comm_ep_set(u32 endpoint, wqn_message_handler message, u32 is_local);

u32 iop_smd_write_vec(u32 endpoint, const void* payload, u32 length, u32 opcode);  // 2: it is not ready
u32 wqn_comm_rx_free();  // bytes, in the ring that we read

// The other processor begins anew, since it was switched off or started again.
void wqn_comm_reset_endpoints();
