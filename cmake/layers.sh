#!/bin/sh
# layers.sh: checks that folders depend on each other in one direction only, so that small tests and images stay small.
# 1. Top-level folders are layered: a file may include its own folder and those in the lines above it.
# 2. The images' sources include nothing from the folders native/ and test_kit/, which are made for tests.
# 3. The folders within a top-level folder do not include each other in a circle. The files beside them count as one more.
# 4. soc/ and host/ include only those headers of the images that work without the kernel: formats, registers and
#    calculations, but no drivers or services.
# Unit tests and the files in native/ and test_kit/ may include everything.
set -eu
cd "$(dirname "$0")/.."
layers='common
chip
kernel
kit
display hub sense neural gpu dmashim
images
soc
host
tools tests'
mistakes=$({
  echo "$layers"
  grep -rnE --include='*.h' --include='*.cpp' --include='*.S' --exclude-dir=build '^#include "' |
    grep -vE '^[^:]*(_test\.cpp|/(native|test_kit)/[^:]*):'
} | awk -F '"' '
  function needs_kernel(header) {
    return header ~ /^kernel\// && header !~ /^kernel\/protocol\// || header in kernel_users
  }
  function folder_of(file,    part) { return split(file, part, "/") > 2 ? part[1] "/" part[2] : part[1] }
  NF == 1 {
    for (i = split($0, folder, " "); i; --i) layer[folder[i]] = NR
    layers_above[NR + 1] = layers_above[NR] " " $0
    next
  }
  {
    split($1, place, ":")
    split(place[1], from, "/")
    split($2, to, "/")
    include = place[1] ":" place[2] " includes " $2
    own_layer = layer[from[1]]
    is_firmware = own_layer < layer["soc"]
    if (is_firmware) firmware_includes[place[1] " " $2]
    else if (from[1] == "soc" || from[1] == "host") outside_includes[include] = $2
    if (!own_layer || !layer[to[1]]) new_folders[own_layer ? to[1] : from[1]]
    else if (is_firmware && layer[to[1]] >= layer["soc"])
      print include ": images must not depend on the simulator or the host. What describes the chip belongs in chip/, " \
        "other shared declarations next to the driver"
    else if (from[1] != to[1] && layer[to[1]] >= own_layer)
      print include ": " from[1] " may only include" layers_above[own_layer] ". Move the declarations to one of these"
    else if (is_firmware && $2 ~ /\/(native|test_kit)\//)
      print include ": this header is only for tests. If the including file is, too, move it to native/"
    else if (from[1] == to[1] && folder_of(place[1]) != folder_of($2)) {
      pair = folder_of(place[1]) " " folder_of($2)
      ++includes[pair]
      example[pair] = include
    }
  }
  END {
    for (name in new_folders) print "Add the new folder " name " to the layers in cmake/layers.sh"
    do {
      is_done = 1
      for (pair in firmware_includes) {
        split(pair, file, " ")
        if (file[1] in kernel_users || !needs_kernel(file[2])) continue
        kernel_users[file[1]]
        is_done = 0
      }
    } while (!is_done)
    for (include in outside_includes)
      if (needs_kernel(outside_includes[include]))
        print include ": this header needs the kernel. Move the formats that the simulator and the host need to a header " \
          "of their own"
    do {  # Removes folders that include none of the remaining ones, or that none of them includes: they are in no circle.
      split("", includers)
      split("", included)
      for (pair in includes) {
        split(pair, folder, " ")
        includers[folder[1]] = included[folder[2]] = 1
      }
      is_done = 1
      for (pair in includes) {
        split(pair, folder, " ")
        if (folder[1] in included && folder[2] in includers) continue
        delete includes[pair]
        is_done = 0
      }
    } while (!is_done)
    for (pair in includes) {
      split(pair, folder, " ")
      print "Circle: " folder[1] " includes " folder[2] " (" includes[pair] " x), for example " example[pair] \
        ". To break it, move a header down or the including file up" | "sort -t \"(\" -k 2n"
    }
  }')
[ -z "$mistakes" ] || { echo "$mistakes"; exit 1; }
