# Works on the desktop of Windows for the agent, in physical pixels. Reads one request as JSON on standard input; the
# last line of its output is the reply, and a line {"desktopTarget": ...} before it names what is being worked on.
# For Windows PowerShell 5.1, which reads this file in the system's code page: keep it ASCII.
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$utf8 = New-Object System.Text.UTF8Encoding($false)
[Console]::OutputEncoding = $utf8

$native = @'
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;
using System.Text;

public static class Native {
  public struct Rect { public int Left, Top, Right, Bottom; }
  public struct Point { public int X, Y; }
  delegate bool Visit(IntPtr window, IntPtr unused);
  [DllImport("user32")] static extern bool EnumWindows(Visit visit, IntPtr unused);
  [DllImport("user32")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32")] static extern int GetWindowThreadProcessId(IntPtr window, out int process);
  [DllImport("user32")] static extern bool GetCursorPos(out Point point);
  [DllImport("dwmapi")] static extern int DwmGetWindowAttribute(IntPtr window, int name, out Rect value, int size);
  [DllImport("dwmapi")] static extern int DwmGetWindowAttribute(IntPtr window, int name, out int value, int size);
  [DllImport("kernel32")] static extern IntPtr OpenProcess(int access, bool inherit, int process);
  [DllImport("kernel32")] static extern bool CloseHandle(IntPtr handle);
  [DllImport("advapi32")] static extern bool OpenProcessToken(IntPtr process, int access, out IntPtr token);
  [DllImport("advapi32")] static extern bool GetTokenInformation(IntPtr token, int name, out int value, int size, out int used);
  [DllImport("user32")] public static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
  [DllImport("user32")] public static extern int GetSystemMetrics(int name);
  [DllImport("user32")] public static extern IntPtr GetForegroundWindow();
  [DllImport("user32")] public static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32")] public static extern bool IsIconic(IntPtr window);
  [DllImport("user32")] public static extern bool ShowWindow(IntPtr window, int command);
  [DllImport("user32")] public static extern bool PostMessage(IntPtr window, int message, IntPtr first, IntPtr second);
  [DllImport("user32")] public static extern bool SetCursorPos(int x, int y);
  [DllImport("user32")] public static extern void mouse_event(int flags, int x, int y, int data, IntPtr extra);
  [DllImport("user32")] public static extern void keybd_event(byte key, byte scan, int flags, IntPtr extra);

  public static List<IntPtr> Windows() {
    var found = new List<IntPtr>();
    EnumWindows((window, unused) => {
      int cloaked;
      DwmGetWindowAttribute(window, 14, out cloaked, 4);
      if (IsWindowVisible(window) && cloaked == 0 && Title(window) != "") found.Add(window);
      return true;
    }, IntPtr.Zero);
    return found;
  }
  public static string Title(IntPtr window) {
    var text = new StringBuilder(512);
    GetWindowText(window, text, text.Capacity);
    return text.ToString();
  }
  public static int Owner(IntPtr window) { int process; GetWindowThreadProcessId(window, out process); return process; }
  public static Rect Frame(IntPtr window) { Rect frame; DwmGetWindowAttribute(window, 9, out frame, 16); return frame; }
  public static Point Pointer() { Point point; GetCursorPos(out point); return point; }
  public static bool IsElevated(int id) {
    IntPtr token, process = OpenProcess(0x1000, false, id);
    int elevated = 1, used;
    if (OpenProcessToken(process, 8, out token)) { GetTokenInformation(token, 20, out elevated, 4, out used); CloseHandle(token); }
    CloseHandle(process);
    return elevated != 0;
  }
}
'@

function Write-Json($value) {
  [Console]::Out.WriteLine((ConvertTo-Json -InputObject $value -Compress -Depth 6))
}

function New-Rect($x, $y, $width, $height) {
  return @{ x = [int]$x; y = [int]$y; width = [int]$width; height = [int]$height }
}

function Show-Target($rect) {
  if ($rect) { Write-Json @{ desktopTarget = $rect } }
}

# ---- windows ----

function Get-WindowRecord($handle) {
  $owner = [Native]::Owner($handle)
  $frame = [Native]::Frame($handle)
  $record = @{
    title = [Native]::Title($handle)
    process = (Get-Process -Id $owner -ErrorAction SilentlyContinue).ProcessName
    pid = $owner
    handle = $handle.ToInt64()
    active = ($handle -eq [Native]::GetForegroundWindow())
    minimized = [Native]::IsIconic($handle)
    elevated = [Native]::IsElevated($owner)
  }
  if (-not $record.minimized) {
    $record.rect = New-Rect $frame.Left $frame.Top ($frame.Right - $frame.Left) ($frame.Bottom - $frame.Top)
  }
  return $record
}

function Get-MatchingWindows {
  foreach ($handle in [Native]::Windows()) {
    if ($request.handle -and ($handle.ToInt64() -ne $request.handle)) { continue }
    if ($request.pid -and ([Native]::Owner($handle) -ne $request.pid)) { continue }
    if ($request.title -and ([Native]::Title($handle) -notmatch $request.title)) { continue }
    Get-WindowRecord $handle
  }
}

function Get-Candidates {
  Get-MatchingWindows | Where-Object { $namesWindow -or $_.active }
}

function Find-Window {
  $found = @(Get-Candidates)
  if ($found.Count -eq 0) { throw 'No window matches. List them with desktop_windows.' }
  return $found[0]
}

function Set-Focus($window) {
  $handle = [IntPtr]$window.handle
  if ($window.minimized) { $null = [Native]::ShowWindow($handle, 9) }
  if ([Native]::GetForegroundWindow() -eq $handle) { return }
  # only the source of the last input may change the foreground
  [Native]::mouse_event(1, 0, 0, 0, [IntPtr]::Zero)
  $null = [Native]::SetForegroundWindow($handle)
  Start-Sleep -Milliseconds 150
  if ([Native]::GetForegroundWindow() -ne $handle) { throw 'Windows did not bring the window to the front.' }
}

function Invoke-WindowAction {
  $window = Find-Window
  $handle = [IntPtr]$window.handle
  $commands = @{ minimize = 6; maximize = 3; restore = 9 }
  Show-Target $window.rect
  if ($request.action -eq 'focus') { Set-Focus $window }
  elseif ($request.action -eq 'close') {
    if (-not [Native]::PostMessage($handle, 16, [IntPtr]::Zero, [IntPtr]::Zero)) { throw 'The window refused to be closed.' }
  }
  else { $null = [Native]::ShowWindow($handle, $commands[$request.action]) }
  return @{ action = $request.action; window = $window.title }
}

function Get-Screenshot {
  $window = @{}
  if ($request.scope -eq 'window') {
    $window = Find-Window
    if ($request.focus) { Set-Focus $window }
    $area = (Get-WindowRecord ([IntPtr]$window.handle)).rect
    if (-not $area) { throw 'The window is minimized. Restore it, or pass focus=true.' }
  }
  elseif ($request.scope -eq 'virtual') {
    $area = New-Rect ([Native]::GetSystemMetrics(76)) ([Native]::GetSystemMetrics(77)) ([Native]::GetSystemMetrics(78)) ([Native]::GetSystemMetrics(79))
  }
  else { $area = New-Rect 0 0 ([Native]::GetSystemMetrics(0)) ([Native]::GetSystemMetrics(1)) }

  $raw = New-Object System.Drawing.Bitmap($area.width, $area.height)
  [System.Drawing.Graphics]::FromImage($raw).CopyFromScreen($area.x, $area.y, 0, 0, $raw.Size)
  $factor = [Math]::Min(1.0, [double]$request.maxSize / [Math]::Max($area.width, $area.height))
  $width = [int][Math]::Max(1.0, $area.width * $factor)
  $height = [int][Math]::Max(1.0, $area.height * $factor)
  $image = New-Object System.Drawing.Bitmap($raw, $width, $height)
  $stream = New-Object System.IO.MemoryStream
  $image.Save($stream, [System.Drawing.Imaging.ImageFormat]::Jpeg)
  return @{
    mimeType = 'image/jpeg'
    base64 = [Convert]::ToBase64String($stream.ToArray())
    width = $width
    height = $height
    originX = $area.x
    originY = $area.y
    screenWidth = $area.width
    screenHeight = $area.height
    scaleX = [Math]::Round([double]$area.width / $width, 6)
    scaleY = [Math]::Round([double]$area.height / $height, 6)
    windowTitle = $window.title
    windowHandle = $window.handle
    windowPid = $window.pid
  }
}

# ---- controls ----

function Get-Controls($window) {
  $root = [System.Windows.Automation.AutomationElement]::FromHandle([IntPtr]$window.handle)
  return $root.FindAll('Descendants', [System.Windows.Automation.Automation]::ControlViewCondition)
}

function Find-Control($window) {
  foreach ($control in (Get-Controls $window)) {
    if ($request.name -and ($control.Current.Name -ne $request.name)) { continue }
    if ($request.automationId -and ($control.Current.AutomationId -ne $request.automationId)) { continue }
    return $control
  }
}

function Get-Pattern($control, $kind) {
  $pattern = $null
  if ($control -and $control.TryGetCurrentPattern($kind::Pattern, [ref]$pattern)) { return $pattern }
}

function Get-ControlRect($control) {
  $box = $control.Current.BoundingRectangle
  if (-not $box.IsEmpty) { return (New-Rect $box.X $box.Y $box.Width $box.Height) }
}

function Get-Centre($rect) {
  if ($rect) { return @{ x = [int]($rect.x + $rect.width / 2); y = [int]($rect.y + $rect.height / 2) } }
}

function Get-Tree {
  $window = Find-Window
  $interactive = 'Button|CheckBox|ComboBox|Document|Edit|Hyperlink|Item$|Slider|Spinner'
  $elements = New-Object System.Collections.ArrayList
  foreach ($control in (Get-Controls $window)) {
    if ($elements.Count -ge $request.limit) { break }
    $now = $control.Current
    $type = $now.ControlType.ProgrammaticName.Replace('ControlType.', '')
    if ($request.interactive -and ($now.IsOffscreen -or ($type -notmatch $interactive))) { continue }
    if ($request.filter -and -not (@($type, $now.Name, $now.AutomationId) -match $request.filter)) { continue }
    $centre = Get-Centre (Get-ControlRect $control)
    $record = @{ type = $type; name = $now.Name; automationId = $now.AutomationId; cx = $centre.x; cy = $centre.y; enabled = $now.IsEnabled }
    $value = Get-Pattern $control ([System.Windows.Automation.ValuePattern])
    if ($value -and -not $now.IsPassword) { $record.value = $value.Current.Value }
    $toggle = Get-Pattern $control ([System.Windows.Automation.TogglePattern])
    if ($toggle) { $record.toggleState = $toggle.Current.ToggleState.ToString() }
    $null = $elements.Add($record)
  }
  return @{ window = $window.title; count = $elements.Count; elements = $elements }
}

function Get-Probe {
  $windows = @(Get-Candidates)
  $window = $windows | Where-Object { (-not $namesControl) -or (Find-Control $_) } | Select-Object -First 1
  $front = Get-WindowRecord ([Native]::GetForegroundWindow())
  return @{ present = [bool]$window; matchedWindows = $windows.Count; frontmost = @{ process = $front.process }; window = $window }
}

# ---- mouse and keys ----

function Move-Pointer($point, $slowly) {
  if (-not $point) { throw 'This action needs a control, or x and y.' }
  $from = [Native]::Pointer()
  $count = 1
  if ($slowly -or $request.showPointer) { $count = 12 }
  foreach ($step in 1..$count) {
    $null = [Native]::SetCursorPos($from.X + ($point.x - $from.X) * $step / $count, $from.Y + ($point.y - $from.Y) * $step / $count)
    Start-Sleep -Milliseconds 15
  }
}

function Send-Mouse($point, $events) {
  Move-Pointer $point $false
  foreach ($flags in $events) { [Native]::mouse_event($flags, 0, 0, 0, [IntPtr]::Zero) }
}

function Send-Keys($chord) {
  $names = @{ ctrl = 'ControlKey'; control = 'ControlKey'; shift = 'ShiftKey'; alt = 'Menu'; win = 'LWin'; meta = 'LWin'; esc = 'Escape'; backspace = 'Back' }
  $codes = New-Object System.Collections.ArrayList
  foreach ($part in ([string]$chord).Split('+')) {
    $name = $part.Trim()
    if ($names.ContainsKey($name)) { $name = $names[$name] }
    if ($name -match '^[0-9]$') { $name = 'D' + $name }
    $key = $name -as [System.Windows.Forms.Keys]
    if (-not $key) { throw ('Unknown keys: ' + $chord) }
    $null = $codes.Add([byte]$key)
  }
  foreach ($flags in @(0, 2)) {
    foreach ($code in $codes) {
      # the keys that move the caret are the extended ones
      $extended = [int](($code -ge 33) -and ($code -le 46))
      [Native]::keybd_event($code, 0, $flags + $extended, [IntPtr]::Zero)
    }
    $codes.Reverse()
  }
}

# As characters, not keys: the keyboard's layout doesn't matter, and the clipboard is left alone.
function Send-Text($text) {
  if ($request.clear) {
    Send-Keys 'ctrl+a'
    Send-Keys 'delete'
  }
  $escaped = [regex]::Replace($text, '[+^%~(){}\[\]]', '{$0}')
  [System.Windows.Forms.SendKeys]::SendWait([regex]::Replace($escaped, '\r?\n', '{ENTER}'))
  if ($request.submit) { Send-Keys 'enter' }
}

# Through the control itself, without the pointer or the focus. Tells whether that was possible.
function Invoke-InBackground($control) {
  $invoke = Get-Pattern $control ([System.Windows.Automation.InvokePattern])
  $toggle = Get-Pattern $control ([System.Windows.Automation.TogglePattern])
  $value = Get-Pattern $control ([System.Windows.Automation.ValuePattern])
  if (($request.action -eq 'click') -and $invoke) { $invoke.Invoke() }
  elseif (($request.action -eq 'click') -and $toggle) { $toggle.Toggle() }
  elseif (($request.action -eq 'type') -and $value -and -not $request.submit) {
    $before = $value.Current.Value
    if ($request.clear) { $before = '' }
    $value.SetValue($before + $request.text)
  }
  else { return $false }
  return $true
}

function Assert-Unmoved($window) {
  foreach ($side in @('x', 'y', 'width', 'height')) {
    if ((-not $window.rect) -or ([Math]::Abs($window.rect[$side] - $request.expectedWindowRect.$side) -gt 2)) {
      throw 'The window has moved since the screenshot. Take a fresh desktop_screenshot.'
    }
  }
}

function Send-Input($control, $point) {
  $action = $request.action
  $clicks = @{ click = @(2, 4); double_click = @(2, 4, 2, 4); right_click = @(8, 16); middle_click = @(32, 64); move = @() }
  if ($clicks.ContainsKey($action)) { Send-Mouse $point $clicks[$action] }
  elseif ($action -eq 'drag') {
    if (($null -eq $request.toX) -or ($null -eq $request.toY)) { throw 'drag needs toX and toY.' }
    Send-Mouse $point @(2)
    Move-Pointer @{ x = $request.toX; y = $request.toY } $true
    [Native]::mouse_event(4, 0, 0, 0, [IntPtr]::Zero)
  }
  elseif ($action -eq 'scroll') {
    $notches = 3
    if ($request.amount) { $notches = $request.amount }
    if ($point) { Move-Pointer $point $false }
    [Native]::mouse_event(2048, 0, 0, $notches * -120, [IntPtr]::Zero)
  }
  else {
    if ($control) { $control.SetFocus() } elseif ($point) { Send-Mouse $point $clicks.click }
    if ($action -eq 'keys') { Send-Keys $request.keys } else { Send-Text ([string]$request.text) }
  }
}

function Invoke-Act {
  $result = @{ action = $request.action; ok = $true }
  if ($request.action -eq 'clipboard_get') { return @{ action = $request.action; text = [System.Windows.Forms.Clipboard]::GetText() } }
  if ($request.action -eq 'clipboard_set') {
    if ($request.text) { [System.Windows.Forms.Clipboard]::SetText($request.text) } else { [System.Windows.Forms.Clipboard]::Clear() }
    return $result
  }

  $window = $null
  $control = $null
  $point = $null
  if ($namesWindow -or $namesControl) { $window = Find-Window }
  if ($window.elevated -and -not [Native]::IsElevated($PID)) { throw 'The window runs as administrator: Windows lets no input through to it.' }
  if ($window -and $request.expectedWindowRect) { Assert-Unmoved $window }
  if ($namesControl) {
    $control = Find-Control $window
    if (-not $control) { throw 'No control matches. List them with desktop_tree.' }
    Show-Target (Get-ControlRect $control)
  }
  elseif (($null -ne $request.x) -and ($null -ne $request.y)) {
    $point = @{ x = $request.x; y = $request.y }
    Show-Target (New-Rect ($point.x - 16) ($point.y - 16) 32 32)
  }
  else { Show-Target $window.rect }

  if (($request.executionMode -eq 'background') -and (Invoke-InBackground $control)) { return $result }
  if ($window) { Set-Focus $window }
  if ($control) { $point = Get-Centre (Get-ControlRect $control) }
  Send-Input $control $point
  return $result
}

function Start-Target {
  $start = New-Object System.Diagnostics.ProcessStartInfo($request.target)
  if ($request.executionMode -eq 'background') { $start.WindowStyle = 'Minimized' }
  $null = [System.Diagnostics.Process]::Start($start)
  return @{ launched = $request.target }
}

# ---- the request ----

try {
  $reader = New-Object System.IO.StreamReader([Console]::OpenStandardInput(), $utf8)
  $request = ConvertFrom-Json $reader.ReadToEnd()
  $namesWindow = $request.title -or $request.pid -or $request.handle
  $namesControl = $request.name -or $request.automationId
  Add-Type -TypeDefinition $native
  $null = [Native]::SetThreadDpiAwarenessContext([IntPtr](-4))
  Add-Type -AssemblyName @('UIAutomationClient', 'UIAutomationTypes', 'WindowsBase', 'System.Windows.Forms', 'System.Drawing')
  $operations = @{
    list = { @{ windows = @(Get-MatchingWindows) } }
    window_op = { Invoke-WindowAction }
    screenshot = { Get-Screenshot }
    tree = { Get-Tree }
    probe = { Get-Probe }
    launch = { Start-Target }
    act = { Invoke-Act }
  }
  $data = & $operations[$request.op]
  Write-Json @{ ok = $true; data = $data }
}
catch {
  Write-Json @{ ok = $false; error = $_.Exception.Message }
}
