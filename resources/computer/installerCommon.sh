# What the driver's installer takes from the file beside it. It installs the driver and changes no other program.
stop_cua_driver_daemons() { command -v cua-driver >/dev/null 2>&1 && cua-driver stop >/dev/null 2>&1; return 0; }
show_cua_driver_daemon_survivors() { return 0; }
unregister_other_cua_driver_copies() { return 0; }
cua_driver_lsregister_path() {
  echo /System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister
}
