// A route: a pair of mailboxes for numbered endpoints.
#pragma once
#include <atomic>

#include "kernel/host/endpoint.h"
#include "kernel/host/message_log.h"
#include "kernel/threads/queue.h"
#include "kernel/threads/thread.h"

struct Endpoint {
  const char* name;
  bool started;              // until this is true, senders wait, with `this` as the key
  std::atomic<u32> senders;  // number of waiting senders
  _ksq_queue queue;
  KSQ_endpoint_callback callback;
  void* context;
  KSQ_endpoint_watch_callback watch_callback;
  void* watch_context;

  void set_started(bool on) {
    started = on;
    if (on)
      notify_start();
    else if (watch_callback)
      watch_callback(watch_context, false);
  }
  void notify_start() {
    if (senders.load(std::memory_order_relaxed)) ignore(_ksq_thread_wakeup_all(this));
    if (watch_callback) watch_callback(watch_context, true);
  }
};

// Where a message contains its endpoint's number.
enum class MessageFormat : u8 {
  unknown,
  one_word,  // in the top byte of the message's only word
  pair,      // in the second of the message's two words
};

struct EndpointRoute {
  bool up;
  bool dropped_messages;  // messages for unknown endpoints have arrived
  MessageFormat format;
  KSQ_dev_handle* outbox;
  KSQ_dev_handle* inbox;
  MessageLog* log;
  u32 endpoint_count;
  Endpoint* endpoints;  // in the order of the image's table
  u32 highest;          // highest endpoint number
  Endpoint** by_number;

  Endpoint* find(u32 number) const { return number <= highest ? by_number[number] : nullptr; }
};

KSQ_status _ksq_mbi_build_route(EndpointRoute** route, const KSQ_endpoint_record* table,
                                KSQ_dev_handle* outbox, KSQ_dev_handle* inbox);
void _ksq_mbi_free_route(EndpointRoute* route);
KSQ_status _ksq_mbi_enable_route(EndpointRoute& route);
void _ksq_mbi_disable_route(EndpointRoute& route);

// _ksq_mbi_post waits until the endpoint is started and there is room. _ksq_mbi_post_if_started only waits for room,
// and returns KSQ_ST_NOT_READY if the endpoint is not started.
KSQ_status _ksq_mbi_post(EndpointRoute& route, u32 number, Endpoint& endpoint, u64 payload, u32 timeout);
KSQ_status _ksq_mbi_post_if_started(EndpointRoute& route, u32 number, const Endpoint& endpoint, u64 payload,
                                    u32 timeout);
