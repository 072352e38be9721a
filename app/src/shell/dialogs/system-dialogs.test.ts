/*
 * Checks the dialog backends through `dialogsThrough`, as callers use them. Most tests pass in a
 * fake `RunProgram` that returns a fixed result or records what it was given, so no window opens.
 * The test of closing starts a real Node process to see that an abort ends the wait. The last test
 * goes through `openSystemDialogs` with a file of answers.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type ProgramResult, type RunProgram, runProgram } from '../run-program.ts';
import type { MessageBox, ShellWindow } from '../shell.ts';
import { readShownDialogs } from './answers-from-file.ts';
import { formsDialogs } from './forms-dialogs.ts';
import { dialogsThrough, openSystemDialogs } from './system-dialogs.ts';
import { zenityDialogs } from './zenity-dialogs.ts';

/**
 * The default and the cancel button have different indexes, and neither is 0, so a mix-up of the
 * three shows in the result.
 */
const box: MessageBox = {
  type: 'warning',
  title: 'Import',
  message: 'Two files are in the case already.',
  buttons: ['Import anyway', 'Skip', 'Cancel'],
  defaultId: 1,
  cancelId: 2,
};

/**
 * Makes a program that ends with the given exit code, whatever its arguments are.
 */
const ending = (code: number, output = ''): RunProgram => {
  const result: ProgramResult = { code, output, complaint: 'cannot open display' };
  return async () => result;
};

test('what zenity answers is understood, and its failure is no cancel', async () => {
  const dialogs = (code: number, output?: string) => dialogsThrough(zenityDialogs(ending(code, output)));
  // Exit code 0 stands for zenity's OK button, which carries the default label, hence index 1.
  assert.equal(await dialogs(0).showMessageBox(box), 1);
  // An extra button ends with the code of a cancel, and only its printed label tells the two
  // apart. Without output, as in the next line, the result is `cancelId`.
  assert.equal(await dialogs(10, 'Import anyway\n').showMessageBox(box), 0);
  assert.equal(await dialogs(10).showMessageBox(box), 2);
  // One line break is removed from the end, then the output is split at `//`. Of the three
  // slashes, two separate and the third begins `/c`. The spaces and the line break in the first
  // name must survive.
  assert.deepEqual(await dialogs(0, '/a/ b \n///c\n').showOpenDialog({ choose: 'files' }), {
    canceled: false,
    filePaths: ['/a/ b \n', '/c'],
  });
  assert.deepEqual(await dialogs(10).showOpenDialog({ choose: 'file' }), { canceled: true, filePaths: [] });
  assert.deepEqual(await dialogs(10).showSaveDialog({}), { canceled: true, filePath: '' });
  // Code 1 is not the code set for a closed dialog, so it must reject instead of looking like a
  // cancel.
  await assert.rejects(dialogs(1).showSaveDialog({}), { code: 'DIALOG_UNAVAILABLE' });
});

test("zenity's file dialog gets no button label, with which it would not open", async () => {
  // Fails like zenity when the label is passed, so the test passes only if `buttonLabel` is left
  // out.
  const zenity: RunProgram = (program, args) =>
    ending(args.some((arg) => arg.startsWith('--ok-label')) ? 255 : 0, '/a\n')(program, args);
  const chosen = await dialogsThrough(zenityDialogs(zenity)).showSaveDialog({ buttonLabel: 'Save ZIP' });
  assert.equal(chosen.filePath, '/a');
});

test('on Windows texts and paths travel as data, and the answer comes in any letters', async () => {
  // Pasted into a script, this title would end a quoted string and start a command. It may appear
  // only in the environment.
  const title = `'; Remove-Item "C:\\" #`;
  const answered: object[] = [];
  const answering =
    (answer: unknown[]): RunProgram =>
    async (_program, args, needs) => {
      assert.ok(!args.join(' ').includes('Remove-Item'));
      answered.push(JSON.parse(needs?.environment?.KESTRUNE_DIALOG ?? ''));
      return { code: 0, output: Buffer.from(JSON.stringify(answer)).toString('base64'), complaint: '' };
    };
  const dialogs = (answer: unknown[]) => dialogsThrough(formsDialogs(answering(answer)));
  const filters = [
    { name: 'Pictures', extensions: ['jpg', 'png'] },
    { name: 'All files', extensions: ['*'] },
  ];
  // The umlaut checks that a path outside ASCII comes back unchanged from the base64 output.
  const defaultPath = 'D:\\Fälle\\1.jpg';

  assert.equal(await dialogs([0]).showMessageBox({ ...box, title, detail: 'Choose.' }), 0);
  // An empty array means that the form was closed without a button, which counts as `cancelId`.
  assert.equal(await dialogs([]).showMessageBox({ ...box, title }), 2);
  assert.deepEqual(await dialogs([defaultPath]).showSaveDialog({ title, defaultPath, filters }), {
    canceled: false,
    filePath: defaultPath,
  });
  assert.deepEqual(await dialogs([]).showOpenDialog({ title, choose: 'folder' }), {
    canceled: true,
    filePaths: [],
  });
  const { buttons, defaultId, cancelId, message } = box;
  const text = `${message}\n\nChoose.`;
  // One entry for each call above, in order. The detail follows the message after a blank line,
  // and the extension comes from the first filter.
  assert.deepEqual(answered, [
    { icon: 'Warning', title, text, buttons, defaultId, cancelId },
    { icon: 'Warning', title, text: message, buttons, defaultId, cancelId },
    { choose: 'target', title, defaultPath, filter: 'Pictures|*.jpg;*.png|All files|*.*', extension: 'jpg' },
    { choose: 'folder', title, defaultPath: '', filter: '' },
  ]);
});

test('a text of any length is passed through the standard input', async () => {
  // More than the environment of a Windows program can hold, with an umlaut and a bare line feed
  // to convert.
  const text = `Ä licence\n${'x'.repeat(200_000)}`;
  const inputs: (string | undefined)[] = [];
  const run: RunProgram = async (_program, args, needs) => {
    // The arguments include the whole script, so the limit leaves room for it but not for the
    // text.
    assert.ok(JSON.stringify([args, needs?.environment]).length < 20_000);
    inputs.push(needs?.input);
    return { code: 0, output: Buffer.from('[]').toString('base64'), complaint: '' };
  };
  for (const backend of [zenityDialogs(run), formsDialogs(run)]) {
    await dialogsThrough(backend).showTextBox({ title: 'Notices', text });
  }
  // Zenity gets the text as it is; the Windows form gets it with CRLF and in base64.
  assert.deepEqual(inputs, [text, Buffer.from(text.replace('\n', '\r\n')).toString('base64')]);
});

test('where PowerShell is blocked, an error opens in Notepad, and a question fails', async () => {
  const read: string[] = [];
  // Rejects for PowerShell and lets only Notepad run, reading the file at the moment when Notepad
  // would open it.
  const blocked: RunProgram = async (program, [file = '']) => {
    if (!program.endsWith('notepad.exe')) throw Object.assign(new Error('blocked'), { code: 'EACCES' });
    read.push(readFileSync(file, 'utf8'));
    return { code: 0, output: '', complaint: '' };
  };
  const dialogs = dialogsThrough(formsDialogs(blocked));
  await dialogs.showErrorBox('Kestrune - Error', 'The drive is full.\nFree some space.');
  assert.deepEqual(read, ['\ufeffKestrune - Error\r\n\r\nThe drive is full.\r\nFree some space.\r\n']);
  // This box has three buttons, so the original error comes through and nothing opens in Notepad.
  await assert.rejects(dialogs.showMessageBox(box), { code: 'EACCES' });
});

// The child process would run for 90 seconds, longer than the test's limit of 60, so the test
// passes only if closing ends the wait.
test('a dialog closes with its window, and when it is withdrawn', { timeout: 60_000 }, async () => {
  const closed: (() => void)[] = [];
  const on = (_notice: string, listener: () => void) => {
    closed.push(listener);
    return () => {};
  };
  // `askFor` uses nothing of the owner but `on`.
  const owner = { on } as unknown as ShellWindow;
  const dialogs = dialogsThrough(
    zenityDialogs((_program, _args, needs) =>
      runProgram(process.execPath, ['-e', 'setTimeout(() => {}, 90_000)'], needs),
    ),
  );
  const withdrawn = new AbortController();
  const answers = [
    dialogs.showSaveDialog({}, owner),
    dialogs.showSaveDialog({}, undefined, withdrawn.signal),
  ];
  const pressed = dialogs.showMessageBox(box, undefined, withdrawn.signal);
  // The listener is there already, because the call runs up to its first wait before it returns a
  // promise. This closes the first dialog; the abort ends the other two.
  for (const close of closed) close();
  withdrawn.abort();
  assert.deepEqual(await Promise.all(answers), Array(2).fill({ canceled: true, filePath: '' }));
  assert.equal(await pressed, box.cancelId);
});

test('a test answers dialogs in order, adds answers as it goes, and reads what was asked', async () => {
  const answers = join(mkdtempSync(join(tmpdir(), 'dialogs-')), 'answers.json');
  // Opens the dialogs anew for each question, so the place in the list of answers has to outlast a
  // single object.
  const open = () => openSystemDialogs({ headless: true, answers });
  // A button is answered by its label, files by their paths, and `null` cancels. The last entry
  // matches no button.
  const list: unknown[] = ['Skip', ['/a', '/b'], null, 'Nonsense'];
  writeFileSync(answers, JSON.stringify(list));
  assert.equal(await open().showMessageBox(box), 1);
  await open().showErrorBox('Error', 'An error leaves no choice and takes no answer.');
  assert.deepEqual((await open().showOpenDialog({ choose: 'files' })).filePaths, ['/a', '/b']);
  assert.equal((await open().showSaveDialog({ title: 'Save' })).canceled, true);
  await assert.rejects(open().showMessageBox(box), /has no button "Nonsense", only Import anyway, Skip/);
  // The wrong label has used up the fourth answer, so none is left for this question.
  await assert.rejects(open().showSaveDialog({ title: 'Save' }), /"Save" has no answer left/);

  // The four used answers stay in the file, and the next question takes the fifth. The question
  // that found no answer took no place.
  writeFileSync(answers, JSON.stringify([...list, '/c']));
  assert.equal((await open().showSaveDialog({ title: 'Save' })).filePath, '/c');
  // Questions that failed are recorded too. `undefined` marks those that took no answer, unlike
  // `null` for a cancel.
  assert.deepEqual(
    readShownDialogs(answers).map(({ dialog, answer }) => [dialog.title, answer]),
    [
      ['Import', 'Skip'],
      ['Error', undefined],
      [undefined, ['/a', '/b']],
      ['Save', null],
      ['Import', 'Nonsense'],
      ['Save', undefined],
      ['Save', '/c'],
    ],
  );
});
