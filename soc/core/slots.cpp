#include "soc/core/slots.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace soc {
namespace {

struct Process {
  std::mutex mutex;
  std::vector<int> idle;  // slots that no run is using; guarded by `mutex`
  int users = 0;          // guarded by `mutex`
};

Process& process() {
  static Process process;
  return process;
}

// Locks a slot's file. The system unlocks it when the process ends, for whatever reason. Returns -1 if another process
// holds it.
int try_lock_core_run_slot(const std::string& name) {
  static const std::filesystem::path folder = std::filesystem::temp_directory_path() / "emulated-cores";
  std::filesystem::create_directories(folder);
  const int file = open((folder / name).c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0644);
  if (file < 0) throw std::runtime_error("no slot files in " + folder.string());
  if (flock(file, LOCK_EX | LOCK_NB) == 0) return file;
  close(file);
  return -1;
}

int lock_available_core_run_slot() {
  const unsigned count = std::max(1u, std::thread::hardware_concurrency() / 2);
  int file = -1;
  for (unsigned i = 0; file < 0 && i < count; ++i) file = try_lock_core_run_slot(std::to_string(i));
  return file;
}

int acquire_idle_core_run_slot() {
  const std::lock_guard guard(process().mutex);
  std::vector<int>& idle = process().idle;
  if (idle.empty()) return -1;
  const int file = idle.back();
  idle.pop_back();
  return file;
}

}  // namespace

thread_local int slots_held = 0;  // number of slots that this thread holds

// Waits for a free slot, which permits the caller to run a core. Of all waiting processes, only the one that has locked
// the file "next" checks every millisecond whether a slot is free. The others only check every 20 ms whether they can
// lock this file, or whether another thread of their own process has left a slot idle.
CoreRunSlot::CoreRunSlot() : file_(slots_held++ ? -1 : acquire_idle_core_run_slot()) {
  if (slots_held > 1) return;
  int turn = -1;
  while (file_ < 0) {
    if (turn < 0) turn = try_lock_core_run_slot("next");
    if (turn >= 0) file_ = lock_available_core_run_slot();
    if (file_ >= 0) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(turn < 0 ? 20 : 1));
    file_ = acquire_idle_core_run_slot();
  }
  if (turn >= 0) close(turn);
}

CoreRunSlot::~CoreRunSlot() {
  if (--slots_held) return;
  const std::lock_guard guard(process().mutex);
  process().idle.push_back(file_);
}

CoreRunSlotLease::CoreRunSlotLease() {
  {
    const std::lock_guard guard(process().mutex);
    ++process().users;
  }
  const CoreRunSlot first;
}

CoreRunSlotLease::~CoreRunSlotLease() {
  const std::lock_guard guard(process().mutex);
  if (--process().users > 0) return;
  for (const int file : process().idle) close(file);
  process().idle.clear();
}

}  // namespace soc
