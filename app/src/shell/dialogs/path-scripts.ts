import { BEGIN, END } from './forms-scripts.ts';

/**
 * Windows' current folder dialog, which .NET's own class doesn't offer: one can paste a path into it. The names without
 * parameters only keep the places of methods that aren't called.
 */
export const FOLDER_TYPE = `
Add-Type -TypeDefinition '
using System;
using System.Runtime.InteropServices;
namespace Kestrune {
  [ComImport, Guid("DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7")]
  class FileOpenDialog { }

  [ComImport, Guid("42F85136-DB7E-439C-85F1-E4075D135FC8"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IFileDialog {
    [PreserveSig] int Show(IntPtr owner);
    void SetFileTypes(); void SetFileTypeIndex(); void GetFileTypeIndex(); void Advise(); void Unadvise();
    void SetOptions(uint options);
    void GetOptions(); void SetDefaultFolder();
    void SetFolder(IShellItem folder);
    void GetFolder(); void GetCurrentSelection(); void SetFileName(); void GetFileName();
    void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
    void SetOkButtonLabel(); void SetFileNameLabel();
    IShellItem GetResult();
  }

  [ComImport, Guid("43826D1E-E718-42EE-BC55-A1E261C37BFE"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItem {
    void BindToHandler(); void GetParent();
    [return: MarshalAs(UnmanagedType.LPWStr)] string GetDisplayName(uint form);
  }

  public static class FolderDialog {
    const uint PickFolders = 0x20, OnlyFromDisk = 0x40, MustExist = 0x1000, AsPath = 0x80058000;
    const int Cancelled = unchecked((int)0x800704C7);

    [DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
    [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
    static extern void SHCreateItemFromParsingName(string path, IntPtr context, ref Guid type, out IShellItem item);

    /** Returns null if the user cancels. */
    public static string Show(IntPtr owner, string title, string start) {
      IFileDialog dialog = (IFileDialog)new FileOpenDialog();
      dialog.SetOptions(PickFolders | OnlyFromDisk | MustExist);
      if (title != "") dialog.SetTitle(title);
      if (start != "") {
        IShellItem folder;
        Guid type = typeof(IShellItem).GUID;
        SHCreateItemFromParsingName(start, IntPtr.Zero, ref type, out folder);
        dialog.SetFolder(folder);
      }
      int result = dialog.Show(owner);
      if (result == Cancelled) return null;
      Marshal.ThrowExceptionForHR(result);
      return dialog.GetResult().GetDisplayName(AsPath);
    }
  }
}'
`;

/** Scaling must be settled before the first window. Where the type can't be compiled, the old dialog has to do. */
export const FOLDER_SCRIPT = `
$ErrorActionPreference = 'Stop'
try {
  ${FOLDER_TYPE}
  [void][Kestrune.FolderDialog]::SetProcessDPIAware()
} catch {
  $isOld = $true
}
${BEGIN}
$path = [string]$given.defaultPath
$start = if ($path -and (Test-Path -LiteralPath $path -PathType Container)) { $path } else { '' }
if (-not $isOld) {
  $chosen = [Kestrune.FolderDialog]::Show($owner.Handle, $given.title, $start)
  if ($chosen) { $answer = $chosen }
} else {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{
    Description = $given.title; SelectedPath = $start
  }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = $dialog.SelectedPath }
}
${END}`;
