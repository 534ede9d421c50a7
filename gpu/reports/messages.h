// Messages that the host has to answer or act on.
#pragma once
#include <bit>

#include "gpu/protocol/rings.h"

void post_message(const GpuMessage& message);  // waits until the ring has a free entry

template <typename Message>
void kpqPostMessage(Message message) {
  message.kind = Message::kKind;
  post_message(std::bit_cast<GpuMessage>(message));
}
