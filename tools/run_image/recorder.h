// Saves data below the folder of --save, as files for common viewers:
//
//   panel-0001.png, ...   the pictures on the panel
//   signals.vcd           pins and the panel's supplies
//   world.csv             the wearer's movement and the ambient light, a hundred times per second
//   threads.json          the core's latest activity, as far back as the image's trace reaches; for Perfetto
//   crash-log             the last crash log as it is in memory; --read-crash-log shows it
#pragma once
#include <filesystem>
#include <memory>

#include "host/machine.h"

class Recorder {
 public:
  // Must be created before the machine starts.
  Recorder(host::Machine& machine, const std::filesystem::path& folder);
  ~Recorder();
  // Writes the files that are complete only at the end. If the machine no longer answers, they lack the data that only
  // the machine itself can provide.
  void finish(bool answers);

 private:
  struct OutputFiles;
  std::unique_ptr<OutputFiles> files_;
};
