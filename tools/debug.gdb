# Commands for a debugger that is connected to an image:
#
#   gdb-multiarch build/images/hubfw.elf -x tools/debug.gdb
#   continue         until the image fails, then prints the backtrace of the failure, in which `up` and `print` work
#   threads          lists Kessa's threads
#   calls-of N       prints the backtrace of thread N
#   now              returns to the core's current position

set pagination off
set confirm off
set architecture aarch64
target remote :1234

# Saves the core's registers while other registers are displayed.
set $is_away = 0

define now
  if $is_away
    set $i = 0
    while $i < 31
      eval "set $x%d = $own_x%d", $i, $i
      set $i = $i + 1
    end
    set $sp = $own_sp
    set $pc = $own_pc
    set $is_away = 0
  end
end
document now
Returns to where the core stands, from the calls of a thread or of a failure.
end

# Restores the core's registers before it continues.
define hook-continue
  now
end
define hook-step
  now
end
define hook-next
  now
end
define hook-finish
  now
end
define hook-detach
  now
end
define hook-quit
  now
end

# Prints the backtrace for saved registers, and keeps them selected for commands such as `up` and `print`.
define calls-from
  set $context = (struct _ksq_thread_context *)$arg0
  now
  set $own_pc = $pc
  set $own_sp = $sp
  set $is_away = 1
  set $i = 0
  while $i < 31
    eval "set $own_x%d = $x%d", $i, $i
    eval "set $x%d = $context->x[%d]", $i, $i
    set $i = $i + 1
  end
  set $sp = $context->sp
  set $pc = $context->pc
  backtrace 30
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
    now
    backtrace 30
  else
    calls-from $thread->context
  end
end
document calls-of
Shows the calls of the thread with that number, and stays there for `up` and `print` until `now`.
end

# A failing image first writes a crash log, which contains the registers if the reason is an exception. The host can also
# request a crash log.
hbreak *_ksq_crashlog_write
commands
  silent
  if $x0 == KSQ_CRASH_MESSAGE_LOG
    continue
  end
  printf "the image has stopped, reason %u\n", (unsigned)$x0
  if $x1 != 0
    calls-from $x1
  else
    backtrace 30
  end
  threads
end
