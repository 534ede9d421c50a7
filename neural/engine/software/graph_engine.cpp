#include "neural/engine/software/graph_engine.h"

#include "neural/framework/reports/trace_buffer.h"

CQtxGraphEngine::CQtxGraphEngine(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 0, 0), pipe_("CQtxGraphEnginePipe", this, 10) {
  Sources(0, &pipe_);  // without a reader, the pipe would discard all messages
  instance = this;
}

int CQtxGraphEngine::send(const GraphEngineMessage& message) {
  const zqmMsg posted = zqmMsg::data(message);
  return instance->pipe_.Post(&posted, -1);
}

int CQtxGraphEngine::sendGraphEngineReq(_sEngineRequest& request) {
  ZQM_ASSERT(instance);
  NEURAL_TRACE(*instance, "send one cmd to graphEngine");
  return send({.id = GraphEngineMessage::kRequest, .request = &request});
}

int CQtxGraphEngine::sendGraphEngineAbort(u32 program, u32 process, u32 call_type) {
  ZQM_ASSERT(instance);
  NEURAL_TRACE(*instance, "send one abort cmd to graphEngine");
  return send({.id = GraphEngineMessage::kAbort, .abort = {program, process, call_type}});
}
