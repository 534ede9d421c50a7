// The host's commands, which arrive on the channel "IO". A message contains the address of a buffer with the command,
// the command's length, and the size of the buffer. The firmware overwrites the command with its reply and returns the
// message; until then, the host must not use the buffer.
//
// CVRB_CMD_STOP and CVRB_CMD_SUSPEND wait until all calls are done; if the engine hangs, they fail after about two
// seconds. Once all calls are done, CVRB_CMD_SUSPEND lets the core sleep, and its reply arrives after the host has
// started the core again. CVRB_CMD_POWER_DOWN ends the firmware at once: it has no reply, calls end without an event,
// and the host has to load the image again. It does not stop the engine, which stays on and may still write to the
// buffers of calls, so the host should send CVRB_CMD_STOP first. ScratchRegister (boot.h) shows when the host can
// switch off the core.
#pragma once
#include "common/types.h"

constexpr u16 kProgramInterfaceMajorVersion = 3, kProgramInterfaceMinorVersion = 0;

enum CommandId : u16 {
  CVRB_CMD_START = 0x0,
  CVRB_CMD_STOP = 0x1,
  CVRB_CMD_RESET = 0x2,
  CVRB_CMD_CONFIG_GET = 0x3,
  CVRB_CMD_PRINT_ENABLE = 0x4,
  CVRB_CMD_REG_FILE_LOAD = 0x5,
  CVRB_CMD_BUILDINFO = 0x6,
  CVRB_CMD_TIMEPROFILE_START = 0x7,
  CVRB_CMD_TIMEPROFILE_STOP = 0x8,
  CVRB_CMD_TIMEPROFILE_SHOW = 0x9,
  CVRB_CMD_FW_RUN_MODE = 0xA,
  CVRB_CMD_POWER_DOWN = 0xB,
  CVRB_CMD_SET_VRB_PMU_BASE = 0xC,
  CVRB_CMD_SET_VRB_RPC_CHECK_CMD = 0xD,
  CVRB_CMD_RPC_ENABLE = 0xE,
  CVRB_CMD_PLATFORM_INFO = 0xF,
  CVRB_CMD_BOOT = 0x10,
  CVRB_CMD_PING = 0x11,
  CVRB_CMD_CONFIG_GET_EXT = 0x12,
  CVRB_CMD_POWER_DEVICE_ON = 0x13,
  CVRB_CMD_POWER_DEVICE_OFF = 0x14,
  CVRB_CMD_IPC_ENDPOINT_SET = 0x15,
  CVRB_CMD_IPC_ENDPOINT_UNSET = 0x16,
  CVRB_CMD_CH_INFO_GET = 0x17,
  CVRB_CMD_CH_BUFFER_RECYCLE_MODE_SET = 0x18,
  CVRB_CMD_CH_BUFFER_RECYCLE_START = 0x19,
  CVRB_CMD_CH_BUFFER_RECYCLE_STOP = 0x1A,
  CVRB_CMD_CH_BUFFER_RETURN = 0x1B,
  CVRB_CMD_CH_BUFFER_POOL_CONFIG_GET = 0x1C,
  CVRB_CMD_CH_BUFFER_POOL_CONFIG_SET = 0x1D,
  CVRB_CMD_CH_DATA_FILE_LOAD = 0x1E,
  CVRB_CMD_CH_PROPERTY_WRITE = 0x1F,
  CVRB_CMD_CH_PROPERTY_READ = 0x20,
  CVRB_CMD_TRACE_ENABLE = 0x21,
  CVRB_CMD_RESOURCE_INFO_GET = 0x22,
  CVRB_CMD_STATS_BUFFER_SIZE_GET = 0x23,
  CVRB_CMD_SUSPEND = 0x24,
  CVRB_CMD_DSID_SET = 0x25,
  CVRB_CMD_MCACHE_SIZE_GET = 0x26,
  CVRB_CMD_SECURE_MODE_START = 0x27,
  CVRB_CMD_SECURE_MODE_STOP = 0x28,
  CVRB_CMD_SET_VRB_PMU_BASE2 = 0x29,
  CVRB_CMD_IPC_ENDPOINT_SET2 = 0x2A,
  CVRB_CMD_IPC_ENDPOINT_UNSET2 = 0x2B,
  CVRB_CMD_CH_DATA_FILE_LOAD2 = 0x2C,
  CVRB_CMD_SET_DYNAMIC_POWERGATE = 0x2D,
  CVRB_CMD_LOAD_PROGRAM = 0x200,
  CVRB_CMD_UNLOAD_PROGRAM = 0x201,
  CVRB_CMD_CREATE_PROCESS = 0x202,
  CVRB_CMD_TERMINATE_PROCESS = 0x203,
  CVRB_CMD_PROCEDURE_CALL = 0x204,
  CVRB_CMD_LOAD_QFPP = 0x205,
  CVRB_CMD_UNLOAD_QFPP = 0x206,
  CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK = 0x207,
};

enum Acknowledgement : u16 {
  kDone = 0,     // also the reply to unknown commands
  kFailed = 1,   // in most cases, the channel "TERMINAL" receives the reason
  kRefused = 2,  // not possible in the current state
};

struct CommandHeader {
  u32 host_word;  // for the host's own use
  u16 id;
  u16 acknowledgement;
};
static_assert(sizeof(CommandHeader) == 8);

// The records that follow the header. program.h contains those for programs and calls.
struct EmptyRecord {};
struct Configuration {
  u32 timestamp_frequency;  // in Hz
  u32 streams;
};
struct PrintSetting {
  u32 on;  // in the reply: the previous setting
};
struct BuildInformation {
  char platform[32], link_time[32], release[32], tool_chain[32], tool_chain_version[32];
};
struct RunMode {
  u16 mode;
};
struct PowerManagerAddress {
  u64 address;
};
struct PowerManagerAddress32 {
  u32 address;
};
struct FileCheckRequest {
  u32 id;
};
struct HostCallEnable {
  u32 word;
};
struct PlatformInformation {
  u32 id, revision;
  u32 others[8];  // for the host's own use
};
struct PowerSupply {
  u32 power;
};

// Settings that the host writes with CVRB_CMD_CH_PROPERTY_WRITE. The second byte selects the object that has the
// setting.
enum PropertyGroup : u32 {
  kFirmwareProperties = 0x0000,
  kProgramProperties = 0x1000,
  kCallProperties = 0x1100,
  kAbortProperties = 0x1200,
  kDebugEventProperties = 0x1300,
  kReportProperties = 0x1600,
  kPowerProperties = 0x1700,  // reserved
};
enum NeuralProperty : u32 {
  kPrintProgramInfo = 1,
  kServerState = 2,
  kDummyCallMode = 0xA0,
  kStopOrPause = 0xB0,  // 1 stops the image, 2 pauses the thread for ten seconds
  // 1: switches the engine on until the next call has run, 0: switches it off if it is idle. A call that the firmware
  // refuses leaves the engine on.
  kEnginePower = 0xC0,
  kProgramLogLevel = 0x10A0,
  // How the firmware prints the debug events of each completed call. 0: not at all, 1: by task, 2: by time, 3: the
  // duration of each task, 4: task switches after the first one, 5: the call's total time. The formats 1 to 4 list all
  // tasks only for programs that the host loads after setting the format. For other programs, they list the first and
  // the last task.
  kDebugEventFormat = 0x10A1,
  kPrintTaskSwitches = 0x10A2,
  kSavesCalls = 0x10A3,
  // 1: the firmware does not write to the task descriptors of programs that are loaded afterwards. Calls of such a
  // program never end if its descriptors do not request the required events. With kChecksReadOnlySections, the firmware
  // refuses to load it.
  kReadOnlyPrograms = 0x10A4,
  kPrintPrograms = 0x10A5,
  kVerifyPrograms = 0x10A6,
  kSaveStatistics = 0x10A7,
  kAuxiliaryTraceValue = 0x10A8,
  kChecksReadOnlySections = 0x10A9,
  kCheckTaskIds = 0x10B0,
  kBypassGraphEngine = 0x10C0,  // 0: all calls fail, since this firmware has no graph engine
  // Number of repetitions of each call. From 2 on, the firmware also runs the call once before the repetitions and once
  // after them, so 20 repetitions take 22 runs. When CVRB_CMD_STOP, CVRB_CMD_SUSPEND or CVRB_CMD_TERMINATE_PROCESS has
  // waited for a second, the firmware drops the remaining repetitions. Calls that have not begun then run only twice.
  kCallRepetitionCount = 0x1101,
  kAbortMode = 0x1201,
  kResetMode = 0x1202,
  kPrintTaskSwitchesAlias = 0x1203,  // the same as kPrintTaskSwitches
  kReportEventsOfEachTask = 0x1301,  // 1: provides memory to list all events of calls with more than 64 tasks
  kReportPower = 0x1601,             // the host cannot write this property
  kTracePointTypes = 0x1602,         // the host can only write this property with CVRB_CMD_TRACE_ENABLE
  // Time in milliseconds after which the firmware sends trace points if no further ones follow: 0 to 29.
  kTraceFlushTime = 0x1603,
  kUnusedProperty1604 = 0x1604,  // has no effect
};
struct PropertyRecord {
  u32 stream;
  u32 property, value;  // `property` is a NeuralProperty
};
struct TraceEnable {
  u32 types;  // a bit for each type of trace points
};
struct ProgramResourceLimits {
  u32 programs, processes, requests_per_priority, calls_per_process, procedures;
};
struct StatisticsSize {
  static constexpr u32 kLegacySize = 8;  // size of the older record, which ends after `size`
  u32 program;
  u32 size;  // size of the statistics buffer, set in the reply
  u64 log_events, debug_events;
  u32 flags;
  u32 unused;
};
// Flag: the record contains the number of debug events. Without it, the program's maximum is assumed.
constexpr u32 kHasDebugEventCountFlag = 1;
struct DataStreamId {
  u32 id;
};
struct CacheSize {
  u32 size;
};
struct PowerGate {
  u8 on;
};
struct [[gnu::packed]] IpcEndpoint {
  u32 id;
  u64 read_buffer;
  u32 read_length;
  u64 write_buffer;
  u32 write_length;
  u64 doorbell_register;
  u32 doorbell_bit;
};
static_assert(sizeof(IpcEndpoint) == 40);
struct InterfaceVersion {
  u16 expected_major, expected_minor;
  u32 major;
  u32 flags;
};
constexpr u32 kCompatibleVersionFlag = 1;  // flag in the reply: the firmware supports the host's version
