// A procedure call on its way through the engine. Requests belong to their process, which has a fixed number of them,
// and are linked into one queue after the other; nothing is copied.
#pragma once
#include "common/list.h"
#include "neural/protocol/program.h"

struct Job;

struct Request : Link<Request> {
  Job* job;
  ProgramEvent event;  // what the host is told about it, but for the status
  u32 queue;           // of the engine, 0 to 7; the last is the most urgent
  u64 descriptor;      // the first one, a copy for this request alone
  u32 descriptor_size, descriptor_count;
  u32 bars[Operation::kMostBars];  // the engine's base addresses
  bool is_used = false;
};

// The requests of a process. Those under way are all of one queue; others wait until they have ended.
struct Job {
  List<Request, Request> waiting;
  u32 under_way = 0;
  u32 queue = 0;  // theirs

  bool admits(const Request& request) const { return !under_way || queue == request.queue; }
};
