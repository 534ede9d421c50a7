#!/bin/sh
# parts.sh OUTPUT: lists the parts of each test and each test image, as lines "FILE: PART... | REACHED...".
#
# A unit test consists of its own module, and of all modules whose headers these include directly or indirectly.
# FOLDER/native/X.cpp replaces FOLDER/X.cpp. A module that kernel/native replaces is only used if the first lines of the test
# request it. Headers whose module has more files than the one with the same name also contain such a line:
#   // needs: kernel/threads images/minimal      modules, or all modules of a folder; for a test also the images that it loads
#   // image: dispfw/devices.cpp KERNEL release  for the firmware of an image test: further sources from images/, and options
#                                                of firmware_image
#
# parts.sh --why TEST MODULE: prints the chain of headers through which a unit test includes a module. Both are paths.
set -eu
test='' module=''
if [ "$1" = --why ]; then
  test=$2 module=$3
  folder=$(mktemp -d)
  trap 'rm -r "$folder"' EXIT
  set -- "$folder/parts"
fi
find */ -name build -prune -o \( -name '*.cpp' -o -name '*.h' \) -print >"$1.files"
find */ -name build -prune -o -type d -print >"$1.folders"  # changes when files are added or removed
{
  cat "$1.files"
  xargs grep -HE '^(#include "|// (needs|image): )' <"$1.files"
} | awk -F ':' -v why_test="$test" -v why_module="$module" '
  function module_of(header) { sub(/h$/, "cpp", header); return header }

  # The files themselves
  NF == 1 {
    exists[$1] = 1
    if ($1 ~ /_test\.cpp$|^tests\/.*_image\.cpp$/) tests[++test_count] = $1
    else if ($1 ~ /\.cpp$/) { folder = $1; sub("/[^/]*$", "", folder); modules[folder] = modules[folder] " " $1 }
    next
  }
  $2 ~ /^#include/ {
    split($2, quoted, "\"")
    includes[$1] = includes[$1] " " quoted[2]
    if ($1 ~ /^kernel\/native\// && quoted[2] ~ /^kernel\//) stood_for[module_of(quoted[2])] = 1
    next
  }
  { notes[$1] = notes[$1] $3 }

  # The modules whose headers a file includes directly or indirectly, and the modules that these headers request
  function follow(file) {
    if (file in reached) return
    split("", seen)
    asked = ""
    reached[file] = through_headers(file, "")
    asked_by[file] = asked
  }
  function through_headers(file, found,    count, headers, i, module) {
    count = split(includes[file], headers, " ")
    for (i = 1; i <= count; ++i) {
      if (headers[i] in seen) continue
      seen[headers[i]] = 1
      asked = asked notes[headers[i]]
      module = module_of(headers[i])
      if (module in exists) found = found " " module
      found = through_headers(headers[i], found)
    }
    return found
  }

  function add(module,    stand_in) {
    stand_in = module
    sub("[^/]*$", "native/&", stand_in)
    if (stand_in in exists) module = stand_in
    if (module in is_part) return
    is_part[module] = 1
    parts[++part_count] = module
  }
  function add_all(words,    count, word, i) {
    count = split(words, word, " ")
    for (i = 1; i <= count; ++i)
      if (word[i] in modules && word[i] !~ /^images\//) add_all(modules[word[i]])
      else add(word[i])
  }
  function is_of_pc(test) { return test ~ /^(host|soc|tests|tools)\// && notes[test] !~ /\.cpp/ }
  function find_parts(test,    i, own, file, count, module, j) {
    split("", is_part)
    part_count = 0
    own = test
    sub(/_test/, "", own)
    if (own in exists) add(own)
    add_all(notes[test])
    for (i = 0; i <= part_count; ++i) {
      follow(file = i ? parts[i] : test)
      add_all(asked_by[file])
    }
    asked_count = part_count
    for (i = 0; i <= part_count; ++i) {
      follow(file = i ? parts[i] : test)
      add_all(asked_by[file])
      count = split(reached[file], module, " ")
      for (j = 1; j <= count; ++j)
        if (!(module[j] in stood_for)) add(module[j])
    }
  }
  function list_parts(test,    i) {
    find_parts(test)
    printf "%s:", test
    for (i = 1; i <= part_count; ++i) printf "%s %s", i == asked_count + 1 ? " |" : "", parts[i]
    print ""
  }

  # The shortest chain of headers from the test
  function come(file, from) {
    if (file in came_from) return
    came_from[file] = from
    on_the_way[++way_count] = file
  }
  function come_all(words, from,    count, word, i) {
    count = split(words, word, " ")
    for (i = 1; i <= count; ++i)
      if (word[i] in modules) come_all(modules[word[i]], from)
      else if (word[i] in is_part) come(word[i], from)
  }
  function explain(test, wanted,    i, j, count, header, module, stand_in) {
    find_parts(test)
    come(test, "")
    for (i = 1; i <= way_count && !(wanted in came_from); ++i) {
      count = split(includes[on_the_way[i]], header, " ")
      for (j = 1; j <= count; ++j) come(header[j], on_the_way[i])
      come_all(notes[on_the_way[i]], on_the_way[i])
      module = stand_in = module_of(on_the_way[i])
      sub("[^/]*$", "native/&", stand_in)
      come_all(module " " stand_in, on_the_way[i])
    }
    if (!(wanted in came_from)) print wanted " is no part of " test
    else for (; wanted; wanted = came_from[wanted]) print wanted
  }
  END {
    if (why_test) {
      explain(why_test, why_module)
      exit
    }
    for (i = 1; i <= test_count; ++i)
      if (tests[i] ~ /_image\.cpp$/ || is_of_pc(tests[i])) print tests[i] ":" notes[tests[i]]
      else list_parts(tests[i])
  }' >"$1.new"
if [ -n "$test" ]; then
  cat "$1.new"
  exit
fi
cmp -s "$1.new" "$1" || mv "$1.new" "$1"
{
  echo "$1: \\"
  sed "s#.*#  $PWD/& \\\\#" "$1.files" "$1.folders"
  echo
} >"$1.d"
