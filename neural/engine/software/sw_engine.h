// Runs operations on tensors that the neural engine cannot run, as jobs on a few tasks of this core. The host's calls
// do not use such jobs; they are meant for a graph engine, which would run complete graphs of operations.
//
//   CQtxSwEngineJob* const job = master.allocate_job();
//   job->config = {...};
//   master.run(*job, worker);  // afterwards the job returns to the pool, and its callback is called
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
    u32 id;  // number of the job
    Operation operation;
    const void* parameters;  // the operation's parameters
    u32 numTensors;
    CVrbTensor tensors[2];                         // input and output
    void (*callback)(void* argument, int status);  // status -1: the job was not run; null: no callback
    void* argument;
  };

  using CJob::CJob;
  int Processor() override;

  Config config{};
};

class CQtxSwEngineMaster {
 public:
  static constexpr u32 kWorkerCount = 8, kMaxJobs = 128;
  struct Config {
    u32 numWorkers;
    u64 pipe_depth, queue_depth;  // queue sizes of each worker
  };

  explicit CQtxSwEngineMaster(const Config& cfg);
  ~CQtxSwEngineMaster() { pInstance_ = nullptr; }
  CQtxSwEngineMaster(const CQtxSwEngineMaster&) = delete;
  static CProfileUtility& Profiler();

  CQtxSwEngineJob* allocate_job();  // null: all jobs are in use
  void run(CQtxSwEngineJob& job, u32 worker);

 private:
  static void completed(void* master, CJob* job, u64 id, int status);

  static inline CQtxSwEngineMaster* pInstance_ = nullptr;
  CProfileUtility pProfiler_;
  _ksq_lock mutex_;  // protects the pool `free_jobs_`
  CIndexPool free_jobs_{kMaxJobs};
  std::array<std::optional<CQtxSwEngineJob>, kMaxJobs> jobs_;
  std::array<std::optional<CJobTask>, kWorkerCount> workers_;
};
