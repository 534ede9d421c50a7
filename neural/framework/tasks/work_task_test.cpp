#include "neural/framework/tasks/work_task.h"

#include <gtest/gtest.h>

#include <string>

#include "neural/framework/reports/time_code.h"
#include "neural/framework/reports/trace_buffer.h"
#include "neural/framework/tasks/native/test_tasks.h"

void CTraceBuffer::addItem(u32, const char*, ...) {}
u64 IspTimeCodeGet() { return 0; }

namespace {
struct TaskCommunication : TaskTest {
  static void SetUpTestSuite() {
    TaskTest::SetUpTestSuite();
    oxluZqmInit();
  }
  static void TearDownTestSuite() { oxluZqmDeInit(); }
};

TEST_F(TaskCommunication, EachReleaseOfASemaphoreWakesOneThread) {
  const semaId_t semaphore = semaCreate(0);
  int done = 0;
  for (int i = 0; i < 3; ++i)
    native_start_thread(20, [&] {
      EXPECT_EQ(semaTake(semaphore, 1), 0);
      ++done;
    });
  EXPECT_EQ(semaTake(semaphore, 0), -1);
  // This thread releases the semaphore twice before the first waiting thread can run.
  native_start_thread(40, [&] {
    semaGive(semaphore);
    semaGive(semaphore);
  });
  EXPECT_EQ(done, 2);
  semaGive(semaphore);
  EXPECT_EQ(done, 3);
  semaDelete(semaphore);
}

TEST_F(TaskCommunication, FullQueueBlocksSendersAndKeepsMessageOrder) {
  const msgQId_t queue = msgQCreate(4, 2);
  int sent = 0;
  native_start_thread(20, [&] {
    for (u32 i = 0; i < 4; ++i, ++sent) EXPECT_EQ(msgQSend(queue, &i, sizeof i), 0);
  });
  EXPECT_EQ(sent, 2);
  for (u32 i = 0; i < 4; ++i) {
    u32 message;
    std::size_t size = sizeof message;
    ASSERT_EQ(msgQRecv(queue, &message, &size), 0);
    EXPECT_EQ(message, i);
  }
  std::size_t size = 9;
  u32 message;
  EXPECT_EQ(msgQRecv(queue, &message, &size), -1);
  EXPECT_EQ(size, 9u);
  msgQDelete(queue);
}

TEST_F(TaskCommunication, WorkersHandleEachMessageOnceInOrder) {
  struct Work : CWorkTask {
    Work() : CWorkTask('Work', 20, 80) {}  // lower priority than the test
    ~Work() override { end(); }
    void msgHandler(_sMessage& message, u64 size) override {
      log += static_cast<char>(message.content[0]);
      EXPECT_EQ(size, sizeof message);
    }
    std::string log;
  } work;
  for (const char letter : {'a', 'b', 'c'}) {
    _sMessage message{};
    message.content[0] = static_cast<u8>(letter);
    work.sendMsg(message);
  }
  EXPECT_EQ(work.log, "");
  KSQ_scheduler_pause(1000);
  EXPECT_EQ(work.log, "abc");
}
}  // namespace
