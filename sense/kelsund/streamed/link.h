// The way to the kelsund chip, through the second sensing coprocessor: that is switched on for it, sends lists of commands
// to the chip, and fetches its frames.
#pragma once
#include "sense/kelsund/streamed/protocol.h"

bool kls_ep_attach();

// 1: nobody had it on, or it does not get ready.
u32 kls_link_enable(u32 on);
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
