// The host's commands on "IO". A message has the command's place, its length, and the room for the reply as argument;
// the firmware turns the command into its reply and sends it back.
#pragma once
#include "common/types.h"

constexpr u16 kProgramInterfaceMajor = 3, kProgramInterfaceMinor = 0;

enum CommandId : u16 {
  CVRB_CMD_START = 0x0,
  CVRB_CMD_STOP = 0x1,
  CVRB_CMD_RESET = 0x2,
  CVRB_CMD_CONFIG_GET = 0x3,
  CVRB_CMD_PRINT_ENABLE = 0x4,
  CVRB_CMD_SET_VRB_RPC_CHECK_CMD = 0xD,
  CVRB_CMD_CH_PROPERTY_WRITE = 0x1F,
  CVRB_CMD_TRACE_ENABLE = 0x21,
  CVRB_CMD_RESOURCE_INFO_GET = 0x22,
  CVRB_CMD_SET_VRB_PMU_BASE2 = 0x29,
  CVRB_CMD_LOAD_PROGRAM = 0x200,
  CVRB_CMD_UNLOAD_PROGRAM = 0x201,
  CVRB_CMD_CREATE_PROCESS = 0x202,
  CVRB_CMD_TERMINATE_PROCESS = 0x203,
  CVRB_CMD_PROCEDURE_CALL = 0x204,
  CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK = 0x207,
};

enum Acknowledgement : u16 {
  kDone = 0,
  kFailed = 1,
  kRefused = 2,  // not in this state
};

struct CommandHeader {
  u32 host_word;  // for the host alone
  u16 id;
  u16 acknowledgement;
};
static_assert(sizeof(CommandHeader) == 8);

// What follows it.
struct NoRecord {};
struct Configuration {
  u32 timestamp_frequency;  // Hz
  u32 streams;
};
struct PrintEnable {
  u32 on;  // in the reply: whether it was
};
struct TraceEnable {
  u32 types;  // a bit for each type of trace points that the host wants
};
struct PropertyRecord {
  u32 stream;
  u32 property, value;
};
struct FileCheck {
  u32 id;
};
struct PowerManagerAddress {
  u64 address;
};
struct ResourceInfo {
  u32 programs, processes, requests_per_priority, calls_per_process, procedures;
};
struct InterfaceVersion {
  u16 expected_major, expected_minor;
  u32 major;
  u32 flags;
};
constexpr u32 kCompatible = 1;  // in the flags
