#include <algorithm>
#include <stdexcept>
#include <string>

#include "soc/hub/board.h"

namespace soc {
namespace {
using InertialSensor = HubBoardOptions::InertialSensor;
using Compass = Environment::Options::Compass;
using Pressure = Environment::Options::Pressure;

constexpr struct {
  std::string_view name;
  void (*apply)(HubBoardOptions& options);
} kOptionNames[] = {
    {"no-imu", [](auto& options) { options.inertial = InertialSensor::none; }},
    {"bmi284", [](auto& options) { options.inertial = InertialSensor::bmi284; }},
    {"bmi286", [](auto& options) { options.inertial = InertialSensor::bmi286; }},
    {"bmi284tc", [](auto& options) { options.inertial = InertialSensor::bmi284tc; }},
    {"bmi262", [](auto& options) { options.inertial = InertialSensor::bmi262; }},
    {"bmi282", [](auto& options) { options.inertial = InertialSensor::bmi282; }},

    {"no-compass", [](auto& options) { options.environment.compass = Compass::none; }},
    {"hscdtd602a", [](auto& options) { options.environment.compass = Compass::hscdtd602a; }},
    {"tld3170", [](auto& options) { options.environment.compass = Compass::tld3170; }},

    {"no-barometer", [](auto& options) { options.environment.pressure = Pressure::none; }},
    {"bap482", [](auto& options) { options.environment.pressure = Pressure::bap482; }},
    {"early-bap482", [](auto& options) { options.environment.pressure = Pressure::early_bap482; }},

    {"no-adc", [](auto& options) { options.environment.has_converter = false; }},

    {"no-light-sensor", [](auto& options) { options.environment.has_light_sensor = false; }},

    {"still", [](auto& options) { options.movement = Wrist::still; }},
    {"walking", [](auto& options) { options.movement = Wrist::walking; }},
    {"raised", [](auto& options) { options.movement = Wrist::raised; }},
    {"lowered", [](auto& options) { options.movement = Wrist::lowered; }},
    {"falling", [](auto& options) { options.movement = Wrist::falling; }},
    {"running", [](auto& options) { options.movement = Wrist::running; }},
    {"climbing", [](auto& options) { options.movement = Wrist::climbing_stairs; }},
    {"descending", [](auto& options) { options.movement = Wrist::descending_stairs; }},
    {"cycling", [](auto& options) { options.movement = Wrist::cycling; }},
    {"exercising", [](auto& options) { options.movement = Wrist::exercising; }},
    {"fidgeting", [](auto& options) { options.movement = Wrist::fidgeting; }},
    {"tumbling", [](auto& options) { options.movement = Wrist::tumbling; }},

    {"hum", [](auto& options) { options.tone = 100; }},
    {"voice", [](auto& options) { options.tone = 250; }},
    {"whistle", [](auto& options) { options.tone = 3000; }},
};
}  // namespace

void HubBoardOptions::select_option(std::string_view name) {
  const auto found = std::ranges::find(kOptionNames, name, [](auto& setup) { return setup.name; });
  if (found != std::end(kOptionNames)) return found->apply(*this);
  std::string names;
  for (const auto& setup : kOptionNames) names += " " + std::string(setup.name);
  throw std::invalid_argument(std::string(name) +
                              " is neither an image nor one of the machine's choices:" + names);
}

}  // namespace soc
