// The words that the threads of the image "senders" send to the host.
#pragma once
#include "common/fields.h"

// The first kPatientSenders threads wait for room in the mailbox without a time limit.
constexpr u32 kSenders = 5, kPatientSenders = 2;

union SenderWord {
  u64 word = 0;
  Field64<0, 31> number;  // counts the sender's words
  Field64<32, 35> sender;
};
