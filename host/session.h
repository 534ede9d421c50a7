// An image on a chip with its host: loads it, starts it and holds the host's part of every conversation with the
// kernel.
//
//   soc::Chip chip;
//   host::Session session("minimal", chip);
//   session.boot();
//   session.syslog.lines ...
//   session.management.request_power(KSQ_POWER_SLEEP_UNREACHABLE);
//   session.run_until([&] { return session.management.power() == KSQ_POWER_SLEEP_UNREACHABLE; });
//
// An image that greets its host in another way gets a driver for that, and `is_up` asks it:
//
//   Scratchpad greeting(session);
//   session.is_up = [&] { return greeting.is_over(); };
#pragma once
#include "host/crashlog_endpoint.h"
#include "host/describe.h"
#include "host/image/image.h"
#include "host/ioreport.h"
#include "host/kdebug.h"
#include "host/management.h"
#include "host/statement.h"
#include "host/syslog.h"
#include "soc/chip.h"

namespace host {

// What running an image throws when it has stopped for good.
class ImageStopped : public std::runtime_error {
 public:
  ImageStopped(u32 code, const std::string& description) : std::runtime_error(description), code(code) {}
  const u32 code;  // KSQ_stop_code, or 0 if the core spins without one
};

class Session {
 public:
  Session(std::string_view image, soc::Chip& chip, u64 address = soc::map::kRam);
  Session(const Session&) = delete;
  ~Session();

  Image image;  // its patch records may be changed until the start
  soc::Chip& chip;
  SharedMemory memory;
  Mailbox mailbox;

  Management management;
  CrashLogs crash_logs;
  Syslog syslog;
  Kdebug kdebug;
  IoReports io_reports;

  std::function<bool()> is_up = [this] { return management.is_up(); };
  Languages languages = kKernelLanguages;  // drivers add those of an application's endpoints

  // What is said in packets and calls, for whoever writes it down.
  std::function<void(const Statement&)> on_statement;

  void start();                                  // also again, with a fresh image
  void boot(soc::Time patience = soc::kSecond);  // starts it and runs until it is up, or throws what keeps it

  // Whether it ended because of `done`.
  bool run_until(const std::function<bool()>& done, soc::Time patience = soc::kSecond);
  void run_for(soc::Time duration) { run_until({}, duration); }
  u64 next(u32 endpoint, soc::Time patience = soc::kSecond);  // the next word of an application's endpoint

  // Ask for them and wait until they are there. No log, or false: the image does not answer.
  const CrashLog* request_crash_log();
  [[nodiscard]] bool refresh_reports();

  // A variable of the image by its symbol; no bytes if there is none.
  Buffer variable(std::string_view symbol, u64 size) const;

  // For images that are to stop: their stop code, or nothing if it is still alive after that time.
  std::optional<u32> run_until_stopped(soc::Time patience = soc::kSecond);

  u32 stop_code() const;              // 0 while it is alive
  std::string describe_stop() const;  // with the crash log
  // The last crash log as it lies in memory, whether the image could still tell of it or not; empty if there is none.
  std::span<const std::byte> written_crash_log() const;

 private:
  void fill_patches();
  bool is_lost() const;
  std::string describe_spin() const;  // empty if it does not
  std::string describe_log() const;

  u64 address_;
  Buffer stop_code_;
};

}  // namespace host
