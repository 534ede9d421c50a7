#!/bin/sh
# type_names.sh: finds types that have one name and two definitions within one image. The linker does not tell: the first
# template that meets both would take the wrong size.
set -eu
cd "$(dirname "$0")/.."
find chip kernel common display kit hub sense neural gpu dmashim \( -name native -o -name '*_test.cpp' \) -prune -o \
  \( -name '*.cpp' -o -name '*.h' \) -type f -print | sort | xargs awk '
  # What stands before a brace says what it opens: the name of a namespace or of a type, or "{" for anything else.
  function opened_by(text,    i, folder) {
    if (text ~ /(^|[^a-zA-Z_])namespace([ \t]|$)/) {
      sub(/.*namespace[ \t]*/, "", text)
      sub(/[ \t]+$/, "", text)
      return text == "" ? "unnamed" : text
    }
    if (text ~ /extern *""[ \t]*$/) return ""
    sub(/^[ \t]*template *<.*> *(struct|class|union)/, "struct", text)
    if (text !~ /(^|[ \t])(class|struct|union|enum)[ \t]/ || text ~ /[()=]/) return "{"
    sub(/.*(class|struct|union|enum)[ \t]+/, "", text)
    gsub(/\[\[[^]]*\]\]|[^:]:[^:].*|[ \t]final.*/, "", text)
    sub(/^[ \t]+/, "", text)
    sub(/[ \t].*/, "", text)
    if (text == "" || text ~ /^:|</) return "{"
    for (i = 1; i <= depth; ++i)
      if (scope[i] == "{" || scope[i] == "unnamed") return "{"
    for (i = depth; i; --i)
      if (scope[i] != "") text = scope[i] "::" text
    folder = FILENAME
    sub(/\/.*/, "", folder)
    if (index(places[text], FILENAME " ") == 0) {
      places[text] = places[text] FILENAME " "
      folders[text] = folders[text] " " (folder == "kit" ? "display" : folder)
    }
    return text
  }
  FNR == 1 { depth = 0; before = "" }
  /^[ \t]*#/ { continued = /\\$/; next }
  continued { continued = /\\$/; next }
  {
    gsub(/\\./, "")
    gsub(/"[^"]*"/, "\"\"")
    gsub(/\047[^\047]*\047/, "0")
    sub(/\/\/.*/, "")
    while (match($0, /[{};]/)) {
      before = before " " substr($0, 1, RSTART - 1)
      mark = substr($0, RSTART, 1)
      $0 = substr($0, RSTART + 1)
      if (mark == "{") { opened = opened_by(before); scope[++depth] = opened }
      if (mark == "}" && depth) --depth
      before = ""
    }
    before = before " " $0
  }
  # Two applications never meet in an image, but each meets the kernel and what is common.
  END {
    for (name in places) {
      count = split(folders[name], where, " ")
      split("", seen)
      shared = met = 0
      for (i = 1; i <= count; ++i) {
        if (where[i] == "chip" || where[i] == "kernel" || where[i] == "common") ++shared
        else if (++seen[where[i]] > met) met = seen[where[i]]
      }
      if (shared + met > 1) { print name ": " places[name]; found = 1 }
    }
    exit found
  }'
