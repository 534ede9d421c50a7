// A client that sends requests to the engine.
#pragma once
#include "neural/engine/hardware/execution_loop.h"

class CQtxEngineClient : public CObject {
 public:
  CQtxEngineClient(const char* name, CObject* parent, u32 job_count, u32 priority_count,
                   CQtxEngineExeLoop::Callback callback)
      : CObject(name, parent),
        userId(CQtxEngineExeLoop::mInstance->RegisterClient(job_count, priority_count, callback)) {}
  ~CQtxEngineClient() override { CQtxEngineExeLoop::mInstance->UnregisterClient(userId); }

  bool Request(_sEngineRequest& request, u32 job) {
    return CQtxEngineExeLoop::mInstance->SendHWRequest(userId, request, job) == 0;
  }
  bool RequestAbort(u32 job) { return CQtxEngineExeLoop::mInstance->SendAbortRequest(userId, job) == 0; }

 private:
  const u32 userId;
};
