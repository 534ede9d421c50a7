#include "hub/audio/exposure/microphone_facts.h"

#include "hub/audio/failure.h"
#include "hub/audio/microphone/protocol.h"
#include "hub/audio/service.h"

IoStatus read_microphone_info(AudioFormat& known_format, MicrophoneInfo& known_info) {
  AudioFormat format;
  MicrophoneInfo facts;
  const struct {
    u32 property;
    std::span<std::byte> value;
    const char* call;
  } kFacts[] = {
      {kStreamFormatProperty, writable_bytes_of(format),
       "mAudioCtrlr->getDeviceProperty(kEnvDosimetryInput, "
       "LPAudioInputManagerProperties::kDownstreamFormatProperty, &outIOCfg.strmDescription, &propSize)"},
      {kExposureMicrophoneTurnOnTime, writable_bytes_of(facts.turn_on_time),
       "mAudioCtrlr->getDeviceProperty(kEnvDosimetryInput, EnvSenseInputManagerProperties::kMicTurnOnTimeMs, "
       "&outIOCfg.tuningParams.micTurnOnTimeMs, &propSize)"},
      {kExposureMicrophoneSettleTime, writable_bytes_of(facts.settle_time),
       "mAudioCtrlr->getDeviceProperty(kEnvDosimetryInput, EnvSenseInputManagerProperties::kMicSettleTimeMs, "
       "&outIOCfg.tuningParams.micSettleTimeMs, &propSize)"},
      {kExposureMicrophoneSensitivity, writable_bytes_of(facts.sensitivity),
       "mAudioCtrlr->getDeviceProperty(kEnvDosimetryInput, "
       "EnvSenseInputManagerProperties::kMicSensitivitydB, &outIOCfg.tuningParams.micSensitivitydB, "
       "&propSize)"},
      {kExposureMicrophoneCalibration, writable_bytes_of(facts.calibration),
       "mAudioCtrlr->getDeviceProperty(kEnvDosimetryInput, "
       "EnvSenseInputManagerProperties::kMicCalibrationdB, &outIOCfg.tuningParams.micCaldB, &propSize)"},
  };
  for (const auto& [property, value, call] : kFacts) {
    Writer out({reinterpret_cast<u8*>(value.data()), value.size()});
    const IoStatus status = getDeviceProperty('dos0', property, out);
    if (status != IoStatus::ok)
      return log_driver_failure(FailureKind::call, call, status, "_getEnvSenseIOCfg");
  }
  facts.rate = format.rate;
  known_format = format;
  known_info = facts;
  return IoStatus::ok;
}
