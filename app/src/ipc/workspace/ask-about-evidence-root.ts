import type { Shell } from '../../shell/shell.ts';

/**
 * Asks whether a folder outside may be copied into the workspace. Every Windows user can write to the database, so it may
 * name a folder that is private to the one who signs in, or one on another computer.
 */
export async function askAboutEvidenceRoot(
  { dialogs, windows }: Pick<Shell, 'dialogs' | 'windows'>,
  root: string,
): Promise<boolean> {
  const pressed = await dialogs.showMessageBox(
    {
      type: 'warning',
      title: 'Evidence Folder',
      message: 'Copy this evidence folder into the workspace?',
      detail: `${root}\n\nAn earlier version kept evidence in a folder of its own. Everything in it is copied to where all users of Kestrune can read it. Cancel if you don't know this folder as an evidence folder.`,
      buttons: ['Copy Folder', 'Cancel'],
      defaultId: 1,
      cancelId: 1,
    },
    windows[0],
  );
  return pressed === 0;
}
