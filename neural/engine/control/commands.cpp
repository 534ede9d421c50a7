// Handlers of the commands that are not about programs.
#include <string_view>

#include "neural/engine/control/controller.h"
#include "neural/framework/reports/time_code.h"

namespace {
enum StartupTraceCode : u32 { kStartupBegan = 1, kStartupCompleted = 2 };
void trace_start(StartupTraceCode code) { CRPCClient::instance->TracePost2Host(kControllerTrace, code); }
}  // namespace

Acknowledgement CQTXController::start() {
  trace_start(kStartupBegan);
  profiler_.Profiling("CVRB_CMD_START");
  isProgramLoaded = false;
  after_reply_ = &CQTXController::print_start_profile;
  return post(kStart);
}

// Called after the reply, so that the host does not wait while the profile is printed.
void CQTXController::print_start_profile() {
  trace_start(kStartupCompleted);
  profiler_.Profiling("START PROCESSED");
  show_profile();
}

// Returns false if the engine hangs. The host can then terminate the process that causes it.
bool CQTXController::wait_until_idle() {
  calls_.flushRequest();
  if (!CQtxEngineExeLoop::mInstance->WaitAllIdle()) return false;
  if (const u32 left = programs_.program_count()) ZQM_WARNING(*this, "%d programs are NOT unloaded!", left);
  if (const u32 left = programs_.process_count())
    ZQM_WARNING(*this, "%d processes are NOT terminated!", left);
  return true;
}

Acknowledgement CQTXController::stop() { return wait_until_idle() ? post(kStop) : kFailed; }
Acknowledgement CQTXController::reset() { return post(kReset); }

Acknowledgement CQTXController::suspend() {
  if (!wait_until_idle()) return kFailed;
  environment_.Suspend();  // returns when the host resumes the firmware
  return kDone;
}
void CQTXController::power_down() { environment_.Shutdown(); }

Configuration CQTXController::get_configuration() {
  constexpr u32 kMegahertz = 1'000'000;
  return {IspTimestampFrequency() * kMegahertz, kStreamCount};
}

void CQTXController::enable_printing(PrintSetting& record) {
  const u32 on = std::exchange(record.on, prints_);
  prints_ = on;
  log_command("[%s] CMD = %#04x [%s] %d\n", on);
}

BuildInformation CQTXController::get_build_information() {
  BuildInformation reply{};
  std::string_view(environment_.name()).copy(reply.platform, sizeof reply.platform - 1);
  environment_.LinkTime(reply.link_time, sizeof reply.link_time);
  environment_.Release(reply.release, sizeof reply.release);
  environment_.ToolChainName(reply.tool_chain, sizeof reply.tool_chain);
  environment_.ToolChainVersion(reply.tool_chain_version, sizeof reply.tool_chain_version);
  return reply;
}

void CQTXController::start_profile() { profiler_.ProfilingBegin(); }
void CQTXController::stop_profile() { profiler_.ProfilingEnd(); }
void CQTXController::show_profile() {
  profiler_.ProfilingEnd();
  profiler_.Show();
}

void CQTXController::set_run_mode(const RunMode& record) {
  log_command("[%s]  CMD = %#04x [%s] : MODE = 0x%x\n", record.mode);
}

void CQTXController::set_power_manager32(const PowerManagerAddress32& record) {
  Print("PMU base is 0x%x\n", record.address);
  use_power_manager(record.address);
}
void CQTXController::set_power_manager(const PowerManagerAddress& record) {
  Print("PMU base is 0x%llx\n", 0ull + record.address);
  use_power_manager(record.address);
}
void CQTXController::use_power_manager(u64 address) {
  power_->SetPMUBaseAddress(address);
  CQtxEngineExeLoop::mInstance->powerDownQtx();
}

void CQTXController::check_files(const FileCheckRequest& record) {
  Print("RPC Id is 0x%x\n", record.id);
  after_reply_ = &CQTXController::test_host_file_functions;
}

void CQTXController::enable_host_calls(const HostCallEnable& record) {
  log_command("[%s] CMD = %#04x [%s] [0x%llx]\n", 0ull + record.word);
  CRPCClient::instance->enable(record.word);
}

void CQTXController::set_platform(const PlatformInformation& record) {
  Print(" PlatForm ID = %#08x, rev %04x\n", record.id, record.revision);
}
void CQTXController::set_power_supply(const PowerSupply& record) {
  log_command("[%s]  CMD = %#04x [%s] : Device Power=0x%x\n", record.power);
}

void CQTXController::enable_trace(const TraceEnable& record) {
  log_command("[%s] CMD = %#04x [%s] flags 0x%x \n", record.types);
  CRPCClient::instance->PropertyWrite(kTracePointTypes, record.types);
}

ProgramResourceLimits CQTXController::get_resources() {
  const ProgramResourceLimits reply{.programs = CQtxProgramManager::kMaxPrograms,
                                    .processes = CQtxProgramManager::kMaxProcesses,
                                    .requests_per_priority = 8,
                                    .calls_per_process = CQtxProgramManager::kMaxCallsPerProcess,
                                    .procedures = ProcedureSection::kMaxProcedures};
  Print(
      "resource_info_get: maxProgram=%d, maxProcess=%d, maxProcPerProg=%d, maxCallPerProcess=%d, "
      "maxRequestPerPriority=%d\n",
      reply.programs, reply.processes, reply.procedures, reply.calls_per_process,
      reply.requests_per_priority);
  return reply;
}

Acknowledgement CQTXController::get_statistics_size(StatisticsSize& record) {
  constexpr u64 kSize = sizeof(CommandHeader) + sizeof(StatisticsSize), kLegacySize = 16;
  if (current_.length != kSize && current_.length != kLegacySize) {
    ZQM_MESSAGE("Invalid command size CVRB_CMD_STATS_BUFFER_SIZE_GET %zu", std::size_t{current_.length});
    return kFailed;
  }
  const bool is_counted = current_.length == kSize && record.flags & kHasDebugEventCountFlag;
  const u32 count = is_counted ? static_cast<u32>(record.debug_events) : kNoId;
  record.size = programs_.statsBufferSizeGet(record.program, count);
  Print("stats_buffer_size[%d]: %d validCount %d logEvents %llu dbgEvents %llu\n", record.program,
        record.size, is_counted, 0ull + record.log_events, 0ull + record.debug_events);
  return record.size ? kDone : kFailed;
}

// Only allowed before the first program is loaded.
Acknowledgement CQTXController::set_data_stream(const DataStreamId& record) {
  if (isProgramLoaded) return REFUSE_COMMAND("!isProgramLoaded");
  log_command("[%s] CMD = %#04x [%s], dsid=%d\n", record.id);
  CQtxEngineExeLoop::mInstance->updateDSID(record.id);
  return kDone;
}

CacheSize CQTXController::get_cache_size() { return {0x30'0000}; }

void CQTXController::start_secure_mode() {
  log_command("[%s] CMD = %#04x [%s], val=\n");
  CQtxEngineExeLoop::mInstance->SendSecureModeRequest(1);
}
void CQTXController::stop_secure_mode() { CQtxEngineExeLoop::mInstance->SendSecureModeRequest(2); }

void CQTXController::set_power_gate(const PowerGate& record) {
  log_command("[%s] CMD = %#04x [%s], enable=%d\n", record.on);
}
