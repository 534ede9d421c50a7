#include "gpu/streams/stream.h"
#include "kernel/crash.h"

u32 kpqIrqPending;

namespace {
constexpr struct {
  KPQSKUCommandType type;
  Stream::Action (*run)(Stream&);
} kCommands[] = {
    {KPQSKUCommandTypeWaitEvent, wait_event},
    {KPQSKUCommandTypePostEvent, post_event},
    {KPQSKUCommandTypeRegWrite8, write_register},
    {KPQSKUCommandTypeRegWrite32, write_register},
    {KPQSKUCommandTypeRegWrite64, write_register},
    {KPQSKUCommandTypeRegRead8, read_register},
    {KPQSKUCommandTypeRegRead32, read_register},
    {KPQSKUCommandTypeRegRead64, read_register},
    {KPQSKUCommandTypeRegPoll32, poll_register},
    {KPQSKUCommandTypeRegPoll64, poll_register},
    {KPQSKUCommandTypeMemWrite32, write_memory},
    {KPQSKUCommandTypeMemWrite64, write_memory},
    {KPQSKUCommandTypeMemRead32, read_memory},
    {KPQSKUCommandTypeMemRead64, read_memory},
    {KPQSKUCommandTypeSetCondition, set_skip_condition},
    {KPQSKUCommandTypeAlu, execute_alu_operation},
    {KPQSKUCommandTypeAddImmediate, add_immediate},
    {KPQSKUCommandTypeRetire, retire_work},
    {KPQSKUCommandTypeTimestamp, record_work_times},
    {KPQSKUCommandTypeTrace, trace},
    {KPQSKUCommandTypeParameterBuffer, bind_parameter_buffer},
    {KPQSKUCommandTypeBranch, branch},
    {KPQSKUCommandTypePerfCounter, handle_performance_counters},
    {KPQSKUCommandTypeFragmentCounter, start_or_end_partial_render},
    {KPQSKUCommandTypeRegBlockCopy, copy_registers},
    {KPQSKUCommandTypeVertexStart, start_vertex_work},
    {KPQSKUCommandTypeVertexEnd, end_vertex_work},
    {KPQSKUCommandTypeFragmentStart, start_pixel_work},
    {KPQSKUCommandTypeFragmentEnd, end_pixel_work},
    {KPQSKUCommandTypeFragmentStart2, start_standalone_pixel_work},
    {KPQSKUCommandTypeFragmentEnd2, end_standalone_pixel_work},
    {KPQSKUCommandTypeComputeStart, start_compute_work},
    {KPQSKUCommandTypeComputeEnd, end_compute_work},
};

struct CommandTable {
  Stream::Action (*run[64])(Stream&){};
  consteval CommandTable() {
    for (const auto& [type, function] : kCommands) run[type] = function;
  }
};
constexpr CommandTable kCommandTable;

[[noreturn]] void abort_unsupported_command(u32 type) {
  switch (type) {
    case KPQSKUCommandTypeRegWriteStream: KSQ_abort("KPQSKUCommandTypeRegWriteStream is not supported");
    case KPQSKUCommandTypeJump: KSQ_abort("KPQSKUCommandTypeJump is not supported");
    case KPQSKUCommandTypeCall: KSQ_abort("KPQSKUCommandTypeCall is not supported");
    case KPQSKUCommandTypeReturn: KSQ_abort("KPQSKUCommandTypeReturn is not supported");
    default: KSQ_abort("Unknown SKU command type %u", type);
  }
}
}  // namespace

void run_stream(DataMaster& master, u32 instance) {
  Stream stream{master, instance, *master.instances[instance].entry};
  master.select_instance_registers(instance);
  Stream::Action next;
  do {
    const u32 type = stream.word().type;
    const auto command = kCommandTable.run[type];
    if (!command) abort_unsupported_command(type);
    next = command(stream);
  } while (next == Stream::kContinue);
}

void resume_streams(DataMaster& master) {
  master.kpqRunningEntries(master.waiting, [&](u32 instance) {
    if (kpqIrqPending & master.instances[instance].awaited << instance) run_stream(master, instance);
  });
}
