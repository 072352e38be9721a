/*
 * Holds PowerShell scripts that read a question from `KESTRUNE_DIALOG`, show a window and print
 * the answer. `BEGIN` must run first, since it makes `$owner`, `$scale`, `$given` and the empty
 * `$answer`; `END` closes the owner and prints `$answer` as a JSON array, even for one value or
 * none. In the message form each button keeps its index in `Tag`, and a click copies it to the
 * form. The check against `$null` there matters, because index 0 is a valid answer that PowerShell
 * would treat as false.
 */
import { FRONT_WINDOW } from '../foreground.ts';

/**
 * The application's window belongs to another process, so an invisible topmost window owns the dialog. That window
 * also absorbs the "start hidden" flag, which Windows applies to a process's first window. `$scale` is the screen's, by
 * which our own forms multiply their sizes.
 */
export const BEGIN = `
$ErrorActionPreference = 'Stop'
${FRONT_WINDOW}
$scale = $owner.CreateGraphics().DpiX / 96
$given = ConvertFrom-Json $env:KESTRUNE_DIALOG
$answer = @()
`;

/** Base64, since the character set of the output depends on the machine. */
export const END = `
$owner.Close()
$json = ConvertTo-Json -Compress -InputObject @($answer)
[Console]::Out.Write([Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($json)))
`;

/** A custom form, because Windows' message box doesn't allow our own button labels. */
export const MESSAGE_SCRIPT = `${BEGIN}
$form = New-Object Windows.Forms.Form -Property @{
  Text = $given.title; Font = [Drawing.SystemFonts]::MessageBoxFont; FormBorderStyle = 'FixedDialog'
  AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; StartPosition = 'CenterScreen'
  MaximizeBox = $false; MinimizeBox = $false; ShowInTaskbar = $false
}
$icon = New-Object Windows.Forms.PictureBox -Property @{
  Image = [Drawing.SystemIcons]::($given.icon).ToBitmap(); SizeMode = 'AutoSize'
}
$text = New-Object Windows.Forms.Label -Property @{
  AutoSize = $true; MaximumSize = [Drawing.Size]::new(440 * $scale, 0)
  Padding = [Windows.Forms.Padding]::new(8 * $scale, 4 * $scale, 0, 16 * $scale)
  Text = $given.text; UseMnemonic = $false
}
$row = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; Anchor = 'Right'; WrapContents = $false }
foreach ($label in $given.buttons) {
  $button = New-Object Windows.Forms.Button -Property @{
    AutoSize = $true; Tag = $row.Controls.Count; Text = $label; UseMnemonic = $false
  }
  $button.Add_Click({ $form.Tag = $this.Tag; $form.Close() })
  $row.Controls.Add($button)
}
$rows = New-Object Windows.Forms.TableLayoutPanel -Property @{
  AutoSize = $true; ColumnCount = 2; Padding = [Windows.Forms.Padding]::new(12 * $scale)
}
$rows.Controls.Add($icon, 0, 0)
$rows.Controls.Add($text, 1, 0)
$rows.Controls.Add($row, 0, 1)
$rows.SetColumnSpan($row, 2)
$form.Controls.Add($rows)
$form.AcceptButton = $row.Controls[$given.defaultId]
$form.CancelButton = $row.Controls[$given.cancelId]
$form.ActiveControl = $row.Controls[$given.defaultId]
[void]$form.ShowDialog($owner)
if ($null -ne $form.Tag) { $answer = $form.Tag }
${END}`;

/**
 * Shows a long text, which arrives as base64 of UTF-8 through `$input`, so the console's character
 * set can't change it. `$view` has to be added before `$row`: Windows Forms docks the last added
 * control first, so the button row takes the bottom and the text fills what is left. Enter and
 * Escape both press Close. `$answer` stays empty, so the script prints `[]`.
 */
export const TEXT_SCRIPT = `${BEGIN}
$form = New-Object Windows.Forms.Form -Property @{
  Text = $given.title; Font = [Drawing.SystemFonts]::MessageBoxFont
  ClientSize = [Drawing.Size]::new(640 * $scale, 480 * $scale)
  StartPosition = 'CenterScreen'; ShowIcon = $false; MinimizeBox = $false; ShowInTaskbar = $false
}
$view = New-Object Windows.Forms.TextBox -Property @{
  Multiline = $true; ReadOnly = $true; ScrollBars = 'Vertical'; Dock = 'Fill'
}
$view.Text = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String((-join @($input)).Trim()))
$row = New-Object Windows.Forms.FlowLayoutPanel -Property @{
  AutoSize = $true; Dock = 'Bottom'; FlowDirection = 'RightToLeft'
  Padding = [Windows.Forms.Padding]::new(8 * $scale)
}
$close = New-Object Windows.Forms.Button -Property @{ AutoSize = $true; Text = 'Close' }
$close.Add_Click({ $form.Close() })
$row.Controls.Add($close)
$form.Controls.Add($view)
$form.Controls.Add($row)
$form.AcceptButton = $close
$form.CancelButton = $close
$form.ActiveControl = $close
[void]$form.ShowDialog($owner)
${END}`;

/**
 * Expects the variables of `BEGIN` and leaves the chosen paths in `$answer`, which stays empty
 * after a cancel. A default path that is an existing folder is opened; any other is split, so
 * `D:\a\1.jpg` opens `D:\a` with `1.jpg` filled in. `FileNames` also holds the single path when
 * only one file may be chosen.
 */
export const FILES_DIALOG = `
$path = [string]$given.defaultPath
$isFolder = $path -and (Test-Path -LiteralPath $path -PathType Container)
if ($given.choose -eq 'target') {
  $dialog = New-Object Windows.Forms.SaveFileDialog -Property @{ DefaultExt = $given.extension }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $given.choose -eq 'files' }
}
$dialog.Title = $given.title
$dialog.Filter = $given.filter
if ($isFolder) {
  $dialog.InitialDirectory = $path
} elseif ($path) {
  $dialog.InitialDirectory = [IO.Path]::GetDirectoryName($path)
  $dialog.FileName = [IO.Path]::GetFileName($path)
}
if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = $dialog.FileNames }
`;

/**
 * `FILES_DIALOG` stays free of `BEGIN` and `END`, because `TARGET_SCRIPT` embeds it in a `catch`
 * block where `BEGIN` has already run.
 */
export const FILES_SCRIPT = BEGIN + FILES_DIALOG + END;
