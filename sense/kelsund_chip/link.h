// The connection to the kelsund chip through the second sensing coprocessor, which is switched on for this purpose.
// This coprocessor sends lists of commands to the chip and fetches the chip's frames. It may restart at any time. All
// functions that access the chip require kls_lock.
#pragma once
#include "sense/kelsund_chip/protocol.h"
#include "sense/platform/comm_status.h"

bool kls_ep_attach();

// Fails while the second coprocessor is not ready. When it becomes ready, the chip's thread is woken.
CommStatus kls_link_enable(bool on);
bool kls_link_is_enabled();
bool kls_link_is_connecting();  // returns whether the link is on, but the second coprocessor is not ready

// kls_exchange() sends the first `words` words of the list and waits for the chip's answer. Then
// kls_result_words() contains the result of each command at the same position as the command in the list.
std::span<u16> kls_command_words();  // returns the buffer for the list
enum class KelsundExchangeResult {
  valid,
  invalid,
  unavailable
};  // unavailable: the second coprocessor is not available
KelsundExchangeResult kls_exchange(u32 words);
std::span<const u16> kls_result_words();

// Frames wait in a queue for the chip's thread. If the thread is too slow, some frames are lost.
bool kls_wait_for_frame(KelsundFrame* frame);  // false: the thread was woken without a frame
bool kls_wake();  // may be called in interrupt context; false, without effect, if the queue is full
void kls_queue_drain();
bool kls_test_and_clear_overflow();  // returns whether frames were lost since the previous call
const u16* kls_frame_commands();
