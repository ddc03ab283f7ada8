# Presses the calculator's buttons for $left, $operator and $right, which the server sets above this text together
# with $showPointer. Prints how often the pointer moved and then the display, or one word that names what failed.
# It travels encoded on a command line: keep it below 10,000 characters.
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)
Add-Type -AssemblyName @('UIAutomationClient', 'UIAutomationTypes', 'System.Windows.Forms', 'System.Drawing')
$automation = [System.Windows.Automation.AutomationElement]
$script:moves = 0

function Stop-With($word) {
  [Console]::Out.WriteLine($word)
  exit 1
}

function Find-Control($parent, $id) {
  $condition = New-Object System.Windows.Automation.PropertyCondition($automation::AutomationIdProperty, $id)
  return $parent.FindFirst('Descendants', $condition)
}

function Find-Calculator {
  $windows = $automation::RootElement.FindAll('Children', [System.Windows.Automation.Condition]::TrueCondition)
  foreach ($candidate in $windows) {
    if ($candidate.Current.ClassName -ne 'ApplicationFrameWindow') { continue }
    if (Find-Control $candidate 'CalculatorResults') { return $candidate }
  }
}

function Invoke-Button($id) {
  $button = Find-Control $window $id
  if (-not $button) { Stop-With 'NO_BUTTON' }
  if ($showPointer) {
    $box = $button.Current.BoundingRectangle
    $x = [int]($box.X + $box.Width / 2)
    $y = [int]($box.Y + $box.Height / 2)
    [System.Windows.Forms.Cursor]::Position = New-Object System.Drawing.Point($x, $y)
    $script:moves += 1
    Start-Sleep -Milliseconds 120
  }
  $button.GetCurrentPattern([System.Windows.Automation.InvokePattern]::Pattern).Invoke()
}

function Get-Buttons($number) {
  $digits = [Math]::Abs([double]$number).ToString('R', [System.Globalization.CultureInfo]::InvariantCulture)
  if ($digits -notmatch '^[0-9.]{1,16}$') { Stop-With 'BAD_NUMBER' }
  foreach ($digit in $digits.ToCharArray()) {
    if ($digit -eq '.') { 'decimalSeparatorButton' } else { 'num' + $digit + 'Button' }
  }
  if ($number -lt 0) { 'negateButton' }
}

$operators = @{ '+' = 'plusButton'; '-' = 'minusButton'; '*' = 'multiplyButton'; '/' = 'divideButton' }
$buttons = @('clearButton') + @(Get-Buttons $left) + @($operators[$operator]) + @(Get-Buttons $right) + @('equalButton')

$window = Find-Calculator
if (-not $window) { Start-Process (Join-Path $env:SystemRoot 'System32\calc.exe') }
$deadline = (Get-Date).AddSeconds(8)
while (-not $window) {
  if ((Get-Date) -gt $deadline) { Stop-With 'NO_WINDOW' }
  Start-Sleep -Milliseconds 200
  $window = Find-Calculator
}

# some modes show the button that clears everything only once the entry is empty
if (Find-Control $window 'clearEntryButton') { Invoke-Button 'clearEntryButton' }
foreach ($id in $buttons) { Invoke-Button $id }
Start-Sleep -Milliseconds 150
$display = Find-Control $window 'CalculatorResults'
[Console]::Out.WriteLine($script:moves)
[Console]::Out.WriteLine($display.Current.Name)
