// What the threads of the image "senders" tell the host.
#pragma once
#include "common/fields.h"

constexpr u32 kSenders = 5, kPatientSenders = 2;  // the first ones wait for ever

union SenderWord {
  u64 word = 0;
  Field64<0, 31> number;  // of what the sender has sent
  Field64<32, 35> sender;
};
