/*
 * Builds the PowerShell scripts that ask for a folder or for the path of a new file through
 * Windows' COM dialogs, called from C# that `Add-Type` compiles when the script runs. The C#
 * stands in a PowerShell string with single quotes, so an apostrophe in it would end the string.
 * COM calls methods by position, so the members of each interface must keep their order. `Show`
 * sets options, title and folder before it opens the dialog, returns null for a cancel and throws
 * for other failures, which leads to the older dialogs in the `catch` blocks.
 */
import { BEGIN, END, FILES_DIALOG } from './forms-scripts.ts';

/**
 * Windows' current dialogs for a folder and for a new file, of which .NET's own classes offer too little: one can't paste
 * a path into its folder dialog, and its other dialog creates the file for a test. Where Windows protects a folder against
 * ransomware, it lets Kestrune create files there, but never PowerShell. The names without parameters only keep the places
 * of methods that aren't called.
 */
const PATH_DIALOG_TYPE = `
Add-Type -TypeDefinition '
using System;
using System.Runtime.InteropServices;
namespace Kestrune {
  [ComImport, Guid("DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7")]
  class FileOpenDialog { }

  [ComImport, Guid("C0B4E2F3-BA21-4773-8DBA-335EC946EB8B")]
  class FileSaveDialog { }

  [StructLayout(LayoutKind.Sequential)]
  struct FileType {
    [MarshalAs(UnmanagedType.LPWStr)] public string Name;
    [MarshalAs(UnmanagedType.LPWStr)] public string Pattern;
  }

  [ComImport, Guid("42F85136-DB7E-439C-85F1-E4075D135FC8"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IFileDialog {
    [PreserveSig] int Show(IntPtr owner);
    void SetFileTypes(uint count, [MarshalAs(UnmanagedType.LPArray)] FileType[] types);
    void SetFileTypeIndex(); void GetFileTypeIndex(); void Advise(); void Unadvise();
    void SetOptions(uint options);
    void GetOptions(); void SetDefaultFolder();
    void SetFolder(IShellItem folder);
    void GetFolder(); void GetCurrentSelection();
    void SetFileName([MarshalAs(UnmanagedType.LPWStr)] string name);
    void GetFileName();
    void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
    void SetOkButtonLabel(); void SetFileNameLabel();
    IShellItem GetResult();
    void AddPlace();
    void SetDefaultExtension([MarshalAs(UnmanagedType.LPWStr)] string extension);
  }

  [ComImport, Guid("43826D1E-E718-42EE-BC55-A1E261C37BFE"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItem {
    void BindToHandler(); void GetParent();
    [return: MarshalAs(UnmanagedType.LPWStr)] string GetDisplayName(uint form);
  }

  public static class PathDialog {
    const uint AskBeforeReplacing = 0x2, PickFolders = 0x20, OnlyFromDisk = 0x40, FolderMustExist = 0x800,
      MustExist = 0x1000, NotReadOnly = 0x8000, CreateNothing = 0x10000, AsPath = 0x80058000;
    const int Cancelled = unchecked((int)0x800704C7);

    [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
    static extern void SHCreateItemFromParsingName(string path, IntPtr context, ref Guid type, out IShellItem item);

    /** Returns null if the user cancels. */
    public static string ChooseFolder(IntPtr owner, string title, string start) {
      return Show((IFileDialog)new FileOpenDialog(), PickFolders | OnlyFromDisk | MustExist, owner, title, start);
    }

    /** Returns null if the user cancels. */
    public static string ChooseTarget(
      IntPtr owner, string title, string start, string name, string filter, string extension
    ) {
      IFileDialog dialog = (IFileDialog)new FileSaveDialog();
      string[] parts = filter.Split("|".ToCharArray());
      FileType[] types = new FileType[parts.Length / 2];
      for (int index = 0; index < types.Length; index++) {
        types[index].Name = parts[2 * index];
        types[index].Pattern = parts[2 * index + 1];
      }
      if (types.Length > 0) dialog.SetFileTypes((uint)types.Length, types);
      if (extension != "") dialog.SetDefaultExtension(extension);
      dialog.SetFileName(name);
      uint options = AskBeforeReplacing | OnlyFromDisk | FolderMustExist | NotReadOnly | CreateNothing;
      return Show(dialog, options, owner, title, start);
    }

    static string Show(IFileDialog dialog, uint options, IntPtr owner, string title, string start) {
      dialog.SetOptions(options);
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

/** Where the type can't be compiled, the old dialogs have to do. */
export const FOLDER_SCRIPT = `${BEGIN}
$path = [string]$given.defaultPath
$start = if ($path -and (Test-Path -LiteralPath $path -PathType Container)) { $path } else { '' }
try {
  ${PATH_DIALOG_TYPE}
  $chosen = [Kestrune.PathDialog]::ChooseFolder($owner.Handle, $given.title, $start)
  if ($chosen) { $answer = $chosen }
} catch {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{
    Description = $given.title; SelectedPath = $start
  }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = $dialog.SelectedPath }
}
${END}`;

/**
 * Splits the default path into a start folder and a file name: `D:\a\1.jpg` gives `D:\a` and
 * `1.jpg`, while an existing folder gives itself and no name. A start folder that doesn't exist
 * becomes empty, since `Show` then skips `SetFolder`, which needs an existing item. The filter is
 * cut at its bars into pairs, so four parts make two file types, and an empty filter makes none.
 * The cast turns a missing extension into an empty string. The `catch` also covers errors of the
 * dialog itself, and `FILES_DIALOG` then works out the folder again from `$given`.
 */
export const TARGET_SCRIPT = `${BEGIN}
$path = [string]$given.defaultPath
$start = $path
$name = ''
if ($path -and -not (Test-Path -LiteralPath $path -PathType Container)) {
  $start = [string][IO.Path]::GetDirectoryName($path)
  $name = [IO.Path]::GetFileName($path)
}
if ($start -and -not (Test-Path -LiteralPath $start -PathType Container)) { $start = '' }
try {
  ${PATH_DIALOG_TYPE}
  $chosen = [Kestrune.PathDialog]::ChooseTarget(
    $owner.Handle, $given.title, $start, $name, $given.filter, [string]$given.extension
  )
  if ($chosen) { $answer = $chosen }
} catch {
  ${FILES_DIALOG}
}
${END}`;
