/**
 * Runs in Windows PowerShell 5.1, whose Windows Runtime bridge reaches the recogniser of the system.
 * All input comes through the environment, so that nothing of it is ever read as script. Encoded, the
 * script must fit into one command line: it has to stay below 11,000 characters.
 */
export const OCR_SCRIPT = `
$ErrorActionPreference = 'Stop'
try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch {}
try {
  Add-Type -AssemblyName System.Runtime.WindowsRuntime
  $null = [Windows.Media.Ocr.OcrEngine, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Media.Ocr.OcrResult, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Globalization.Language, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Storage.StorageFile, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Storage.FileAccessMode, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Storage.Streams.IRandomAccessStream, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.BitmapDecoder, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.BitmapTransform, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.BitmapInterpolationMode, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.BitmapPixelFormat, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.BitmapAlphaMode, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.ExifOrientationMode, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.ColorManagementMode, Windows.Foundation, ContentType = WindowsRuntime]
  $null = [Windows.Graphics.Imaging.SoftwareBitmap, Windows.Foundation, ContentType = WindowsRuntime]

  if ($env:VYRA_OCR_MODE -eq 'languages') {
    $tags = @([Windows.Media.Ocr.OcrEngine]::AvailableRecognizerLanguages | ForEach-Object { $_.LanguageTag })
    [Console]::Out.WriteLine((ConvertTo-Json -Compress -Depth 3 -InputObject @{ languages = $tags }))
    exit 0
  }

  $asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
    $_.Name -eq 'AsTask' -and $_.IsGenericMethod -and $_.GetParameters().Count -eq 1 -and
    $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation\`1'
  } | Select-Object -First 1
  function Wait-Operation($operation, [Type] $type) {
    $task = $asTask.MakeGenericMethod($type).Invoke($null, @($operation))
    $task.GetAwaiter().GetResult()
  }

  $scale = [double]::Parse($env:VYRA_OCR_SCALE, [Globalization.CultureInfo]::InvariantCulture)
  $file = Wait-Operation ([Windows.Storage.StorageFile]::GetFileFromPathAsync($env:VYRA_OCR_IMAGE)) ([Windows.Storage.StorageFile])
  $stream = Wait-Operation ($file.OpenAsync([Windows.Storage.FileAccessMode]::Read)) ([Windows.Storage.Streams.IRandomAccessStream])
  try {
    $decoder = Wait-Operation ([Windows.Graphics.Imaging.BitmapDecoder]::CreateAsync($stream)) ([Windows.Graphics.Imaging.BitmapDecoder])
    $transform = New-Object Windows.Graphics.Imaging.BitmapTransform
    $transform.ScaledWidth = [uint32][Math]::Round($decoder.PixelWidth * $scale)
    $transform.ScaledHeight = [uint32][Math]::Round($decoder.PixelHeight * $scale)
    $transform.InterpolationMode = [Windows.Graphics.Imaging.BitmapInterpolationMode]::Fant
    $bitmap = Wait-Operation ($decoder.GetSoftwareBitmapAsync(
      [Windows.Graphics.Imaging.BitmapPixelFormat]::Bgra8,
      [Windows.Graphics.Imaging.BitmapAlphaMode]::Premultiplied,
      $transform,
      [Windows.Graphics.Imaging.ExifOrientationMode]::IgnoreExifOrientation,
      [Windows.Graphics.Imaging.ColorManagementMode]::DoNotColorManage
    )) ([Windows.Graphics.Imaging.SoftwareBitmap])
  } finally {
    try { ([IDisposable]$stream).Dispose() } catch {}
  }

  $engine = $null
  $tag = $env:VYRA_OCR_LANG
  if ($tag -and $tag -ne 'auto') {
    $language = New-Object Windows.Globalization.Language $tag
    $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromLanguage($language)
  }
  if (-not $engine) { $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromUserProfileLanguages() }
  if (-not $engine) {
    $first = [Windows.Media.Ocr.OcrEngine]::AvailableRecognizerLanguages | Select-Object -First 1
    if ($first) { $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromLanguage($first) }
  }
  if (-not $engine) {
    [Console]::Out.WriteLine('{"error":"no-language"}')
    exit 0
  }

  $result = Wait-Operation ($engine.RecognizeAsync($bitmap)) ([Windows.Media.Ocr.OcrResult])
  $lines = @(foreach ($line in $result.Lines) {
    $words = @(foreach ($word in $line.Words) {
      $box = $word.BoundingRect
      @{
        t = $word.Text
        x = [Math]::Round($box.X / $scale, 2)
        y = [Math]::Round($box.Y / $scale, 2)
        w = [Math]::Round($box.Width / $scale, 2)
        h = [Math]::Round($box.Height / $scale, 2)
      }
    })
    @{ words = $words }
  })
  $answer = @{ lang = $engine.RecognizerLanguage.LanguageTag; lines = $lines }
  [Console]::Out.WriteLine((ConvertTo-Json -Compress -Depth 6 -InputObject $answer))
} catch {
  $failure = @{ error = 'exception'; message = [string]$_.Exception.Message }
  [Console]::Out.WriteLine((ConvertTo-Json -Compress -InputObject $failure))
  exit 0
}
`
