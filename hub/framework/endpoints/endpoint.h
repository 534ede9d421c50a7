// The hub's side of the communication with another processor. Services do not depend on rings or mailboxes: they get
// requests as messages and publish reports. table.cpp lists all endpoints.
#pragma once
#include "common/link/iop_ringbuffer.h"
#include "hub/framework/endpoints/adapter.h"
#include "hub/framework/routes.h"
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/services/reports.h"

// Report flag in addition to those in services/reports.h: the report is an answer to a command. It is written even if
// the other side does not read at the moment, but discarded if the other side has restarted.
constexpr u32 kReportIsAnswerFlag = 1 << 5;

enum class EndpointState : u32 { stopped = 1, running, starting, stopping, quiescing, quiesced };

enum EndpointOption : u32 {
  kStoresUrgentReports = 1 << 0,  // while the other side does not read, stores urgent reports and wakes it
  kHasHistoryRing = 1 << 1,       // has a third ring, for reports written while the other side does not read
  kWritesWithoutReader = 1 << 2,  // writes reports immediately, even if the other side does not read
  kTreatsAllReportsAsUrgent = 1 << 8,
  kStartedByOwner = 1 << 9,            // is started by its owner instead of with the image
  kStartsInBackground = 1 << 10,       // the start of the image does not wait for it
  kNeedsSession = 1 << 12,             // messages are only sent through a session (session.h)
  kFourByteRecordAlignment = 1 << 16,  // ring records are aligned to 4 instead of 64 bytes, and not cached
  kRecordHeaderEndsWithTag = 1 << 17,  // record headers have layout 6 instead of 7
  kTransientBuffer = 1 << 18,          // the other side's memory is cached only while it is used
  kPeerSendsFirst = 1 << 24,           // the other side sends the first message
  kSkipsStartMessage = 1 << 25,  // packets flow as soon as the other side is ready, without a start message
};

// Sizes of the rings in bytes. 0 stands for the default size, but for `history`, it means that there is no such ring.
struct EndpointRingSizes {
  u32 transmit = 0, receive = 0, history = 0;
  u32 percent = 0;  // fill level of the history at which the other side is asked to read it; 0: half
};

struct EndpointSetup {
  const char* name;
  EndpointKind kind = EndpointKind::host;
  u32 options = 0;
  EndpointRingSizes sizes = {};
};

struct EndpointStatistics {
  // Number of attempts to write a report, to store a report, and to send the stored reports; then the number of those
  // attempts that have failed.
  u16 written = 0, stored = 0, replays = 0;
  u16 not_written = 0, not_stored = 0, not_replayed = 0;
};

class HMXEndpoint {
 public:
  HMXEndpoint(const HMXEndpoint&) = delete;

  // During the start of the image, first all endpoints are initialized, so that they accept reports. Then they are
  // started one after another.
  virtual void init(RunLoop& run_loop);
  virtual void start(RunLoop& run_loop) = 0;  // `run_loop` will handle the endpoint's events
  void startAndWait(RunLoop& run_loop);       // returns when the other side has answered

  // Sends a report that consists of several parts. Can be called from any thread. `flags` are those of `ReportFlag`
  // (services/reports.h). `reason` is sent if the other side has to be woken. Returns false if the report is lost.
  virtual bool enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags, u32 reason) = 0;
  virtual bool writeHistory(u32, std::span<const PayloadPart>) { return false; }
  // Sends a stored report. Returns false if there is no space for it yet.
  virtual bool write_stored_report(u32, std::span<const PayloadPart>, u32) { return false; }
  // Sends all stored reports, also those for the history (kHasHistoryRing).
  virtual void send_stored_reports() {}
  virtual void send_reports_to_reader() {}  // sends stored reports, except those for the history
  virtual void wake_peer(u32) {}            // asks a sleeping peer to read, with this reason
  // Sets the number of reports after which the other side is notified.
  virtual void setNotifyCoalescing(u16) {}
  // Handles received messages that had to wait because too many commands were unanswered. Can be called from any
  // thread.
  virtual void resume_reading() {}
  virtual void flushNotify() {}  // notifies the other side of all reports immediately
  virtual void setQueueSizes(const EndpointRingSizes&) {}  // must be called before the endpoint is started
  virtual bool getStatistics(EndpointStatistics&) const { return false; }

  // Returns a number that changes each time the other side restarts. If it has changed since a command arrived, the
  // other side does not expect the answer anymore.
  u32 generation() const { return generation_; }
  EndpointState state() const { return state_; }
  bool is_running() const { return state_ == EndpointState::running; }
  constexpr bool has_option(EndpointOption option) const { return options_ & option; }

  const EndpointKind kind;
  const char* const name;
  EndpointAdapter& adapter;
  _ksq_lock lock;  // protects the state and the order of messages

 protected:
  constexpr HMXEndpoint(const EndpointSetup& setup, EndpointAdapter& adapter)
      : kind(setup.kind), name(setup.name), adapter(adapter), options_(setup.options) {}
  ~HMXEndpoint() = default;

  // Changes the state and notifies the services. Messages that `first` sends precede all other messages in the new
  // state.
  template <typename First>
  void set_state(EndpointState state, First first) {
    if (change_state(state, first)) adapter.stateChanged(state);
  }
  void set_state(EndpointState state) {
    set_state(state, [] {});
  }
  void enable_reports();  // from now on, reports of the services are sent
  void handle_peer_restart();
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
  u32 generation_ = 0;
  bool is_ready_ = false;
};

// Report callback that forwards a service's reports; the context is the endpoint.
void HMX_endpoint_forward_report(void* endpoint, const HMX_report& report);

// Announces a service to the other side.
void HMX_endpoint_send_service_descriptor(HMXEndpoint& endpoint, ServiceRecord& service, u32 extra = 0);
inline void HMX_endpoint_send_record_descriptor(HMXEndpoint& endpoint, ServiceRecord& service) {
  HMX_endpoint_send_service_descriptor(endpoint, service, service.id);
}
// Sends a report that consists of a header and its payload.
IoStatus HMX_endpoint_send(HMXEndpoint& endpoint, ServiceRecord& service, std::span<const PayloadPart> parts);
