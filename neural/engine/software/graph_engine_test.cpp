#include "neural/engine/software/graph_engine.h"

#include <gtest/gtest.h>

#include <vector>

#include "neural/framework/tasks/native/test_tasks.h"

u64 IspTimeCodeGet() { return 0; }

namespace {
struct RecordingEngine : CQtxGraphEngine {
  RecordingEngine() : CQtxGraphEngine("engine", nullptr, TaskTest::kAboveTest) {
    Spawn(4096);
    Start();
  }
  ~RecordingEngine() override { End(); }
  void DataProcessor(u64, u64, void* data) override {
    received.push_back(*static_cast<GraphEngineMessage*>(data));
  }
  std::vector<GraphEngineMessage> received;
};

using GraphEngine = TaskTest;

TEST_F(GraphEngine, ReceivesRequestsAndAborts) {
  const RecordingEngine engine;
  _sEngineRequest request{};
  EXPECT_EQ(CQtxGraphEngine::sendGraphEngineReq(request), 0);
  EXPECT_EQ(CQtxGraphEngine::sendGraphEngineAbort(1, 2, 3), 0);
  ASSERT_EQ(engine.received.size(), 2u);
  EXPECT_EQ(engine.received[0].id, GraphEngineMessage::kRequest);
  EXPECT_EQ(engine.received[0].request, &request);
  EXPECT_EQ(engine.received[1].id, GraphEngineMessage::kAbort);
  EXPECT_EQ(engine.received[1].abort.process, 2u);
}
}  // namespace
