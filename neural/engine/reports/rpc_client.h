// Sends the firmware's own messages to the host, from any thread: results of calls, trace points, and requests for
// operations on the host's files. There are seven message buffers, which the host returns after handling them. Further
// messages wait in a queue. It has room for all messages that the running calls can cause, so that the notification of
// a call's end is never lost.
#pragma once
#include "neural/engine/reports/pending_message_queue.h"
#include "neural/engine/reports/trace_points.h"
#include "neural/framework/memory/host_allocations.h"
#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/objects/fifo.h"
#include "neural/framework/reports/trace_buffer.h"
#include "neural/framework/tasks/io_object.h"

class CRPCClient : public CFilter {
 public:
  static inline CRPCClient* instance = nullptr;
  static constexpr u32 kMaxCalls = 1024;  // maximum number of calls that run at the same time

  CRPCClient(Channel& channel, CSharedMemory& host);
  ~CRPCClient() override;

  // The semaphore is signalled when the host has answered.
  void ProgramEvent(u32 program, u32 process, u32 procedure, u64 uuid, u32 status,
                    _ksq_semaphore* answered = nullptr);
  void DbgEvent(u32 word1, u32 word2, u32 word3, u32 word4, u64 uuid, u32 kind,
                _ksq_semaphore* answered = nullptr);
  void ErrorNotification(u32 stream, u64 value, _ksq_semaphore* answered = nullptr);
  void wait_for_host();  // called before a procedure call begins; waits while too many messages are queued

  // Notifies the host of an engine reset and of the programs that the engine was running. `programs` has an entry for
  // each of the engine's slots, 0xFFFF for free ones; null: no program was running. Does not wait for the host's
  // answer, since the host may abort calls before it answers.
  void signalResetNotification(bool begins, bool has_ended, const u16* programs);

  // Wait for the host's answer unless a semaphore is given. `data` is an address in the host's memory. Return -1 if the
  // host cannot be reached.
  int FileInfo(const char* name, u32 name_length, u32* file_length, _ksq_semaphore* answered = nullptr);
  int FileRead(const char* name, u32 name_length, u64 data, u32 length, u32 offset,
               _ksq_semaphore* answered = nullptr);
  int FileWrite(const char* name, u32 name_length, u64 data, u32 length, bool appends,
                _ksq_semaphore* answered = nullptr);

  // Sends a trace point if the host has requested its type. With the debug level kTraceTextsEnabled, also writes it to
  // the trace buffer.
  void TracePost2Host(u64 type, u32 code, u32 value1 = 0, u32 value2 = 0, u32 value3 = 0, u32 value4 = 0) {
    if (trace_types_ >> type & 1 || debug_level() & kTraceTextsEnabled)
      add_trace_point(type, code, {value1, value2, value3, value4});
  }

  int PropertyWrite(u32 property, u32 value);  // -1: unknown property
  void enable(u32 word) { enable_word_ = word; }

 private:
  static constexpr u32 kMessageCount = 7, kMessageSize = 384, kMaxMessageSize = sizeof(FileCall);
  struct Answer {  // what to do with the answer
    _ksq_semaphore* on_signal;
    u32* value;
  };
  struct OutgoingMessage {
    Answer answer;
    u32 size, length;  // message size for the host, and total size including the names that follow a FileCall
  };
  // Room in the queue for the messages of one call, in bytes: its beginning, three kinds of debug events, and its end.
  static constexpr u32 kCallMessageBytes = 2 * (sizeof(OutgoingMessage) + sizeof(::ProgramEvent)) +
                                           3 * (sizeof(OutgoingMessage) + sizeof(DebugEvent));
  static constexpr u32 kMaxWaitingBytes = 32 << 10, kOtherMessageBytes = 32 << 10;

  template <typename Message>
  int post(Message& message, u32 size, Answer answer) {
    return post(&message, size, sizeof message, answer);
  }
  template <typename Message>
  int post_and_wait(Message& message, u32 size, _ksq_lock& post_lock, u32* result = nullptr);
  int post(void* message, u32 size, u32 length, Answer answer);
  u32 next_token(u32 index);
  bool can_send();
  void send(const void* message, const OutgoingMessage& how);
  void PostCmd(u64 address, u32 size) { channel_.send({host_address(address), size, size}); }
  int call_file_function(FileCall& call, const char* name, u32 name_length, Answer answer);

  int SignalProcessor(_ksq_semaphore* semaphore) override;
  void handle_answers();
  void handle_answer(u64 address);
  void send_pending_messages();
  void add_trace_point(u64 type, u32 code, const u32 (&values)[4]);
  void schedule_trace_flush();
  void send_trace_points();

  Channel& channel_;
  const HostAllocation memory_, trace_memory_;
  const PooledSignal cmdSemaT2H, traceFlushSema;
  _ksq_lock file_lock_, power_lock_;  // held by callers that wait for an answer

  _ksq_lock sending_;  // protects the following members
  Answer answers_[kMessageCount] = {};
  u32 free_messages_ = (1 << kMessageCount) - 1;  // a bit for each message that the firmware may use
  PendingMessageQueue waiting_{kMaxWaitingBytes + kMaxCalls * kCallMessageBytes + kOtherMessageBytes};
  u32 waiting_count_ = 0;
  bool has_host_trace_ = false;
  u16 sequence_ = 0;

  TracePoints trace_points_;
  _ksq_timer_call traceFlushTimer{};
  u32 trace_types_ = 0, trace_flush_time_ = 10;  // the flush time is in milliseconds
  u32 enable_word_ = 0;
  u8 property_1604_ = 0;
};
