#include "gpu/buffers/parameter_buffer.h"

#include <gtest/gtest.h>

#include "gpu/buffers/registers.h"
#include "gpu/memory/init_data.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "soc/gpu/buffer_manager.h"
#include "soc/gpu/request_registers.h"

volatile u32 kpqRecoveryFlag;
u32 kpqRecoveryState;
RegisterWindow kpqGpu;
GpuConfiguration kpqConfiguration;
GpuSharedRecords kpqShared;
RegisterWindow gpu_register_window(GpuRegisterWindowIndex) { return {0x2'0000'0000, 0x800, true}; }
bool is_host_memory(u64 address, u64) { return address; }

namespace {
struct GpuParameterBuffers : testing::Test {
  GpuParameterBuffers() {
    kpqGpu = {gpu.base, gpu.size, true};
    kpqConfiguration = {};
    kpqRecoveryState = GpuRecoveryRecord::kNone;
    for (s32 id : {3, 4}) {
      buffers[id] = {.id = id, .hardware_slot = GpuParameterBuffer::kNone};
      register_parameter_buffer(buffers[id]);
    }
  }
  ~GpuParameterBuffers() {
    for (s32 id : {3, 4}) KPQParameterBufferCleanup(&buffers[id]);
  }

  soc::GpuRequestRegisters registers;
  soc::GpuBufferManager manager;
  NativeRegisterWindow gpu{0x1'0000'0000, 0x2'0000, registers}, states{0x2'0000'0000, 0x800, manager};
  GpuParameterBuffer buffers[kParameterBufferCount];
};

TEST_F(GpuParameterBuffers, CleanupUnbindsTheBufferFromAllDataMasters) {
  bind_parameter_buffer(kVertex, 1, 3);
  bind_parameter_buffer(kPixel, 0, 4);
  bind_parameter_buffer(kPixel, 2, 3);
  EXPECT_EQ(registers.get(0x14440), 3u);
  KPQParameterBufferCleanup(&buffers[3]);
  EXPECT_EQ(parameter_buffer(3), nullptr);
  EXPECT_EQ(buffer_of(kVertex, 1), nullptr);
  EXPECT_EQ(buffer_of(kPixel, 0), &buffers[4]);
  EXPECT_EQ(buffer_of(kPixel, 2), nullptr);
  EXPECT_EQ(buffers[3].hardware_slot, GpuParameterBuffer::kNone);

  // Null releases all slots; the firmware does this before it switches the GPU off.
  KPQParameterBufferCleanup(nullptr);
  EXPECT_EQ(buffer_of(kPixel, 0), nullptr);
  EXPECT_EQ(parameter_buffer(4), &buffers[4]);
}

TEST_F(GpuParameterBuffers, CleanupStopsTheImageIfPagesLeaked) {
  const auto clean_up = [&] {
    register_parameter_buffer(buffers[3]);
    manager.set(16 * 3 + 8, 7);  // pages were taken, but not returned
    KPQParameterBufferCleanup(&buffers[3]);
  };
  clean_up();  // leaks are not checked by default
  kpqConfiguration.finds_leaks = 1;
  EXPECT_THROW(clean_up(), Stopped);
  buffers[3].needs_rebuild = 1;
  clean_up();
  buffers[3].needs_rebuild = 0;
  kpqRecoveryState = GpuRecoveryRecord::kInProgress;
  clean_up();
}
}  // namespace
