#include "neural/framework/tasks/mailbox.h"

#include <algorithm>

#include "kernel/time/timer.h"

namespace {
void notify(const OSMAILBOX& mailbox) {
  if (mailbox.notify) ignore(KSQ_semaphore_signal(mailbox.notify));
}
}  // namespace

KSQ_status os_mailbox_queue_init(OSMAILBOX* mailbox, u32 depth) {
  if (!mailbox) return KSQ_ST_INVALID;
  mailbox->notify = nullptr;
  return KSQ_queue_init(&mailbox->queue, depth, sizeof(MailboxRecord*));
}

KSQ_status os_mailbox_queue_destroy(OSMAILBOX* mailbox) {
  if (!mailbox) return KSQ_ST_INVALID;
  if (mailbox->queue.storage) KSQ_queue_destroy(&mailbox->queue);
  *mailbox = {};
  return KSQ_ST_OK;
}

KSQ_status os_mailbox_defsema(OSMAILBOX* mailbox, _ksq_semaphore* notify) {
  if (!mailbox) return KSQ_ST_INVALID;
  mailbox->notify = notify;
  return KSQ_ST_OK;
}

KSQ_status os_mailbox_queue_send(OSMAILBOX* mailbox, MailboxRecord* record, _ksq_semaphore* acknowledged) {
  if (!mailbox || !record) return KSQ_ST_INVALID;
  record->acknowledged = acknowledged;
  const KSQ_status status = KSQ_queue_try_add(&mailbox->queue, &record);
  if (status == KSQ_ST_OK) notify(*mailbox);
  return status;
}

KSQ_status os_mailbox_queue_sendw(OSMAILBOX* mailbox, MailboxRecord* record, _ksq_semaphore* acknowledged) {
  if (!mailbox || !record || !acknowledged) return KSQ_ST_INVALID;
  record->acknowledged = acknowledged;
  if (const KSQ_status status = KSQ_queue_add(&mailbox->queue, &record); KSQ_ST_IS_ERROR(status))
    return status;
  notify(*mailbox);
  return KSQ_semaphore_wait(acknowledged);
}

KSQ_status os_mailbox_queue_addt(OSMAILBOX* mailbox, MailboxRecord* record, s64 microseconds,
                                 _ksq_semaphore* acknowledged) {
  if (!mailbox || !record || !acknowledged) return KSQ_ST_INVALID;
  record->acknowledged = acknowledged;
  const KSQ_status status = KSQ_queue_add_timeout(&mailbox->queue, &record, microseconds);
  if (!KSQ_ST_IS_ERROR(status)) notify(*mailbox);
  return status;
}

KSQ_status os_mailbox_queue_sendt(OSMAILBOX* mailbox, MailboxRecord* record, s64 microseconds,
                                  _ksq_semaphore* acknowledged) {
  const u64 start = _ksq_timebase_now();
  const KSQ_status status = os_mailbox_queue_addt(mailbox, record, microseconds, acknowledged);
  if (KSQ_ST_IS_ERROR(status)) return status;
  const s64 used = static_cast<s64>(_ksq_timer_ticks_to_us(_ksq_timebase_now() - start));
  return KSQ_semaphore_wait_timeout(acknowledged, std::max<s64>(microseconds - used, 0));
}

KSQ_status os_mailbox_queue_receivew(OSMAILBOX* mailbox, MailboxRecord** record) {
  if (!mailbox || !record) return KSQ_ST_INVALID;
  const KSQ_status status = KSQ_queue_remove(&mailbox->queue, record);
  if (!KSQ_queue_empty(&mailbox->queue)) notify(*mailbox);
  return status;
}

KSQ_status os_mailbox_ack(const MailboxRecord* record) {
  if (!record) return KSQ_ST_INVALID;
  if (record->acknowledged) ignore(KSQ_semaphore_signal(record->acknowledged));
  return KSQ_ST_OK;
}
