// Observes a machine as the options request: shows its communication while it runs, and at the end, even after an
// error, its statistics, traces and pictures.
#pragma once
#include <deque>
#include <functional>
#include <optional>

#include "host/machine.h"
#include "host/profiler.h"
#include "tools/run_image/options.h"
#include "tools/run_image/recorder.h"

class RunObserver {
 public:
  // Must be created before the machine starts. If several machines run, `name` is printed before each line of this
  // machine, and is the name of its folder.
  RunObserver(host::Machine& machine, const RunOptions& options, const std::string& name = "");
  RunObserver(const RunObserver&) = delete;

  // Call this before the demonstration's scenes. Unless the options request the transcript, messages are no longer
  // shown from then on, and if several images run, neither are their logs. Also restarts the profile.
  void prepare_for_scenes();
  // Shows the statistics, traces and logs that the options request. If the machine no longer answers, uses only what
  // the host has already received.
  void show_requested_output();

 private:
  bool is_one_of_several_machines() const { return !prefix_.empty(); }
  void show_messages();
  bool is_firmware_responsive();
  void show_crash_log();
  void show_reports(bool answers);
  void show_events(bool answers);

  host::Session& session_;
  const RunOptions& options_;
  const std::string prefix_;
  std::optional<Recorder> recorder_;
  std::optional<host::Profiler> profiler_;
};

bool responds_to_echo(host::Session& session);  // throws if the image has stopped

// Runs `play`. Then each observer shows what it has not reported yet, even if `play` has failed. Throws the first
// error.
void run_with_observers(std::deque<RunObserver>& observers, const std::function<void()>& play);
