// Keeps what people rather look at than read as files for their usual viewers, below the folder of --save:
//
//   panel-0001.png, ...   the pictures on the panel
//   signals.vcd           pins and the panel's supplies
//   world.csv             what the wearer does, and the light around him, a hundred times a second
//   threads.json          what the core did last, as far back as the image remembers; Perfetto shows it
//   crash-log             the last one, as it lies in memory; --read-crash-log shows it
#pragma once
#include <filesystem>
#include <memory>

#include "host/machine.h"

class Recorder {
 public:
  Recorder(host::Machine& machine, const std::filesystem::path& folder);  // before the machine starts
  ~Recorder();
  void finish(
      bool
          answers);  // writes what is only known at the end; of a machine that does not answer, what is there

 private:
  struct Files;
  std::unique_ptr<Files> files_;
};
