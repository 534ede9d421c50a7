// Commands whose data and answer are too long for the rings: their sender names places in its memory for them.
#pragma once
#include <optional>

#include "common/bytes.h"
#include "common/io_status.h"
#include "common/link/packet.h"
#include "kernel/memory/mc.h"
#include "kit/endpoints/packet_types.h"
#include "kit/objects/object.h"

class OutOfLineBuffers : public ZLKObject {
 public:
  ~OutOfLineBuffers() override;

  // Takes the places out of a command's payload, and what is left of it. Null: they cannot be used.
  static Ref<OutOfLineBuffers> map(std::span<const std::byte>& payload);

  std::span<const std::byte> input() const { return {input_.bytes, places_.input_size}; }
  bool has_input() const { return places_.input_size; }
  bool has_output() const { return places_.output_size; }
  u32 output_size() const { return places_.output_size; }
  OutOfLinePlaces write_output(std::span<const std::byte> data);  // once; what is to be told of it

 private:
  struct Mapping {
    bool open(u64 address, u32 size);
    void close();
    std::byte* bytes = nullptr;
    KSQ_mc_cookie cookie = nullptr;
  };
  OutOfLinePlaces places_;
  Mapping input_, output_;
};
