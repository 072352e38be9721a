/*
 * Checks which case `ownerOfLink` picks for a link, using one small network whose vehicle and
 * phone are both known in cases 3, 5 and 7. Only the phone counts as belonging to all of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ownerOfLink } from './case-queries.ts';
import { networkOf, nodeOf } from './test-network.ts';

test("a link belongs to the user's case if one of its ends does, else to the first shown case that has one", () => {
  const linkedCases = [3, 5, 7].map((id) => ({ id, caseNo: `C-${id}`, title: '', status: '' }));
  const network = networkOf('person_3, person_5, person_7, vehicle_5, phone_1', {
    person_3: { data: { case_id: 3 } },
    person_5: { data: { case_id: 5 } },
    person_7: { data: { case_id: 7 } },
    vehicle_5: { data: { case_id: 5 }, linkedCases },
    phone_1: { data: {}, linkedCases },
  });
  for (const [source, target, owner] of [
    ['person_7', 'person_3', 3],
    ['person_7', 'person_5', 5],
    ['person_5', 'vehicle_5', 5], // Its plate is known in case 3, but it isn't a record of that case.
    ['person_5', 'phone_1', 3],
  ] as const) {
    const ends = [nodeOf(network, source), nodeOf(network, target)];
    // Case 7 is listed first on purpose: person_7 and person_5 leave 7 and 5 as candidates, and
    // the smaller id wins, not the earlier place.
    assert.equal(ownerOfLink(ends, { caseId: 3, caseIds: [7, 3, 5] }), owner, `${source} ${target}`);
  }
});
