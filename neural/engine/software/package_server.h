// The interface to a server for packages of programs. This firmware has no such server; an implementation would derive
// from this class and handle the commands.
#pragma once
#include "neural/framework/tasks/io_object.h"
#include "neural/protocol/program.h"

class CQtxServer : public CFilter {
 public:
  enum Command : u32 { kSetProperty = 0, kLoad = 4, kUnload = 5 };
  struct Property {
    u32 property, value;
  };

  // These functions return after the server has handled the command.
  int QFPPLoad(const ProgramBuffer& package) { return send(kLoad, package); }
  int QFPPUnload(const ProgramBuffer& package) { return send(kUnload, package); }
  int PropertyWrite(u32 property, u32 value) { return send(kSetProperty, Property{property, value}); }
  void ProgramInfo() const;

 protected:
  static constexpr u32 kMaxNetworks = 23;
  using CFilter::CFilter;

  struct Network {
    bool is_present;
    u32 compiler_version;
  } networks_[kMaxNetworks] = {};

 private:
  template <typename Record>
  int send(Command command, const Record& record) {
    sCIOObjectCmd message(command, record);
    return Cmd(&message, -1);
  }
};
