#!/bin/sh
# Starts the version that the file `current` names. `trial` is there until a window has shown after an update; a new version
# that fails before that gives way to the one that `trial` names, which is told of it.
home=$0
if [ -L "$home" ]; then home=$(readlink -f -- "$home"); fi
case $home in */*) home=${home%/*} ;; *) home=. ;; esac
read -r version < "$home/current"

# Whoever outlives an update knows only this file: agents run their hook with it.
if [ "$MARROVEK_RUN_SCRIPT" = 1 ]; then
  unset MARROVEK_RUN_SCRIPT
  exec "$home/$version/node" "$@"
fi

if [ -f "$home/trial" ]; then
  "$home/$version/node" "$home/$version/out/main.js" "$@"
  code=$?
  if [ $code -eq 0 ] || ! read -r before < "$home/trial" || [ ! -d "$home/$before" ]; then exit $code; fi
  export MARROVEK_FAILED_VERSION="$version"
  version=$before
fi
exec "$home/$version/node" "$home/$version/out/main.js" "$@"
