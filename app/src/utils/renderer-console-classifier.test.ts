/*
 * Checks what reaches the log from the page: how severe a message is, whether it is a mere map
 * failure, and whether its source may be named. Each check pairs messages to be quietened with
 * similar ones that must stay visible, so that a pattern made too broad fails here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { builtFile } from './build-folder.ts';
import { classifyRendererConsoleMessage, isMapFailure, nameSource } from './renderer-console-classifier.ts';

test('page messages are logged by their level, but for the complaints that mean nothing', () => {
  const complaint = "The directive 'frame-ancestors' is ignored when delivered via a <META> element.";
  const violates = 'violates the following Content Security Policy directive';
  const whileEditing = `Applying inline style ${violates} 'style-src-attr 'none''.`;
  const rows: [level: number, message: string, severity: string][] = [
    [3, complaint, 'info'],
    [3, whileEditing, 'info'],
    [3, `Applying inline style ${violates} 'style-src-elem 'self''.`, 'error'],
    [3, `Executing inline script ${violates} 'script-src 'self''.`, 'error'],
    [3, 'Uncaught TypeError', 'error'],
    [2, 'Slow network', 'warn'],
    [1, 'Ready', 'info'],
  ];
  for (const [level, message, severity] of rows) {
    const judged = classifyRendererConsoleMessage(level, message);
    assert.deepEqual(
      [judged.severity, judged.benign],
      [severity, [complaint, whileEditing].includes(message)],
    );
  }
});

test('a map that lacks tiles or letters does not flood the log', () => {
  const tile = 'file:///app/renderer/qel-map/qel-map%253A%252F%252Fonline';
  assert.equal(
    isMapFailure('Failed to load resource: the server responded with a status of 404', tile),
    true,
  );
  // Missing letters are recognised by the message alone, as no source is given.
  assert.equal(isMapFailure('Unable to load glyph range 0, 0-255. Rendering codepoint U+004B', null), true);
  assert.equal(isMapFailure('Failed to load resource', 'file:///app/renderer/main.js'), false);
});

test('a video that is away is not named in the log', () => {
  const script = String(pathToFileURL(builtFile('renderer', 'main.js')));
  // A script of the built app keeps its full address, while the video's path, which tells its
  // case, gives null.
  assert.equal(nameSource(script), script);
  assert.equal(nameSource('file:///data/recon-assets/case-1/1/gate.mp4'), null);
});
