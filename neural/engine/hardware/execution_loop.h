// The owner of the neural engine's task queues. Clients send it requests, each for one of their jobs and at one of eight
// priorities, and hear through their callback what becomes of them. The requests of a job that are under way are all of
// one priority; others wait until those have ended.
#pragma once
#include "kernel/threads/lock.h"
#include "neural/engine/hardware/request.h"
#include "neural/framework/objects/fifo.h"

enum eEngineRequestCallBackEvent : u32 {
  kRequestPushed = 0,  // the engine has it
  kRequestDone = 1,    // from here on, and from the next one, the request is the client's again
  kRequestAborted = 2,
  kEngineReset =
      3,  // a time-out; the extra is the array of the 16 requests in the engine, null where there is none
};

class CQtxEngineExeLoop : public CObject {
 public:
  static constexpr u32 kClients = 2, kJobs = 128, kPriorities = 8;
  // Called with the engine locked, on any thread: nobody may hold a lock of the client's while he calls the loop.
  using Callback = void (*)(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);

  static inline CQtxEngineExeLoop* mInstance = nullptr;
  ~CQtxEngineExeLoop() override { mInstance = nullptr; }

  u32 RegisterClient(u32 job_count, u32 priority_count, Callback callback);
  void UnregisterClient(u32 user);
  Callback GetCBFunc(u32 user) const;

  // From any thread. The priority is the request's. -1: the engine cannot run it, and it stays the client's.
  virtual int SendHWRequest(u32 user, _sEngineRequest& request, u32 job) = 0;
  // Those of the job's requests that wait end at once, those in the engine soon. May be asked again.
  virtual int SendAbortRequest(u32 user, u32 job) = 0;
  virtual int SendSecureModeRequest(u32) { return 0; }
  virtual bool WaitAllIdle() = 0;  // false: it hangs, somebody must abort what it has
  virtual bool is_working() = 0;   // and does not hang
  virtual void powerUpQtx() = 0;
  virtual void powerDownQtx() = 0;  // unless it has work
  virtual void updateDSID(u32 stream) = 0;
  virtual void setAbortMode(u8 mode) = 0;
  virtual void setResetMode(u8 mode) = 0;
  virtual void setTaskSwitchEventDisp(u8 on) = 0;
  virtual void Reset() = 0;  // after the chip has been off

 protected:
  CQtxEngineExeLoop(const char* name, CObject* parent);

  // All reports to clients leave here.
  void tell(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra = nullptr) const {
    clients_[request.userId].callback(request, event, extra);
  }

 private:
  struct Client {
    u32 job_count, priority_count;
    Callback callback;  // null: nobody
  } clients_[kClients] = {};
  CIndexPool ids_{kClients};
  mutable _ksq_lock clientMutex;
};
