#include "kit/endpoints/mailbox_endpoint.h"

#include "kernel/assert.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kit/log.h"

bool _ZLKMailboxEndpoint::start(ZLKService* provider) {
  setWorkloop(ZLKWorkloop::create("ZLKMailboxEndpoint"));
  ZLKService::start(provider);
  open_route();
  registerService();
  return true;
}

void _ZLKMailboxEndpoint::open_route() {
  constexpr u32 kLoggedMessages = 8;
  table_[0] = {record_.endpoint, record_.queue_depth, 0, record_.name};
  for (KSQ_dev_handle* const device : {&record_.inbox, &record_.outbox})
    KSQ_require(_ksq_dev_control(device, KSQ_DEV_INIT));
  // Discards answers to commands that were sent before a restart of this image.
  KSQ_require(_ksq_dev_control(&record_.inbox, KSQ_MAILBOX_DRAIN));
  KSQ_require(_ksq_mbi_route_create(&route_, table_, &record_.outbox, &record_.inbox));
  KSQ_require(_ksq_mbi_route_set_enabled(route_, true));
  KSQ_require(KSQ_mbi_log_create(route_, kLoggedMessages));
  KSQ_require(_ksq_mbi_route_set_started(route_, true));
  words_ = ZLKMailboxEventSource::create(endpoint_handle(route_, record_.endpoint),
                                         [this] { receive_all_words(); });
  ZLK_ASSERT(words_, "self && self->init()");
  ignore(getWorkloop()->addEventSource(words_));
  ignore(words_->signal());  // the other side may already have sent words
}

void _ZLKMailboxEndpoint::receive_all_words() {
  const auto handle = endpoint_handle(route_, record_.endpoint);
  for (u64 word; KSQ_mbi_endpoint_receive_msg(handle, &word, 0) == KSQ_ST_OK;) deliverMessage(word);
}

void _ZLKMailboxEndpoint::deliverMessage(u64 word) {
  const auto tell = [&](ZLKService& client) {
    if (auto* const listener = _ZLKDynamicCast<_ZLKEndpointClient>(&client))
      listener->handleMessage(word, *this);
  };
  applyToRelations(tell, kClients);
}

IoStatus _ZLKMailboxEndpoint::sendMessage(u64 word) {
  const auto handle = endpoint_handle(route_, record_.endpoint);
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(handle, word, KSQ_WAIT_FOREVER);
  ZLK_ASSERT(!KSQ_ST_IS_ERROR(status), "!((st) & (0x80000000))");
  return io_status(status);
}

void _ZLKMailboxEndpoint::stop(ZLKService* provider) {
  ZLKService::stop(provider);
  getWorkloop()->removeEventSource(*words_);
  _ksq_mbi_route_destroy(route_);
}
