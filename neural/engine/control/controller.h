// Executes the host's commands one after the other on its own task. It owns all objects that the commands need.
#pragma once
#include <array>

#include "neural/engine/control/call_manager.h"
#include "neural/engine/control/command.h"
#include "neural/engine/control/streams.h"
#include "neural/engine/hardware/power_control.h"
#include "neural/engine/programs/program_manager.h"
#include "neural/engine/reports/debug_events.h"
#include "neural/engine/reports/debug_utility.h"
#include "neural/engine/software/hardware_state.h"
#include "neural/engine/software/package_server.h"
#include "neural/engine/software/sw_engine.h"
#include "neural/framework/buffers/synchronous_manager.h"
#include "neural/framework/host/controller.h"
#include "neural/framework/reports/time_profiler.h"
#include "neural/framework/reports/trace_buffer.h"

enum class CommandTrace : u32;

struct CurrentCommand {
  u32 id;
  u64 address, length;
  u64 reply_size;  // size of the buffer for the reply, and later the length of the reply
};

class CQTXController : public CController {
 public:
  explicit CQTXController(CPlatformEnvironment& environment);  // returns when the controller accepts commands
  ~CQTXController() override;

  const CurrentCommand& current() const { return current_; }
  const char* CmdStringGet(u32 id) const override;
  // Prints only while the host enables it.
  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) const;
  void Info(PrintFunction out) const override;

 private:
  static const Command kCommands[];
  static const Command* find_command(u32 id);
  int CmdProcessor(const Message& command, const HostMemory& buffer, u64& reply) override;
  void CmdProcessed() override;
  Acknowledgement answer(const Command& command, const HostMemory& buffer);
  bool is_ignored_command(u32 id) const;  // whether the command is answered without being executed
  // Prints the values. `format` begins with the controller's name, and the command's number and name.
  template <typename... Values>
  void log_command(const char* format, Values... values) const {
    if (prints_) Print(format, name(), current_.id, CmdStringGet(current_.id), values...);
  }

  // States and events of the main state machine.
  enum State : u32 { kOff, kReady, kStarted };
  enum Event : u32 { kStart, kStop, kReset, kPowerOn, kPowerOff };
  static const sCFSMElem fsmMain[];
  Acknowledgement post(Event event);
  static void CmdQuickCallback(void* controller, int status);
  int PowerOnEvent();
  int PowerOffEvent();
  void CmdInternalProcessor(u32 code) override;

  // Extension point for a controller per stream; unused in this firmware.
  class CDSControllerBase;
  virtual CDSControllerBase* ControllerCreate(const char*, int, CBufferPoolDynamicManager*, bool, u64) {
    return nullptr;
  }
  virtual CDSControllerBase* ControllerDelete(CDSControllerBase* controller) { return controller; }

  static void suspendWrapper(void* controller, u32 phase);

  int SignalProcessor(_ksq_semaphore* semaphore) override;
  [[noreturn]] int NotificationProcessor(u64 stream, const zqmMsg& notification);

  // Handlers of commands about the controller itself.
  Acknowledgement start();
  Acknowledgement stop();
  Acknowledgement reset();
  Acknowledgement suspend();
  void power_down();
  Configuration get_configuration();
  void enable_printing(PrintSetting& record);
  BuildInformation get_build_information();
  void start_profile();
  void stop_profile();
  void show_profile();
  void set_run_mode(const RunMode& record);
  void set_power_manager32(const PowerManagerAddress32& record);
  void set_power_manager(const PowerManagerAddress& record);
  void use_power_manager(u64 address);
  void check_files(const FileCheckRequest& record);
  void enable_host_calls(const HostCallEnable& record);
  void set_platform(const PlatformInformation& record);
  void set_power_supply(const PowerSupply& record);
  void read_property(const PropertyRecord& record);
  void write_property(const PropertyRecord& record);
  void enable_trace(const TraceEnable& record);
  ProgramResourceLimits get_resources();
  Acknowledgement get_statistics_size(StatisticsSize& record);
  Acknowledgement set_data_stream(const DataStreamId& record);
  CacheSize get_cache_size();
  void start_secure_mode();
  void stop_secure_mode();
  void set_power_gate(const PowerGate& record);
  Acknowledgement refuse_command() { return kFailed; }
  bool wait_until_idle();
  void propertyWrite(u32 property, u32 value);

  // Handlers of commands about programs.
  Acknowledgement load_program(ProgramLoadCommand& record);
  void log_sections(const ProgramLoadCommand& record) const;
  Acknowledgement unload_program(const ProgramCommand& record);
  Acknowledgement create_process(ProcessCommand& record);
  Acknowledgement terminate_process(const ProcessCommand& record);
  Acknowledgement call_procedure(const ProcedureCall& record);
  Acknowledgement check_version(InterfaceVersion& record);
  Acknowledgement load_package(const ProgramBuffer& record);
  Acknowledgement unload_package(const ProgramBuffer& record);
  Acknowledgement set_endpoint(const IpcEndpoint& record);
  Acknowledgement unset_endpoint(const IpcEndpoint& record);
  void log_endpoint(CommandTrace code, const char* format, const IpcEndpoint& record) const;

  // Work that begins only after the command's buffer, which contains the reply, was returned to the host.
  void print_start_profile();
  void run_received_call();
  void test_host_file_functions() { files_.CDebugUtilityRPCTest(); }

  CPlatformEnvironment& environment_;
  // Requested only because hosts expect this request; the memory is not used.
  const HostAllocation command_memory_;
  CurrentCommand current_{};
  struct LoggedCommand {
    u32 id;
    u64 stream;  // the command's stream; kStreamCount: none
  };
  std::array<LoggedCommand, 16> log_{};
  u32 commands_ = 0;
  void (CQTXController::*after_reply_)() = nullptr;

  CFSM::Machine* const fsm;
  Acknowledgement state_answer_ = kDone;  // result of the state machine's last event
  std::array<std::optional<Stream>, kStreamCount> streams_;

  CTimeProfiler profiler_;
  std::optional<CBufferPoolDynamicManagerSynch> lent_buffers_;  // exists while the engine is started
  CPowerControlService* const power_;
  CDebugUtility files_;
  CQtxDebugEventsManager debug_events_;
  CQtxHWState hardware_{"hwState", nullptr, 2, 1};
  const struct SystemServices {  // initializes the message queues of CWorkTask
    SystemServices() { oxluZqmInit(); }
    ~SystemServices() { oxluZqmDeInit(); }
  } services_;
  CQtxProgramManager programs_;
  CQtxCallManagerY59 calls_;
  CQtxSwEngineMaster software_{{8, 8, 8}};
  std::optional<CTraceBuffer> trace_buffer_;
  CQtxServer* const pServer = nullptr;  // always null in this firmware

  bool prints_ = false, dummy_mode_ = false;
  bool isProgramLoaded = false;          // whether a program was loaded since the host's last start command
  std::optional<HostMemory> QFPPLoaded;  // the loaded package of programs
  const bool ipcEndpointSetDone = false;
  alignas(8) u8 record_[Command::kMaxRecordSize];
};
using CQtxControllerY59 = CQTXController;  // the controller for this generation of the engine
