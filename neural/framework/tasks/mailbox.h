// A queue of commands. Commands are not copied: their sender keeps them, and can wait for the acknowledgement. Each
// command begins with a pointer to the semaphore that is signalled as the acknowledgement.
#pragma once
#include "kernel/threads/queue.h"

struct MailboxRecord {
  _ksq_semaphore* acknowledged = nullptr;  // null: the sender does not wait
};

struct OSMAILBOX {
  _ksq_queue queue;
  _ksq_semaphore* notify;  // signalled while there are commands
};

// All functions return KSQ_ST_INVALID if a pointer is null.
KSQ_status os_mailbox_queue_init(OSMAILBOX* mailbox, u32 depth);
KSQ_status os_mailbox_queue_destroy(OSMAILBOX* mailbox);
KSQ_status os_mailbox_defsema(OSMAILBOX* mailbox, _ksq_semaphore* notify);
KSQ_status os_mailbox_queue_send(OSMAILBOX* mailbox, MailboxRecord* record, _ksq_semaphore* acknowledged);
KSQ_status os_mailbox_queue_sendw(OSMAILBOX* mailbox, MailboxRecord* record, _ksq_semaphore* acknowledged);
KSQ_status os_mailbox_queue_sendt(OSMAILBOX* mailbox, MailboxRecord* record, s64 microseconds,
                                  _ksq_semaphore* acknowledged);
// Waits for space in the queue for at most `microseconds`, but does not wait until the command has been acknowledged.
KSQ_status os_mailbox_queue_addt(OSMAILBOX* mailbox, MailboxRecord* record, s64 microseconds,
                                 _ksq_semaphore* acknowledged);
KSQ_status os_mailbox_queue_receivew(OSMAILBOX* mailbox, MailboxRecord** record);
KSQ_status os_mailbox_ack(const MailboxRecord* record);
