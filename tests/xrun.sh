#!/bin/bash
# xrun.sh PROGRAM [ARGUMENT...]
#
# Runs a program on a private display with a window manager, both of which end with it.

number=$(mktemp)
display=
manager=
program=
trap 'kill $program $manager $display 2>/dev/null; rm -f "$number"' EXIT
trap 'exit 143' TERM INT

fail()
{
    echo "xrun.sh: $1 does not start" >&2
    exit 99
}

# Unlike xvfb-run -a, -displayfd finds a free number even if many displays start at once.
setpriv --pdeathsig KILL Xvfb -displayfd 3 -screen 0 1280x1024x24 -nolisten tcp \
    3>"$number" >/dev/null 2>&1 &
display=$!
until [[ -s $number ]]; do
    kill -0 $display 2>/dev/null || fail Xvfb
    sleep 0.01
done

export DISPLAY=:$(<"$number")
export GDK_BACKEND=x11 NO_AT_BRIDGE=1 LC_ALL=C.UTF-8 DBUS_SESSION_BUS_ADDRESS=disabled:
unset GTK_THEME WAYLAND_DISPLAY

setpriv --pdeathsig KILL openbox --sm-disable >/dev/null 2>&1 &
manager=$!
until xprop -root _NET_SUPPORTING_WM_CHECK 2>/dev/null | grep -q '# 0x'; do
    kill -0 $manager 2>/dev/null || fail openbox
    sleep 0.01
done

setpriv --pdeathsig KILL "$@" <&0 &
program=$!
wait $program
