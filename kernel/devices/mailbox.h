// The 128-bit hardware mailboxes to the host and to other coprocessors.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/threads/semaphore.h"

struct MailboxMessage {
  u64 payload;
  u64 endpoint;  // bits 0-31 the endpoint; on receive bits 53-55 are non-zero while more messages wait
};

struct Mailbox : KSQ_dev_handle {
  KSQ_dev_handle* interrupt_controller = nullptr;  // null: KSQ_dev_wrapper_icu
  u32 kind = 1;                                    // 1: receives (inbox); 0: the host route's outbox
  u32 main_line = 0;
  u32 not_full_line = 0, overflow_line = 0, underflow_line = 0, doorbell_line = 0;
  RegisterWindow remote_doorbell_reg{};
  u32 doorbell_bit = 0;
  u8 xmt_only = 0, rcv_only = 0;
  RegisterWindow ap_instance{};  // the same mailbox seen from the host's side
  u32 message_format = 256;
  u32 remote = 0;  // the registers belong to the peer
  u32 index = 0;   // in a block of several mailboxes
  u8 touched = 0, suspended = 0;
  u32 saved_host_control = 0, saved_host_mask = 0;
  _ksq_semaphore may_send{};
  struct Layout {  // register offsets and interrupt bits, computed at the start
    u32 mask_set, mask_clear, control, send, receive;
    u32 not_full_bit, non_empty_bit;
    u32 host_control, host_mask_set, host_mask_clear;
    bool has_host_side;
  } layout{};
};

enum KSQ_mailbox_selector : u32 {
  KSQ_MAILBOX_READ_REGISTER = 10,
  KSQ_MAILBOX_ENABLE = 20,
  KSQ_MAILBOX_RECEIVE_INTERRUPT = 21,
  KSQ_MAILBOX_DRAIN = 22,
  KSQ_MAILBOX_FORMAT = 23,
  KSQ_MAILBOX_HOST_ROUTING = 24,
};

extern const KSQ_dev_method kMailboxMethods[];

// Operations 3, 4, 8 and 9 of any mailbox device.
KSQ_status _ksq_mailbox_set_callback(KSQ_dev_handle* mailbox, void (*callback)(void*), void* context);
KSQ_status _ksq_mailbox_send(KSQ_dev_handle* mailbox, const MailboxMessage* message, u32 timeout);
KSQ_status _ksq_mailbox_receive(KSQ_dev_handle* mailbox, MailboxMessage* message);
// 1: more messages wait.
u32 _ksq_mailbox_receive_several(KSQ_dev_handle* mailbox, MailboxMessage* messages, u32* count);
