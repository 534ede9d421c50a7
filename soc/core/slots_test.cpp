#include "soc/core/slots.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace soc {
namespace {

int start_user() {
  int ready[2];
  if (pipe(ready) != 0) throw std::runtime_error("no pipe");
  const int process = fork();
  if (process == 0) {
    const CoreRunSlotLease user;
    if (write(ready[1], "", 1) == 1) pause();
    _exit(0);
  }
  char byte;
  EXPECT_EQ(read(ready[0], &byte, 1), 1);
  close(ready[0]);
  close(ready[1]);
  return process;
}

void kill_user(int process) {
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}

TEST(Slots, AreReleasedWhenTheirProcessDies) {
  std::string folder = std::filesystem::temp_directory_path() / "slots-XXXXXX";
  setenv("TMPDIR", mkdtemp(folder.data()), 1);  // use other files than tests that run at the same time

  std::vector<int> users;
  for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency() / 2); ++i)
    users.push_back(start_user());
  auto waiting = std::async(std::launch::async, [] { const CoreRunSlotLease user; });
  EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  kill_user(users.back());
  users.pop_back();
  EXPECT_EQ(waiting.wait_for(std::chrono::seconds(10)), std::future_status::ready);

  for (const int user : users) kill_user(user);
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace soc
