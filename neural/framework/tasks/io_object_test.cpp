#include "neural/framework/tasks/io_object.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/native/clock.h"
#include "neural/framework/tasks/job_task.h"
#include "neural/framework/tasks/multi_filter.h"
#include "neural/framework/tasks/native/test_tasks.h"

namespace {
class Mill : public CFilter {
 public:
  explicit Mill(int priority = TaskTest::kAboveTest) : CFilter("mill", nullptr, priority, 2, 0, 0) {
    Spawn(4096, {broken});
  }
  ~Mill() override { End(); }

  int send(s32 code, int value, int milliseconds) {
    sCIOObjectCmd command(code, value);
    const int result = Cmd(&command, milliseconds);
    answer = command.as<int>();
    return result;
  }

  std::string log;
  int answer = 0;
  bool defers = false;
  const PoolObject<CSemaphorePool> broken;
  using CIOObject::CmdAcknowledge;
  using CIOObject::End;

 private:
  void Started() override { log += "started "; }
  void Stopped() override {
    log += "stopped ";
    if (defers) CmdDeferringRequest();
  }
  int CmdProcessor(u32 code, u64, u64, void* data) override {
    log += "command" + std::to_string(code) + " ";
    *static_cast<int*>(data) += 1;
    if (defers) CmdDeferringRequest();
    return 0;
  }
  void DataProcessor(u64 input, u64, void* data) override {
    log += std::to_string(input) + ":" + std::to_string(*static_cast<int*>(data)) + " ";
  }
  int SignalProcessor(_ksq_semaphore* semaphore) override {
    log += semaphore == broken ? "broken " : "? ";
    if (defers) CmdAcknowledge();
    return 0;
  }
};

struct IOObject : TaskTest {
  static int post(CPipe& pipe, int value) {
    const zqmMsg message = zqmMsg::data(value);
    return pipe.Post(&message, 0);
  }
  static std::string take(std::string& log) { return std::exchange(log, ""); }
};

TEST_F(IOObject, DiscardsMessagesWhileStopped) {
  CPipe pipe("pipe", nullptr, 4);
  Mill mill;
  EXPECT_EQ(post(pipe, 0), 0);  // the pipe has no reader, so it discards the message
  mill.BindInput(1, &pipe);
  EXPECT_EQ(post(pipe, 1), 0);
  mill.Start();
  EXPECT_EQ(post(pipe, 2), 0);
  mill.Start();
  mill.Stop();
  mill.Stop();
  EXPECT_EQ(post(pipe, 3), 0);
  EXPECT_EQ(mill.log, "started 1:2 stopped ");
}

TEST_F(IOObject, DetachingAPipeReleasesItsWaitingSenders) {
  CPipe pipe("pipe", nullptr, 1);
  Mill mill(kBelowTest);
  mill.BindInput(0, &pipe);
  int posted = 0;
  native_start_thread(40, [&] {
    const zqmMsg message = zqmMsg::data(0);
    while (posted < 3 && pipe.Post(&message, -1) == 0) ++posted;
  });
  EXPECT_EQ(posted, 1);
  mill.BindInput(0, nullptr);
  EXPECT_EQ(posted, 3);
}

TEST_F(IOObject, PrefersCommandsThenSignalsThenLowestInputNumber) {
  CPipe first("first", nullptr, 4), second("second", nullptr, 4);
  Mill mill(kBelowTest);
  mill.BindInput(0, &first);
  mill.BindInput(1, &second);
  mill.Start();
  take(mill.log);
  for (const int value : {1, 2}) post(second, value);
  for (const int value : {3, 4}) post(first, value);
  ignore(KSQ_semaphore_signal(mill.broken));
  mill.send(7, 0, 0);
  EXPECT_EQ(mill.log, "");
  KSQ_scheduler_pause(1000);
  EXPECT_EQ(mill.log, "command7 broken 0:3 0:4 1:1 1:2 ");
}

TEST_F(IOObject, WritesItsAnswerIntoTheSendersCommand) {
  Mill mill;
  EXPECT_EQ(mill.send(1, 41, -1), 0);
  EXPECT_EQ(mill.answer, 42);
  EXPECT_EQ(mill.send(1, 5, 10), 0);
  EXPECT_EQ(mill.answer, 6);
}

TEST_F(IOObject, StopWaitsUntilTheObjectsTaskAcknowledgesIt) {
  Mill mill;
  mill.Start();
  mill.defers = true;
  const u64 start = native_ticks;
  EXPECT_EQ(mill.send(1, 0, 5), -1);  // the command outlives its sender's timeout
  EXPECT_GE(native_ticks - start, 5000u * 24);
  bool has_stopped = false;
  ignore(KSQ_semaphore_signal(mill.broken));
  native_start_thread(40, [&] {
    mill.Stop();
    has_stopped = true;
  });
  EXPECT_FALSE(has_stopped);
  // The object has not acknowledged Stop() yet, so it still handles signals. The next signal makes it acknowledge.
  ignore(KSQ_semaphore_signal(mill.broken));
  EXPECT_TRUE(has_stopped);
  EXPECT_EQ(mill.log, "started command1 broken stopped broken ");
}

TEST_F(IOObject, EndsWithoutBlockingTheSenderOfAnUnansweredCommand) {
  Mill mill;
  mill.defers = true;
  bool is_answered = false;
  native_start_thread(40, [&] {
    mill.send(1, 0, -1);
    is_answered = true;
  });
  EXPECT_FALSE(is_answered);
  mill.End();
  EXPECT_TRUE(is_answered);
}

TEST_F(IOObject, WaitForAMessageTimesOut) {
  CPipe pipe("pipe", nullptr, 1);
  zqmMsg message;
  const u64 start = native_ticks;
  EXPECT_EQ(pipe.Pend(&message, 5), -1);
  EXPECT_GE(native_ticks - start, 5000u * 24);
}

TEST_F(IOObject, RunningFilterDiscardsMessagesOfStoppedChannels) {
  CPipe pipe("pipe", nullptr, 4);
  struct Filter : CMultiFilter {
    Filter() : CMultiFilter("filter", nullptr, kAboveTest, 2, 0, 3, 0, 4, 0, 0) { Spawn(4096); }
    ~Filter() override { End(); }
    void DataProcessor(u64 input, u64, void*) override { last = input; }
    u64 last = 0;
  } filter;
  EXPECT_EQ(filter.InputIndexGet(1, 2, 3), 23u);
  EXPECT_EQ(filter.InputChannelGet(23), 1u);
  EXPECT_EQ(filter.InputPortGet(23), 2u);
  filter.BindInput(1, 2, 3, &pipe);
  filter.Start();
  filter.ChannelStart(0);
  post(pipe, 1);
  EXPECT_EQ(filter.last, 0u);
  filter.ChannelStart(1);
  post(pipe, 1);
  EXPECT_EQ(std::exchange(filter.last, 0), 23u);
  filter.ChannelStop(1, 10);
  post(pipe, 1);
  EXPECT_EQ(filter.last, 0u);
}

TEST_F(IOObject, RunsJobsInOrder) {
  struct Job : CJob {
    Job(std::string& log, char name) : CJob("job", nullptr, done, &log, 0), log(log), name(name) {}
    int Processor() override {
      log += name;
      return 0;
    }
    static void done(void* log, CJob*, u64, int status) {
      *static_cast<std::string*>(log) += std::to_string(status);
    }
    std::string& log;
    char name;
  };
  std::string log;
  Job jobs[] = {{log, 'a'}, {log, 'b'}, {log, 'c'}};
  CJobTask worker("worker", nullptr, kBelowTest, 8, 1, 4096);
  for (Job& job : jobs) {
    const zqmMsg message = zqmMsg::data(static_cast<CJob*>(&job));
    EXPECT_EQ(worker.jobs().Post(&message, -1), 0);
  }
  EXPECT_EQ(log, "");
  KSQ_scheduler_pause(1000);
  EXPECT_EQ(log, "a0b0c0");
}
}  // namespace
