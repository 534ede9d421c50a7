// Plays a second of sound through an audio interface while a UART receives text. Then counts the core's instructions.
#include <algorithm>
#include <cmath>
#include <iostream>
#include <numbers>

#include "host/dmashim/machine.h"
#include "host/text.h"
#include "tools/run_image/curve.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;
using Bytes = std::vector<u8>;

constexpr u32 kAudioOutputEndpoint = 40, kFastOutputEndpoint = 42, kUartInputEndpoint = 61;
constexpr u32 kUartShim = 1, kAudioShim = 2;
// The size of an audio frame in bytes, and the numbers of audio frames and UART characters in one second.
constexpr u32 kFrameSize = 4, kFramesPerSecond = 48'000, kCharactersPerSecond = 11'520;

// Data that is transferred to or from a device in ten buffers.
class Stream {
 public:
  Stream(host::ShimMachine& machine, u32 endpoint, u32 size)
      : memory(machine.session.memory.allocate(size)),
        size_(size),
        stream_(machine.driver.endpoint(endpoint)) {
    stream_.configure({.address = 0, .size = 256, .trigger = 64, .limit = 128, .reserved = 0});
  }

  void start() {
    const u32 part = size_ / kBuffers;
    for (u32 i = 0; i < kBuffers; ++i)
      tags_.push_back(stream_.enqueue({{{memory.address + i * part, part}}}));
  }
  void wait() {
    for (const u32 tag : tags_) completions_.push_back(stream_.wait(tag, 2 * soc::kSecond));
  }

  void print_result(const Bytes& passed, u64 lost) const {
    if (lost || passed.size() < size_ ||
        !std::ranges::equal(std::as_bytes(std::span(passed)).first(size_), memory.bytes.first(size_)))
      throw std::runtime_error(
          print("%zu of %u bytes arrived, %lu were lost, and the others may differ from those that were sent",
                passed.size(), size_, lost));
    std::cout << print("  %u bytes arrived, equal to what was sent\n  seconds until each buffer was done:",
                       size_);
    for (const auto& [bytes, times] : completions_)
      std::cout << print(" %.3f",
                         static_cast<double>(times.completed - completions_[0].times.enqueued) / 24e6);
    std::cout << '\n';
  }

  const host::Buffer memory;

 private:
  static constexpr u32 kBuffers = 10;

  const u32 size_;
  host::ShimStream& stream_;
  std::vector<u32> tags_;
  std::vector<host::ShimCompletion> completions_;
};

void write_tone(const host::Buffer& sound) {
  for (u32 i = 0; i < kFramesPerSecond; ++i) {
    const double phase = 2 * std::numbers::pi * 440 * i / kFramesPerSecond;
    const s16 value = static_cast<s16>(std::lround(20'000 * std::sin(phase)));
    sound.at<s16>(i * kFrameSize) = value;  // left channel
    sound.at<s16>(i * kFrameSize + 2) = value;
  }
}

// Draws a little more than one period of the left channel.
void draw_waveform(const Bytes& sound) {
  std::array<s16, 120> samples;
  for (u32 i = 0; i < samples.size(); ++i)
    samples[i] = static_cast<s16>(sound[i * kFrameSize] | sound[i * kFrameSize + 1] << 8);
  draw_curve(samples, 8);
}

void play_and_record(host::ShimMachine& machine) {
  soc::Peripheral speaker{.unit = kFrameSize, .rate = kFramesPerSecond},
      writer{.unit = 1, .rate = kCharactersPerSecond};
  Bytes written;
  writer.next_unit = [&written](std::span<u8> character) {
    constexpr std::string_view kText = "The quick brown fox jumps over the lazy dog.\n";
    character[0] = static_cast<u8>(kText[written.size() % kText.size()]);
    written.push_back(character[0]);
    return true;
  };
  Stream sound(machine, kAudioOutputEndpoint, kFramesPerSecond * kFrameSize),
      text(machine, kUartInputEndpoint, kCharactersPerSecond);
  write_tone(sound.memory);
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, speaker);
  machine.board.shims[kUartShim].connect(soc::Shim::receive, 0, writer);

  const soc::Core& core = machine.chip.core;
  const soc::Time start = core.now(), busy = core.busy();
  sound.start();
  text.start();
  sound.wait();
  text.wait();
  const double share =
      100.0 * static_cast<double>(core.busy() - busy) / static_cast<double>(core.now() - start);

  std::cout << "a tone goes out through the audio interface:\n";
  draw_waveform(speaker.transmitted);
  sound.print_result(speaker.transmitted, speaker.gaps);
  std::cout << "meanwhile text comes in through the UART:\n    "
            << host::text_of(text.memory.bytes.first(45));
  text.print_result(written, writer.lost);
  std::cout << print("the core was busy for %.2f %% of the time\n", share);
  machine.board.shims[kAudioShim].disconnect(soc::Shim::transmit, 0);
  machine.board.shims[kUartShim].disconnect(soc::Shim::receive, 0);
}

// Uses a device that accepts all data at once, so that only the core's own work is counted.
void count_instructions(host::ShimMachine& machine) {
  soc::Peripheral sink{.unit = 4, .rate = 100'000'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 1, sink);
  auto& stream = machine.driver.endpoint(kFastOutputEndpoint);
  stream.configure({.address = 0, .size = 8192, .trigger = 2048, .limit = 8192, .reserved = 0});
  const host::Buffer memory = machine.session.memory.allocate(1 << 20);
  const auto count = [&](u32 size) {
    const soc::Time before = machine.chip.core.busy();
    stream.wait(stream.enqueue({{{memory.address, size}}}));
    return static_cast<double>(machine.chip.core.busy() - before);
  };
  count(4);
  const double small = count(4), large = count(1 << 20);
  std::cout << print(
      "instructions, where an access to a device counts as one:\n"
      "  %.0f for a buffer of 4 bytes, from request to completion\n"
      "  %.2f for each byte of a large buffer\n",
      small, (large - small) / (1 << 20));
  machine.board.shims[kAudioShim].disconnect(soc::Shim::transmit, 1);
}

void show_streams(host::ShimMachine& machine) {
  machine.driver.set_up(host::ShimDriver::create_configuration({{kUart, 1}, {kMca, 2}}));
  play_and_record(machine);
  count_instructions(machine);
}
const Demonstration demonstration({"dmashimfw"}, {scene<show_streams>("streams")});
}  // namespace
