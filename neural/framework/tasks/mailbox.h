// A queue of commands. Each stays with its sender, who may wait until it is acknowledged, and begins with the semaphore
// that tells him.
#pragma once
#include "kernel/threads/queue.h"

struct MailboxRecord {
  _ksq_semaphore* acknowledged = nullptr;  // null: nobody waits
};

struct OSMAILBOX {
  _ksq_queue queue;
  _ksq_semaphore* notify;  // signalled as long as there are commands
};

// All refuse null with KSQ_ST_INVALID.
KSQ_status os_mailbox_queue_init(OSMAILBOX* mailbox, u32 depth);
KSQ_status os_mailbox_queue_destroy(OSMAILBOX* mailbox);
KSQ_status os_mailbox_defsema(OSMAILBOX* mailbox, _ksq_semaphore* notify);
KSQ_status os_mailbox_queue_send(OSMAILBOX* mailbox, MailboxRecord* record, _ksq_semaphore* acknowledged);
KSQ_status os_mailbox_queue_sendw(OSMAILBOX* mailbox, MailboxRecord* record, _ksq_semaphore* acknowledged);
KSQ_status os_mailbox_queue_sendt(OSMAILBOX* mailbox, MailboxRecord* record, s64 microseconds,
                                  _ksq_semaphore* acknowledged);
// Its first half: returns when the command has its place.
KSQ_status os_mailbox_queue_addt(OSMAILBOX* mailbox, MailboxRecord* record, s64 microseconds,
                                 _ksq_semaphore* acknowledged);
KSQ_status os_mailbox_queue_receivew(OSMAILBOX* mailbox, MailboxRecord** record);
KSQ_status os_mailbox_ack(const MailboxRecord* record);
