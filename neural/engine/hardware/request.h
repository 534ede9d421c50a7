// A procedure call on its way through the engine. It belongs to its process, which has a fixed number of them, and is
// linked into one queue after the other; nothing is copied. Who builds it fills in what is said here to be his; the
// execution loop does the rest and answers through the client's callback.
#pragma once
#include "common/list.h"
#include "neural/protocol/program.h"

constexpr u32 kDebugEventTypes = 14;
class HostMemory;

// What the engine is given.
struct sQtxEngineRequest {
  u64 tdAddress;      // the first task descriptor, a copy for this request alone
  u32 tdSectionSize;  // from there to the end of what may be read
  u32 tdSize;         // of the first one
  u32 totTdNbr;
  u32 bar[Operation::kMostBars];  // its base addresses
};

// For whoever runs operations that the engine cannot.
struct SoftwareBuffer {
  static constexpr u32 kMost = 32;
  u32 index, address;  // ~0: there is none
};

struct _sEngineRequest : Link<_sEngineRequest> {
  // The builder's.
  u32 id;  // of the process's call slots
  sQtxEngineRequest hwSetInfo;
  u64 userWord;  // the host's
  u32 progId, procId, procedureId;
  u32 hwPriority;               // 0 to 7, the last is the most urgent
  bool tells_start, tells_end;  // to the host
  struct OutBuffer {
    u64 address;
    u32 size, index;
  } outBuffer;                    // the first one; zeros: none
  const HostMemory* statsBuffer;  // the call's statistics (neural/protocol/statistics.h), or null
  u32 dbgEventCfg;                // how its debug events are printed at the end
  u32 auxValue;
  bool is_software;                                 // a list of actions, which the engine cannot run
  SoftwareBuffer swBuffers[SoftwareBuffer::kMost];  // for those
  // For the call manager's calls, which the host does not hear of.
  using CallEnded = void (*)(u32 program, u32 process, u32 procedure, u64 uuid, u32 event, void* context,
                             void* argument);
  CallEnded call_ended;  // null: a call of the host
  void *call_context, *call_argument;

  // The execution loop's.
  u32 userId, jobId;
  u32 nid;  // the network's number while the engine has it
  bool isLastTDFetched, isLastTDCompleted, isAborting;
  bool has_failed;  // the engine has told of an error
  u64 dbgEventIdx;  // its entry with the debug events' manager, which may be asked for counts until the end is told
};
using RequestList = List<_sEngineRequest, _sEngineRequest>;
