// Loads the radio's firmware in three segments. The radio requests each segment through its status register, and raises
// the host-wake line whenever the status changes.
#include "hub/ranging/link/service.h"
#include "hub/ranging/log.h"

IoStatus RhuneService::readRegister(u16 index, u32& value) {
  return client_.read(index, writable_bytes_of(value));
}
IoStatus RhuneService::writeRegister(u16 index, u32 value) { return client_.write(index, bytes_of(value)); }

IoStatus RhuneService::readStatus(RadioStatusWord& status) {
  const IoStatus answer = readRegister(kStatusRegister, status.word);
  status.word &= 0xFFFF;
  return answer;
}

void RhuneService::send_boot_command(RadioBootCommandCode command, u32 parameter) {
  RadioBootCommand word;
  word.command = static_cast<u32>(command);
  word.parameter = parameter;
  if (const IoStatus status = writeRegister(kBootRegister, word.word); status != IoStatus::ok)
    ignore(HMX_failure(status));
}

void RhuneService::_handleHostWakeInterruptEvent() {
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok)
    return RHUNE_ERROR("%s: failed to read rhune status register (%d)\n", __func__, static_cast<int>(answer));
  HMX_log(kLogDebug, "[host wake irq] (0x%x) st:%d,drd:%d,crd:%d,mrx:%d,pok:%d, ap(drd:%d,crd:%d,appok:%d)",
          status.word, +status.stage, +status.wants_data, +status.checked, +status.has_received,
          +status.is_proven, +status.application_wants_data, +status.application_checked,
          +status.application_works);
  _fsmHandleEvent(WakeReason::host_wake, status);
}

void RhuneService::_handleInternalFSMTransition() {
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok)
    return RHUNE_ERROR("%s: failed to read rhune status register (%d)\n", __func__, static_cast<int>(answer));
  _fsmHandleEvent(WakeReason::internal, status);
}

void RhuneService::_fsmHandleEvent(WakeReason cause, RadioStatusWord status) {
  if (cause == WakeReason::host_wake && status.reports_reset()) {
    HMX_log(kLogDebug, "detected rhune reset: %x", status.word);
    return handleReset();
  }
  if (status.has_nonce && !std::exchange(has_reported_nonce_, true)) {
    HMX_log(kLogDebug, "nonce has been generated");
    publish(kRadioNonce, 0, bytes_of(u8{1}));
  }
  HMX_log(kLogDebug, "[%s]rhune current state: %d", __func__, static_cast<int>(state_));
  const auto advance_if = [&](bool is_time) {
    if (is_time) _fsmEnterState(State(static_cast<u8>(state_) + 1), status);
  };
  const bool is_signalled = cause == WakeReason::host_wake;
  switch (state_) {
    case State::off: return advance_if(is_signalled && status.stage == 0);
    case State::waiting_for_radio: return advance_if(is_signalled && status.stage == 1);
    case State::waiting_for_firmware: return advance_if(cause == WakeReason::firmware_available);
    case State::first_firmware_segment:
      if (status.wants_data) send_segment(0);
      return advance_if(status.wants_data);
    case State::first_firmware_segment_sent: return advance_if(status.has_received);
    case State::first_firmware_segment_accepted: return advance_if(true);
    case State::second_firmware_segment:
      if (status.wants_data) send_segment(1);
      return advance_if(status.wants_data);
    case State::second_firmware_segment_sent: return advance_if(status.is_proven);
    case State::second_firmware_segment_verified: return advance_if(status.checked);
    case State::starting_firmware:
      return advance_if(is_signalled && status.stage == 2 && status.application_checked);
    case State::third_firmware_segment:
      if (status.application_wants_data) send_segment(2);
      return advance_if(status.application_wants_data);
    case State::third_firmware_segment_sent: return advance_if(status.application_works);
    case State::running: return;
  }
}

void RhuneService::_fsmEnterState(State state, RadioStatusWord status) {
  state_ = state;
  HMX_log(kLogDebug, "[%s]rhune current state: %d", __func__, static_cast<int>(state));
  const auto& segments = firmware_.segments;
  switch (state) {
    case State::waiting_for_firmware:
      if (!status.has_received) publish_state(kRadioNeedsFirmware);
      return;
    case State::first_firmware_segment:
      return send_boot_command(RadioBootCommandCode::first_firmware_segment, segments[0].parameter);
    case State::first_firmware_segment_accepted:
    case State::second_firmware_segment_verified: return internal_.signal();
    case State::second_firmware_segment:
      return send_boot_command(RadioBootCommandCode::second_firmware_segment, segments[1].parameter);
    case State::starting_firmware: return send_boot_command(RadioBootCommandCode::start);
    case State::third_firmware_segment:
      publish_state(kRadioLoading);
      return send_boot_command(RadioBootCommandCode::third_firmware_segment, segments[2].parameter);
    case State::running: return start_packet_mode();
    default: return;
  }
}

void RhuneService::send_segment(u32 segment) {
  client_.downloadSegment(firmware_.segments[segment], chunk_done_);
}
void RhuneService::downloadChunkDone() { client_.programNextChunk(); }

// Starts the exchange of packets. From now on, a signal on the radio's wake line starts the transfer of a frame.
// Before, it announced a new status.
void RhuneService::start_packet_mode() {
  host_wake_.disable();
  client_.start_receiving(receive_);
  publish_state(kRadioRunning);
}

bool RhuneService::detectReset() {
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok)
    HMX_assert_fail(static_cast<u32>(answer));
  if (status.reports_reset()) HMX_log(kLogDebug, "detected rhune reset: %x", status.word);
  return status.reports_reset();
}

// Handles a restart of the radio, which has lost its firmware: the host has to load it again.
void RhuneService::handleReset() {
  HMX_log(kLogDebug, "rhune reset");
  host_wake_.disable();
  client_.stop_download();
  if (state_ == State::running) client_.stop_receiving();
  state_ = State::waiting_for_radio;
  counters_ = {};
  expected_ = 0;
  discard_commands();
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok)
    ignore(HMX_failure(answer));
  else if (status.stage > 1)  // unexpected: the radio still has firmware
    ignore(HMX_failure(IoStatus::error));
  else if (status.stage == 1) {
    state_ = State::waiting_for_firmware;
    publish_state(kRadioNeedsFirmware, kWakeHostFlags);
  }
  host_wake_.enable();
}

IoStatus RhuneService::load(Bytes data) {
  Reader reader(data);
  const auto firmware = reader.read<RadioFirmware>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  if (state_ != State::waiting_for_firmware) return HMX_failure(IoStatus::unsupported);
  constexpr auto is_in_words = [](u64 value) { return value && value % sizeof(u32) == 0; };
  for (const RadioSegment& segment : firmware.segments)
    if (!is_in_words(segment.address) || !is_in_words(segment.unit_size))
      return HMX_failure(IoStatus::bad_argument);
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok) return answer;
  firmware_ = firmware;
  HMX_log(kLogDebug, "download rhune firmware...");
  _fsmHandleEvent(WakeReason::firmware_available, status);
  return IoStatus::ok;
}

IoStatus RhuneService::handle_begin_boot() {
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok) return answer;
  if (status.stage != 1 || status.has_received || status.application_works)
    return HMX_failure(IoStatus::busy);
  has_reported_nonce_ = false;
  send_boot_command(RadioBootCommandCode::begin);
  return IoStatus::ok;
}
