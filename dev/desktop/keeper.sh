#!/bin/sh
# Ends a virtual desktop once standard input closes, which also happens when its owner was killed.
# Every process of the desktop is found by the mark in its environment.
mark=$1 folder=$2
cat >/dev/null
for round in 1 2 3 4 5 6 7 8 9 10; do
  found=$(grep -lzsx "MURVO_DESKTOP=$mark" /proc/[0-9]*/environ | grep -v "^/proc/$$/")
  for file in $found; do
    process=${file#/proc/}
    kill -KILL "${process%/environ}" 2>/dev/null
  done
  # A process on its way out may still have written there.
  [ -z "$found" ] && rm -rf "$folder" 2>/dev/null && break
  sleep 0.05
done
