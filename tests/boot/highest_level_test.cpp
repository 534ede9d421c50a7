#include "tests/boot/highest_level.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>
#include <thread>

#include "host/image/image.h"

namespace {

// A processor that starts at its highest exception level, in an emulator without the secure monitor of the simulated
// chip.
class BareProcessor {
 public:
  static constexpr u64 kMemory = 0x4000'0000, kSize = 64 << 20;
  static constexpr u64 kLoadOffset = 0x20'0000;  // below it lies the emulator's device tree

  BareProcessor() : memory_file_(memfd_create("memory", 0)) {
    if (ftruncate(memory_file_, kSize) != 0) throw std::runtime_error("no memory for the emulator");
    memory_ =
        static_cast<std::byte*>(mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, memory_file_, 0));
  }
  ~BareProcessor() {
    if (process_ > 0) {
      kill(process_, SIGKILL);
      waitpid(process_, nullptr, 0);
    }
    munmap(memory_, kSize);
    close(memory_file_);
  }
  BareProcessor(const BareProcessor&) = delete;

  std::span<std::byte> image() const { return {memory_ + kLoadOffset, kSize - kLoadOffset}; }

  void start() {
    process_ = fork();
    if (process_ < 0) throw std::runtime_error("no process for the emulator");
    if (process_ > 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    dup2(memory_file_, 3);
    const std::string entry = "loader,cpu-num=0,addr=" + std::to_string(kMemory + kLoadOffset);
    execlp("qemu-system-aarch64", "qemu-system-aarch64", "-nodefaults", "-no-user-config", "-display", "none",
           "-cpu", "neoverse-n1", "-machine", "virt,secure=on,memory-backend=ram", "-m", "64M", "-object",
           "memory-backend-file,id=ram,share=on,mem-path=/proc/self/fd/3,size=64M", "-device", entry.c_str(),
           nullptr);
    _exit(127);
  }

 private:
  int memory_file_;
  std::byte* memory_;
  pid_t process_ = 0;
};

TEST(FirmwareStart, SwitchesFromTheHighestExceptionLevelToEl1) {
  const host::Image image("tests/boot/highest_level");
  BareProcessor processor;
  image.copy_to(processor.image());
  const auto& outcome = *reinterpret_cast<const volatile Outcome*>(
      &processor.image()[image.symbols.address("outcome").value() - image.segment("__TEXT").address]);
  processor.start();
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  while (outcome.reached_main != kReachedMain && std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(outcome.reached_main, kReachedMain);
  EXPECT_EQ(outcome.exception_level, 1u);
  EXPECT_EQ(outcome.interrupt_masks & 0x1C0, 0xC0u) << "IRQ and FIQ, but not asynchronous aborts";
}

}  // namespace
