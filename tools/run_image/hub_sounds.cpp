#include "tools/run_image/hub_sounds.h"

#include <algorithm>
#include <iostream>

#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/text.h"
#include "hub/audio/exposure/protocol.h"
#include "tools/run_image/curve.h"

namespace {
using host::print;
using Samples = std::vector<s16>;

constexpr double kRate = 16'000;  // sample rate of the microphone, in Hz

Samples samples_of(const host::HubAudio& audio) {
  Samples samples;
  for (const host::RecordedSound& sound : audio.sounds)
    samples.insert(samples.end(), sound.samples.begin(), sound.samples.end());
  return samples;
}

// Calculates the frequency from the number of zero crossings.
double frequency_of(const Samples& samples) {
  u32 crossings = 0;
  for (u64 i = 1; i < samples.size(); ++i) crossings += samples[i - 1] < 0 && samples[i] >= 0;
  return samples.empty() ? 0 : kRate * crossings / static_cast<double>(samples.size());
}

}  // namespace

void play_and_show_sounds(host::HubMachine& machine) {
  constexpr u32 kPeriod = 1000, kDuration = 500, kLines = 24, kLinesPerPeriod = 16;
  const double tone = machine.board.options.tone;
  std::cout << print("\nits microphone hears %.0f Hz, louder and louder:\n", tone);
  host::HubAudio audio(machine.driver);
  host::HubService& exposure = machine.driver.service("bev-envsense");
  ignore(
      exposure.set(kExposureConfiguration, ExposureConfiguration{.period = kPeriod, .duration = kDuration}));
  ignore(audio.power('lpai', 'runn'));
  exposure.command(kStartMeasuring);
  host::TableRows rows{{"seconds", "loudness", "frequency (Hz)", "level (dBA)", ""}};
  Samples heard;
  for (double loudness = 0.001; loudness < 1; loudness *= 5) {
    machine.board.microphone.sound = soc::tone(tone, loudness);
    audio.sounds.clear();
    exposure.reports.clear();
    machine.session.run_until([&] { return !exposure.reports.empty(); }, 3 * soc::kSecond);
    if (exposure.reports.empty()) break;
    heard = samples_of(audio);
    const auto event = Reader(exposure.reports.back().data).read<ExposureEvent>();
    rows.push_back({host::seconds(machine.chip.now()), print("%.3f", loudness),
                    print("%.0f", frequency_of(heard)), print("%.1f", event.level),
                    event.type == 1 ? "too loud: the host is woken" : ""});
  }
  exposure.command(kStopMeasuring);
  ignore(audio.power('lpai', 'idle'));
  std::cout << host::table(rows) << "the end of it, as the host has received it:\n";
  const u32 samples_per_line = std::max(static_cast<u32>(kRate / tone / kLinesPerPeriod), 1u);
  draw_curve(std::span(heard).last(std::min<u64>(heard.size(), kLines * samples_per_line)), samples_per_line);
}

// Plays taps of increasing strength and shows the motor's movement.
void show_haptic_taps(host::HubMachine& machine) {
  constexpr u32 kShort = 0, kLong = 1, kHalfMillisecond = 24;
  ignore(machine.controller.connect());  // the hub switches the amplifier on through this controller
  machine.session.run_for(20 * soc::kMillisecond);
  host::HubHaptics haptics(machine.driver);
  ignore(haptics.load_firmware(host::audio_processor_firmware()));
  ignore(haptics.load_waveform(kShort, host::tap_waveform(150, 2)));
  ignore(haptics.load_waveform(kLong, host::tap_waveform(150, 8)));
  ignore(haptics.power('pwrd'));
  host::TableRows rows{{"asked at", "waveform", "frames", "felt from", "to", "strength"}};
  auto& frames = machine.board.audio_processor.played;
  for (const auto& [waveform, gain] : {std::pair(kLong, 0.5), {kShort, 0.25}, {kShort, 1.0}}) {
    const soc::Time asked = machine.chip.now();
    machine.board.motor.pulses.clear();
    frames.clear();
    ignore(haptics.tap(waveform, gain));
    machine.session.run_for(150 * soc::kMillisecond);
    for (const auto& [start, end, strength] : machine.board.motor.pulses)
      rows.push_back({host::seconds(asked), print("%u", waveform), print("%zu", frames.size()),
                      host::seconds(start), host::seconds(end), print("%.2f", strength)});
  }
  ignore(haptics.power('idle'));
  std::cout << "\nits wearer is tapped:\n"
            << host::table(rows) << "what went to the amplifier for the last one, in half milliseconds:\n";
  Samples samples;
  for (const auto& [speaker, motor] : frames) samples.push_back(motor);
  draw_curve(samples, kHalfMillisecond);
}
