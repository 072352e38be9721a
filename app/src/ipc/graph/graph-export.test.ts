/*
 * Exports link analysis PDFs from a small database of three cases and checks the marking, the
 * contents, the proposed file name and the audit record. `openChannel` registers the real graph
 * area on stubs and replaces the printer with one that passes the HTML through, so the saved file
 * can be read as text. Each test asks through the captured handler, then looks at what was saved,
 * proposed or recorded.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { registerGraphArea } from './register.ts';

/** Case 1 is public. Its Ana may have given its statement, and has the phone of Bo, whose secret case 2 nobody selects. */
function openChannel(t: TestContext) {
  const workspace = openExportWorkspace();
  const { db } = workspace.db;
  t.after(() => db.close());
  // Ana and Bo share the phone 5550101, which is the only bridge from case 1 to the classified
  // case 2. The added link leads to 5559999, a number that no person here has.
  db.exec(`
    UPDATE cases SET classification_code = 'PUBLIC', title = 'Theft' WHERE id = 1;
    INSERT INTO cases (id, case_no, classification_code) VALUES (2, 'C-2', 'CLASSIFIED'), (3, 'C-3', 'PUBLIC');
    INSERT INTO case_people (case_id, first_name, phone) VALUES (1, 'Ana', '5550101'), (2, 'Bo', '5550101');
    INSERT INTO case_places (case_id, street) VALUES (1, 'Main Street'), (3, 'Side Street');
    INSERT INTO case_statements (case_id, statement_number, provider_name, recorded_at, created_by, created_at, updated_at)
    VALUES (1, 1, 'Ana', '', '', '', '');
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id, relationship)
    VALUES ('link', '1', 'address', '1', 'phone', '5559999', 'has');`);
  let handlers: Record<string, (payload: object, call: unknown) => Promise<unknown>> = {};
  const attach = (_: unknown, given: typeof handlers) => {
    handlers = given;
  };
  // Styles are removed so that the patterns match only the document's own markup and text, not a
  // rule that happens to name the same class.
  const printHtml = async (document: unknown) =>
    Buffer.from(String(document).replace(/<style>.*<\/style>/s, ''));
  const sessionHooks = { onSignedOut() {} };
  const caseDb = { ...workspace.context.caseDb, beforeClose() {} };
  registerGraphArea({ ...workspace.context, caseDb, attach, sessionHooks, printer: { printHtml } } as never);
  // The request is spread last, so a test can replace the default case 1.
  const ask = (request: object) => handlers['graph:exportPdf']?.({ caseId: 1, ...request }, workspace.call);
  return { ...workspace, ask, printed: () => String(workspace.outputs().saved) };
}

const markingOf = (document: string) => /export-classification">([^<]*)</.exec(document)?.[1];

test('a PDF of several cases carries the marking of every record in it, not only of the selected cases', async (t) => {
  const { ask, printed, state, outputFolder } = openChannel(t);
  // Each row gives the request, the expected marking, what must appear and what must not. In the
  // second, both selected cases are public, but the shared phone brings in Bo from case 2, so the
  // marking is no longer `PUBLIC`. The fourth selects the same cases but keeps only cases and
  // addresses; Bo drops out and the marking is `PUBLIC` again. In the last, `x` is no case id,
  // which leaves the active case as the only selected one.
  for (const [request, marking, shown, hidden] of [
    [{}, 'PUBLIC', /Ana.*every relationship returned.*Main Street/s, /\bBo\b|Included cases/],
    [
      { mode: 'all', caseIds: [1, 3] },
      'MULTIPLE CLASSIFICATIONS',
      /Included cases: C-1, C-3.*Bo.*Source: C-1<.*Target: C-2</s,
      /left out/,
    ],
    [
      { hiddenNodeIds: ['person_1', 'phone_5550101'] },
      'PUBLIC',
      /3 records shown; 2 hidden records left out.*1 added link to records outside this case is not listed/s,
      />Ana<|5550101|every relationship returned/,
    ],
    [
      { mode: 'all', caseIds: [1, 3], nodeTypes: ['case', ' Address '] },
      'PUBLIC',
      /4 records of other types left out.*Side Street/s,
      /5550101|\bBo\b|every relationship returned/,
    ],
    [{ mode: 'all', caseIds: ['x'] }, 'MULTIPLE CLASSIFICATIONS', /1 selected case</, /Side Street/],
  ] as const) {
    // The name is fixed because `printed` reads the output called `saved`; each round thus reads
    // its own document.
    state.chosenPath = `${outputFolder}/saved`;
    await ask(request);
    const document = printed();
    assert.equal(markingOf(document), marking);
    assert.match(document, shown);
    assert.doesNotMatch(document, hidden);
  }
});

// The statement holds only the provider's name, which equals that of the person Ana, so the
// relation must be labelled as a match by name and not as a fact.
test('a provider found by name alone is drawn as a possible match', async (t) => {
  const { ask, printed } = openChannel(t);
  await ask({});
  assert.match(printed(), /class="relation" [^>]*>name match</);
});

test('an export names its file, and is recorded only if it was saved', async (t) => {
  const { ask, dialogs, state, auditRows, outputs } = openChannel(t);
  const refusal = (error: string) => ({ ok: false, error });
  // Both refusals come before any dialog opens, so the first dialog recorded below belongs to the
  // cancelled export.
  assert.deepEqual(await ask({ caseId: 0 }), refusal('No active case selected.'));
  assert.deepEqual(await ask({ caseId: 9 }), refusal('The active case no longer exists.'));
  const { chosenPath } = state;
  state.chosenPath = '';
  assert.deepEqual(await ask({}), { ok: false, reason: 'cancelled' });
  assert.match(dialogs[0]?.defaultPath ?? '', /\bC-1_Link_Analysis_\d\d_\d\d_\d\d\.pdf$/);
  // The cancelled export had already proposed a name, but it must leave neither a file nor an
  // audit row.
  assert.deepEqual([outputs(), auditRows()], [{}, []]);
  state.chosenPath = chosenPath;
  await ask({ mode: 'all' });
  assert.match(dialogs[1]?.defaultPath ?? '', /\bMulti-Case_Link_Analysis_/);
  // Exactly one row, from the second dialog, and it names the file as it was saved, not as it was
  // proposed.
  assert.deepEqual(
    auditRows().map(({ actor, message, meta }) => [actor, message, meta.fileName]),
    [['Ana', 'Link analysis PDF exported', 'saved']],
  );
});
