import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import {
  type AuditedCasePatch,
  buildCaseUpdateLogMessage,
  collectCasePatchChanges,
} from './case-change-audit.ts';
import type { CaseRow } from './case-statements.ts';

const stored = {
  title: null,
  status: 'Active',
  priority: '2',
  final_reviewer: null,
  police_ref: null,
  incident_start_at: '2026-01-05T14:03',
  vehicles_json: JSON.stringify([{ make: 'Ford', plate: 'A 1' }]),
  orgs_json: JSON.stringify([{ _qelEntityId: 'organization-1', name: 'Bank', phone: '1' }]),
  loss_impact_json: null,
} as CaseRow;

describe('the audit message of a case update', () => {
  const long = 'x'.repeat(60);
  const cars = ['Ford', 'Fiat', 'Audi', 'Seat', ''].map((make) => ({ make }));
  const rows: [what: string, patch: AuditedCasePatch, message: string | null][] = [
    ['nothing new', { status: 'Active', priority: 2, title: null, refs: { police: ' ' } }, null],
    ['an empty title where there was none', { title: '' }, 'Case title changed: blank'],
    ['a status', { status: 'Closed' }, 'Case status changed from Active to Closed'],
    ['a long text', { title: long }, `Case title changed: ${'x'.repeat(45)}…`],
    ['a time', { incidentStartAt: '2026-01-06T09:00' }, 'Case incident start updated: Jan 06, 2026, 09:00'],
    [
      'a loss',
      { lossImpact: { damage: 5, assetCalc: 9 } },
      'Case Loss & Impact “Damage value ($)” updated: 5',
    ],
    [
      'a vehicle that only got its identity and another order',
      { vehicles: [{ plate: 'A 1', _qelEntityId: 'vehicle-1', make: 'Ford' }] },
      null,
    ],
    ['many vehicles', { vehicles: cars }, 'Case vehicles updated: Ford, Fiat, Audi +2'],
    ['an organisation that only got another identity', { orgs: [{ name: 'Bank', phone: '1' }] }, null],
    ['an organisation that is gone', { orgs: [] }, 'Case organisations updated: Bank'],
    [
      'the one of several vehicles that was added',
      {
        vehicles: [
          { make: 'Ford', plate: 'A 1' },
          { make: 'Ford', plate: 'B 2' },
        ],
      },
      'Case vehicles updated: Ford B 2',
    ],
    [
      'several',
      { status: 'Closed', description: 'long', finalReviewer: 'Ana', refs: { police: '7' } },
      'Case updated: description; status from Active to Closed; final reviewer set to Ana +1 more',
    ],
  ];
  for (const [what, patch, message] of rows) {
    test(what, () =>
      assert.equal(buildCaseUpdateLogMessage(collectCasePatchChanges(stored, patch)), message),
    );
  }
});

test('a vehicle is kept with the proof of its photo, not with the photo', () => {
  const vehicle = {
    make: 'Ford',
    notes: 'n'.repeat(600),
    photo: 'data:image/png;base64,AAAA',
    photoOriginalPath: 'C:\\store\\car.png',
    photoOriginalName: 'C:\\photos\\car.png',
    photoOriginalHash: 'abc',
    photoOriginalSize: 12,
  };
  const [change] = collectCasePatchChanges(stored, { vehicles: [vehicle] });
  assert.deepEqual(change?.after, [
    {
      make: 'Ford',
      notes: vehicle.notes,
      photo: { originalName: 'car.png', sha256: 'abc', sizeBytes: 12 },
    },
  ]);
});
