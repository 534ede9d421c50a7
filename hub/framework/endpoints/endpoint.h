// The hub's end of a conversation with another processor. Services see neither rings nor mailboxes: the other side's
// requests come to them as messages, and what they publish goes out. Who is behind an endpoint and how it is reached
// differs; table.cpp has them all.
#pragma once
#include "common/link/iop_ringbuffer.h"
#include "hub/framework/endpoints/adapter.h"
#include "hub/framework/routes.h"
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/services/reports.h"

// A report's flag beside those that services know (services/reports.h): the answer to a command. It is written whether the
// other side reads or not, but is for nobody who has begun anew meanwhile.
constexpr u32 kAnswer = 1 << 5;

enum class EndpointState : u32 { stopped = 1, running, starting, stopping, quiescing, quiesced };

enum EndpointOption : u32 {
  kKeepsReports = 1 << 0,      // while the other side does not read; for urgent ones it is woken
  kHasHistory = 1 << 1,        // a third ring, which the other side reads later
  kAlwaysWrites = 1 << 2,      // whether the other side reads or not
  kWakesForAll = 1 << 8,       // all reports are urgent
  kStartedByOwner = 1 << 9,    // not with the image
  kIsNotAwaited = 1 << 10,     // when the image starts
  kNeedsSession = 1 << 12,     // nothing goes out directly (session.h)
  kFineRings = 1 << 16,        // by 4 bytes instead of 64, and past the cache
  kOtherLayout = 1 << 17,      // of records: 6 instead of 7
  kTransientBuffer = 1 << 18,  // the other side's memory is cacheable only while it is used
  kIsSpokenTo = 1 << 24,       // the other side begins
  kHandsRingsOver = 1 << 25,   // and says when it is ready for them
};

// Bytes of the rings. 0 is the usual size, or no history.
struct EndpointSizes {
  u32 transmit = 0, receive = 0, history = 0;
  u32 percent = 0;  // of the history, from which on the other side is told to read it; 0: half
};

struct EndpointSetup {
  const char* name;
  EndpointKind kind = EndpointKind::host;
  u32 options = 0;
  EndpointSizes sizes = {};
};

struct EndpointStatistics {
  u16 written = 0, kept = 0, replays = 0;  // attempts
  u16 not_written = 0, not_kept = 0, not_replayed = 0;
};

class HMXEndpoint {
 public:
  HMXEndpoint(const HMXEndpoint&) = delete;

  // While the image starts, all are made ready to take reports; then one after the other is started.
  virtual void init(RunLoop& run_loop);
  virtual void start(RunLoop& run_loop) = 0;  // which will serve it
  void startAndWait(RunLoop& run_loop);       // until the other side has answered

  // A message of several parts, from any thread; the flags are those of reports. False: it is lost. The reason is what the
  // other side is told if it is woken.
  virtual bool enqueueReport(u32 connection, std::span<const RingPart> parts, u32 flags, u32 reason) = 0;
  virtual bool writeHistory(u32, std::span<const RingPart>) { return false; }
  // The same for one that was kept. False: there is no room for it now.
  virtual bool write_kept(u32, std::span<const RingPart>, u32) { return false; }
  virtual void offer_kept() {}                         // all that was kept, wherever it is to go
  virtual void serve_reader() {}                       // with what still finds no room, if he reads
  virtual void kick(u32) {}                            // asks a sleeping peer to read, for this reason
  virtual void setNotifyCoalescing(u16) {}             // how many reports ring its bell once
  virtual void read_on() {}                            // what there was no room for; from any thread
  virtual void flushNotify() {}                        // rings it now if it does not know of all reports
  virtual void setQueueSizes(const EndpointSizes&) {}  // before it is started
  virtual bool getStatistics(EndpointStatistics&) const { return false; }

  // Another one each time the other side begins anew, which knows nothing of what it has asked for before.
  u32 life() const { return life_; }
  EndpointState state() const { return state_; }
  bool is_running() const { return state_ == EndpointState::running; }
  constexpr bool has(EndpointOption option) const { return options_ & option; }

  const EndpointKind kind;
  const char* const name;
  EndpointAdapter& adapter;
  _ksq_lock lock;  // of the state, and of the order in which messages go out

 protected:
  constexpr HMXEndpoint(const EndpointSetup& setup, EndpointAdapter& adapter)
      : kind(setup.kind), name(setup.name), adapter(adapter), options_(setup.options) {}
  ~HMXEndpoint() = default;

  // And tells the services. What the new state begins with is done while nothing else goes out.
  template <typename First>
  void set_state(EndpointState state, First first) {
    if (change_state(state, first)) adapter.stateChanged(state);
  }
  void set_state(EndpointState state) {
    set_state(state, [] {});
  }
  void become_ready();  // from now on the services' reports go out
  void begin_life();
  _ksq_endpoint_handle find_handle() const;

 private:
  template <typename First>
  bool change_state(EndpointState state, First first) {
    const LockGuard guard(lock);
    const bool is_new = std::exchange(state_, state) != state;
    first();
    return is_new;
  }

  const u32 options_;
  EndpointState state_ = EndpointState::stopped;
  u32 life_ = 0;
  bool is_ready_ = false;
};

// What a service's reports go through on their way to the other side: a callback with the endpoint as its context.
void HMX_endpoint_forward_report(void* endpoint, const HMX_report& report);

// Tells the other side of a service that it reaches here.
void HMX_endpoint_send_service_descriptor(HMXEndpoint& endpoint, ServiceRecord& service, u32 extra = 0);
inline void HMX_endpoint_send_record_descriptor(HMXEndpoint& endpoint, ServiceRecord& service) {
  HMX_endpoint_send_service_descriptor(endpoint, service, service.id);
}
// A report's header and payload.
IoStatus HMX_endpoint_send(HMXEndpoint& endpoint, ServiceRecord& service, std::span<const RingPart> parts);
