// Manages the neural engine's task queues. Clients send requests, each for one of their jobs and with one of eight
// priorities, and receive the results through their callback. All requests of a job that are ready or running have the
// same priority; if the job has a request with another priority, this request waits until the others have ended.
#pragma once
#include "kernel/scheduler/lock.h"
#include "neural/engine/hardware/request.h"
#include "neural/framework/objects/fifo.h"

enum eEngineRequestCallBackEvent : u32 {
  kRequestPushed = 0,   // the request has entered a queue of the engine, where it may have to wait for others
  kRequestDone = 1,     // the request has ended, and belongs to the client again
  kRequestAborted = 2,  // likewise
  // After a timeout. The callback's `extra` is an array of the 16 requests in the engine, with null for free slots.
  kEngineReset = 3,
};

class CQtxEngineExeLoop : public CObject {
 public:
  static constexpr u32 kClientCount = 2, kMaxJobs = 128, kPriorityCount = 8;
  // Called on any thread, with the engine's lock held. The functions below acquire this lock too, so a client must not
  // call them while it holds a lock that its callback acquires.
  using Callback = void (*)(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);

  static inline CQtxEngineExeLoop* mInstance = nullptr;
  ~CQtxEngineExeLoop() override { mInstance = nullptr; }

  u32 RegisterClient(u32 job_count, u32 priority_count, Callback callback);
  void UnregisterClient(u32 user);
  Callback GetCBFunc(u32 user) const;

  // Can be called from any thread. The priority is taken from the request. Returns -1 if the engine cannot run the
  // request, which then stays with the client.
  virtual int SendHWRequest(u32 user, _sEngineRequest& request, u32 job) = 0;
  // Aborts the job's requests: waiting ones at once, those in the engine soon. May be called repeatedly.
  virtual int SendAbortRequest(u32 user, u32 job) = 0;
  virtual int SendSecureModeRequest(u32) { return 0; }
  virtual bool WaitAllIdle() = 0;         // false: the engine hangs, and its requests must be aborted
  virtual bool is_making_progress() = 0;  // false: the engine is idle or hangs
  virtual void powerUpQtx() = 0;
  virtual void powerDownQtx() = 0;  // has no effect while the engine has work
  virtual void updateDSID(u32 stream) = 0;
  virtual void setAbortMode(u8 mode) = 0;
  virtual void setResetMode(u8 mode) = 0;
  virtual void setTaskSwitchEventDisp(u8 on) = 0;
  virtual void Reset() = 0;  // called when the chip has power again after it was off

 protected:
  CQtxEngineExeLoop(const char* name, CObject* parent);

  // Reports an event to the client. All events pass through here.
  void notify_client(_sEngineRequest& request, eEngineRequestCallBackEvent event,
                     void* extra = nullptr) const {
    clients_[request.userId].callback(request, event, extra);
  }

 private:
  struct Client {
    u32 job_count, priority_count;
    Callback callback;  // null: the entry is free
  } clients_[kClientCount] = {};
  CIndexPool ids_{kClientCount};
  mutable _ksq_lock clientMutex;
};
