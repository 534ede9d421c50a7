// Maps each command of the host to its handler, and to its name.
#include <algorithm>
#include <iterator>

#include "neural/engine/control/controller.h"

constexpr Command CQTXController::kCommands[] = {
    command<&CQTXController::start>(CVRB_CMD_START),
    command<&CQTXController::stop>(CVRB_CMD_STOP),
    command<&CQTXController::reset>(CVRB_CMD_RESET, kExactLength),
    command<&CQTXController::get_configuration>(CVRB_CMD_CONFIG_GET, kExactLength | kExactReplyLength),
    command<&CQTXController::enable_printing>(CVRB_CMD_PRINT_ENABLE,
                                              kExactLength | kExactReplyLength | kLoggedByHandler),
    command<&CQTXController::get_build_information>(CVRB_CMD_BUILDINFO, kExactReplyLength),
    command<&CQTXController::start_profile>(CVRB_CMD_TIMEPROFILE_START, kExactLength),
    command<&CQTXController::stop_profile>(CVRB_CMD_TIMEPROFILE_STOP, kExactLength),
    command<&CQTXController::show_profile>(CVRB_CMD_TIMEPROFILE_SHOW, kExactLength),
    command<&CQTXController::set_run_mode>(CVRB_CMD_FW_RUN_MODE, kLoggedByHandler),
    command<&CQTXController::power_down>(CVRB_CMD_POWER_DOWN, kExactLength),
    command<&CQTXController::set_power_manager32>(CVRB_CMD_SET_VRB_PMU_BASE),
    command<&CQTXController::check_files>(CVRB_CMD_SET_VRB_RPC_CHECK_CMD),
    command<&CQTXController::enable_host_calls>(CVRB_CMD_RPC_ENABLE, kLoggedByHandler),
    command<&CQTXController::set_platform>(CVRB_CMD_PLATFORM_INFO, kExactLength | kExactReplyLength),
    command<&CQTXController::set_power_supply>(CVRB_CMD_POWER_DEVICE_ON,
                                               kExactLength | kExactReplyLength | kLoggedByHandler),
    command<&CQTXController::set_power_supply>(CVRB_CMD_POWER_DEVICE_OFF,
                                               kExactLength | kExactReplyLength | kLoggedByHandler),
    command<&CQTXController::refuse_command>(CVRB_CMD_IPC_ENDPOINT_SET),
    command<&CQTXController::refuse_command>(CVRB_CMD_IPC_ENDPOINT_UNSET),
    command<&CQTXController::write_property>(CVRB_CMD_CH_BUFFER_POOL_CONFIG_SET, kLoggedByHandler),
    command<&CQTXController::write_property>(CVRB_CMD_CH_PROPERTY_WRITE, kLoggedByHandler),
    command<&CQTXController::read_property>(CVRB_CMD_CH_PROPERTY_READ, kLoggedByHandler),
    command<&CQTXController::enable_trace>(CVRB_CMD_TRACE_ENABLE,
                                           kExactLength | kExactReplyLength | kLoggedByHandler),
    command<&CQTXController::get_resources>(CVRB_CMD_RESOURCE_INFO_GET),
    command<&CQTXController::get_statistics_size>(CVRB_CMD_STATS_BUFFER_SIZE_GET)
        .with_min_size(0),  // accepts records of any length, because the handler checks the length itself
    command<&CQTXController::suspend>(CVRB_CMD_SUSPEND, kExactLength),
    command<&CQTXController::set_data_stream>(CVRB_CMD_DSID_SET, kLoggedByHandler),
    command<&CQTXController::get_cache_size>(CVRB_CMD_MCACHE_SIZE_GET),
    command<&CQTXController::start_secure_mode>(CVRB_CMD_SECURE_MODE_START, kLoggedByHandler),
    command<&CQTXController::stop_secure_mode>(CVRB_CMD_SECURE_MODE_STOP),
    command<&CQTXController::set_power_manager>(CVRB_CMD_SET_VRB_PMU_BASE2),
    command<&CQTXController::set_endpoint>(CVRB_CMD_IPC_ENDPOINT_SET2, kLoggedByHandler),
    command<&CQTXController::unset_endpoint>(CVRB_CMD_IPC_ENDPOINT_UNSET2, kLoggedByHandler),
    command<&CQTXController::set_power_gate>(CVRB_CMD_SET_DYNAMIC_POWERGATE, kLoggedByHandler),
    command<&CQTXController::load_program>(CVRB_CMD_LOAD_PROGRAM)
        .with_min_size(offsetof(ProgramLoadCommand, program)),
    command<&CQTXController::unload_program>(CVRB_CMD_UNLOAD_PROGRAM),
    command<&CQTXController::create_process>(CVRB_CMD_CREATE_PROCESS)
        .with_min_size(offsetof(ProcessCommand, process)),
    command<&CQTXController::terminate_process>(CVRB_CMD_TERMINATE_PROCESS),
    command<&CQTXController::call_procedure>(CVRB_CMD_PROCEDURE_CALL, kLoggedByHandler)
        .with_min_size(offsetof(ProcedureCall, buffers)),  // hosts may send only the buffers in use
    command<&CQTXController::load_package>(CVRB_CMD_LOAD_QFPP),
    command<&CQTXController::unload_package>(CVRB_CMD_UNLOAD_QFPP),
    command<&CQTXController::check_version>(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, kLoggedByHandler)
        .with_min_size(offsetof(InterfaceVersion, major)),
};

const Command* CQTXController::find_command(u32 id) {
  static constexpr u32 kCommandIdCount = std::ranges::max(kCommands, {}, &Command::id).id + 1;
  // Index + 1 of each command in the table, by the command's number; 0: unknown.
  static constexpr auto kPlaces = [] {
    std::array<u8, kCommandIdCount> places{};
    for (const Command& command : kCommands) places[command.id] = static_cast<u8>(&command - kCommands + 1);
    return places;
  }();
  const u32 place = id < kCommandIdCount ? kPlaces[id] : 0;
  return place ? &kCommands[place - 1] : nullptr;
}

const char* CQTXController::CmdStringGet(u32 id) const {
  struct Name {
    u32 id;
    const char* text;
  };
#define COMMAND_NAME(id) \
  { id, #id }
  static constexpr Name kNames[] = {
      COMMAND_NAME(CVRB_CMD_START),
      COMMAND_NAME(CVRB_CMD_STOP),
      COMMAND_NAME(CVRB_CMD_RESET),
      COMMAND_NAME(CVRB_CMD_CONFIG_GET),
      COMMAND_NAME(CVRB_CMD_PRINT_ENABLE),
      COMMAND_NAME(CVRB_CMD_REG_FILE_LOAD),
      COMMAND_NAME(CVRB_CMD_BUILDINFO),
      COMMAND_NAME(CVRB_CMD_TIMEPROFILE_START),
      COMMAND_NAME(CVRB_CMD_TIMEPROFILE_STOP),
      COMMAND_NAME(CVRB_CMD_TIMEPROFILE_SHOW),
      COMMAND_NAME(CVRB_CMD_FW_RUN_MODE),
      COMMAND_NAME(CVRB_CMD_POWER_DOWN),
      COMMAND_NAME(CVRB_CMD_SET_VRB_PMU_BASE),
      COMMAND_NAME(CVRB_CMD_SET_VRB_RPC_CHECK_CMD),
      COMMAND_NAME(CVRB_CMD_RPC_ENABLE),
      COMMAND_NAME(CVRB_CMD_PLATFORM_INFO),
      COMMAND_NAME(CVRB_CMD_BOOT),
      COMMAND_NAME(CVRB_CMD_PING),
      COMMAND_NAME(CVRB_CMD_CONFIG_GET_EXT),
      COMMAND_NAME(CVRB_CMD_POWER_DEVICE_ON),
      COMMAND_NAME(CVRB_CMD_POWER_DEVICE_OFF),
      COMMAND_NAME(CVRB_CMD_IPC_ENDPOINT_SET),
      COMMAND_NAME(CVRB_CMD_IPC_ENDPOINT_UNSET),
      COMMAND_NAME(CVRB_CMD_CH_INFO_GET),
      COMMAND_NAME(CVRB_CMD_CH_BUFFER_RECYCLE_MODE_SET),
      COMMAND_NAME(CVRB_CMD_CH_BUFFER_RECYCLE_START),
      COMMAND_NAME(CVRB_CMD_CH_BUFFER_RECYCLE_STOP),
      COMMAND_NAME(CVRB_CMD_CH_BUFFER_RETURN),
      COMMAND_NAME(CVRB_CMD_CH_BUFFER_POOL_CONFIG_GET),
      COMMAND_NAME(CVRB_CMD_CH_BUFFER_POOL_CONFIG_SET),
      COMMAND_NAME(CVRB_CMD_CH_DATA_FILE_LOAD),
      COMMAND_NAME(CVRB_CMD_CH_PROPERTY_WRITE),
      COMMAND_NAME(CVRB_CMD_CH_PROPERTY_READ),
      COMMAND_NAME(CVRB_CMD_TRACE_ENABLE),
      COMMAND_NAME(CVRB_CMD_RESOURCE_INFO_GET),
      COMMAND_NAME(CVRB_CMD_STATS_BUFFER_SIZE_GET),
      COMMAND_NAME(CVRB_CMD_SUSPEND),
      COMMAND_NAME(CVRB_CMD_DSID_SET),
      COMMAND_NAME(CVRB_CMD_MCACHE_SIZE_GET),
      COMMAND_NAME(CVRB_CMD_SECURE_MODE_START),
      COMMAND_NAME(CVRB_CMD_SECURE_MODE_STOP),
      COMMAND_NAME(CVRB_CMD_SET_VRB_PMU_BASE2),
      COMMAND_NAME(CVRB_CMD_IPC_ENDPOINT_SET2),
      COMMAND_NAME(CVRB_CMD_IPC_ENDPOINT_UNSET2),
      COMMAND_NAME(CVRB_CMD_CH_DATA_FILE_LOAD2),
      COMMAND_NAME(CVRB_CMD_SET_DYNAMIC_POWERGATE),
      COMMAND_NAME(CVRB_CMD_CH_ERROR_NOTIFICATION),
      COMMAND_NAME(CVRB_CMD_CH_POWER_CONTROL),
      COMMAND_NAME(CVRB_CMD_CH_SIGNPOST_NOTIFICATION),
      COMMAND_NAME(CVRB_CMD_CH_SIGNPOST_NOTIFICATION_GROUP),
      COMMAND_NAME(CVRB_CMD_CH_RESET_NOTIFICATION),
      COMMAND_NAME(CVRB_CMD_LOAD_PROGRAM),
      COMMAND_NAME(CVRB_CMD_UNLOAD_PROGRAM),
      COMMAND_NAME(CVRB_CMD_CREATE_PROCESS),
      COMMAND_NAME(CVRB_CMD_TERMINATE_PROCESS),
      COMMAND_NAME(CVRB_CMD_PROCEDURE_CALL),
      COMMAND_NAME(CVRB_CMD_LOAD_QFPP),
      COMMAND_NAME(CVRB_CMD_UNLOAD_QFPP),
      COMMAND_NAME(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK),
      COMMAND_NAME(CVRB_CMD_PROGRAM_EVENT),
      COMMAND_NAME(CVRB_CMD_USER_EVENT),
      COMMAND_NAME(CVRB_CMD_DBG_EVENT),
      COMMAND_NAME(CVRB_CMD_BACK_CHANNEL_RPC),
  };
#undef COMMAND_NAME
  if (const auto* const known = std::ranges::find(kNames, id, &Name::id); known != std::end(kNames))
    return known->text;
  ZQM_ERROR(*this, "ID 0x%x not supported!", id);
  return "UNKNOWN ID";
}
