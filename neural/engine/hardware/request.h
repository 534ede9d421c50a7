// A procedure call on its way through the engine. Each process has a fixed number of requests, which move between
// queues without being copied. request_building.cpp sets the first group of fields, and the execution loop the second.
// The loop reports results through the client's callback.
#pragma once
#include "common/list.h"
#include "neural/protocol/program.h"

constexpr u32 kDebugEventTypeCount = 14;
class HostMemory;

// The parameters for the engine's task manager.
struct sQtxEngineRequest {
  u64 tdAddress;      // address of the first task descriptor, a copy that only this request uses
  u32 tdSectionSize;  // number of bytes from the first descriptor to the end of the readable memory
  u32 tdSize;         // size of the first descriptor
  u32 totTdNbr;
  u32 bar[Operation::kMaxBaseAddresses];  // the engine adds them to the offsets in the descriptors
};

// A buffer of an operation that does not run on the engine.
struct SoftwareOperationBuffer {
  static constexpr u32 kMaxCount = 32;
  u32 index, address;  // both are ~0 if there is no buffer
};

struct _sEngineRequest : Link<_sEngineRequest> {
  // Set by request_building.cpp.
  u32 id;  // index of the call in its process
  sQtxEngineRequest hwSetInfo;
  u64 userWord;  // returned to the host
  u32 progId, procId, procedureId;
  u32 hwPriority;                     // 0 to 7; 7 is the most urgent
  bool notifies_start, notifies_end;  // whether the host is notified of the call's start and end
  struct OutBuffer {
    u64 address;
    u32 size, index;
  } outBuffer;                    // the first output buffer; all fields are 0 if there is none
  const HostMemory* statsBuffer;  // memory for the call's statistics (neural/protocol/statistics.h), or null
  u32 dbgEventCfg;                // selects how the call's debug events are printed when it ends
  u32 auxValue;
  bool is_software;  // a list of actions, which only a CQtxGraphEngine can run
  SoftwareOperationBuffer swBuffers[SoftwareOperationBuffer::kMaxCount];  // used if `is_software`
  // Receives the call's events, which are then not sent to the host.
  using CallEventCallback = void (*)(u32 program, u32 process, u32 procedure, u64 uuid, u32 event,
                                     void* context, void* argument);
  CallEventCallback event_callback;  // null: the events are sent to the host
  void *call_context, *call_argument;

  // Set by the execution loop.
  u32 userId, jobId;
  u32 nid;  // the network's number while the request is in the engine
  bool isLastTDFetched, isLastTDCompleted, isAborting;
  bool has_failed;  // the engine has reported an error
  u64 dbgEventIdx;  // entry in the debug event manager; valid until the request's end was reported
};
using RequestList = List<_sEngineRequest, _sEngineRequest>;
