#!/bin/sh
# Starts the newest Murvo that is here: the installed package's, or one that an update has put into the person's folder.
launcher=$(readlink -f "$0")
program=${launcher%/*}
updated=${XDG_CONFIG_HOME:-$HOME/.config}/murvo/program
if [ -x "$updated/murvo" ] && dpkg --compare-versions "$(cat "$updated/version")" gt "$(cat "$program/version")"; then
  program=$updated
fi
# Whoever starts it again has to come by here.
MURVO_LAUNCHER=$launcher exec "$program/murvo" "$program/dist/main.js" "$@"
