// Commands whose data and answer are too long for the rings: their sender names places in its memory for them.
#pragma once
#include "common/bytes.h"
#include "common/link/packet.h"
#include "kit/endpoints/lent_memory.h"
#include "kit/endpoints/packet_types.h"

class OutOfLineBuffers : public ZLKObject {
 public:
  ~OutOfLineBuffers() override { close(); }

  // Takes the places out of a command's payload, and what is left of it. An endpoint that lends memory also provides
  // room for an answer that has no place.
  IoStatus map(std::span<const std::byte>& payload, PacketVersion version, LentMemory* lent);

  bool has_input() const { return places_.input_size; }
  std::span<const std::byte> input() const { return input_.bytes.first(places_.input_size); }
  bool has_output() const { return places_.output_size; }
  u32 output_size() const { return places_.output_size; }

  // Once, before the sender has its memory back: what it is to be told of the answer, if there is one.
  OutOfLineAnswer finish(std::span<const std::byte> answer, bool is_ok);
  void close();

 private:
  struct Mapping {
    bool open(u64 address, u32 size);
    void close();
    std::span<std::byte> bytes;
    KSQ_mc_cookie cookie = nullptr;
    Ref<LentBuffer> lent;
  };
  bool open_input();
  IoStatus open_output();

  LentMemory* lender_ = nullptr;
  OutOfLinePlaces places_;
  Mapping input_, output_;
};
