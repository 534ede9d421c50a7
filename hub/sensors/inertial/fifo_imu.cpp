#include "hub/sensors/inertial/fifo_imu.h"

#include "hub/framework/log.h"

// Functions that read and write settings of the chip.

IoStatus FifoImu::getProperty(u32 key, Writer& out, Client) {
  return key == kTimeBaseProperty ? time_base_.reply(out) : IoStatus::unsupported;
}

IoStatus FifoImu::setProperty(u32 key, Bytes data, Client) {
  if (key != kTimeBaseProperty) return IoStatus::unsupported;
  switch (time_base_.update(data, [this](const auto& values) { return accepts_time_base(values); })) {
    case TimeBase::Update::refused: return HMX_failure(IoStatus::bad_argument);
    case TimeBase::Update::unchanged: break;
    case TimeBase::Update::changed: on_time_base_changed();
  }
  return IoStatus::ok;
}
void FifoImu::on_time_base_changed() {
  accelerometer_.setScaleFactors(time_base_.values.a, time_base_.values.percentage);
  update_sample_intervals();
}

IoStatus FifoImu::set(u32 part, const ImuModel::Setting& setting, u32 value) {
  if (setting.codes.empty()) return IoStatus::unsupported;
  if (!canChangeOperatingMode(part, kChangeableSettings)) return HMX_failure(IoStatus::not_permitted);
  const u32 code = HMX_interval_table_ceil(setting.codes, value).code;
  return registers_.write(setting.number, (registers_[setting.number] & ~setting.mask) | code);
}

IoStatus FifoImu::get(const ImuModel::Setting& setting, u32& value) {
  if (setting.codes.empty()) return IoStatus::unsupported;
  u32 word = 0;
  const IoStatus status = readRegister(setting.number, writable_bytes_of(word).first(model_.register_size));
  if (status != IoStatus::ok) return HMX_failure(status);
  const ChipSetting* const found = HMX_interval_table_find(setting.codes, word & setting.mask);
  if (!found) return IoStatus::not_found;
  value = found->value;
  return IoStatus::ok;
}

IoStatus FifoImu::reply(const ImuModel::Setting& setting, Writer& out) {
  return write_values(out, setting.codes) ? IoStatus::ok : HMX_failure(IoStatus::bad_argument);
}

// Sets a part's range. If the chip does not have this range, it uses the next larger one. The range that it uses is
// stored, because the part's samples are scaled with it.
IoStatus FifoImu::setRange(u32 part, u32 range) {
  const ImuModel::Setting& setting = model_.parts[part].range;
  const IoStatus status = set(part, setting, range);
  if (status != IoStatus::ok) return status;
  const u32 selected = HMX_interval_table_ceil(setting.codes, range).value;
  const u32 previous = std::exchange(sensor(part).calibration_full_scale, selected);
  if (previous != selected) {
    auto& changes = range_changes_[part];
    std::shift_right(changes.begin(), changes.end(), 1);
    last_range_change_ = HMX_get_time();
    changes.front() = {last_range_change_, previous};
  }
  return status;
}

// Returns the range with which a part has measured at this time.
u32 FifoImu::range_at(u32 part, u64 time) {
  u32 range = sensor(part).calibration_full_scale;
  for (const RangeChange& change : range_changes_[part]) {
    if (time > change.time) break;
    range = change.previous;
  }
  return range;
}

// Converts the counts of samples that the chip has measured before a change of the range. `time` is that of the first
// entry.
void FifoImu::convert_to_new_ranges(std::span<Entry> entries, u64 time) {
  for (Entry& entry : entries) {
    for (u32 part = 0; part < kPartCount; ++part) {
      const s32 measured = static_cast<s32>(range_at(part, time));
      const s32 current = static_cast<s32>(sensor(part).calibration_full_scale);
      for (s32& axis : entry.samples[part].counts) axis = axis * measured / current;
    }
    time += step(entry);
  }
}

u32 FifoImu::scaleSample(u32 part, u32 counts) {
  return static_cast<u32>(u64{counts} * sensor(part).calibration_full_scale * 2 >> 16);
}

IoStatus FifoImu::readRegister(u32 number, std::span<std::byte> buffer) {
  return fifo_.read_registers(port_, number, buffer);
}
IoStatus FifoImu::writeRegister(u32 number, Bytes data) { return HMX_register_write(port_, number, data); }

void FifoImu::detach_sensor_parts() {
  accelerometer_.detach();
  gyroscope_.detach();
}

// Functions that control the chip's power.

// Called when the power of the chip is switched: `on` means that the chip is powered again, otherwise that its power is
// about to be switched off.
IoStatus FifoImu::setSuspended(bool on) {
  if (on) {
    has_lost_registers_ = true;
    port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  }
  for (u32 part = 0; part < kPartCount; ++part)
    if (const IoStatus status = sensor(part).suspend(!on); status != IoStatus::ok)
      ignore(HMX_failure(status));
  if (!on) port_.disable(HMXRegisterPort::kRegisterAccessChannel);
  return IoStatus::ok;
}

// Returns whether the chip has lost the content of its registers. This happens if its supply is interrupted, which the
// driver does not notice while both sensors are switched off.
bool FifoImu::has_lost_settings() {
  u32 watermark = 0;
  const IoStatus status =
      readRegister(model_.watermark, writable_bytes_of(watermark).first(model_.register_size));
  return status == IoStatus::ok && watermark != registers_[model_.watermark];
}

// Restores the chip's registers if the chip has lost them. Called when the accelerometer or the gyroscope is switched
// on, which share the registers. If restoring fails, the next call tries again.
IoStatus FifoImu::restoreRegisters(u32, bool on) {
  if (!on) return IoStatus::ok;
  if (!powered_) has_lost_registers_ |= has_lost_settings();
  if (!has_lost_registers_) return IoStatus::ok;
  IoStatus status = write_fixed_settings();
  if (status == IoStatus::ok) status = registers_.restore();
  has_lost_registers_ = status != IoStatus::ok;
  return status;
}

void FifoImu::set_power_bits(ImuPower& power, u32 parts) const {
  power.on = parts != 0;
  power.gyroscope = parts >> kGyroscope & 1;
}

IoStatus FifoImu::set_powered_parts(u32 parts) {
  ImuPower power{registers_[model_.power]};
  set_power_bits(power, parts);
  if (const IoStatus status = registers_.write(model_.power, power.word); status != IoStatus::ok)
    return status;
  if (parts) {
    if (powered_) return IoStatus::ok;
    fifo_.arm();
    // The FIFO may still contain old samples. Without a restart, the chip would then not signal the watermark again.
    return restart_fifo();
  }
  const IoStatus status = restart_fifo();
  fifo_.disarm();
  return status;
}

IoStatus FifoImu::switchPart(u32 part, bool on) {
  const u32 parts = on ? powered_ | 1u << part : powered_ & ~(1u << part);
  if (parts != powered_)
    if (const IoStatus status = set_powered_parts(parts); status != IoStatus::ok) return HMX_failure(status);
  notifies_batch_period_ = true;
  powered_ = parts;
  return IoStatus::ok;
}

IoStatus FifoImu::setPartEnabled(u32 part, bool on) {
  if (!canChangeOperatingMode(part, kChangeableRates)) return HMX_failure(IoStatus::not_permitted);
  if (const IoStatus status = switchPart(part, on); status != IoStatus::ok) return status;
  enabled_ = powered_;
  return on ? IoStatus::ok : configureRates(part, 0, 0, 0, 0);
}

IoStatus FifoImu::setDataInterrupt(u32 part, bool on) {
  constexpr u32 kInterrupts = 4;
  if (!model_.data_interrupt) return IoStatus::ok;
  interrupt_users_ = on ? interrupt_users_ | 1u << part : interrupt_users_ & ~(1u << part);
  const IoStatus status =
      registers_.write_if_changed(model_.data_interrupt, interrupt_users_ ? kInterrupts : 0);
  return status == IoStatus::ok ? status : HMX_failure(status);
}

// Functions that set the sample rates.

void FifoImu::update_sample_intervals() {
  const u32 clock = period();
  for (std::size_t code = 0; code < intervals_.size(); ++code)
    intervals_[code] =
        clock * time_base_.values.percentage / model_.rates[code < model_.rates.size() ? code : 0];
}

// Returns the factor by which the samples of a sensor with this interval are decimated; the chip supports only certain
// factors.
u32 FifoImu::divisor(u32 interval) const {
  if (!base_interval_) HMX_assert_fail(base_interval_);
  const u32 ratio = interval / base_interval_;
  return ratio < 2 ? 1 : HMX_interval_table_ceil(model_.divisors, ratio).value;
}

IoStatus FifoImu::apply_sample_rates(u32 code, u32 latency) {
  IoStatus status = write_sample_rates(code);
  if (status == IoStatus::ok) status = update_fifo_settings(latency);
  if (status != IoStatus::ok) return HMX_failure(status);
  notify_sensors();
  return IoStatus::ok;
}

IoStatus FifoImu::write_sample_rates(u32 code) {
  ImuPower power{registers_[model_.power]};
  ImuDecimation decimation{registers_[model_.decimation]};
  const auto code_of = [this](u32 divisor) {
    return static_cast<u16>(HMX_interval_table_ceil(model_.divisors, divisor).code);
  };
  const auto [acceleration, rotation] = divisors_;
  power.rate = static_cast<u16>(code);
  power.accelerometer_decimated = acceleration != 1;
  power.gyroscope_decimated = rotation != 1;
  if (acceleration != 1) decimation.accelerometer = code_of(acceleration);
  if (rotation != 1) decimation.gyroscope = code_of(rotation);
  const IoStatus status = registers_.write_if_changed(model_.decimation, decimation.word);
  return status == IoStatus::ok ? registers_.write_if_changed(model_.power, power.word) : status;
}

u32 FifoImu::fifo_divisor() const {
  const auto [acceleration, rotation] = divisors_;
  if (is_part_enabled(kAccelerometer) && is_part_enabled(kGyroscope)) return std::min(acceleration, rotation);
  if (is_part_enabled(kAccelerometer)) return acceleration;
  return is_part_enabled(kGyroscope) ? rotation : 1;
}

IoStatus FifoImu::update_fifo_settings(u32 latency) {
  const u32 before = std::exchange(fifo_divisor_, fifo_divisor());
  const IoStatus status = before == fifo_divisor_ ? IoStatus::ok : restart_fifo();
  fifo_.request_watermark(latency / fifo_entry_interval());
  u32 max_latency = ~0u;
  for_each_enabled_part([&](const InertialSensor& sensor, u32) {
    max_latency = std::min(max_latency, sensor.rates.max_latency);
  });
  notifies_batch_period_ |= fifo_.set_entries_per_wakeup(max_latency / fifo_entry_interval());
  notifies_batch_period_ |= fifo_.set_entry_interval(fifo_divisor_ * base_interval_);
  return status;
}

void FifoImu::notify_sensors() {
  for_each_enabled_part([this](InertialSensor& sensor, u32 part) {
    notify_clients_of_sample_intervals(sensor, divisors_[part]);
  });
  if (std::exchange(notifies_batch_period_, false)) notify_batch_period();
}

void FifoImu::notify_batch_period() {
  for_each_enabled_part([this](InertialSensor& sensor, u32) {
    sensor.setBatchPeriod(fifo_.watermark() * fifo_entry_interval());
    sensor.announceBatchPeriod(fifo_.entries_per_wakeup() * fifo_entry_interval());
  });
}

IoStatus FifoImu::getInterval(u32 part, u32& interval) {
  u32 word = 0;
  interval = 0;
  const IoStatus status = readRegister(model_.power, writable_bytes_of(word).first(model_.register_size));
  if (status != IoStatus::ok) return HMX_failure(status);
  const ImuPower power{static_cast<u16>(word)};
  const ChipSetting* const found = HMX_interval_table_find(model_.intervals, power.rate);
  if (!found) return IoStatus::not_found;
  if (sensor(part).rates.requested) interval = found->value;
  return IoStatus::ok;
}

IoStatus FifoImu::readChipState(u32 part, Writer& out) { return HMX_reply_u32(out, sensor(part).state()); }

// Functions that process the frames of the FIFO.

void FifoImu::attach_fifo(RunLoop& run_loop, std::span<std::byte> program, std::span<std::byte> results) {
  fifo_.attach<&FifoImu::drainFifo, &FifoImu::recover_silent_chip>(this, run_loop, port_, program, results);
  for (u32 part = 0; part < kPartCount; ++part) sensor(part).set_interval_table(model_.intervals);
}

IoStatus FifoImu::stop_fifo() { return registers_.write(model_.watermark, fifo_.watermark()); }
IoStatus FifoImu::start_fifo() {
  return registers_.write(model_.watermark, fifo_.watermark() | kFifoEnableBit);
}

// If the chip has lost its registers, restores all of them. Otherwise, has_lost_settings() could no longer detect the
// loss, because this function writes the register that it checks.
IoStatus FifoImu::restart_fifo() {
  has_lost_registers_ |= has_lost_settings();
  IoStatus status = has_lost_registers_ ? restoreRegisters(kAccelerometer, true) : IoStatus::ok;
  if (status == IoStatus::ok) status = stop_fifo();
  return status == IoStatus::ok ? start_fifo() : status;
}

// Starts the FIFO after the sequencer was armed, which would otherwise miss the edge of the chip's pin if a sample
// arrived in between.
void FifoImu::restart_fifo_reading() {
  IoStatus status = stop_fifo();
  fifo_.arm();
  if (status == IoStatus::ok) status = start_fifo();
  if (status != IoStatus::ok) ignore(HMX_failure(status));
  notify_batch_period();
}

bool FifoImu::apply_watermark() {
  const bool is_new = fifo_.apply_pending_watermark();
  if (is_new) restart_fifo_reading();
  return is_new;
}

// Called when the chip has not sent any frames for too long. The content of its registers is then unknown.
void FifoImu::recover_silent_chip() {
  drain();
  has_lost_registers_ = true;
  if (const IoStatus status = restoreRegisters(kAccelerometer, true); status != IoStatus::ok)
    return ignore(HMX_failure(status));
  fifo_.apply_pending_watermark();
  restart_fifo_reading();
}

bool FifoImu::drainFifo() {
  if (fifo_.has_woken_core())
    sensor(gyroscope_.rates.max_latency < accelerometer_.rates.max_latency).controller->count_wakeup();
  if (const DrainedBatch drained = drain(); drained.first_frame) notify_sample_time(drained);
  // A new watermark restarts the chip's FIFO, which discards the samples in it.
  return !fifo_.has_frame_since_request() || !apply_watermark();
}
void FifoImu::notify_sample_time(const DrainedBatch& drained) {
  for_each_enabled_part([&](InertialSensor& sensor, u32) { sensor.notifySampleTime(drained.next); });
}

FifoImu::Entry FifoImu::read_entry(u32 index) const {
  const Bytes bytes = fifo_.entry(index);
  return is_all_ones(bytes) ? Entry{.is_padding = true} : decode(bytes);
}

// Returns the entries of all waiting frames. The time of a frame is that of its last entry.
FifoImu::DrainedBatch FifoImu::drain() {
  // `kCount` is the temperature of one count in degrees, with 16 fractional bits: 512 counts are a degree.
  constexpr s32 kRoomTemperature = 25 << 16, kCount = 1 << 7;
  DrainedBatch drained;
  const u32 count = fifo_.watermark();
  static constinit std::array<Entry, FifoReader::kMaxEntries> entries{};  // too large for the stack
  for (u64 frame_time; fifo_.pop_frame(frame_time);) {
    u64 time = frame_time;
    for (u32 i = 0; i < count; ++i) {
      entries[i] = read_entry(i);
      if (i + 1 < count) time -= step(entries[i]);
    }
    if (time <= last_range_change_) convert_to_new_ranges(std::span(entries).first(count), time);
    for (u32 i = 0; i < count; ++i) {
      const Entry& entry = entries[i];
      if (!entry.is_padding) {
        if (entry.has_temperature)
          temperature_ = static_cast<u32>(kRoomTemperature + entry.temperature * kCount);
        deliver_entry(entry, time, i + 1 == count);
      }
      time += step(entry);
    }
    if (!drained.first_frame) drained.first_frame = frame_time;
    drained.next = time;
  }
  return drained;
}
