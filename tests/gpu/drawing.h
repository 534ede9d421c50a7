// Test fixture for frames: vertex work, and the pixel work that renders it.
#pragma once
#include <gtest/gtest.h>

#include "host/gpu/machine.h"

inline constexpr u64 kVertices = 1, kPixels = 2, kUrgent = 3;  // identifiers of work

struct GpuDrawing : testing::Test {
  host::GpuMachine machine;
  host::GpuQueue &vertices = machine.driver.add_queue(kVertex, 1),
                 &pixels = machine.driver.add_queue(kPixel, 1);
  host::GpuBuffer& buffer = machine.driver.add_buffer(2);

  GpuDrawing() { machine.configuration->finds_leaks = 1; }

  bool wait_for(const host::GpuStamp& stamp) { return machine.wait_for(stamp); }
  u32 pages_in_use() const { return machine.gpu.buffers.pages_in_use(buffer.id); }

  struct Frame {
    host::GpuVertexResults geometry;
    host::GpuStamp vertices, pixels;
  };
  Frame draw(u32 pages, host::GpuWork details = {}) {
    const host::GpuVertexResults geometry = machine.driver.add_geometry(buffer);
    details.duration = 50 * soc::kMicrosecond;
    details.geometry = &geometry;
    details.identifier = kVertices;
    details.pages = pages;
    details.rendered_by = &pixels;
    const host::GpuStamp first = vertices.submit(details);
    details.duration = 80 * soc::kMicrosecond;
    details.identifier = kPixels;
    details.after = {first};
    return {geometry, first, pixels.submit(details)};
  }

  // Number of runs on the GPU and their total duration.
  struct RunTotal {
    u64 runs;
    soc::Time time;
    bool operator==(const RunTotal&) const = default;
  };
  RunTotal total_of(u64 identifier) const {
    RunTotal sum{};
    for (const soc::Gpu::WorkPeriod& run : machine.gpu.runs)
      if (run.identifier == identifier) sum = {sum.runs + 1, sum.time + run.end - run.begin};
    return sum;
  }
};
