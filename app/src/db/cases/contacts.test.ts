/*
 * Pins down which numbers and addresses come out of a free-text contact field, first by digits
 * alone, then by the text shown for each.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { emailsIn, phonesIn } from './contacts.ts';

test('two phone numbers in one field are two, however one is written', () => {
  // A row is the field followed by the digits expected from it, so a field alone expects none:
  // '123456' has six digits, one short of the minimum.
  for (const [field, ...numbers] of [
    ['+45 (12) 34-567', '451234567'],
    ['0171 5551234 / 030 998877', '01715551234', '030998877'],
    ['555-0101/555-0102', '5550101', '5550102'],
    ['555 0101, 555 0102; 555 0103', '5550101', '5550102', '5550103'],
    ['Mobile: +49 171 5551234 Office: +49 30 998877', '491715551234', '4930998877'],
    ['+491715551234 +4930998877', '491715551234', '4930998877'],
    ['0171/5551234', '01715551234'],
    ['0171/5551234, 030/998877', '01715551234', '030998877'],
    ['0171/555 12 34 + 030/99 88 77', '01715551234', '030998877'],
    ['Home 030/998877 mobile 0171/5551234', '030998877', '01715551234'],
    ['+1 604 555 0101 / 604 555 0102', '16045550101', '6045550102'],
    ['+49 171 5551234 / 998877', '491715551234'],
    ['0043 / 664 / 1234567', '00436641234567'],
    ['+49 (0)6221/1234567', '49062211234567'],
    ['5550101 ext. 22', '555010122'],
    ['555 0101, 5550101', '5550101'],
    ['123456'],
    ['none'],
  ] as const) {
    assert.deepEqual(
      phonesIn(field).map(({ digits }) => digits),
      numbers,
      field,
    );
  }
  assert.deepEqual(
    phonesIn(' Mobile: 0171 5551234, (030) 998877 (home) ').map(({ text }) => text),
    ['0171 5551234', '(030) 998877'],
  );
  // A lone number keeps its label, while several are each cut down to the number.
  assert.equal(phonesIn(' Mobile: 0171 5551234 ')[0]?.text, 'Mobile: 0171 5551234');
  assert.deepEqual(emailsIn(' Ana@X.org; b@x.org '), ['ana@x.org', 'b@x.org']);
  // With a single @ the whole field stays one lower-cased entry, name included.
  assert.deepEqual(emailsIn('Ana <a@x.org>'), ['ana <a@x.org>']);
});
