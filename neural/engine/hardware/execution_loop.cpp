#include "neural/engine/hardware/execution_loop.h"

#include "neural/framework/objects/logger.h"

CQtxEngineExeLoop::CQtxEngineExeLoop(const char* name, CObject* parent) : CObject(name, parent) {
  ZQM_ASSERT_TEXT(!mInstance, "mInstance == __null");
  mInstance = this;
}

u32 CQtxEngineExeLoop::RegisterClient(u32 job_count, u32 priority_count, Callback callback) {
  ZQM_ASSERT_TEXT(job_count <= kMaxJobs, "jobCount(%d) should <= maxJobNbr(%d)\n");
  ZQM_ASSERT_TEXT(priority_count <= kPriorityCount, "priorityCount <= maxPriorityNbr");
  const LockGuard guard(clientMutex);
  const u64 id = ids_.Get();
  ZQM_ASSERT_TEXT(id != CIndexPool::invalidIndex, "exceed max client count %d\n");
  clients_[id] = {job_count, priority_count, callback};
  return static_cast<u32>(id);
}

void CQtxEngineExeLoop::UnregisterClient(u32 user) {
  const LockGuard guard(clientMutex);
  ZQM_ASSERT_TEXT(user < kClientCount, "userId < maxClinetNbr");
  ZQM_ASSERT_TEXT(clients_[user].callback, "clientInfo[userId].valid");
  clients_[user] = {};
  ids_.Return(user);
}

CQtxEngineExeLoop::Callback CQtxEngineExeLoop::GetCBFunc(u32 user) const {
  const LockGuard guard(clientMutex);
  ZQM_ASSERT_TEXT(user < kClientCount, "userId < maxClinetNbr");
  ZQM_ASSERT_TEXT(clients_[user].callback, "clientInfo[userId].valid");
  return clients_[user].callback;
}
