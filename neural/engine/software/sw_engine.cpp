#include "neural/engine/software/sw_engine.h"

#include "neural/engine/software/reduction.h"

namespace {
constexpr const char* kNodeNames[] = {"amaxStart", "amaxOutloop", "amaxInnerloop"};
constexpr int kHighestPriority = 60, kPriorityStep = 4;
constexpr u64 kStackSize = 256;
}  // namespace

int CQtxSwEngineJob::Processor() {
  return config.operation == kReduction ? swe::OpReduce::Compute(config) : 0;
}

CQtxSwEngineMaster::CQtxSwEngineMaster(const Config& cfg) : pProfiler_(kNodeNames, std::size(kNodeNames)) {
  ZQM_ASSERT_TEXT(cfg.numWorkers <= kWorkerCount, "cfg.numWorkers <= (8)");
  ZQM_ASSERT(!pInstance_);
  for (u32 i = 0; i < cfg.numWorkers; ++i)
    workers_[i].emplace(FormattedText<32>().add("worker%d", i), nullptr,
                        kHighestPriority + kPriorityStep * static_cast<int>(i), cfg.pipe_depth,
                        cfg.queue_depth, kStackSize);
  for (u32 i = 0; i < kMaxJobs; ++i)
    jobs_[i].emplace(FormattedText<32>().add("job%d", i), nullptr, completed, this, i);
  pInstance_ = this;
}

CProfileUtility& CQtxSwEngineMaster::Profiler() {
  ZQM_ASSERT(pInstance_);
  return pInstance_->pProfiler_;
}

CQtxSwEngineJob* CQtxSwEngineMaster::allocate_job() {
  const LockGuard guard(mutex_);
  const u64 id = free_jobs_.Get();
  if (id == CIndexPool::invalidIndex) return nullptr;
  jobs_[id]->config = {.id = static_cast<u32>(id)};
  return &*jobs_[id];
}

void CQtxSwEngineMaster::run(CQtxSwEngineJob& job, u32 worker) {
  CJob* const posted = &job;
  const zqmMsg message = zqmMsg::data(posted);
  workers_[worker]->jobs().Post(&message, -1);
}

void CQtxSwEngineMaster::completed(void* of, CJob* done, u64 id, int status) {
  auto& master = *static_cast<CQtxSwEngineMaster*>(of);
  const auto callback = static_cast<CQtxSwEngineJob*>(done)->config.callback;
  void* const argument = static_cast<CQtxSwEngineJob*>(done)->config.argument;
  {
    const LockGuard guard(master.mutex_);
    ZQM_ASSERT_TEXT(master.free_jobs_.Return(id) == 0, "rc == 0");
  }
  if (callback) callback(argument, status);
}
