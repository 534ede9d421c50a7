#include "display/stream/register_stream.h"

#include <gtest/gtest.h>

#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
using Words = std::vector<std::pair<u32, u32>>;

struct Observer : RegWriteObserver {
  void on_register_written(u32 address, u32 value) override { seen.emplace_back(address, value); }
  Words seen;
};
struct Sink : RegisterSink {
  void write(u32, std::span<const u32> values) override { taken += values.size(); }
  std::size_t taken = 0;
  bool pinned_buf_start(RepeatableCommand&, u32, u32) override { return false; }
  RepeatableCommand* pinned_buf_complete() override { return nullptr; }
};

TEST(RegisterStream, ReportsEveryRegisterWriteToItsObserver) {
  soc::RegisterStorage registers;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, registers};
  VelkoRegisterStream stream;
  stream.init({window.base, window.size, 1});
  Observer observer;
  stream.write(0x100, std::array{1u});
  stream.observer = &observer;
  stream.write(0x200, std::array{2u, 3u});
  stream.writeDirect(0x300, std::array{4u});
  Sink sink;
  stream.attachBackEnd(&sink);
  stream.write(0x400, std::array{5u});
  EXPECT_EQ(observer.seen, (Words{{0x200, 2}, {0x204, 3}, {0x20'0300, 4}, {0x400, 5}}));
  EXPECT_EQ(registers.get(0x204), 3u);
  EXPECT_EQ(sink.taken, 1u);
}

TEST(RegisterStream, ReadsRegistersWhereItWritesThem) {
  soc::RegisterStorage registers;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, registers};
  VelkoRegisterStream stream;
  stream.init({window.base, window.size, 1});
  stream.write(0x100, std::array{1u});
  stream.writeDirect(0x100, std::array{2u});
  const auto read = [&] { return stream.read<WordRegister<0x100>>().word; };
  EXPECT_EQ(read(), 1u);
  EXPECT_EQ(stream.readDirect<WordRegister<0x100>>().word, 2u);
  stream.write_base = VelkoRegisterStream::kImmediateWriteOffset;
  EXPECT_EQ(read(), 2u);
}

TEST(RegisterStream, OnlyInterruptRegistersAreAccessibleWithoutPower) {
  soc::RegisterStorage registers;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, registers};
  VelkoRegisterStream stream;
  stream.init({window.base, window.size, 1});
  registers.set(0x100, 5);
  stream.has_power = false;
  std::array values{7u};
  stream.read(0x100, values);
  EXPECT_EQ(values[0], 0u);
  EXPECT_EQ(stream.read<WordRegister<0x100>>().word, 0u);
  stream.write(0x100, std::array{6u});
  EXPECT_EQ(registers.get(0x100), 5u);
  stream.writeDirect(0x4582C, std::array{1u << 28});
  EXPECT_EQ(registers.get(0x24582C), 1u << 28);
}
}  // namespace
