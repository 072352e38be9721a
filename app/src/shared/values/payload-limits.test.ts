/*
 * Checks the limits on text length, list length and nesting with payloads on both sides of each
 * limit. Each row holds a payload and, if it must be refused, the pattern of the expected message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertPayloadLimits } from './payload-limits.ts';

const x = (length: number) => 'x'.repeat(length);
/**
 * Every place holds the same entry, so 2,000 texts of 2,000,000 characters take the memory of one.
 */
const many = (length: number, entry: unknown = 1) => new Array(length).fill(entry);
/**
 * The word after the number matters: "1,000" alone would also match the message for 1,000,000.
 */
const LINE = /too long\. At most 1,000 characters/;
const TEXT = /too long\. At most 1,000,000 characters/;
const PHOTO = /too long\. At most 1,400,000 characters/;
const TAGS = /list is too long\. At most 500 entries/;
const LIST = /list is too long\. At most 1,000 entries/;
const DEPTH = /nested too deeply/;
/**
 * The payload itself is level 1, so below `patch` 49 lists reach level 50, which still fits, and
 * 50 reach level 51.
 */
const nested = (levels: number): unknown => JSON.parse('['.repeat(levels) + ']'.repeat(levels));

test('each text and each list of a payload has the greatest length of its field', () => {
  const rows: [payload: object, refusal?: RegExp][] = [
    [{ patch: { title: x(1000) }, tags: [x(1000)] }],
    [{ patch: { title: x(1001) } }, LINE],
    [{ tags: [{ name: x(1001) }] }, LINE],
    [{ [x(1001)]: 1 }, LINE],
    [{ patch: { conclusion: x(1_000_000), expected: { conclusion: x(2000) } } }],
    [{ patch: { note: '', expectedNote: x(2_000_000), expected: { tags: many(2000, x(2000)) } } }],
    [{ patch: { providerName: `${x(1000)} ${x(1000)}` } }],
    [{ nodePositions: [{ id: `email_${x(1000)}` }], hiddenNodeIds: [`email_${x(1000)}`] }],
    [{ value: [{ id: x(1_000_001) }] }, TEXT],
    [{ originalDataUrl: x(2_000_000), rows: many(2000, [x(2_000_000)]) }],
    [{ patch: { orgs: [{ html: x(1001) }] } }, LINE],
    [{ payload: { photo: x(1_400_000) } }],
    [{ payload: { photo: x(1_400_001) } }, PHOTO],
    [{ tags: many(500, 'x') }],
    [{ tags: many(501, 'x') }, TAGS],
    [{ tags: { add: many(501, 'x') } }, TAGS],
    [{ filePaths: many(20_000, 'x'), evidenceIds: many(20_000) }],
    [{ options: { linkAnalysisPositions: many(20_000, { id: 'x' }) } }],
    [{ patch: { somethingNew: many(1001) } }, LIST],
    [{ patch: { lossImpact: Object.fromEntries(many(1001).map((_, place) => [place, 1])) } }, LIST],
    [{ patch: nested(49) }],
    [{ patch: nested(50) }, DEPTH],
    [{ patch: { note: '', expectedNote: nested(100_000) } }, DEPTH],
  ];
  // A row without a pattern passes if the call returns, as an error thrown there fails the test.
  for (const [payload, refusal] of rows) {
    if (refusal) assert.throws(() => assertPayloadLimits(payload), refusal);
    else assertPayloadLimits(payload);
  }
});
