// The classes of the display image, in the order in which they are reported to the host. Classes that are not
// implemented yet are already included.
#pragma once
#include <array>
#include <string_view>

#include "common/types.h"

struct ZLKMeta {
  const char* name;
  u32 live = 0;   // number of existing objects
  u32 total = 0;  // number of objects created so far
};

constexpr const char* kClassNames[] = {
    "_ZLKMailboxEndpoint", "ZLKSMCService", "VelkoSMC", "_ZLKEndpoint", "_ZLKEndpointClient",
    "ZLKEndpointRoute", "ZLKMBIRoute", "ZLKBEVEndpoint", "ZLKBEVTest", "ZLKBEVTestControl",
    "ZLKBEVTestClient", "ZLKBuiltinAPMailboxEndpoint", "ZLKMailboxEndpoint", "ZLKMBIEndpoint",
    "ZLKEndpointImplBase", "ZLKMailboxRemoteSharedMemoryEndpoint", "ZLKMailboxLocalSharedMemoryEndpoint",
    "ZLKMailboxSharedMemoryEndpointInterface", "ZLKPowerLogService", "ZLKPowerLogClientInterface",
    "ZLKPowerLogClient", "ZLKPlatformExpert", "ZLKSystemService", "ZLKSystemServiceClient", "ZLKNotification",
    "ZLKServiceNotification", "ZLKMeta", "ZLKNumber", "ZLKWorkloop", "ZLKAsyncEventSource",
    "ZLKDispatchQueue", "ZLKEndpoint", "ZLKObject", "ZLKDictionary", "ZLKMailboxEventSource",
    "ZLKEndpointInterface", "ZLKSerializer", "ZLKSerialize", "ZLKString", "ZLKTimerEventSource",
    "ZLKEndpointInterfaceClient", "ZLKData", "ZLKService", "ZLKInterruptEventSource", "ZLKDTService",
    "ZLKEndpointInterfaceClientBase", "ZLKArray", "ZLKEventSourceBase", "ZLKEventSource", "ZLKRootService",
    "ZLKMutableData",
    // Classes of the application
    "LTQRootService", "LTQAPServiceEPClient", "LTQService", "LTQAutoService", "LTQBEVServiceEPClient",
    "LTQXTalkService", "DisplayClockManager", "PYXGPIO", "PYXExpertEPClient", "PYXExpertZ7740", "PYXExpert",
    "ZLQSServiceClient", "ZLQSService", "VelkoPYXDisplayService", "VelkoPYXDisplayServiceZORClient",
    "PMGRService", "BrightnessOLED", "BrightnessUtil", "PYXAVController", "PYXAVControllerEPClient",
    "PYXAVDevice", "PYXAVDeviceEPClient", "PYXAVService", "PYXAVServiceEPClient", "PYXAVInterface",
    "PYXAVVideoInterface", "PYXAVVideoInterfaceEPClient", "PYXAVAbstractVideoInterface",
    "PYXAVSliceVideoInterface", "PYXAVSimpleVideoInterface", "PYXAVSplitDisplayVideoInterface",
    "PYXAVSplitDisplay", "PYXAVAudioInterface", "PYXAVAudioInterfaceEPClient", "PYXAVNub", "PYXAVAUPPacket",
    "PYXAVRootNub", "PYXAVElement", "PYXAVVideoTimingElement", "PYXAVVideoColorElement", "PYXAVAudioElement",
    "PYXAVAudioChannelLayoutElement", "PYXAVRemoteSACController", "PYXAVRemoteSACControllerEPClient",
    "VelkoPYXAVPowerController", "PYXAVPowerControllerEPClient", "PYXAVValueSet", "PYXAVElementArray",
    "PYXAVRegisterSet", "PYXAVEventLog", "PYXAVAsyncEventSource", "PYXAVVSDBElement", "PYXAVEPClient",
    "VelkoPYXSynopsysMIPIDSIRootNub", "VelkoPYXSynopsysMIPIDSIController", "PYXMIPIDevice",
    "VelkoPYXMIPIPanel", "VelkoPYXMIPITorvin", "VelkoPYXMIPIPowerController",
    "VelkoPYXMIPIDisplaySACController", "VelkoPYXMIPISACAggressorTable", "PYXMIPIControllerEPClient"};
constexpr u32 kClassCount = std::size(kClassNames);

extern std::array<ZLKMeta, kClassCount> zlk_classes;

// The name must be in the list, otherwise this does not compile.
consteval u32 class_index(std::string_view name) {
  u32 index = 0;
  while (kClassNames[index] != name) ++index;
  return index;
}
