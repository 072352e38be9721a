/**
 * Tells what this computer does with everything that Kestrune needs of it, in one text file without any case data. It
 * uses the application's own modules, in folders of its own: `check.cmd` starts it.
 */
import { mkdtempSync, realpathSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { isoNow } from '../src/shared/values/time.ts';
import { removeTree } from '../src/utils/files/index.ts';
import { provideUnicodeLocale } from '../src/utils/unicode-locale.ts';
import { checkBrowser } from './browser.ts';
import { checkComputer } from './computer.ts';
import { checkDialogs } from './dialogs.ts';
import { checkFiles } from './files.ts';
import { openReport } from './report.ts';

provideUnicodeLocale(); // As the application does.
const isHeadless = process.argv.includes('--headless');
const file = join(homedir(), 'kestrune-check.txt');
// Windows may shorten the user's name in the temporary folder's path, and the report would not recognise it.
const folder = mkdtempSync(join(realpathSync.native(tmpdir()), 'kestrune-check-'));

const report = openReport(file);
report.heading(`Kestrune's check of this computer, ${isoNow()}`);
await checkComputer(report);
await checkFiles(report, folder);
await checkBrowser(report, folder, isHeadless);
await checkDialogs(report, isHeadless);
await report.step('Tidying up', async () => {
  await removeTree(folder);
  return 'done';
});
process.exit();
