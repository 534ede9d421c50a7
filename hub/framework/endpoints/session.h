// For a peer that sleeps most of the time: reports to it are kept and go out together a little later, and it is woken
// before anything is said to it.
#pragma once
#include <memory>

#include "common/link/link_word.h"
#include "common/list.h"
#include "hub/framework/dram/event_source.h"
#include "kernel/threads/lock.h"

class MailboxSharedMemoryEndpoint;

// Runs what several clients of one run loop want to have done soon in one go, while the system's DRAM can be used.
class EventDispatcher {
 public:
  class Client : public Link<Client> {
   public:
    template <auto function, typename Object>
    void init(Object* object, RunLoop& run_loop) {
      function_ = call_member<function, Object>;
      object_ = object;
      join(run_loop);
    }
    void arm();  // from any thread; until it has run, further calls change nothing

    bool is_enabled = true;
    u16 delay = 0;  // milliseconds

   private:
    friend class EventDispatcher;
    void join(RunLoop& run_loop);

    u32 (*function_)(void* object) = nullptr;
    void* object_ = nullptr;
    EventDispatcher* dispatcher_ = nullptr;
    bool is_armed_ = false;
    _ksq_timer_call call_{};
  };

 private:
  static EventDispatcher& of(RunLoop& run_loop);
  Client* take_armed();
  void run();

  RunLoop* run_loop_ = nullptr;
  DRAMRunLoopEventSource2 source_;
  List<Client, Client> clients_;
};

// Words for a mailbox that wait until their receiver is awake.
class EndpointForceWakeSession {
 public:
  constexpr explicit EndpointForceWakeSession(PowerDomain& peer) : wake_(peer, kTimeLimit) {}

  void open(MailboxSharedMemoryEndpoint& endpoint, RunLoop& run_loop);
  void post(LinkWord word);  // from any thread

 private:
  static constexpr u32 kTimeLimit = 500'000;  // microseconds

  struct Waiting : Link<Waiting> {
    explicit Waiting(LinkWord word) : word(word) {}
    const LinkWord word;
  };
  std::unique_ptr<Waiting> take_first();
  void send_all();

  IOPWakeupRunLoopEventSource wake_;
  MailboxSharedMemoryEndpoint* endpoint_ = nullptr;
  _ksq_lock lock_;  // guards the words
  List<Waiting, Waiting> words_;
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
