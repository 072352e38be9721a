import type Database from 'better-sqlite3-multiple-ciphers';

const ICONS = ['incident', 'theft', 'camera', 'man', 'vehicle', 'police', 'evidence', 'fire'];

/** Replaces the items of a case's first map by this many pins, spread evenly over a few streets. */
export function storeManyPins(db: Database.Database, caseId: number, count: number): void {
  const workspaceId = db.prepare('SELECT id FROM case_map_workspaces WHERE case_id = ?').pluck().get(caseId);
  db.prepare('DELETE FROM case_map_items WHERE workspace_id = ?').run(workspaceId);
  const add = db.prepare(`
    INSERT INTO case_map_items (case_id, workspace_id, item_type, label, icon_key, icon_size, lat, lng, created_at, updated_at)
    VALUES (?, ?, 'pin', ?, ?, 'medium', ?, ?, '2026-01-05T10:00:00.000Z', '2026-01-05T10:00:00.000Z')`);
  for (let number = 0; number < count; number++) {
    // Multiples of these two fill a square without a visible pattern.
    const [north, east] = [(number * 0.7548777) % 1, (number * 0.5698403) % 1];
    const icon = ICONS[number % ICONS.length];
    add.run(caseId, workspaceId, `Witness ${number + 1}`, icon, 49.27 + 0.02 * north, -123.135 + 0.03 * east);
  }
}
