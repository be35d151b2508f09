#!/bin/sh
# Stands in the place of Electron's program in an AppImage: what only helps before Electron starts.

# As in `launch.ts`: on KDE and UOS fcitx, as it is set up there, reaches Electron under X11 only.
case "$DISPLAY $GTK_IM_MODULE $XDG_CURRENT_DESKTOP" in
  :*" fcitx KDE" | :*" fcitx Deepin") set -- --ozone-platform=x11 "$@" ;;
esac
# With the image's old libnotify a click on a notice doesn't bring the window on Wayland. The system's is newer.
if /sbin/ldconfig -p | grep -q libnotify.so.4; then
  LD_LIBRARY_PATH=${LD_LIBRARY_PATH#"$APPDIR/usr/lib"}
  LD_LIBRARY_PATH=${LD_LIBRARY_PATH#:}
fi
exec "$(readlink -f "$0")-electron" "$@"
