// What the options want to know of a machine: what it says while it runs and, however that ends, what it has counted,
// traced and drawn.
#pragma once
#include <deque>
#include <functional>
#include <optional>

#include "host/machine.h"
#include "host/profiler.h"
#include "tools/run_image/options.h"
#include "tools/run_image/recorder.h"

class Witness {
 public:
  // Before the machine starts. One of several has a name, which stands in front of its lines and is its folder's.
  Witness(host::Machine& machine, const RunOptions& options, const std::string& name = "");
  Witness(const Witness&) = delete;

  void begin_scenes();  // from now on only whoever wants all words sees some, and the profile begins anew
  void tell_rest();     // a machine that answers no more leaves what its host knew before

 private:
  bool is_one_of_several() const { return !prefix_.empty(); }
  void show_conversation();
  bool still_answers();
  void show_crash_log();
  void show_reports(bool answers);
  void show_events(bool answers);

  host::Session& session_;
  const RunOptions& options_;
  const std::string prefix_;
  std::optional<Recorder> recorder_;
  std::optional<host::Profiler> profiler_;
};

bool answers(host::Session& session);  // throws if it has stopped

// Plays, and lets them tell the rest also if that fails. Throws the first problem.
void play_before(std::deque<Witness>& witnesses, const std::function<void()>& play);
