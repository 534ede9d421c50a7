// The supervisor's connection to the radio. Commands wait here until the radio has answered the previous command. The
// handle also requests the radio's time every second, as long as the time is needed.
#pragma once
#include "common/value_ring.h"
#include "hub/framework/services/reports.h"
#include "hub/ranging/link/transport.h"
#include "hub/ranging/supervisor/delegate.h"

enum class RhuneHandleState : u8 { commands_allowed = 1, resetting };

class RhuneServiceHandle {
 public:
  explicit constexpr RhuneServiceHandle(RhuneSupervisorDelegate& delegate) : delegate_(delegate) {}

  void init(RunLoop& run_loop, ServiceRecord& radio);

  // The route of the radio's events: kToHost or kToHub.
  IoStatus get_message_route(u8& route) const;
  IoStatus set_message_route(u8 route);

  // Queues a message. Long messages are split into fragments, of which either all or none are queued.
  IoStatus sendMessage(Bytes message);
  // Queues a message, but refuses it while the supervisor resets its jobs. `name` is for the log.
  IoStatus send_if_allowed(Bytes message, const char* name);
  template <typename Message>
  IoStatus send_if_allowed(const Message& message, const char* name) {
    return send_if_allowed(bytes_of(message), name);
  }
  // Queues a message even while the supervisor resets its jobs, but then logs a warning.
  template <typename Message>
  IoStatus send_unchecked(const Message& message, const char* name) {
    return send_unchecked(bytes_of(message), name);
  }
  // During a reset, sendSessionData() and sendGRSubratingCommand() fail; the other two commands are sent.
  IoStatus configureFWSleep(bool is_allowed);
  IoStatus sendRangeDisable(u16 session, bool is_final);
  IoStatus sendSessionData(u16 session, const SessionData& data);
  IoStatus sendGRSubratingCommand(u16 session, u8 subrate);

  void begin_reset();
  void end_reset();
  u64 commands_sent_while_resetting() const;
  void finish_reset_if_idle();
  bool is_available() const { return radio_; }
  RhuneHandleState getState() const { return state_; }
  bool _allowedToCommandRhune() const { return radio_ && state_ == RhuneHandleState::commands_allowed; }

  void clearCommandQueue();
  void report_response_timeout();  // reports to the host if an answer of the radio is overdue

  void activateTimeSyncRoutine();
  void deactivateTimeSyncRoutine();

 private:
  static constexpr u32 kMaxQueuedCommands = 48;
  enum class CommandState : u8 {
    done,             // answered or dropped
    waits_for_space,  // the radio's service had no space for the command, which will be sent again
    sent,
    overdue,  // sent, but not answered in time
  };

  IoStatus send_unchecked(Bytes message, const char* name);
  IoStatus reserve(u64 commands);
  IoStatus sendCommandFIFO(RhuneRadioMessageHeader header, Bytes rest);
  IoStatus sendFragmented(RhuneRadioMessageHeader header, Bytes rest);

  static void onRhuneUserClientReport(void* handle, const HMX_report& report);
  void handle_state(Bytes payload);
  void handle_client_status(Bytes payload);
  void handle_message(Bytes message);
  void handle_transport_message(RhuneRadioMessageHeader header, Bytes message);

  void _processCommandQueue();
  void send_command();
  RhuneRadioMessageHeader current_header() const { return RhuneRadioMessageHeader::of(current_.message); }
  bool awaits_answer() const { return command_state_ >= CommandState::sent; }
  bool is_expected_response(u32 id, u16 session);
  void _onCommandResponse();
  void _onResponseTimeout();
  void _timeSyncTick();
  void _stopTimeSyncRoutine();
  void drop_command(CommandFailure failure);
  void notify_queue_space();
  void report_malformed_payload(RangingStatus status, RangingErrorDetail detail, s64 actual,
                                s64 expected = 0);

  RhuneSupervisorDelegate& delegate_;
  ServiceRecord* radio_ = nullptr;
  ValueRing<RadioTransportRequest, kMaxQueuedCommands> commands_;
  RadioTransportRequest current_{};  // the latest message to the radio: a command or a fragment of one
  u16 session_ = 0;                  // the session of the command to which `current_` belongs
  CommandState command_state_ = CommandState::done;  // the state of `current_`
  u32 discarded_ = 0;                                // number of removed commands that may still be answered
  RhuneHandleState state_ = RhuneHandleState::commands_allowed;
  // A command was refused because the queue was full; the delegate must be notified when there is space again.
  bool has_refused_ = false;
  u32 sent_while_resetting_ = 0;
  bool is_synchronising_ = false, awaits_time_ = false;
  u16 missed_times_ = 0;
  RunLoopEventSource drain_{};
  TimerRunLoopEventSource response_timer_{}, time_sync_{};
};
