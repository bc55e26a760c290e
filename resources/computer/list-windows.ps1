# Lists the windows of the desktop and the programs that own them, as one line of JSON.
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)
Add-Type -TypeDefinition @'
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;
using System.Text;

public static class DesktopWindows {
  [StructLayout(LayoutKind.Sequential)]
  public struct Rect { public int Left; public int Top; public int Right; public int Bottom; }

  public class Window {
    public long hwnd;
    public uint pid;
    public string title;
    public int x;
    public int y;
    public int width;
    public int height;
    public bool minimized;
  }

  private delegate bool Visit(IntPtr window, IntPtr unused);

  [DllImport("user32.dll")] private static extern bool EnumWindows(Visit visit, IntPtr unused);
  [DllImport("user32.dll")] private static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] private static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] private static extern bool GetWindowRect(IntPtr window, out Rect rect);
  [DllImport("user32.dll")] private static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] private static extern int GetWindowTextLength(IntPtr window);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  private static extern int GetWindowText(IntPtr window, StringBuilder text, int length);

  public static List<Window> List() {
    var found = new List<Window>();
    EnumWindows((window, unused) => {
      int length = GetWindowTextLength(window);
      if (!IsWindowVisible(window) || length == 0) return true;
      var title = new StringBuilder(length + 1);
      GetWindowText(window, title, title.Capacity);
      Rect rect;
      uint pid;
      GetWindowRect(window, out rect);
      GetWindowThreadProcessId(window, out pid);
      found.Add(new Window {
        hwnd = window.ToInt64(), pid = pid, title = title.ToString(), x = rect.Left, y = rect.Top,
        width = rect.Right - rect.Left, height = rect.Bottom - rect.Top, minimized = IsIconic(window)
      });
      return true;
    }, IntPtr.Zero);
    return found;
  }
}
'@
$windows = @([DesktopWindows]::List())
$owners = @($windows | ForEach-Object { [int]$_.pid } | Sort-Object -Unique)
$processes = @(Get-Process -Id $owners -ErrorAction SilentlyContinue | ForEach-Object {
  @{ ProcessId = $_.Id; Name = $_.ProcessName; ExecutablePath = $_.Path }
})
@{ windows = $windows; processes = $processes } | ConvertTo-Json -Depth 4 -Compress
