// The way to the kelsund chip, through the second sensing coprocessor: that is switched on for it, sends lists of commands
// to the chip, and fetches its frames. It may be started again at any time. Whoever speaks to the chip holds kls_lock.
#pragma once
#include "sense/kelsund_chip/protocol.h"
#include "sense/platform/comm_status.h"

bool kls_ep_attach();

// Switching it on fails while the other coprocessor does not get ready. Once it does, the chip's thread is woken.
CommStatus kls_link_enable(bool on);
bool kls_link_is_enabled();
bool kls_link_is_late();  // it was switched on, and is not ready yet or any more

// Sends the list and waits for the chip's answer, which stands at the same places.
std::span<u16> kls_command_words();                      // room for the list
enum class KelsundAnswer { understood, garbled, none };  // the last one: the other coprocessor is not there
KelsundAnswer kls_exchange(u32 words);
std::span<const u16> kls_result_words();

// Frames wait for the chip's thread. If that is too slow, some are lost.
bool kls_frame_await(KelsundFrame* frame);  // false: there is none, but somebody has woken the thread
bool kls_wake();                            // also from interrupts; false: frames keep it busy
void kls_queue_drain();
bool kls_take_overflow();  // whether there was one since the last call
const u16* kls_frame_commands();
