// An object whose state is only accessed by its own task. Other tasks communicate with it by commands, which have
// priority, by signals, and by messages in its input pipes. Initially it is stopped: messages in the pipes are
// discarded until `Start`.
//
//   class Mill : public CIOObject {
//    public:
//     Mill() : CIOObject("mill", nullptr, 20, 1, 0, 0) { Spawn(1024, {broken_}); }
//     ~Mill() override { End(); }  // first, since the task still uses the object
//    private:
//     void DataProcessor(u64 input, u64 length, void* grain) override;
//     int SignalProcessor(_ksq_semaphore* broken) override;
//     const PoolObject<CSemaphorePool> broken_;  // signalled by an interrupt handler
//   };
#pragma once
#include <initializer_list>
#include <span>

#include "neural/framework/tasks/pipe.h"
#include "neural/framework/tasks/signalled_task.h"

class CBufferPool;

class CIOObject : public CObject, SignalledTask {
 public:
  CIOObject(const char* name, CObject* parent, int priority, u64 max_inputs, u64 max_outputs,
            u64 max_buffer_pools);
  ~CIOObject() override;

  // Starts the object's task. `stack_size` is in units of 16 bytes. The task also waits for `semaphores`, which still
  // belong to the caller.
  void Spawn(u64 stack_size, std::initializer_list<_ksq_semaphore*> semaphores = {});
  int Setup() { return send(kSetup); }
  virtual int Start() { return send(kStart); }
  virtual int Stop() { return send(kStop); }

  // Waits for the acknowledgement up to `milliseconds`, or without a limit (-1). Returns -1 if the command was not
  // accepted or not acknowledged in time.
  virtual int Cmd(sCIOObjectCmd* command, int milliseconds);
  virtual int Cmd(sCIOObjectCmd* command, _ksq_semaphore* acknowledged);
  void Info(PrintFunction out) const override;

 protected:
  enum CommandCode : s32 {  // commands that every IO object supports
    kEnd = -1,
    kTearDown = -2,
    kSetup = -3,
    kStart = -5,
    kStop = -6,
    kBindInput = -7,
    kBindBufferPool = -8,
    kBindOutput = -9,
    kStartChannel = -10,
    kStopChannel = -11,
  };
  struct Binding {
    u64 index;
    void* to;
  };
  struct ChannelInputs {
    u64 channel, first_input, inputs;
  };
  template <typename... Record>
  int send(CommandCode code, const Record&... record) {
    sCIOObjectCmd command(code, record...);
    return Cmd(&command, -1);
  }
  void End();  // ends the task

  // The following functions are called by the object's task. CmdProcessor() receives the commands that are not in
  // `CommandCode`; derived classes define them with non-negative codes.
  virtual int CmdProcessor(u32 code, u64 length, u64 reply_capacity, void* data);
  virtual void DataProcessor(u64 input, u64 length, void* data);
  virtual void BufferProcessor(u64 input, std::span<CBuffer* const> buffers);  // must release the buffers
  virtual int SignalProcessor(_ksq_semaphore* semaphore);
  // Defer the acknowledgement of the current command: its sender waits until CmdAcknowledge() is called.
  virtual void CmdDeferringRequest();
  virtual void CmdAcknowledge();

  virtual void SetupExecute() {}
  virtual void TearDownExecute() {}
  virtual void Flush() {}
  virtual void Started() {}
  virtual void Stopped() {}
  virtual void ChannelStarted(u64) {}
  virtual void ChannelStopped(u64) {}
  virtual int Sources(u64 index, CPipe* pipe);  // null: removes the pipe
  virtual int Consumers(u64 index, CPipe* pipe);
  virtual int BufferPool(u64 index, CBufferPool* pool);

  u64 max_inputs() const { return max_inputs_; }
  CPipe* input(u64 index) const { return inputs_[index].pipe; }
  void enable_inputs(u64 first, u64 count, bool on);
  u16 next_sequence() { return static_cast<u16>(commands_issued_++); }
  bool is_stopped() const { return state_ != State::running; }
  void count_delivered_message() { ++messages_delivered_; }

 private:
  struct Input {
    CPipe* pipe = nullptr;
    bool is_enabled = true;
    const PoolObject<CSemaphorePool> signal;
  };
  struct CommandCopy;
  struct MessageCounts {
    u64 messages, buffers, data, commands, signals, dropped_messages, dropped_buffers;
  };
  static constexpr u64 kLoggedCommandCount = 8;

  void on_signal(_ksq_semaphore* semaphore) override;
  void CmdProcess();
  void execute(sCIOObjectCmd& command);
  void stop();
  void receive_from_input(u64 input);
  void InputPipeDrop(CPipe& pipe);
  void warn_about_second_sender();
  static void acknowledge(sCIOObjectCmd& command);
  void print_task(PrintFunction out) const;
  void print_processed_counts(PrintFunction out) const;

  const int priority_;
  const u64 max_inputs_, max_outputs_, max_pools_;
  const std::unique_ptr<Input[]> inputs_;
  const std::unique_ptr<CPipe*[]> outputs_;
  const std::unique_ptr<CBufferPool*[]> pools_;
  const PoolObject<CSemaphorePool> commanded_;
  const PoolObject<CMailboxPool> mailbox_;

  sCIOObjectCmd* current_ = nullptr;  // the command that is being executed
  // The command whose acknowledgement CmdDeferringRequest() has postponed.
  sCIOObjectCmd* deferred_ = nullptr;
  // `stopping`: the object has stopped, but has not yet acknowledged the command to stop.
  enum class State : u8 { stopped, stopping, running } state_ = State::stopped;
  bool is_processing_ = false;         // a command is being executed
  u32 log_[kLoggedCommandCount] = {};  // codes of the latest commands
  u64 commands_processed_ = 0, commands_issued_ = 0, messages_delivered_ = 0;
  MessageCounts counts_{};
  _ksq_thread* first_sender_ = nullptr;
  bool has_warned_ = false;
};

// An IO object whose inputs are connected by other objects.
class CFilter : public CIOObject {
 public:
  using CIOObject::CIOObject;
  int BindInput(u64 index, CPipe* pipe) { return send(kBindInput, Binding{index, pipe}); }
};
