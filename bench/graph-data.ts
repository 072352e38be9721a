import type Database from 'better-sqlite3-multiple-ciphers';

const CASES = 2_000;

/** 10,000 people and 50,000 files. Every fifth person is known in another case, every second photo is there. */
export function fillWorkspace(db: Database.Database): void {
  const photo = `data:image/jpeg;base64,${'A'.repeat(20_000)}`;
  const vehicles = (id: number) => JSON.stringify([{ _qelEntityId: `v-${id}`, plate: `AB ${id % 1500}` }]);
  const addCase = db.prepare(`
    INSERT INTO cases (id, case_no, title, status, opened_at, vehicles_json) VALUES (?, ?, ?, 'Active', ?, ?)`);
  const addPerson = db.prepare(`
    INSERT INTO case_people (case_id, first_name, last_name, role, phone, email, photo) VALUES (?, ?, ?, 'Witness', ?, ?, ?)`);
  const addFile = db.prepare(`
    INSERT INTO evidence (case_id, original_name, stored_name, path, item_type, size_bytes, sha256_hash, created_at)
    VALUES (?, ?, ?, ?, 'file', 12345, ?, '2026-01-05T10:00:00.000Z')`);
  for (let id = 1; id <= CASES; id++) {
    addCase.run(id, `CASE-${id}`, `The matter of ${id}`, `2026-01-${10 + (id % 20)}`, vehicles(id));
    for (let number = 0; number < 5; number++) {
      const person = number ? id * 5 + number : id % 500;
      const phone = `+45 ${String(10_000_000 + person)}`;
      addPerson.run(
        id,
        `First ${person}`,
        `Last ${person}`,
        phone,
        `p${person}@example.org`,
        person % 2 ? photo : null,
      );
    }
    for (let number = 0; number < 25; number++) {
      const name = `CASE-${id}_photo-${number}.jpg`;
      addFile.run(id, name, name, `/evidence/${id}/${name}`, String(id * 25 + number).padStart(64, '0'));
    }
  }
}

/** What a script would do that keeps everything in memory: reads the tables of all cases. */
export function readEverything(db: Database.Database): void {
  for (const table of [
    'cases',
    'case_people',
    'case_places',
    'case_assets',
    'case_alarms',
    'evidence',
    'case_tags',
  ]) {
    const columns = db
      .prepare(
        `SELECT group_concat(name) FROM pragma_table_info(?) WHERE name <> 'photo' AND name <> 'vehicles_json'`,
      )
      .pluck()
      .get(table);
    db.prepare(`SELECT ${columns} FROM ${table}`).all();
  }
}
