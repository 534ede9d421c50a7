#include "soc/hub/ranging_radio.h"

#include <algorithm>
#include <stdexcept>

#include "common/bytes.h"
#include "common/reader.h"

namespace soc {
namespace {
constexpr Time kMeasurementInterval = 100 * kMillisecond;  // time between the measurements of a session
constexpr Time kReactionTime = 150 * kMicrosecond, kFrameGap = 5 * kMicrosecond, kTimeout = kMillisecond;
constexpr u32 kHostWakePin = 117, kTimeSyncPin = 80;
constexpr u64 kInitialTicks = 1'000'000;  // the radio's clock at time 0; it was switched on before the hub
constexpr u16 kRefusedStatus = 5;         // a general error status

// Values of the status register while the firmware is loaded
enum Status : u32 {
  kReady = 0x001,
  kAwaitsData = 0x009,
  kDataReceived = 0x011,
  kSignatureVerified = 0x021,
  kFirmwareChecked = 0x025,
  kStarted = 0x082,
  kAwaitsLastData = 0x182,
  kRunning = 0x202,
  kResetDone = 0x005,
};

struct SessionCommand {
  RadioSessionType session_type;
  u32 start;  // offset of the start time in the command that starts a session
  u32 peer;   // offset of the peer's address in the command; 0 if the model reads no address
};
const std::map<u32, SessionCommand> kSessionCommands = {
    {kEnablePeerToPeerRanging, {kPeerToPeerSession, 26, 40}},
    {kEnablePointToShareRanging, {kSharedSession, 26, 40}},
    {kEnableKeyBasedRanging, {kKeyBasedSession, 40, 0}},
    {kEnableGeneralizedRanging, {kGeneralizedSession, 56, 76}},
    {kEnableGeneralizedNDRanging, {kGeneralizedNDSession, 56, 76}},
    {kEnableFiraRanging, {kFiraSession, 62, 0}},
};

// Returns the minimum size of a command. Shorter commands are refused.
u64 min_command_size(u32 id) {
  if (const auto kind = kSessionCommands.find(id); kind != kSessionCommands.end())
    return kind->second.start + sizeof(u64);
  if (id == kDisableRanging) return sizeof(DisableRangingCommand);
  return id == kRadioSleep ? sizeof(u32) + 1 : 0;
}
}  // namespace

RangingRadio::RangingRadio(ChipInterface& chip, Pins& pins)
    : chip_(chip),
      pins_(pins),
      commands_(*this, &RangingRadio::exchange_command, &RangingRadio::finish_command),
      frames_(*this, &RangingRadio::exchange_frame, &RangingRadio::end_frame),
      data_(*this, &RangingRadio::exchange_data),
      wake_(chip,
            [this] {
              wake_.set(kTimeout);
              has_announced_status_ = true;
              pulse();
            }),
      next_frame_(chip, [this] { request_frame_transfer(); }) {
  pins.names[kHostWakePin] = "radio_wake";
  pins.names[kTimeSyncPin] = "radio_time_sync";
  pins.output(kTimeSyncPin) = [this](bool level) {
    if (level) send_time_sync();
  };
}

u64 RangingRadio::ticks() const {
  return kInitialTicks + static_cast<u64>(static_cast<double>(chip_.now()) * speed());
}
double RangingRadio::speed() const { return kRadioTicksPerMicrosecond * (1 + drift / 1e6) / kMicrosecond; }

void RangingRadio::power_on() {
  if (!status_) return set_status(kReady);
  if (status_ != kResetDone) reset();
}

void RangingRadio::reset() {
  sessions_.clear();
  ending_.clear();
  unfinished_.clear();
  segment_size_ = 0;  // the rest of a firmware segment has no effect
  may_sleep = true;
  to_send_.clear();
  next_frame_.cancel();
  sent_ = 0;
  ++restarts_;
  set_status(kResetDone);
}

void RangingRadio::set_status(u32 status) {
  status_ = status;
  has_announced_status_ = false;
  wake_.set(kReactionTime);
}
void RangingRadio::pulse() {
  pins_.drive(kHostWakePin, true);
  pins_.drive(kHostWakePin, false);
}

// Transfers a word on the command link, which is used for register accesses and packets.
u32 RangingRadio::exchange_command(u32 word) {
  words_.push_back(word);
  const RadioAccessHeader header = Reader(bytes_of(words_[0])).read<RadioAccessHeader>();
  if (words_.size() == 1 || header.access != RadioAccess::read) return 0;
  const u16 index = static_cast<u16>(header.index + words_.size() - 2);
  return index == kStatusRegister ? status_ : registers_[index];
}

void RangingRadio::finish_command() {
  const RadioAccessHeader header = Reader(bytes_of(words_.at(0))).read<RadioAccessHeader>();
  const bool has_read_status = header.access == RadioAccess::read && header.index == kStatusRegister;
  if (has_read_status && has_announced_status_) wake_.cancel();
  const std::span content = std::span(words_).subspan(1);
  if (header.access == RadioAccess::write) {
    for (u16 i = 0; i < content.size(); ++i) registers_[static_cast<u16>(header.index + i)] = content[i];
    if (header.index == kBootRegister) boot({content[0]});
  }
  if (header.access != RadioAccess::packet) return;
  KessaOSPacket packet;
  std::memcpy(static_cast<void*>(&packet), content.data(), std::min(content.size_bytes(), sizeof packet));
  chip_.schedule_after(kReactionTime, [this, packet, life = restarts_] {
    if (life == restarts_) receive_packet(packet);
  });
}

// Executes a boot command. Its parameter is the size of the firmware segment that follows. A command has no effect if
// the radio has not completed the previous step, for example because it has restarted.
void RangingRadio::boot(RadioBootCommand command) {
  const auto await = [&](u32 segment, u32 status) {
    segment_ = segment;
    segment_size_ = command.parameter;
    firmware[segment].clear();
    set_status(status);
  };
  switch (RadioBootCommandCode{+command.command}) {
    case RadioBootCommandCode::begin: return set_status(kReady | 1 << 6);
    case RadioBootCommandCode::first_firmware_segment: return await(0, kAwaitsData);
    case RadioBootCommandCode::second_firmware_segment:
      if (status_ == kDataReceived) await(1, kAwaitsData);
      return;
    case RadioBootCommandCode::start:
      if (status_ == kFirmwareChecked) set_status(kStarted);
      return;
    case RadioBootCommandCode::third_firmware_segment:
      if (status_ == kStarted) await(2, kAwaitsLastData);
      return;
  }
}

u32 RangingRadio::exchange_data(u32 word) {
  std::vector<u8>& received = firmware[segment_];
  for (int i = 0; i < 4; ++i) received.push_back(static_cast<u8>(word >> 8 * i));
  if (received.size() == segment_size_) {
    constexpr u32 kNext[] = {kDataReceived, kSignatureVerified, kRunning};
    set_status(kNext[segment_]);
    if (segment_ == 1)
      chip_.schedule_after(2 * kReactionTime, [this, life = restarts_] {
        if (life == restarts_) set_status(kFirmwareChecked);
      });
  }
  return 0;
}

// Raises the host-wake line to request the transfer of a frame. This is repeated until the hub has read the frame.
void RangingRadio::request_frame_transfer() {
  if (to_send_.empty()) return;
  next_frame_.set(kTimeout);
  pulse();
}
u32 RangingRadio::exchange_frame(u32 word) {
  words_.push_back(word);
  if (to_send_.empty()) return 0;
  RadioFrame frame{.packet = to_send_.front()};
  u32 answer;
  std::memcpy(&answer, bytes_of(frame).data() + sizeof answer * (words_.size() - 1), sizeof answer);
  return answer;
}
void RangingRadio::end_frame() {
  constexpr Time kDuration = sizeof(RadioFrame) * 8 * kMicrosecond / 12;
  if (!to_send_.empty()) to_send_.pop_front();
  next_frame_.set(kDuration + kFrameGap);
}

void RangingRadio::receive_packet(const KessaOSPacket& packet) {
  if (status_ != kRunning) return;
  if (packet.magic != KessaOSPacket::kMagic || packet.length > KessaOSPacket::kMaxSize ||
      packet.check != packet.checksum())
    throw std::runtime_error("the ranging radio gets a damaged packet");
  const Message part = packet.message();
  const RhuneRadioMessageHeader header{Reader(part).read<u32>()};
  if (header.is_first_fragment()) unfinished_.clear();
  const Message content = header.is_first_fragment() ? part : part.subspan(sizeof header);
  unfinished_.insert(unfinished_.end(), content.begin(), content.end());
  if (header.is_last_fragment()) return handle_message(unfinished_, packet.sequence);
  const Fault fault = this->fault ? this->fault(header.id) : Fault::none;
  const u16 status = fault == Fault::refused ? kRefusedStatus : u16{kRadioOk};
  const RadioTransportMessage answer{.header = 0x9000 | kFragmentAck, .status = status, .about = header.word};
  this->answer(fault, bytes_of(answer), packet.sequence);
}

void RangingRadio::handle_message(Message message, u16 sequence) {
  Reader reader(message);
  const u32 id = RhuneRadioMessageHeader{reader.read<u32>()}.id;
  if (id == kRadioSessionData) reader.read<u8>();  // this command has a byte before the session
  const Fault fault = this->fault ? this->fault(id) : Fault::none;
  const bool is_start = kSessionCommands.contains(id);
  u16 status = is_start ? refuses_with : u16{kRadioOk};
  if (fault == Fault::refused) status = id == kDisableRanging ? u16{kRadioBusy} : kRefusedStatus;
  if (message.size() < min_command_size(id)) status = kRefusedStatus;
  const u16 number = reader.read<u16>();
  if (is_start && ending_.contains(number)) status = kRadioBusy;
  const auto session = sessions_.find(number);
  if (id == kDisableRanging && session == sessions_.end()) status = kRefusedStatus;
  if (id == kRadioSleep && !status && !ending_.empty() && std::to_integer<bool>(message[sizeof(u32)]))
    status = kRadioBusy;
  const bool sets_subrate = id == kRadioSubrate && session != sessions_.end();
  const u8 subrate = reader.read<u8>();
  if (sets_subrate && session->second.next_subrate == subrate) status = kRadioSameSubrate;
  const struct [[gnu::packed]] {
    u32 header;
    u16 status, session;
    u8 more[8] = {};
  } answer{radio_message(kRadioResponse, id), status, number};
  this->answer(fault, bytes_of(answer), sequence);
  if (status) return;
  if (is_start) start(id, message);
  if (id == kDisableRanging) stop(answer.session);
  if (id == kRadioSleep) may_sleep = std::to_integer<bool>(message[sizeof answer.header]);
  if (id == kUpdateSharedSession) ++updates;
  if (sets_subrate) session->second.next_subrate = subrate;
}

void RangingRadio::answer(Fault fault, Message message, u16 sequence) {
  if (fault == Fault::lost) return;
  if (fault == Fault::corrupted) ++damages;
  if (fault != Fault::late) {
    send_packet(RadioPacketType::response, message, sequence);
    if (fault == Fault::duplicated) send_packet(RadioPacketType::response, message, sequence);
    return;
  }
  chip_.schedule_after(
      lateness, [this, late = std::vector(message.begin(), message.end()), sequence, life = restarts_] {
        if (life == restarts_) send_packet(RadioPacketType::response, late, sequence);
      });
}

void RangingRadio::start(u32 id, Message message) {
  constexpr u32 kRole = 6, kNumber = 12;
  const auto& [type, start, peer] = kSessionCommands.at(id);
  Reader reader(message);
  reader.read<u32>();
  const u16 session = reader.read<u16>();
  const u64 when = Reader(message.subspan(start)).read<u64>(), now = ticks();
  const u32 run = ++runs_;
  sessions_[session] = {.type = type,
                        .run = run,
                        .answers = message[kRole] == std::byte{1},
                        .peer = peer ? Reader(message.subspan(peer)).read<u64>() : 0,
                        .uwb_session = Reader(message.subspan(kNumber)).read<u32>()};
  chip_.schedule_after(when > now ? static_cast<Time>(static_cast<double>(when - now) / speed()) : 0,
                       [=, this] { measure(session, run); });
}

void RangingRadio::stop(u16 session) {
  const auto found = sessions_.find(session);
  if (found == sessions_.end()) return;
  if (completes_cycle && found->second.type == kKeyBasedSession)
    finish_block(session, found->second);
  else if (completes_cycle)
    send_measurement(session, found->second);
  sessions_.erase(found);
  ending_.insert(session);
  const auto finish = [this, session, life = restarts_] {
    if (life != restarts_) return;
    ending_.erase(session);
    const RangeCompleteEvent event{.session = session, .reason = kRadioCompleted};
    send_packet(RadioPacketType::event, bytes_of(event));
  };
  if (!end_delay) return finish();
  chip_.schedule_after(end_delay, finish);
}

void RangingRadio::end_sessions() {
  while (!sessions_.empty()) stop(sessions_.begin()->first);
}

void RangingRadio::write_log(std::string_view text) {
  constexpr u8 kEndpoint = 1;
  send_packet(RadioPacketType::event, std::as_bytes(std::span(text)), 0, kEndpoint);
}

void RangingRadio::measure(u16 session, u32 run) {
  const auto found = sessions_.find(session);
  if (found == sessions_.end() || found->second.run != run) return;
  Session& it = found->second;
  if (it.subrate != it.next_subrate) apply_next_subrate(session, it);
  chip_.schedule_after(kMeasurementInterval * (1 + it.subrate), [=, this] { measure(session, run); });
  if (it.type == kKeyBasedSession) return finish_block(session, it);
  if (it.type != kSharedSession || !it.answers) send_measurement(session, it);
  if (it.type == kSharedSession || it.type == kGeneralizedSession || it.type == kGeneralizedNDSession)
    finish_cycle(session, it);
}

void RangingRadio::send_measurement(u16 number, const Session& session) {
  const RangeResultEvent event{.session = number,
                               .session_type = session.type,
                               .time = ticks(),
                               .millimetres = static_cast<u32>(distance * 1000 + 0.5)};
  send_packet(RadioPacketType::event, bytes_of(event));
}

// Sends the event at the end of a ranging cycle. The responder's event also contains the peer's address.
void RangingRadio::finish_cycle(u16 number, const Session& session) {
  constexpr u16 kMilliseconds = kMeasurementInterval / kMillisecond;
  if (!session.answers) {
    const struct [[gnu::packed]] {
      u32 header = radio_message(kRadioEvent, kMSFComplete);
      u16 status = kRadioOk, session;
      u8 type, unused[10] = {};
      u16 interval = kMilliseconds;
    } event{.session = number, .type = session.type};
    return send_packet(RadioPacketType::event, bytes_of(event));
  }
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioEvent, kSSFComplete);
    u16 status = kRadioOk, session;
    u8 type;
    u64 time;
    u16 unused = 0;
    u64 peer;
    u16 interval = kMilliseconds;
    u8 more[9] = {};
  } event{.session = number, .type = session.type, .time = ticks(), .peer = session.peer};
  send_packet(RadioPacketType::event, bytes_of(event));
}

void RangingRadio::apply_next_subrate(u16 number, Session& session) {
  session.subrate = session.next_subrate;
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioEvent, kSubrateChanged);
    u16 status = kRadioOk, session;
    u8 unused[3] = {}, subrate;
  } event{.session = number, .subrate = session.subrate};
  send_packet(RadioPacketType::event, bytes_of(event));
}

void RangingRadio::finish_block(u16 number, Session& session) {
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioEvent, kInitiatorBlockComplete);
    u16 status, session;
    u8 type, unused[3] = {};
    u32 uwb_session;
    u64 time;
    u16 block;
    u8 more[44] = {};
    u8 successes, entries = 1;
    u8 is_invalid = 0, unused2 = 0;
    s16 metric = 7;
  } event{.status = successes ? kRadioOk : kRadioNoSignal,
          .session = number,
          .type = session.type,
          .uwb_session = session.uwb_session,
          .time = ticks(),
          .block = session.blocks++,
          .successes = successes};
  static_assert(sizeof event == 76);
  send_packet(RadioPacketType::event, bytes_of(event));
}

// Called when the hub raises the time-sync line, which connects hub and radio.
void RangingRadio::send_time_sync() {
  constexpr u8 kEndpoint = 3;
  const u64 event[] = {0, ticks()};
  if (status_ == kRunning) send_packet(RadioPacketType::event, bytes_of(event), 0, kEndpoint);
}

void RangingRadio::send_packet(RadioPacketType type, Message message, u16 answers, u8 endpoint) {
  if (is_silent) return;
  KessaOSPacket packet(endpoint, type, sent_++, message, answers);
  if (damages && damages--) damage(packet);
  to_send_.push_back(packet);
  if (!next_frame_.is_set()) next_frame_.set(kFrameGap);
}

}  // namespace soc
