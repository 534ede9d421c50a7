// A buffer for frames of the link to the baseband: for a frame that is built and sent, or for received frames.
#pragma once
#include <array>
#include <span>

#include "hub/framework/services/command.h"
#include "hub/links/baseband/protocol.h"

class UartBasebandPacket {
 public:
  enum class ParseResult : u32 { invalid = 0, complete = 1, incomplete = 2 };
  struct Completion {
    void (*function)(void* context, IoStatus status, UartBasebandPacket& packet) = nullptr;
    void* context = nullptr;
  };

  constexpr explicit UartBasebandPacket(std::span<std::byte> storage) : buffer_(storage) {}
  UartBasebandPacket(const UartBasebandPacket&) = delete;

  // A thread that has claimed the packet builds and sends it, or collects received frames in it. complete() releases
  // the packet.
  [[nodiscard]] bool claim() { return !__atomic_exchange_n(&is_busy_, true, __ATOMIC_ACQUIRE); }
  void complete(IoStatus status);

  void init(u8 type, bool allows_early_sleep);
  void append(Bytes data);
  bool fits_in_frame() const { return payload_size_ + kFrameOverhead <= buffer_.size(); }
  void seal(u8 sequence);  // completes the frame; nothing can be appended afterwards
  void buildLinkCommand(BasebandCommand command, Bytes prefix, Completion completion);

  // Received bytes are written to free_space() and reported with received(). A frame stays in the buffer until it is
  // consumed; then the following data is parsed.
  std::span<std::byte> free_space() const { return buffer_.subspan(size_); }
  void received(u64 size) { size_ += size; }
  void clear() {
    discard_frame();
    size_ = 0;
  }
  ParseResult parse();
  void markInvalid() { state_ = State::invalid; }
  void consume();

  u8 type() const { return type_; }
  bool allows_early_sleep() const { return is_flagged_; }
  u8 sequence() const { return sequence_; }
  Bytes payload() const { return buffer_.subspan(sizeof(BasebandFrameHeader), payload_size_); }
  Bytes frame() const { return buffer_.first(size_); }
  BasebandCommand linkCommandResult() const;

  Completion completion;
  UartBasebandPacket* next = nullptr;  // next packet in the link's queue

 private:
  static constexpr u64 kFrameOverhead = sizeof(BasebandFrameHeader) + BasebandFrameHeader::kCrcSize;
  enum class State { searching_for_sync, collecting, complete, invalid };

  BasebandFrameHeader header() const;
  bool find_sync();
  void check_frame(const BasebandFrameHeader& header);
  u16 compute_crc(u64 frame_size) const;
  void discard_frame();

  const std::span<std::byte> buffer_;
  bool is_busy_ = false;
  u8 type_ = 0, sequence_ = 0;
  bool is_flagged_ = false;
  u64 payload_size_ = 0;
  u64 size_ = 0;  // size of the frame; during reception, of all data in the buffer
  State state_ = State::searching_for_sync;
};

template <u64 capacity>
struct PacketStorage {
  std::array<std::byte, capacity> storage_{};
};
template <u64 capacity>
class StoredPacket : PacketStorage<capacity>, public UartBasebandPacket {
 public:
  constexpr StoredPacket() : UartBasebandPacket(this->storage_) {}
};
