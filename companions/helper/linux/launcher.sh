#!/bin/sh
# Starts the helper with the application's own runtime, since people have no Node. `exec` becomes the helper: a second
# process could outlive it.
here=$(dirname "$(readlink -f "$0")")
runtime=${RAVVEL_RUNTIME:-$here/../ravvel}
[ -x "$runtime" ] || runtime=node
export ELECTRON_RUN_AS_NODE=1
exec "$runtime" "$here/index.cjs"
