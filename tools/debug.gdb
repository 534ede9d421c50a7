# For a debugger that is connected to an image:
#
#   gdb-multiarch build/images/hubfw.elf -x tools/debug.gdb
#   continue         until the image gives up: then the calls of whoever failed are shown
#   threads          Kessa's threads
#   calls-of N       where one of them waits

set pagination off
set confirm off
set architecture aarch64
target remote :1234

# Shows the calls that lead to saved registers: the core gets them for a moment.
define calls-from
  set $context = (struct _ksq_thread_context *)$arg0
  set $own_pc = $pc
  set $own_sp = $sp
  set $own_fp = $x29
  set $own_lr = $x30
  set $pc = $context->pc
  set $sp = $context->sp
  set $x29 = $context->x[29]
  set $x30 = $context->x[30]
  backtrace 30
  set $x30 = $own_lr
  set $x29 = $own_fp
  set $sp = $own_sp
  set $pc = $own_pc
end

define threads
  set $index = 0
  while _ksq_thread_list != 0 && $index < _ksq_thread_list_size
    set $thread = _ksq_thread_list[$index]
    if $thread != 0
      printf "%c %2u  %-24s priority %2u  ", $thread == _ksq_current_threads[0] ? '*' : ' ', $thread->id, $thread->name, $thread->priority
      output $thread->kq_state
      printf "\n"
    end
    set $index = $index + 1
  end
end
document threads
Lists Kessa's threads; the one that runs has a star.
end

define calls-of
  set $thread = _ksq_thread_list[$arg0]
  if $thread == _ksq_current_threads[0]
    backtrace 30
  else
    calls-from $thread->context
  end
end
document calls-of
Shows the calls of the thread with that number.
end

# Whoever gives up writes a crash log first: with the registers if it is for an exception. The host may also ask for one.
hbreak *_ksq_crashlog_write
commands
  silent
  if $x0 == KSQ_CRASH_MESSAGE_LOG
    continue
  end
  printf "the image gives up, for reason %u\n", (unsigned)$x0
  if $x1 != 0
    calls-from $x1
  else
    backtrace 30
  end
  threads
end
