// The pipe in unit tests of its blocks, with registers that store the written values
#pragma once
// needs: display/registry
#include <map>
#include <string>
#include <vector>

#include "display/block_base/block.h"
#include "display/native/host.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

struct NativePipe : GXV::PipeServices {
  NativePipe();
  ~NativePipe();

  void request_kpe() override { ++requested_frames; }
  void set_block_int_enabled(const GXV::UPBlock&, bool) override {}
  bool read_node_u32_array(const char* name, std::span<u32> values) override;
  std::vector<u8> read_host_product_property(const char* name) override;
  std::vector<u8> read_host_display_property(const char* name) override;
  void publish(const char* name, u32 value) override;
  void publish_u64(const char* name, u64 value) override;
  u64 getClockFrequency(u32 index) override { return clocks[index]; }
  u64 read_frequency(const char* name) override;

  GXV::BrightnessLimits get_bright_extrema() override { return limits; }

  soc::RegisterStorage registers;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, registers};
  std::map<std::string, std::vector<u32>> node;  // properties of the display
  // Data of the host's product service and provider service.
  std::map<std::string, std::vector<u8>> product, provider;
  std::map<std::string, u32> published;
  u64 clocks[2] = {};
  std::map<std::string, u64> frequencies;
  GXV::BrightnessLimits limits;
  int requested_frames = 0;
};
