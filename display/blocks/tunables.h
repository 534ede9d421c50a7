// Settings that depend on the panel alone. They come before all others, after the start and after every power-on.
#pragma once
#include <string_view>

#include "display/pipeline/register_stream.h"

namespace GXV {

class UPBlock_Tunables_v1 {
 public:
  static constexpr u32 kPanels = 7;

  explicit UPBlock_Tunables_v1(VelkoRegisterStream& stream) : stream_(stream) {}

  bool select(std::string_view panel);      // by the beginning of its name. False: not supported
  u32 panel() const { return panel_ + 1; }  // as the hardware's documents number them
  void write_tunables();

 private:
  VelkoRegisterStream& stream_;
  u32 panel_ = 0;
};

}  // namespace GXV
