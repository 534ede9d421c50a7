// Communication with a peer that sleeps most of the time. Reports for the peer are stored and sent together a little
// later, and the peer is woken before each message.
#pragma once
#include <memory>

#include "common/link/link_word.h"
#include "common/list.h"
#include "hub/framework/dram/event_source.h"
#include "kernel/scheduler/lock.h"

class MailboxSharedMemoryEndpoint;

// Executes the work of several clients of a run loop together, while the system's DRAM is available.
class EventDispatcher {
 public:
  class Client : public Link<Client> {
   public:
    template <auto function, typename Object>
    void init(Object* object, RunLoop& run_loop) {
      function_ = call_member<function, Object>;
      object_ = object;
      attach_to_run_loop(run_loop);
    }
    void arm();  // schedules the function, unless it is already scheduled; can be called from any thread

    bool is_enabled = true;
    u16 delay = 0;  // in milliseconds

   private:
    friend class EventDispatcher;
    void attach_to_run_loop(RunLoop& run_loop);

    u32 (*function_)(void* object) = nullptr;
    void* object_ = nullptr;
    EventDispatcher* dispatcher_ = nullptr;
    bool is_armed_ = false;
    _ksq_timer_call call_{};
  };

 private:
  static EventDispatcher& of(RunLoop& run_loop);
  Client* pop_armed_client();
  void run();

  RunLoop* run_loop_ = nullptr;
  DRAMRunLoopEventSource2 source_;
  List<Client, Client> clients_;
};

// Mailbox messages that wait until their receiver is awake.
class EndpointForceWakeSession {
 public:
  constexpr explicit EndpointForceWakeSession(PowerDomain& peer) : wake_(peer, kTimeLimit) {}

  void open(MailboxSharedMemoryEndpoint& endpoint, RunLoop& run_loop);
  void post(LinkWord word);  // can be called from any thread

 private:
  static constexpr u32 kTimeLimit = 500'000;  // in microseconds

  struct PendingWord : Link<PendingWord> {
    explicit PendingWord(LinkWord word) : word(word) {}
    const LinkWord word;
  };
  std::unique_ptr<PendingWord> pop_first_word();
  void send_pending_words();

  IOPWakeupRunLoopEventSource wake_;
  MailboxSharedMemoryEndpoint* endpoint_ = nullptr;
  _ksq_lock lock_;  // protects the messages
  List<PendingWord, PendingWord> words_;
};

class EndpointSession {
 public:
  constexpr explicit EndpointSession(EndpointForceWakeSession* force_wake) : force_wake_(force_wake) {}

  void open(MailboxSharedMemoryEndpoint& endpoint, RunLoop& run_loop);
  void scheduleFlush() { flush_.arm(); }
  void serviceReceiveQueue();
  void send(LinkWord word);

 private:
  void flushEpStore();

  MailboxSharedMemoryEndpoint* endpoint_ = nullptr;
  EndpointForceWakeSession* const force_wake_;
  EventDispatcher::Client flush_;
  bool has_records_ = false;
};
