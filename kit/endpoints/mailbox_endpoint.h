// An endpoint that exchanges single words with another coprocessor. It has a mailbox route and a workloop of its own.
// Services receive the words after they have opened the endpoint.
#pragma once
#include "kernel/host/endpoint.h"
#include "kit/services/service.h"
#include "kit/work/mailbox_source.h"

class _ZLKEndpoint;

class _ZLKEndpointClient : public ZLKService {
  KIT_CLASS(_ZLKEndpointClient, ZLKService);

 public:
  virtual void handleMessage(u64 word, _ZLKEndpoint& endpoint) = 0;
};

class _ZLKEndpoint : public ZLKService {
  KIT_CLASS(_ZLKEndpoint, ZLKService);

 public:
  virtual void deliverMessage(u64 word) = 0;  // sends the word to all clients
  virtual IoStatus sendMessage(u64 word) = 0;
};

struct MailboxRouteRecord {
  const char* name;
  u32 endpoint;
  u32 queue_depth;
  KSQ_dev_handle& outbox;
  KSQ_dev_handle& inbox;
};

class _ZLKMailboxEndpoint : public _ZLKEndpoint {
  KIT_CLASS(_ZLKMailboxEndpoint, _ZLKEndpoint);

 public:
  constexpr explicit _ZLKMailboxEndpoint(const MailboxRouteRecord& record) : record_(record) {}

  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  void deliverMessage(u64 word) override;
  IoStatus sendMessage(u64 word) override;

 private:
  void open_route();
  void receive_all_words();

  const MailboxRouteRecord& record_;
  KSQ_endpoint_record table_[2]{};  // the kernel uses this table until the route is destroyed
  u32 route_ = KSQ_ANY_ROUTE;
  Ref<ZLKMailboxEventSource> words_;
};
