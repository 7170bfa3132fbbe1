#!/bin/bash
# xrun.sh PROGRAM [ARGUMENT...]
#
# Runs a program on a private display with a window manager, both of which end with it.

number=$(mktemp)
trap 'kill $(jobs -pr) 2>/dev/null; rm -f "$number"' EXIT
trap 'exit 143' TERM INT

export GDK_BACKEND=x11 NO_AT_BRIDGE=1 LC_ALL=C.UTF-8 DBUS_SESSION_BUS_ADDRESS=disabled:
unset GTK_THEME WAYLAND_DISPLAY

# Unlike kill -0, never true for another process that has got the same ID since.
is_running()
{
    [[ " $(echo $(jobs -pr)) " == *" $1 "* ]]
}

start_display()
{
    # Unlike xvfb-run -a, -displayfd finds a free number even if many displays start at once.
    : >"$number"
    setpriv --pdeathsig KILL Xvfb -displayfd 3 -screen 0 1280x1024x24 -nolisten tcp \
        3>"$number" >/dev/null 2>&1 &
    display=$!
    until [[ -s $number ]]; do
        is_running $display || return 1
        sleep 0.01
    done
    export DISPLAY=:$(<"$number")

    setpriv --pdeathsig KILL openbox --sm-disable >/dev/null 2>&1 &
    manager=$!
    until xprop -root _NET_SUPPORTING_WM_CHECK 2>/dev/null | grep -q '# 0x'; do
        is_running $manager || return 1
        sleep 0.01
    done
}

# Starting can fail on a very busy machine.
until start_display; do
    kill $(jobs -pr) 2>/dev/null
    if ((++failures == 3)); then
        echo "xrun.sh: the display or its window manager does not start" >&2
        exit 99
    fi
done

setpriv --pdeathsig KILL "$@" <&0 &
wait $!
