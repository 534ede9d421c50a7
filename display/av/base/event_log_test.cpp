#include "display/av/base/event_log.h"

#include <gtest/gtest.h>

#include <string>

#include "display/av/base/names.h"
#include "display/platform/boot_args.h"
#include "kit/objects/serialize.h"
#include "kit/objects/unserialize.h"

namespace {
struct EventLog : testing::Test {
  Ref<ZLKArray> read() {
    auto output = ZLKSerialize::binarySerializer();
    EXPECT_TRUE(log->serialize(output));
    return _ZLKDynamicCast<ZLKArray>(ZLKUnserializeBinary(output.bytes()));
  }
  static std::string text(const ZLKObject* event, const char* key) {
    const auto& payload = static_cast<const ZLKDictionary&>(
        *static_cast<const ZLKDictionary&>(*event).getObject("EventPayload"));
    const auto* const value = _ZLKDynamicCast<ZLKString>(payload.getObject(key));
    return value ? value->getCStringNoCopy() : "";
  }

  Ref<PYXAVEventLog> log = PYXAVEventLog::create("test");
};

TEST_F(EventLog, KeepsTheLatestEvents) {
  for (u32 i = 0; i < 33; ++i) log->logCommand(IoStatus{i}, kAvWakeDisplayCommand);
  const auto events = read();
  ASSERT_EQ(events->getCount(), 32u);
  EXPECT_EQ(text(events->getObject(0), "CommandStatus"), "0x00000001");
  EXPECT_EQ(text(events->getObject(31), "Command"), "WakeDisplay");
  log->setMaxCapacity(0);
  for (u32 i = 0; i < 100; ++i) log->logHotPlug(1, false);
  EXPECT_EQ(read()->getCount(), 100u);
}

TEST_F(EventLog, OmitsEventsThatAreMasked) {
  log->logCommand(IoStatus::ok, 0);
  log->logCommand(IoStatus::ok, 1);  // "Open", which is not logged by default
  log->setCommandMask(0);
  log->logCommand(IoStatus::ok, kAvStartLink);
  EXPECT_EQ(read()->getCount(), 0u);
  log->logSetPower(IoStatus::busy, false, PYXAVEventLog::kIdle);
  EXPECT_EQ(text(read()->getObject(0), "Reason"), "Idle Power Off");
  log->setEventMask(0);
  log->logSetPower(IoStatus::ok, true, PYXAVEventLog::kCommanded);
  EXPECT_EQ(read()->getCount(), 1u);
}

TEST(EventLogSettings, ComeFromBootArguments) {
  load_boot_args("av_small_log_size=2 av_small_log_command_mask=0x1", 100);
  const auto log = PYXAVEventLog::create("small"), other = PYXAVEventLog::create("other");
  EXPECT_TRUE(log->commandEnabled(1));
  EXPECT_FALSE(log->commandEnabled(kAvStartLink));
  EXPECT_TRUE(other->commandEnabled(kAvStartLink));
  load_boot_args("", 1);
}
}  // namespace
