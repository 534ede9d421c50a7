// The stream command that binds a parameter buffer to an instance, or releases it.
#include "gpu/buffers/parameter_buffer.h"
#include "gpu/streams/stream.h"

Stream::Action bind_parameter_buffer(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const GpuDataMaster side = word.is_vertex ? kVertex : kPixel;
  const u32 id = word.buffer, instance = word.instance;
  if (instance >= kGpuInstanceCounts[side]) [[unlikely]]
    stream.abort_invalid_address(instance);
  if (word.binds) {
    bind_parameter_buffer(side, instance, id);
    return stream.advance();
  }
  GpuParameterBuffer* const buffer = parameter_buffer(id);
  if (buffer) release_slot(*buffer);
  if (word.unbinds && buffer_of(side, instance) == buffer) unbind_parameter_buffer(side, instance);
  return stream.advance();
}
