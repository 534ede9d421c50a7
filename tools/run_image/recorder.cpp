#include "tools/run_image/recorder.h"

#include <fstream>

#include "host/display/machine.h"
#include "host/hub/machine.h"
#include "host/sense/machine.h"
#include "host/text.h"
#include "tools/run_image/formats/png.h"
#include "tools/run_image/formats/thread_trace.h"
#include "tools/run_image/formats/vcd.h"

namespace {
using host::print;

double seconds(soc::Time time) { return static_cast<double>(time) / soc::kSecond; }

// Writes a row of values a hundred times per second.
class CsvRecorder {
 public:
  CsvRecorder(soc::Chip& chip, const std::filesystem::path& file, const char* columns,
              std::function<std::string(double seconds)> row)
      : chip_(chip), output_(file), row_(std::move(row)) {
    output_ << "seconds," << columns << '\n';
    take_sample();
  }

 private:
  void take_sample() {
    const double now = seconds(chip_.now());
    output_ << print("%.3f,", now) << row_(now) << '\n';
    chip_.core.schedule_after(10 * soc::kMillisecond, [this] { take_sample(); });
  }

  soc::Chip& chip_;
  std::ofstream output_;
  const std::function<std::string(double seconds)> row_;
};
}  // namespace

struct Recorder::OutputFiles {
  OutputFiles(host::Machine& machine, const std::filesystem::path& folder)
      : machine(machine), folder(folder) {
    if (auto* const hub = dynamic_cast<host::HubMachine*>(&machine)) record(*hub);
    if (auto* const sensing = dynamic_cast<host::SensingMachine*>(&machine)) record(*sensing);
    if (auto* const display = dynamic_cast<host::DisplayMachine*>(&machine)) record(*display);
  }

  void record(soc::Pins& pins) {
    pins.on_change = [this, &pins](u32 pin, bool level) {
      const auto name = pins.names.find(pin);
      signals.set(name == pins.names.end() ? print("pin_%u", pin) : name->second, machine.chip.now(), level);
    };
  }
  void record(host::HubMachine& hub) {
    record(hub.board.pins);
    world.emplace(hub.chip, folder / "world.csv",
                  "acceleration x (g),y,z,rotation x (rad/s),y,z,pressure (Pa),steps,light (lux)",
                  [&board = hub.board](double now) {
                    const auto& [acceleration, rotation, field, pressure] = board.wrist.readings_at(now);
                    return print("%.4f,%.4f,%.4f,%.4f,%.4f,%.4f,%.1f,%u,%.0f", acceleration.x, acceleration.y,
                                 acceleration.z, rotation.x, rotation.y, rotation.z, pressure,
                                 board.wrist.step_count(now), board.environment.light.lux);
                  });
  }
  void record(host::SensingMachine& sensing) {
    record(sensing.pins);
    world.emplace(sensing.chip, folder / "world.csv", "pulse (1/min),light that comes back,daylight",
                  [&skin = sensing.skin](double now) {
                    return print("%.1f,%.4f,%.4f", skin.pulse(now), skin.reflectance, skin.daylight);
                  });
  }
  void record(host::DisplayMachine& display) {
    display.pipe.on_picture = [this](const soc::Picture& picture) {
      write_png(folder / print("panel-%04u.png", ++pictures), picture);
    };
    panel = &display.panel;
  }

  void finish(bool answers) {
    constexpr const char* kPanelLines[] = {"panel_vdd", "panel_dvdd", "panel_vci", "panel_clock",
                                           "panel_reset"};
    if (panel)
      for (const auto& [time, line, on] : panel->switches) signals.set(kPanelLines[line], time, on);
    signals.write(folder / "signals.vcd");
    const auto trace = read_thread_trace(machine);
    if (answers) machine.session.request_crash_log();  // the crash log contains the threads' names
    const auto log = machine.session.written_crash_log();
    write_thread_trace(folder / "threads.json", trace, host::read_crash_log(log));
    if (log.empty()) return;
    std::ofstream(folder / "crash-log", std::ios::binary)
        .write(reinterpret_cast<const char*>(log.data()), static_cast<std::streamsize>(log.size()));
  }

  host::Machine& machine;
  const std::filesystem::path folder;
  std::optional<CsvRecorder> world;
  ValueChangeDump signals;
  const soc::MipiPanel* panel = nullptr;
  u32 pictures = 0;
};

Recorder::Recorder(host::Machine& machine, const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder);
  files_ = std::make_unique<OutputFiles>(machine, folder);
}
Recorder::~Recorder() = default;
void Recorder::finish(bool answers) { files_->finish(answers); }
