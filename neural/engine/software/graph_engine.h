// The interface to an engine for complete graphs of operations. This firmware has no such engine; an implementation
// would derive from this class, start its task with Spawn() and Start(), and receive the messages in DataProcessor().
#pragma once
#include "neural/engine/hardware/request.h"
#include "neural/framework/tasks/io_object.h"

struct GraphEngineMessage {
  enum Id : u32 { kRequest = 1, kAbort = 3 } id;
  union {
    _sEngineRequest* request;
    struct {
      u32 program, process, call_type;
    } abort;
  };
};
static_assert(sizeof(GraphEngineMessage) == 24);

class CQtxGraphEngine : public CFilter {
 public:
  static inline CQtxGraphEngine* instance = nullptr;

  static int sendGraphEngineReq(_sEngineRequest& request);
  static int sendGraphEngineAbort(u32 program, u32 process, u32 call_type);

 protected:
  CQtxGraphEngine(const char* name, CObject* parent, int priority);
  ~CQtxGraphEngine() override { instance = nullptr; }

 private:
  static int send(const GraphEngineMessage& message);

  CPipe pipe_;
};
