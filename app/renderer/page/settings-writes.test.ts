/*
 * Checks where a settings write ends up for two roles. A fake bridge notes which of its two
 * setters was called and with which key, so one ordered list shows both the routing and the
 * trimmed key, while refusals show up only in the messages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicSession } from '../../src/shared/channels/access.ts';
import type { QelApi } from '../../src/shared/channels/bridge.ts';
import { holdSession, publishSession } from './session.ts';
import { withSettingsWrites } from './settings-writes.ts';

function signInAs(role: string): void {
  holdSession({ token: 'token', session: { role } as PublicSession });
  publishSession();
}

test('a setting goes where it belongs, and only to who may change it', async () => {
  const asked: string[] = [];
  const told: string[] = [];
  const bridge = {
    settingsSet: async (key: string) => asked.push(`shared ${key}`),
    settingsUserPrefsSet: async (key: string) => asked.push(`own ${key}`),
  } as unknown as QelApi;
  const api = withSettingsWrites(bridge, (message) => told.push(message));

  signInAs('investigator');
  await api.settingsSet(' theme ', 'light');
  await api.settingsSet('last_seen', 1);
  // The trailing space is trimmed before the key is looked up, so this is refused as "locations"
  // would be and never reaches the bridge.
  const refusal = await api.settingsSet('locations ', []);
  signInAs('admin');
  await api.settingsSet('locations', []);

  assert.deepEqual(asked, ['own theme', 'shared last_seen', 'shared locations']);
  assert.deepEqual(told, ['Only administrators can change workstation settings.']);
  assert.deepEqual(refusal, { ok: false, error: told[0], code: 'ADMIN_REQUIRED' });
});
