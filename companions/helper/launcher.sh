#!/bin/sh
# Becomes the helper: `exec` leaves no second process behind that could outlive it.
here=$(dirname "$(readlink -f "$0")")
app="$here/../../../ravvel"
if [ -n "$RAVVEL_RUNTIME" ]; then
  exec env ELECTRON_RUN_AS_NODE=1 "$RAVVEL_RUNTIME" "$here/index.cjs"
elif [ -x "$app" ]; then
  exec env ELECTRON_RUN_AS_NODE=1 "$app" "$here/index.cjs"
else
  exec node "$here/index.cjs"
fi
