/*
 * Guards two things that types alone don't: which access each channel demands, and the exact
 * payload that a member builds from its arguments. The first test compares a handwritten table of
 * rights with the map derived from the channel definitions, so a changed access must be made in
 * both places on purpose. The second calls payload functions directly, without a bridge or host,
 * and compares their results key by key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Access } from './define.ts';
import { accessByChannel, channels } from './index.ts';
import { closedReconChannels } from './recon.ts';

/** Whom each channel lets in, by area. */
const RIGHTS: Readonly<Record<Access, string>> = {
  open: `
    app: focusWindow reloadRenderer
    qel: paths`,
  'before sign-in': `
    auth: login setup status verifyRecovery`,
  'sign-in': `
    auth: acknowledgeRecovery adminResetPassword changePassword createUser deleteUser generateRecoveryCodes
    auth: getDbPath getSession leave listUsers logout recoveryCodeCount touch updateUser`,
  viewer: `
    case: countArchived getBundle getChangeStamp getNewestLogId getOthersChanges setActive
    caseAlarms: list
    caseAssets: list
    caseEntityPhoto: get
    caseMapItems: list
    caseMapPlans: getDisplay
    casePeople: list
    casePlaces: list
    cases: list
    comments: list
    db: autoUnlockEncryption getEncryptionStatus lockEncryptionSession unlockEncryption
    evidence: custodyList custodyStates getImageDataUri library list logAccess usageCounts
    findings: list
    globalHeatMap: items
    globalSearch: query
    graph: getAllData getCaseData
    legal: openDocument
    logs: listCase
    maps: getStatus viewNotices
    qel: bootstrap
    recon: clipList clipPlaybackUrl clipProbe eventList mapArtifactList mapClipList mapClipScene
    recon: preparePlayback resolvePlaybackProxy sessionGet sessionList sourceGetPreview sourceList
    recon: templateList
    reports: evidenceBreakdown lossImpactSummary
    settings: caseUsage get getResolved userPrefsGet userPrefsSet
    statement: get list
    tasks: list overdue overdueCount
    updates: checkNow getStatus`,
  officer: `
    app: relaunch
    case: addAnnotation create generateNumber verifyExport verifyExportPdf
    comments: add delete
    dialog: pickDirectory showOpen showSave
    evidence: add addByPaths addPhysicalItem attachFile attachImage custodyCancel custodyCommit custodyPdf
    evidence: custodyPrepare hash lock noteSet rename unlock update
    fileJob: cancel
    logs: listSystem listSystemFiltered
    notes: update
    package: openAndVerifyZip verifyZip
    statement: attachOriginal attachWetSignedCopy createAmendment createDraft exportPdf finalize openFile
    statement: updateDraft void
    tasks: add delete update`,
  investigator: `
    case: archive exportFull exportReportPdf getExportPlanPreview restore update
    caseAlarms: add remove update
    caseAssets: add remove update
    caseEntityPhoto: set
    caseMapItems: add remove update
    caseMapPlans: activate deactivate import revise setView
    caseMapState: set
    caseMapWorkspaces: create remove rename
    casePeople: add remove update
    casePlaces: add remove update
    caseTags: set
    evidence: cancelReviewCopy copyForReview exportSelected package remove saveAs setFlags
    exports: reveal
    findings: add delete update
    globalHeatMap: exportPdf
    graph: createLink deleteLink exportPdf
    incidentMap: exportPdf
    logs: exportSystem exportSystemFiltered
    package: delete
    recon: clipAdd clipRemove clipUpdate eventUpdate exportPdf getDiagnostics mapClipAdd mapClipRemove
    recon: mapClipUpdate parseSource purgeProxyCache sessionCreate sessionDelete sessionUpdate sourceAdd
    recon: sourceAddByPath sourceRemove sourceUpdate templateDelete templateSave
    reports: exportCsv exportPdf
    timeline: exportPdf`,
  admin: `
    branding: get remove upload
    case: purge setRetentionHold
    db: backup backupReadiness confirmRestoreNotes disableEncryption enableEncryption forgetRememberedUnlock getMaintenanceStatus
    db: rememberUnlock reset restore
    integrity: recordFirstObservedBaseline
    maps: cancelImport import recover remove setEnabled
    qel: acknowledgeRecovery
    retention: casesToPurge sweep
    settings: codesInUse set
    updates: downloadInstaller launchInstaller`,
};

// Adding a channel means adding its name to `RIGHTS` under the right access, or this fails.
test('every channel stands in the table once, and no right has been given away', () => {
  // The map has one entry for each channel name, the merged object one for each member. Two
  // members that use the same channel name would share a map entry and leave the size below the
  // count.
  assert.equal(accessByChannel.size, Object.keys({ ...channels, ...closedReconChannels }).length);
  // Flattens the table into pairs of full channel name and access. Trimming removes the line break
  // after the opening backtick, and the split also swallows each line's indentation.
  const listed = Object.entries(RIGHTS).flatMap(([access, areas]) =>
    areas
      .trim()
      .split(/\n\s*/)
      .flatMap((line) => {
        // The first piece is the area and the rest are names: 'app: focusWindow reloadRenderer'
        // becomes 'app', 'focusWindow' and 'reloadRenderer'. Names must be parted by exactly one
        // space, as a second would produce an empty name. A long area repeats its prefix on every
        // line, because each line is read by itself.
        const [area, ...names] = line.split(/:? /);
        // Rebuilds the name as the channel declares it, for instance `['app:focusWindow',
        // 'open']`.
        return names.map((name) => [`${area}:${name}`, access]);
      }),
  );
  // As objects, the two sides compare regardless of order. A name found on one side only fails,
  // and so does a differing access.
  assert.deepEqual(Object.fromEntries(accessByChannel), Object.fromEntries(listed));
});

// The strict comparison tells a missing key from one that is undefined. That matters for the
// rename without a location, whose payload must lack `namingLocationCode` altogether.
test('members whose arguments are not simply the payload', () => {
  // Taken off its channel and called bare, so a payload function can't rely on `this`.
  const { toPayload: rename } = channels.evidenceRename;
  const { toPayload: exportFull } = channels.caseExportFull;
  // Payloads are computed while this list is built, so one that throws ends the test before any
  // comparison. The 'Bob' row spreads `actor` in from a second object because the options type has
  // no such key, and a literal one would not compile. In the row with the long id, 200 characters
  // go in and 160 are expected.
  const cases: readonly (readonly [what: string, payload: unknown, expected: unknown])[] = [
    ['the first map workspace', channels.caseGetBundle.toPayload(1), { caseId: 1, mapWorkspaceId: null }],
    ['a map without workspace', channels.caseMapItemsList.toPayload(1), { caseId: 1, workspaceId: null }],
    [
      'options take the place of a key',
      channels.evidenceAdd.toPayload(1, 'Ann', { asEvidence: true, ...{ actor: 'Bob' } }),
      { caseId: 1, actor: 'Bob', asEvidence: true },
    ],
    ['no new location', rename(1, 2, 'a', 'Ann'), { caseId: 1, evidenceId: 2, newName: 'a', actor: 'Ann' }],
    [
      'a location that is cleared',
      rename(1, 2, 'a', 'Ann', { namingLocationCode: '' }),
      { caseId: 1, evidenceId: 2, newName: 'a', actor: 'Ann', namingLocationCode: '' },
    ],
    [
      'a long operation id',
      exportFull(1, 'Ann', undefined, {}, 'x'.repeat(200)),
      { caseId: 1, actor: 'Ann', signoff: {}, options: {}, operationId: 'x'.repeat(160) },
    ],
    [
      'no package password',
      channels.packageVerifyZip.toPayload('a.zip'),
      { zipPath: 'a.zip', password: '', requestId: '' },
    ],
    [
      'a password that nobody asked to remember',
      channels.dbEnableEncryption.toPayload('secret'),
      { passphrase: 'secret', rememberOnDevice: false },
    ],
    [
      'a log without a mapping of its own',
      channels.reconParseSource.toPayload(1, 2),
      { sessionId: 1, sourceId: 2 },
    ],
    ['all system logs', channels.logsListSystem.toPayload(), { opts: {} }],
  ];
  // The label becomes the failure message, so it must identify its row. The first mismatch ends
  // the loop.
  for (const [what, payload, expected] of cases) assert.deepEqual(payload, expected, what);
});
