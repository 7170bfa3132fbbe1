#!/bin/sh
exec systemctl suspend
