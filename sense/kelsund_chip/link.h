// The way to the kelsund chip, through the second sensing coprocessor: that is switched on for it, sends lists of commands
// to the chip, and fetches its frames.
#pragma once
#include "sense/kelsund_chip/protocol.h"
#include "sense/platform/comm_status.h"

bool kls_ep_attach();

CommStatus kls_link_enable(bool on);  // which fails while the other coprocessor does not get ready
bool kls_link_is_enabled();

// Sends the list and waits for the chip's answer, which stands at the same places. False: they have not understood each
// other.
std::span<u16> kls_command_words();  // room for the list
bool kls_exchange(u32 words);
std::span<const u16> kls_result_words();

// Frames wait for the chip's thread. If that is too slow, some are lost.
void kls_frame_await(KelsundFrame* frame);
void kls_queue_drain();
bool kls_take_overflow();  // whether there was one since the last call
const u16* kls_frame_commands();
