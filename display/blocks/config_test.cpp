#include "display/blocks/config.h"

#include <gtest/gtest.h>

#include "display/blocks/underrun_trigger.h"
#include "display/library/trace.h"
#include "display/native/pipe.h"

namespace {
constexpr u32 kFirst = 0x46040, kLast = 0x462A8, kQosDebug = 0x46140, kActiveSize = 0x4603C;
constexpr auto kProperty = GXV::RuntimeProperty::qosDebug;

std::map<std::string, u64> arguments;
}  // namespace

bool gxv_boot_args_available() { return true; }
bool gxv_get_boot_arg(const char* name, void* out, u32 size) {
  const auto found = arguments.find(name);
  if (found != arguments.end()) std::memcpy(out, &found->second, size);
  return found != arguments.end();
}

void GXV::trigger_trace_on_underruns(u32) {}

static std::map<TraceCode, std::array<u64, 4>> traced;  // the arguments of the recorded events
const KdebugEvent* _ksq_kdebug_record(u32 code, u32, u64 a, u64 b, u64 c, u64 d, u64) {
  traced[TraceCode{code}] = {a, b, c, d};
  return nullptr;
}

namespace {
struct ConfigurationBlock : testing::Test {
  ConfigurationBlock() { arguments.clear(); }
  u32 at(u32 offset) const { return static_cast<u32>(pipe.registers.get(offset)); }

  NativePipe pipe;
  GXV::UPBlock_Config block{pipe};
};

TEST_F(ConfigurationBlock, RestoresTheBootLoadersSettings) {
  pipe.registers.set(kFirst, 0x1213);
  pipe.registers.set(kLast, 7);
  block.did_boot();
  for (int power_cycle = 0; power_cycle < 2; ++power_cycle) {
    for (const u32 offset : {kFirst, kLast}) pipe.registers.set(offset, 0);
    block.did_power_on();
    EXPECT_EQ(at(kLast), 7u);
    EXPECT_EQ(at(kFirst), 0u);
    EXPECT_EQ(block.program_frame({}, false), GXV_OK);
    EXPECT_EQ(at(kFirst), 0x1210u);
    block.will_power_off();
  }
}

TEST_F(ConfigurationBlock, AppliesAChangedPropertyWithTheNextFrame) {
  EXPECT_EQ(pipe.properties.set(kProperty, 5), GXV_OK);
  EXPECT_EQ(pipe.requested_frames, 1);
  EXPECT_EQ(at(kQosDebug), 0u);
  EXPECT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(at(kQosDebug), 5u);
  EXPECT_EQ(pipe.properties.get(kProperty), 5u);

  pipe.registers.logs = true;
  EXPECT_EQ(pipe.properties.set(kProperty, 5), GXV_OK);  // the value is the same as before
  EXPECT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.requested_frames, 1);
  EXPECT_TRUE(pipe.registers.writes.empty());
  EXPECT_EQ(pipe.properties.setProp<GXV::RuntimePropertyType::boolean>(63, true), GXV_ERROR);
}

TEST_F(ConfigurationBlock, SetsTheSizeOfTheProcessedPicture) {
  pipe.width = 396;
  pipe.height = 484;
  pipe.registers.set(kActiveSize, 0x20'0020);  // the size after a reset
  block.did_boot();
  EXPECT_EQ(at(kActiveSize), 396u << 16 | 484);
  block.set_active_size(100, 0);
  block.program_active_size();
  EXPECT_EQ(at(kActiveSize), 396u << 16 | 484);
  block.set_active_size(100, 50);
  block.program_active_size();
  EXPECT_EQ(at(kActiveSize), 100u << 16 | 50);
}

TEST_F(ConfigurationBlock, BootArgumentsSelectInterruptsThatStopThePipe) {
  arguments = {{"gxv_gate_on_underrun", 1}, {"gxv_gate_on_intr", 0x400}};
  block.did_boot();
  block.did_power_on();
  EXPECT_EQ(at(0x46138), 2u);  // the interrupts have priority over underruns
  EXPECT_EQ(at(0x45834), 0x400u);
}

TEST_F(ConfigurationBlock, TracesThePositionInTheFrame) {
  for (u32 i = 0; i < 4; ++i) pipe.registers.set(0x460B4 + 4 * i, 0x1'0000 | i);
  block.did_boot();
  _ksq_kdebug_is_recording = true;
  block.trace_interrupt();
  _ksq_kdebug_is_recording = false;
  EXPECT_EQ(traced[TraceCode::pipe_latencies_2], (std::array<u64, 4>{0x1'0000, 0x1'0001, 0x1'0002, 3}));
}

TEST_F(ConfigurationBlock, BootArgumentsOverrideConfiguredTraceSettings) {
  pipe.node["gxv_piotr_ctl"] = {1};
  arguments = {{"gxv_piotr_m_all", 0xF0'0000'0000}, {"gxv_piotr_m2", 3}};
  GXV::RegisterTrace trace;
  EXPECT_TRUE(trace.read_configuration(pipe));
  EXPECT_EQ(trace.control, 1u);
  EXPECT_TRUE(trace.read_boot_arguments());  // they replace all settings of the configuration
  EXPECT_EQ(trace.control, 0u);
  EXPECT_EQ(trace.masks,
            (std::array<u64, 4>{0xF0'0000'0000, 0xF0'0000'0000, 0xF0'0000'0003, 0xF0'0000'0000}));
  arguments.clear();
  EXPECT_FALSE(trace.read_boot_arguments());
}
}  // namespace
