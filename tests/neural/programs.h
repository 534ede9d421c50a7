// Test fixture: a host that loads programs, calls their procedures and collects the reports.
#pragma once
#include <gtest/gtest.h>

#include "host/neural/machine.h"
#include "host/neural/program.h"

struct NeuralPrograms : testing::Test {
  explicit NeuralPrograms(const std::function<void(host::NeuralHost& host)>& prepare = {}) {
    if (prepare) prepare(host);
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);
    initial_allocations = host.allocations.size();
    // Every network adds 1 to each byte of its input.
    machine.engine.compute = [this](const soc::EngineRun& run) {
      const host::Buffer in = at(run.bars[1]), out = at(run.bars[2]);
      for (u64 i = 0; i < in.bytes.size(); ++i) out.at<u8>(i) = static_cast<u8>(in.at<u8>(i) + 1);
    };
  }
  host::Buffer at(u64 address) {
    return machine.session.memory.at(address, host::NeuralProgram::kBufferSize);
  }
  u32 load(const host::NeuralProgram& program) {
    return host.send_command(CVRB_CMD_LOAD_PROGRAM, program.record).record.program;
  }
  u32 create_process(u32 program) {
    return host.send_command(CVRB_CMD_CREATE_PROCESS, ProcessCommand{program, 0}).record.process;
  }
  Acknowledgement unload(u32 program) {
    return host.send_command(CVRB_CMD_UNLOAD_PROGRAM, ProgramCommand{program}).acknowledgement;
  }
  Acknowledgement terminate(u32 program, u32 process) {
    return host.send_command(CVRB_CMD_TERMINATE_PROCESS, ProcessCommand{program, process}).acknowledgement;
  }
  void set_property(u32 property, u32 value) {
    EXPECT_EQ(
        host.send_command(CVRB_CMD_CH_PROPERTY_WRITE, PropertyRecord{0, property, value}).acknowledgement,
        kDone);
  }
  Acknowledgement call(u32 program, u32 process, u32 priority, u64 uuid) {
    const host::NeuralProgramCall call{program, process, priority, uuid, input.address, output.address};
    return host.send_command(CVRB_CMD_PROCEDURE_CALL, ProcedureCall(call)).acknowledgement;
  }
  std::vector<ProgramEventStatus> statuses_of(u64 uuid) const {
    std::vector<ProgramEventStatus> statuses;
    for (const ProgramEvent& event : host.events)
      if (event.uuid == uuid) statuses.push_back(event.status);
    return statuses;
  }

  host::NeuralMachine machine;
  host::NeuralHost& host = machine.host;
  const host::Buffer input = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  const host::Buffer output = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  u64 initial_allocations;
};
using Statuses = std::vector<ProgramEventStatus>;
