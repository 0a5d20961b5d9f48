#!/bin/sh
# Starts the newest Murvo that is here: the installed package's, or one that an update has put into the person's folder.
launcher=$(readlink -f "$0")
program=${launcher%/*}
for updated in "${XDG_CONFIG_HOME:-$HOME/.config}"/murvo/versions/*; do
  # An update that has never come up gets one try.
  [ -x "$updated/murvo" ] && { [ -e "$updated/works" ] || [ ! -e "$updated/tried" ]; } &&
    dpkg --compare-versions "$(cat "$updated/version")" gt "$(cat "$program/version")" && program=$updated
done
[ "$program" = "${launcher%/*}" ] || touch "$program/tried" 2>/dev/null
# Whoever starts it again has to come by here.
MURVO_LAUNCHER=$launcher exec "$program/murvo" "$program/dist/main.js" "$@"
