#include "soc/core/emulator.h"

#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

extern const std::byte monitor_image[], monitor_image_end[];

namespace soc {
namespace {

std::vector<std::string> command_line() {
  const std::string memory = std::to_string(SharedMemory::kSize >> 20) + "M";
  // Additional options for the first emulator, for a debugger or a trace: "-S -gdb tcp::1234", "-d int,in_asm -D
  // trace.log"
  static std::atomic<bool> is_first = true;
  const char* const options = is_first.exchange(false) ? std::getenv("EMULATOR_OPTIONS") : nullptr;
  if (options && std::string_view(options).starts_with("-S"))
    std::fprintf(stderr, "the simulated chip waits for a debugger: %s\n", options);
  std::istringstream line(
      "qemu-system-aarch64 -nodefaults -no-user-config -display none -cpu max"
      " -machine virt,virtualization=on,gic-version=2,memory-backend=ram -m " +
      memory + " -object memory-backend-file,id=ram,share=on,mem-path=/proc/self/fd/3,size=" + memory +
      " -chardev socket,id=bell,fd=4 -serial chardev:bell -icount shift=0,sleep=on"
      " -device loader,cpu-num=0,addr=" +
      std::to_string(kEmulatorMemoryAddress + kMonitorOffset) + " " + (options ? options : ""));
  return {std::istream_iterator<std::string>(line), {}};
}

int start(int memory_file, int bell) {
  std::vector<std::string> words = command_line();
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  const int child = fork();
  if (child < 0) throw std::runtime_error("no process for the emulator");
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  const int from[] = {dup(memory_file), dup(bell)};
  dup2(from[0], 3);
  dup2(from[1], 4);
  close_range(5, ~0u, 0);
  execvp(arguments[0], arguments.data());
  std::perror(arguments[0]);
  _exit(127);
}

}  // namespace

Emulator::Emulator() {
  std::copy(monitor_image, monitor_image_end, memory.at(kMonitorOffset));
  int pair[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0)
    throw std::runtime_error("no socket for the emulator");
  doorbell_ = pair[0];
  process_ = start(memory.file(), pair[1]);
  close(pair[1]);
}

Emulator::~Emulator() {
  close(doorbell_);
  if (has_process_ended()) return;
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
}

bool Emulator::has_process_ended() {
  if (!has_ended_) has_ended_ = waitpid(process_, nullptr, WNOHANG) != 0;
  return has_ended_;
}

void Emulator::discard_stale_translations() {
  const std::vector<u64> stale = translations_.find_stale_pages();
  monitor_.request = Request::invalidate_translated_code;
  for (std::span<const u64> rest = stale; !rest.empty(); rest = rest.subspan(monitor_.page_count)) {
    monitor_.page_count = std::min(rest.size(), kMaxStalePages);
    std::ranges::copy(rest.first(monitor_.page_count), monitor_.pages);
    run();
  }
  monitor_.request = Request::none;
  is_in_use_ = true;
}

void Emulator::release_core() {
  if (is_in_use_) translations_.record_changed_pages();
  is_in_use_ = false;
  memory.clear(kTranslationTablesOffset);
  monitor_.irq = monitor_.fiq = monitor_.serror = monitor_.restart = 0;
}

void Emulator::run() {
  if (exits_ == 0) wait_for_exit();  // the first exit announces that the monitor has started
  resume();
  wait_for_exit();
  skip_doorbell_exits();
}

// If the core runs for long, sleep_until_firmware_stops() calls ring(), and the monitor stops the core to report its
// position. This function resumes the core after such a stop, unless the firmware's exception vectors cause exceptions
// themselves. Such exceptions never end, and the core's clock hardly advances, so the run would take much too long. The
// core then stays stopped, and Core reports the fault.
void Emulator::skip_doorbell_exits() {
  constexpr u64 kVectorsSize = 0x800;
  const auto is_vector = [this](u64 address) { return address - monitor_.vectors < kVectorsSize; };
  while (monitor_.kind == CoreExitKind::doorbell && !(is_vector(monitor_.pc) && is_vector(monitor_.elr))) {
    monitor_.time = monitor_.now;
    resume();
    wait_for_exit();
  }
}

void Emulator::resume() {
  __atomic_store_n(&monitor_.resumes, exits_, __ATOMIC_SEQ_CST);
  if (__atomic_load_n(&monitor_.monitor_sleeps, __ATOMIC_SEQ_CST)) ring();
}

void Emulator::ring() {
  if (write(doorbell_, "", 1) != 1) throw std::runtime_error("the emulator ended");
}

// Polling is fast, but if both sides only polled, they would slow each other down on a busy PC. Both poll longer than
// the other side needs to wake up; otherwise one side would always fall asleep while the other one wakes up.
void Emulator::wait_for_exit() {
  constexpr int kPolls = 300'000;  // about 200 us
  for (int polls = 0; !has_firmware_stopped(); ++polls)
    if (polls == kPolls) sleep_until_firmware_stops();
  ++exits_;
}

bool Emulator::has_firmware_stopped() const {
  return __atomic_load_n(&monitor_.exits, __ATOMIC_SEQ_CST) != exits_;
}

void Emulator::sleep_until_firmware_stops() {
  constexpr int kTimeout = 500;  // in milliseconds
  __atomic_store_n(&monitor_.host_process_sleeps, 1, __ATOMIC_SEQ_CST);
  for (char byte; !has_firmware_stopped();) {
    pollfd bell{doorbell_, POLLIN, 0};
    if (poll(&bell, 1, kTimeout) == 0)
      ring();
    else if (read(doorbell_, &byte, 1) != 1 && errno != EINTR)
      throw std::runtime_error("the emulator ended");
  }
  __atomic_store_n(&monitor_.host_process_sleeps, 0, __ATOMIC_SEQ_CST);
}

namespace {

thread_local bool thread_ends = false;

// When a thread ends, the operating system also ends the emulators that this thread has started. So only this thread
// may reuse them.
thread_local struct Idle {
  ~Idle() { thread_ends = true; }
  std::vector<std::unique_ptr<Emulator>> emulators;
} idle;

}  // namespace

PooledEmulator acquire_emulator() {
  while (!idle.emulators.empty()) {
    PooledEmulator emulator(idle.emulators.back().release());
    idle.emulators.pop_back();
    if (!emulator->has_process_ended()) return emulator;
  }
  return PooledEmulator(new Emulator);
}

void EmulatorPoolDeleter::operator()(Emulator* emulator) const {
  std::unique_ptr<Emulator> owned(emulator);
  if (thread_ends || owned->has_process_ended()) return;
  owned->release_core();
  idle.emulators.push_back(std::move(owned));
}

}  // namespace soc
