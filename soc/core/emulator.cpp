#include "soc/core/emulator.h"

#include <sched.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

namespace soc {
namespace {

std::vector<std::string> command_line() {
  const std::string memory = std::to_string(Memory::kSize >> 20) + "M";
  // For a debugger or a trace: "-S -gdb tcp::1234", "-d int,in_asm -D trace.log"
  const char* const options = std::getenv("EMULATOR_OPTIONS");
  std::istringstream line(
      "qemu-system-aarch64 -nodefaults -no-user-config -display none -cpu max"
      " -machine virt,virtualization=on,gic-version=2,memory-backend=ram -m " +
      memory + " -object memory-backend-file,id=ram,share=on,mem-path=/proc/self/fd/3,size=" + memory +
      " -chardev socket,id=bell,fd=4 -serial chardev:bell -icount shift=0,sleep=on"
      " -device loader,cpu-num=0,addr=" +
      std::to_string(kMemory + kMonitorOffset) + " " + (options ? options : ""));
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

Emulator::Emulator(const Memory& memory) : door_(memory.doorway()) {
  int pair[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0)
    throw std::runtime_error("no socket for the emulator");
  bell_ = pair[0];
  process_ = start(memory.file(), pair[1]);
  close(pair[1]);
}

Emulator::~Emulator() {
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
  close(bell_);
}

void Emulator::run() {
  if (exits_ == 0) wait_for_exit();  // the monitor has started
  resume();
  wait_for_exit();
}

void Emulator::resume() {
  __atomic_store_n(&door_.resumes, exits_, __ATOMIC_SEQ_CST);
  if (__atomic_load_n(&door_.asleep, __ATOMIC_SEQ_CST) && write(bell_, "", 1) != 1)
    throw std::runtime_error("the emulator ended");
}

void Emulator::wait_for_exit() {
  for (int spin = 1; __atomic_load_n(&door_.exits, __ATOMIC_ACQUIRE) == exits_; ++spin) {
    if (spin % 4096) continue;
    if (waitpid(process_, nullptr, WNOHANG) != 0) throw std::runtime_error("the emulator ended");
    sched_yield();
  }
  ++exits_;
}

}  // namespace soc
