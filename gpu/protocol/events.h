// The events that the firmware reports in its event ring. The upper byte of a code is its class; the host enables
// classes in GpuSettings::event_classes. The comments list the arguments of each event; "-" is an unused one. `tag` is
// the one in the work's GpuCompletion, `trace` a value from the work's start or end command.
#pragma once
#include "common/types.h"

enum class GpuEvent : u32 {
  // Work on the GPU. The first argument of most of these events is the tag.
  kVertexStarted = 0x00,  // tag, -, instance << 4 | trace << 8 | is_skipped, context
  kVertexEnded = 0x01,    // tag, -, instance, trace
  kVertexOutOfMemory = 0x02,
  kVertexPaused = 0x03,
  kPixelStarted = 0x04,
  kPixelEnded = 0x05,  // tag, instance, whether the work was discarded, whether it was aborted
  kPixelFinished = 0x06,
  kComputeStarted = 0x07,
  kComputeEnded = 0x08,
  kVertexNotified = 0x0A,  // stamp, channel, stamp word, target's tag; also for the next two events
  kPixelNotified = 0x0C,
  kComputeNotified = 0x0E,
  // For this event and the next one, GpuEventRecord::argument is 1 when the change begins and 2 when it is done. If a
  // buffer grows because running vertex work needs memory, arguments[0] contains the 1 or 2 instead.
  kBufferRebuilding = 0x0F,
  kBufferGrowing = 0x10,
  kVertexStopping = 0x11,  // instance, reason, -, context
  kVertexContext = 0x12,   // tag, 1: restored or 0: saved; also for kPixelContext and kComputeContext
  kPixelStopping = 0x13,
  kPixelContext = 0x14,
  kComputeStopping = 0x15,
  kComputeContext = 0x16,
  kPixelLeftGpu = 0x17,
  kComputeSliceExpired = 0x18,
  kComputeTookTooLong = 0x19,  // context, stamp, channel
  kAcknowledged = 0x1A,        // -, context, number of acknowledgements still missing, tag of the new one
  kAcknowledgementsPending = 0x1B,  // context, number of acknowledgements for which the context's work waits
  kVertexResumed = 0x1C,
  kSelectorProgrammed = 0x1D,  // translation context, -, first changed level of its page tables
  kBufferReleased = 0x1E,
  kPartialRenderRequested = 0x1F,
  kPartialRenderAnswered = 0x20,  // granted, tag of the host's answer, new pages, 1: answer was outdated
  kVertexCancelled = 0x25,        // the work was cancelled before it had begun
  kPixelCancelled = 0x26,
  kChannelsNotified = 0x28,  // a bit for each channel, 32 in each argument
  kVertexTimes = 0x2A,       // identifier of the command, instance, start, end; also for the next two events
  kPixelTimes = 0x2B,
  kComputeTimes = 0x2C,
  kAcknowledgementRequested = 0x2D,
  kPartialRendersOff = 0x2F,

  // Threads, submission and recovery
  kBackgroundBegin = 0x100,  // 0 to 2: data master that may have work; otherwise a BackgroundEvent
  kBackgroundEnd = 0x101,
  kInterruptBegin = 0x102,  // interrupt group, InterruptEvents not handled yet, pending interrupts
  kInterruptEnd = 0x103,
  kIdlePowerDown = 0x104,
  kCheckBegin = 0x105,
  kCheckEnd = 0x106,
  kTargetUsed = 0x109,     // data master, address of the GpuTarget, address of its GpuTargetList, tag
  kWorkCompleted = 0x10A,  // data master, target, stamp, tag
  kTargetReached = 0x10B,
  kTargetListed = 0x10C,
  kTargetReleased = 0x10D,
  kQueueChecked = 0x110,  // data master
  kWorkReceived = 0x111,  // data master, context, new write index, time slice
  // Priority level, then read << 16 | write for each of its rings. The device-control ring is reported as level 4.
  kRingsRead = 0x112,
  kRecoveryBegin = 0x113,
  kRecoveryEnd = 0x114,
  kGpuIdle = 0x11A,
  kEventsLost = 0x11C,  // number of lost events, ticks since the first one; cannot be disabled
  kInstanceReset = 0x11D,
  kWorkDiscarded = 0x11E,
  kStartAborted = 0x11F,
  kEndAborted = 0x120,
  kBufferLost = 0x122,
  kBufferRebuilt = 0x123,
  kCommandAborted = 0x124,

  // Power
  kPerformanceState = 0x200,  // state
  kCoprocessorPower = 0x201,  // is_awake, kernel power state, GpuPowerRecord::transition
  kEnergyMeasured = 0x202,
  kIdleTimerArmed = 0x203,
  kIdleTimerEnded = 0x204,
  kWorkPostponed = 0x207,  // data master, mode, transition, recovery state
  kControlLoopValues = 0x208,
  kPowerLimit = 0x209,
  kHostCaps = 0x20A,
  kPowerEventBegin = 0x20B,  // event, mode, transition, target level
  kPowerEventEnd = 0x20C,
  kPowerValues = 0x20D,
  kPowerUpCount = 0x20E,
  kTargetChosen = 0x20F,  // reason for the target level, target level, start and end of the control period
  kHostPower = 0x212,     // old state, new state
  kLoadControlled = 0x21D,
  kLowPowerRequested = 0x21E,
  kLowPowerReached = 0x21F,
  kLowPowerExited = 0x220,
  kLowPowerEntered = 0x221,

  // Scheduling
  kDataMasterParked = 0x407,  // number of the data master, whether it is parked now
  kLowerLevelsPreempted = 0x509,
  kComputePreempted = 0x50C,
  kStampQueued = 0x50D,  // kind of the command (always kStampOnly), stamp, command index, channel
  kTimeSliceFreed = 0x51D,
  kDemotionEnded = 0x520,
  kBudgetExceeded = 0x521,  // instance | level << 8 | data master << 16, used, budget
  kTimeSliceReclaimed = 0x522,
  kAllLevelsPreempted = 0x523,

  // Performance counters
  kCounterStarted = 0x600,
  kCounterSampled = 0x601,
  kSampleRingSet = 0x602,
  kSampleModeSet = 0x603,
  kSamplingStarted = 0x604,
  kSamplingStopped = 0x605,
  kRegisterListSet = 0x606,
  kRegisterListApplied = 0x607,
  kRegistersSampled = 0x608,
  kCounterBufferSet = 0x609,
  kCounterBufferWords = 0x60A,
  kSelectorsSet = 0x60B,
  kCountersStarted = 0x60C,
  kCountersStopped = 0x60D,
  kCountersRestarted = 0x60E,
  kCountersOff = 0x60F,
  kCountersHeld = 0x612,
  kCounterSession = 0x613,
  kSampleWritten = 0x614,
  kSamplerRunning = 0x615,
};
