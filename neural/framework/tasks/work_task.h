// A worker that handles messages one after the other on its own task.
//
//   class Miller : public CWorkTask {
//    public:
//     Miller() : CWorkTask('Mill', 20, 100) {}
//     void msgHandler(_sMessage& message, u64 size) override;
//   };
#pragma once
#include "neural/framework/tasks/interrupt_buffer.h"
#include "neural/framework/tasks/multi_filter.h"
#include "neural/framework/tasks/system_services.h"

struct _sMessage {
  u8 content[144];
};
struct _sIntInfo {
  u64 value, word;
};
struct _sRpcMsg {
  static constexpr u16 kValidMarker = 0x3030;
  u64 unused;
  u16 marker;  // messages with other values than kValidMarker are ignored
  u8 content[14];
  u64 result;
  u8 more[56];
};
static_assert(sizeof(_sRpcMsg) == 88);

// Records which worker runs on which task.
class CWorkTaskCore;
class CWorkThreadInfo : public CObject {
 public:
  static inline CWorkThreadInfo* pInstance = nullptr;

  CWorkThreadInfo(const char* name, CObject* parent);
  ~CWorkThreadInfo() override;
  bool AddWorkThread(CWorkTaskCore* core,
                     u32 id);  // false: the calling thread is already registered, or the table is full
  bool DeleteCurrThread(CWorkTaskCore* core);

 private:
  struct Entry {
    u64 thread;
    CWorkTaskCore* core;  // null: the entry is free
    u32 id;
  };
  Entry* find(u64 thread);

  Entry entries_[128] = {};
  _zqm_mutex threadLock;
};

class COxluInterruptBuffer : public InterruptEventRing<_sIntInfo> {
 public:
  using InterruptEventRing::InterruptEventRing;
  void Info() const {}
};

class CWorkTask {
 public:
  CWorkTask(u32 id, u32 depth, u32 priority);
  virtual ~CWorkTask();

  bool sendMsg(_sMessage& message, bool = false);  // waits until the task's queue has room
  int threadMe() const { return 0; }
  u32 id() const { return id_; }

  virtual void myInit() {}
  virtual void msgHandler(_sMessage&, u64) {}
  virtual void intHandler(_sIntInfo&, u64) {}
  virtual bool rpcHandler(_sRpcMsg&, _sRpcMsg& reply) {
    reply.result = 0;
    return true;
  }

 protected:
  void end();  // must be called first in the destructor of derived classes

 private:
  friend class CWorkTaskCore;
  void serve_queues();

  const u32 id_;
  const int priority_;
  const msgQId_t messages_, interrupts_;
  std::unique_ptr<CWorkTaskCore> core_;
};

class CWorkTaskCore : public CMultiFilter {
 public:
  struct sReq {
    enum Kind : u32 { kServeQueues = 0, kCallProcedure = 1 };
    u32 kind;
    u64 size;
    _sRpcMsg procedure;
  };

  CWorkTaskCore(CWorkTask* pWorkIn, int priority, u64 unused, u64 channels);
  ~CWorkTaskCore() override;
  void notify();  // signals that there are messages

 protected:
  virtual int FilterStarted() { return 0; }
  virtual int FilterStopped() { return 0; }

 private:
  void Started() override;
  void Stopped() override;
  void DataProcessor(u64 input, u64 length, void* data) override;
  void handle_request(u64 input, u64 length, void* data);
  int CmdProcessor(u32 code, u64 length, u64 reply_capacity, void* data) override;
  int SignalProcessor(_ksq_semaphore* semaphore) override;

  CWorkTask* const pWorkIn;
  CPipe pipe_;
  COxluInterruptBuffer interrupts_;
  const PooledSignal semaProcDone;
};
