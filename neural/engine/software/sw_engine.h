// Does on this core what the neural engine cannot: jobs with an operation over tensors, on a few tasks of their own.
// Whoever runs whole graphs would give it jobs; calls of the host are for the neural engine.
//
//   CQtxSwEngineJob* const job = master.take_job();
//   job->config = {...};
//   master.run(*job, worker);  // it comes back by itself, and then its callback is called
#pragma once
#include <array>
#include <optional>

#include "neural/engine/software/profile_utility.h"
#include "neural/engine/software/tensor.h"
#include "neural/framework/tasks/job_task.h"

class CQtxSwEngineJob : public CJob {
 public:
  enum Operation : u32 { kReduction = 1 };
  struct Config {
    u32 id;  // the job's
    Operation operation;
    const void* parameters;  // the operation's
    u32 numTensors;
    CVrbTensor tensors[2];                         // the input and the output
    void (*callback)(void* argument, int status);  // null: nobody waits. -1: it was not run
    void* argument;
  };

  using CJob::CJob;
  int Processor() override;

  Config config{};
};

class CQtxSwEngineMaster {
 public:
  static constexpr u32 kWorkers = 8, kJobs = 128;
  struct Config {
    u32 numWorkers;
    u64 pipe_depth, queue_depth;  // of each worker
  };

  explicit CQtxSwEngineMaster(const Config& cfg);
  ~CQtxSwEngineMaster() { pInstance_ = nullptr; }
  CQtxSwEngineMaster(const CQtxSwEngineMaster&) = delete;
  static CProfileUtility& Profiler();

  CQtxSwEngineJob* take_job();  // null: there is none
  void run(CQtxSwEngineJob& job, u32 worker);

 private:
  static void completed(void* master, CJob* job, u64 id, int status);

  static inline CQtxSwEngineMaster* pInstance_ = nullptr;
  CProfileUtility pProfiler_;
  _ksq_lock mutex_;  // for the pool
  CIndexPool free_jobs_{kJobs};
  std::array<std::optional<CQtxSwEngineJob>, kJobs> jobs_;
  std::array<std::optional<CJobTask>, kWorkers> workers_;
};
