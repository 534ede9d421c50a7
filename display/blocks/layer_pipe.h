// A layer pipe fetches one layer from memory, crops it and scales it to its place on the panel.
#pragma once
#include "display/blocks/block.h"
#include "display/pipeline/pixel_format.h"

namespace GXV {

class UPBlock_GenPipe_v2 final : public UPBlock {
 public:
  UPBlock_GenPipe_v2(PipeServices& pipe, u32 index) : UPBlock(pipe), place_(index * 0x8000) {}

  void program_layer(const Layer* layer);  // null: switches the pipe off

 private:
  void figure_pix_fmt(const Layer& layer, const PixelFormatDescriptor& format);
  void figure_pix_size(const Layer& layer);
  void program_scaling(const Layer& layer);
  template <typename Register>
  void write(Register value) {
    stream.write(value, place_);
  }
  template <typename Mirror, typename Register>
  void write_twice(Register value) {
    write(value);
    write(Mirror{value.word});
  }

  const u32 place_;
};

}  // namespace GXV
