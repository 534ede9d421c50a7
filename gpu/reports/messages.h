// Messages that want an answer or a deed of the host.
#pragma once
#include <bit>

#include "gpu/protocol/rings.h"

void post_message(const GpuMessage& message);  // when the host has made room

template <typename Message>
void kpqPostMessage(Message message) {
  message.kind = Message::kKind;
  post_message(std::bit_cast<GpuMessage>(message));
}
