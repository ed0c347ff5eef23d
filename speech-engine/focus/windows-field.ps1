# Answers each line from a port of this machine with one line of JSON: what the control with the keyboard focus holds.
param([int]$Port)
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes, WindowsBase
try {
  # Else the positions would be those of an unscaled screen.
  $user32 = Add-Type -Name User32 -Namespace Native -PassThru -MemberDefinition '[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();'
  [void]$user32::SetProcessDPIAware()
} catch { }

$automation = [System.Windows.Automation.AutomationElement]
$valuePattern = [System.Windows.Automation.ValuePattern]::Pattern
$textPattern = [System.Windows.Automation.TextPattern]::Pattern
$rangeStart = [System.Windows.Automation.Text.TextPatternRangeEndpoint]::Start
$rangeEnd = [System.Windows.Automation.Text.TextPatternRangeEndpoint]::End
$character = [System.Windows.Automation.Text.TextUnit]::Character
$longest = 200000

function Format-Rectangle($rectangle) {
  if ($null -eq $rectangle -or $rectangle.IsEmpty) { return $null }
  return @{ x = $rectangle.X; y = $rectangle.Y; width = $rectangle.Width; height = $rectangle.Height }
}

function Read-Caret($pattern, $answer) {
  $document = $pattern.DocumentRange
  $answer.text = $document.GetText($longest)
  $selections = @($pattern.GetSelection())
  if ($selections.Count -eq 0) { return }
  $selection = $selections[0]
  $answer.hasSelection = $selection.CompareEndpoints($rangeStart, $selection, $rangeEnd) -ne 0
  $before = $document.Clone()
  $before.MoveEndpointByRange($rangeEnd, $selection, $rangeStart)
  $answer.caretOffset = $before.GetText($longest).Length
  $next = $selection.Clone()
  $next.ExpandToEnclosingUnit($character)
  $rectangles = @($next.GetBoundingRectangles())
  if ($rectangles.Count -eq 0) { return }
  $answer.caretRect = Format-Rectangle $rectangles[0]
  if ($null -ne $answer.caretRect) { $answer.caretRect.width = 1 }
}

function Read-Focus {
  $element = $automation::FocusedElement
  if ($null -eq $element) { return @{ available = $true; isEditable = $false } }
  $control = $element.Current
  $type = $control.ControlType.ProgrammaticName -replace '^ControlType\.', ''
  $answer = @{
    available = $true
    isPassword = $control.IsPassword
    isEditable = $control.IsPassword
    hasSelection = $false
    controlType = $type
    controlName = $control.Name
    controlId = $control.AutomationId
    className = $control.ClassName
    processId = $control.ProcessId
    elementRect = Format-Rectangle $control.BoundingRectangle
  }
  if ($control.IsPassword) { return $answer }

  $pattern = $null
  if ($element.TryGetCurrentPattern($valuePattern, [ref]$pattern)) {
    $answer.isEditable = -not $pattern.Current.IsReadOnly
    $answer.text = $pattern.Current.Value
    $answer.textSource = 'value'
  }
  $pattern = $null
  if ($element.TryGetCurrentPattern($textPattern, [ref]$pattern)) {
    if (-not $answer.textSource) {
      $answer.isEditable = $control.IsEnabled -and (@('Edit', 'Document') -contains $type -or $control.ClassName -eq 'TermControl')
      $answer.textSource = 'text'
    }
    # Its text has the line breaks that its offsets count.
    try { Read-Caret $pattern $answer } catch { }
  }
  return $answer
}

$utf8 = New-Object System.Text.UTF8Encoding($false)
$stream = (New-Object System.Net.Sockets.TcpClient('127.0.0.1', $Port)).GetStream()
$questions = New-Object System.IO.StreamReader($stream, $utf8)
$answers = New-Object System.IO.StreamWriter($stream, $utf8)
$answers.AutoFlush = $true
while ($null -ne $questions.ReadLine()) {
  try { $answer = Read-Focus } catch { $answer = @{ available = $false; reason = 'focus-lost' } }
  $answers.WriteLine((ConvertTo-Json -InputObject $answer -Compress -Depth 4))
}
