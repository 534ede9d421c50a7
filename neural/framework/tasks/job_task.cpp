#include "neural/framework/tasks/job_task.h"

CJobTask::CJobTask(const char* name, CObject* parent, int priority, u64 pipe_depth, u64 job_slots,
                   u64 stack_size)
    : CFilter(name, parent, priority, 1, 0, 0),
      pipe_("DCNPipeIn", this, static_cast<int>(pipe_depth)),
      slots_(job_slots) {
  Spawn(stack_size);
  Setup();
  Start();
  BindInput(0, &pipe_);
}

CJobTask::~CJobTask() {
  Stop();
  End();
}

void CJobTask::DataProcessor(u64, u64, void* data) {
  CJob* job;
  std::memcpy(&job, data, sizeof job);
  if (!job) {
    ZQM_ERROR(*this, "JobTask Got Null Job\n");
    return;
  }
  const u64 slot = slots_.Get();
  if (slot == CIndexPool::invalidIndex) return job->CallbackRun(-1);
  BeforeStartJob(job);
  job->Processor();
  AfterJobProcessed(job);
  slots_.Return(slot);
  job->CallbackRun(0);
}
