#!/bin/sh
exec systemctl reboot
