// Jobs that a CJobTask runs one after the other. Each calls back at its end.
//
//   const zqmMsg message = zqmMsg::data(&job);
//   worker.jobs().Post(&message, -1);
#pragma once
#include "neural/framework/objects/fifo.h"
#include "neural/framework/tasks/io_object.h"

class CJob : public CObject {
 public:
  // Status -1: the job was not run.
  using Completion = void (*)(void* argument, CJob* job, u64 size, int status);

  CJob(const char* name, CObject* parent, Completion completion, void* argument, u64 size)
      : CObject(name, parent), completion_(completion), argument_(argument), size_(size) {}

  virtual int Processor() = 0;
  virtual void CallbackRun(int status) {
    if (completion_) completion_(argument_, this, size_, status);
  }

 private:
  const Completion completion_;
  void* const argument_;
  const u64 size_;
};

class CJobTask : public CFilter {
 public:
  CJobTask(const char* name, CObject* parent, int priority, u64 pipe_depth, u64 job_slots, u64 stack_size);
  ~CJobTask() override;

  CPipe& jobs() { return pipe_; }

 protected:
  virtual void BeforeStartJob(CJob*) {}
  virtual void AfterJobProcessed(CJob*) {}

 private:
  void DataProcessor(u64 input, u64 length, void* data) override;

  CPipe pipe_;
  CIndexPool slots_;
};
