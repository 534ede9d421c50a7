// The events that the firmware reports in its event ring. The upper byte of a code is its class; the host enables
// classes in GpuSettings::event_classes. The comments list the arguments of each event; "-" is an unused one. "tag" is
// GpuCompletion::tag of the work, "trace" a value from the work's start or end command.
#pragma once
#include "common/types.h"

enum class GpuEvent : u32 {
  // Work on the GPU. The first argument of most of these events is the tag.
  kVertexWorkStarted = 0x00,  // tag, -, instance << 4 | trace << 8 | is_skipped, context
  kVertexWorkEnded = 0x01,    // tag, -, instance, trace
  kVertexWorkOutOfMemory = 0x02,
  kVertexWorkPaused = 0x03,
  kPixelWorkStarted = 0x04,
  kPixelWorkEnded = 0x05,  // tag, instance, whether the work was discarded, whether it was aborted
  kPixelWorkFinished = 0x06,
  kComputeWorkStarted = 0x07,
  kComputeWorkEnded = 0x08,
  kVertexCompletionNotified = 0x0A,  // stamp, channel, stamp word, target's tag; also for the next two events
  kPixelCompletionNotified = 0x0C,
  kComputeCompletionNotified = 0x0E,
  // For this event and the next one, GpuEventRecord::argument is 1 when the change begins and 2 when it is done. If a
  // buffer grows because running vertex work needs memory, arguments[0] contains the 1 or 2 instead.
  kParameterBufferRebuilding = 0x0F,
  kParameterBufferGrowing = 0x10,
  kVertexWorkStopping = 0x11,  // instance, reason, -, context
  // tag, 1: restored or 0: saved; also for kPixelContextSwitched and kComputeContextSwitched
  kVertexContextSwitched = 0x12,
  kPixelWorkStopping = 0x13,
  kPixelContextSwitched = 0x14,
  kComputeWorkStopping = 0x15,
  kComputeContextSwitched = 0x16,
  kPixelWorkRemovedFromGpu = 0x17,
  kComputeTimeSliceExpired = 0x18,
  kComputeWorkTookTooLong = 0x19,   // context, stamp, channel
  kAcknowledgementReceived = 0x1A,  // -, context, number of missing acknowledgements, tag of the new one
  kAcknowledgementsPending = 0x1B,  // context, number of acknowledgements for which the context's work waits
  kVertexWorkResumed = 0x1C,
  kTranslationsInvalidated = 0x1D,  // translation context, -, first changed level of its page tables
  kParameterBufferReleased = 0x1E,
  kPartialRenderRequested = 0x1F,
  kPartialRenderRequestAnswered = 0x20,  // granted, tag of the answer, new pages, 1: outdated answer
  kVertexWorkCancelled = 0x25,           // the work was cancelled before it had begun
  kPixelWorkCancelled = 0x26,
  kChannelsNotified = 0x28,  // a bit for each channel, 32 in each argument
  // identifier of the command, instance, start, end; also for the next two events. For skipped or lost work, the times
  // are 0 or those of earlier work.
  kVertexWorkTimeMeasured = 0x2A,
  kPixelWorkTimeMeasured = 0x2B,
  kComputeWorkTimeMeasured = 0x2C,
  kAcknowledgementRequested = 0x2D,
  kPartialRendersDisabled = 0x2F,

  // Threads, submission and recovery
  kBackgroundThreadEventBegin = 0x100,  // 0 to 2: data master that may have work; otherwise a BackgroundEvent
  kBackgroundThreadEventEnd = 0x101,
  kInterruptBegin = 0x102,  // interrupt group, InterruptEvents not handled yet, pending interrupts
  kInterruptEnd = 0x103,
  kIdlePowerDown = 0x104,
  kProgressCheckBegin = 0x105,
  kProgressCheckEnd = 0x106,
  // data master, address of the GpuWorkTarget, address of its GpuWorkTargetList, tag
  kWorkTargetUsed = 0x109,
  kWorkCompleted = 0x10A,  // data master, target, stamp, tag
  kWorkTargetReached = 0x10B,
  kWorkTargetAddedToList = 0x10C,
  kWorkTargetReleased = 0x10D,
  kQueueProgressChecked = 0x110,  // data master
  kWorkReceived = 0x111,          // data master, context, new write index, time slice
  // Priority level, then read << 16 | write for each of its rings. The device-control ring is reported as level 4.
  kRingsRead = 0x112,
  kRecoveryBegin = 0x113,
  kRecoveryEnd = 0x114,
  kGpuIdle = 0x11A,
  kEventsLost = 0x11C,  // number of lost events, ticks since the first one; cannot be disabled
  kInstanceReset = 0x11D,
  kWorkDiscarded = 0x11E,
  kStartCommandAborted = 0x11F,
  kEndCommandAborted = 0x120,
  kParameterBufferLost = 0x122,
  kParameterBufferRebuilt = 0x123,
  kCommandAborted = 0x124,

  // Power
  kPerformanceStateChanged = 0x200,  // state
  kCoprocessorPowerChanged = 0x201,  // is_awake, kernel power state, GpuPowerRecord::transition
  kEnergyMeasured = 0x202,
  kIdleTimerArmed = 0x203,
  kIdleTimerEnded = 0x204,
  kWorkPostponed = 0x207,  // data master, mode, transition, recovery state
  kControlLoopValues = 0x208,
  kPowerLimiterValues = 0x209,
  kHostPerformanceLimits = 0x20A,
  kPowerThreadEventBegin = 0x20B,  // event, mode, transition, target level
  kPowerThreadEventEnd = 0x20C,
  kPowerStatistics = 0x20D,
  kPowerUpsCounted = 0x20E,
  // reason for the target level, target level, start and end of the control period
  kPerformanceTargetChosen = 0x20F,
  kHostPowerChanged = 0x212,  // old state, new state
  kUtilisationControllerValues = 0x21D,
  kLowPowerRequested = 0x21E,
  kLowPowerReached = 0x21F,
  kLowPowerExited = 0x220,
  kLowPowerEntered = 0x221,

  // Scheduling
  kDataMasterParked = 0x407,  // number of the data master, whether it is parked now
  kLowerPriorityWorkPreempted = 0x509,
  kComputeWorkPreempted = 0x50C,
  kStampCommandQueued = 0x50D,  // kind of the command (always kStampCommand), stamp, command index, channel
  kTimeSliceReleased = 0x51D,
  kChannelDemotionEnded = 0x520,
  kTimeBudgetExceeded = 0x521,  // instance | level << 8 | data master << 16, used, budget
  kTimeSliceReclaimed = 0x522,
  kWorkOfAllPrioritiesPreempted = 0x523,

  // Performance counters
  kCounterStarted = 0x600,
  kCounterSampled = 0x601,
  kSampleRingConfigured = 0x602,
  kSampleModeConfigured = 0x603,
  kSamplingStarted = 0x604,
  kSamplingStopped = 0x605,
  kRegisterListConfigured = 0x606,
  kRegisterListApplied = 0x607,
  kRegistersSampled = 0x608,
  kCounterBufferConfigured = 0x609,
  kCounterBufferState = 0x60A,
  kCounterSelectorsConfigured = 0x60B,
  kCountersStarted = 0x60C,
  kCountersStopped = 0x60D,
  kCountersRestarted = 0x60E,
  kCountersPoweredOff = 0x60F,
  kCountersStoppedForRecovery = 0x612,
  kCounterSessionStarted = 0x613,
  kCounterSampleWritten = 0x614,
  kCounterSamplerRunning = 0x615,
};
