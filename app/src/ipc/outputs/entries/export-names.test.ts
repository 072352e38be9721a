/*
 * Pins the names that evidence gets on its way out of the program: the folder of an item in a
 * package, the base name of an export, a flat file name, and the name offered when a file is saved
 * elsewhere. The first two tests hand literal records to the name builders. The last one needs a
 * workspace with a database and files on disk, because its resolver looks the item up by id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openEvidenceWorkspace } from '../../evidence/test-workspace.ts';
import {
  buildEvidenceExportBaseName,
  buildSelectedEvidenceFlatName,
  resolveEvidenceSaveAsSource,
} from './evidence-export-service.ts';
import {
  buildEvidenceCocAttachmentRelativePath,
  buildEvidenceExportRelativeDir,
  type NamedEvidence,
} from './evidence-package-paths.ts';

test("an item's folder in a package is named by its reference and a safe, short form of its name", () => {
  const knife = 'Knife, kitchen. v2';
  // With the type PHYSICAL the whole of "Knife, kitchen. v2" is kept, but without a type ". v2" is
  // cut off like an extension. In the last row neither half an emoji nor the space before it may
  // be left at the end.
  const rows: [NamedEvidence, folder: string][] = [
    [{ id: 7, originalName: 'Front door CCTV.mp4', path: '/a' }, 'Digital/EV-0007_Front door CCTV'],
    [{ id: 12345, original_name: knife, item_type: 'PHYSICAL' }, `Physical/EV-12345_${knife}`],
    [{ originalName: knife }, 'Physical/EV-0000_Knife, kitchen'],
    [{ id: 1, storedName: '../a:b. .txt', itemType: 'file' }, 'Digital/EV-0001_.._a_b'],
    [{ id: 1, storedName: '...', itemType: 'file' }, 'Digital/EV-0001_item'],
    [
      { id: 1, storedName: `${'a'.repeat(38)} 😀b.txt`, itemType: 'file' },
      `Digital/EV-0001_${'a'.repeat(38)}`,
    ],
  ];
  for (const [item, folder] of rows) assert.equal(buildEvidenceExportRelativeDir(item), `Evidence/${folder}`);

  // The dot and space after ".pdf" must go first, or the extension would not be recognised. The
  // folder and its slash take 31 of the 150 characters, so 119 remain for the file name.
  const path = buildEvidenceCocAttachmentRelativePath({ id: 7 }, `${'x'.repeat(200)}.pdf. `);
  assert.match(path, /^Evidence\/Physical\/EV-0007_item\/EV-0007_COC_x+_[0-9a-f]{8}\.pdf$/);
  assert.equal(path.length, 150);
});

test('an export and its entries have a safe name even when none is given', () => {
  // Months count from zero in `Date`, so 2 is March and gives 0305.
  assert.equal(
    buildEvidenceExportBaseName('   ', undefined, new Date(2026, 2, 5, 9, 7, 2)),
    'QEL Export_20260305_090702',
  );
  assert.equal(buildEvidenceExportBaseName('a<<>>b'), 'a____b');
  assert.equal(buildSelectedEvidenceFlatName({ id: 12, storedName: '', originalName: '' }), 'file_12');
  // The slash becomes an underscore, so the name can't lead to a parent folder.
  assert.equal(
    buildSelectedEvidenceFlatName({ id: 1, storedName: '../a.pdf', originalName: '' }),
    '.._a.pdf',
  );
});

test('only the recorded file of an item can be saved elsewhere', () => {
  const { db, addFile, write } = openEvidenceWorkspace();
  addFile('a.pdf');
  db().addPhysicalEvidence(1, { originalName: 'Knife' });
  addFile('gone.pdf', { path: '/nowhere/gone.pdf' });
  // The ids follow the order of adding: 1 is a.pdf, 2 the knife without a file, 3 the file whose
  // path doesn't exist. An outcome is either the offered name or the error. The last path differs
  // from the recorded one in letter case alone.
  const rows: [request: object, outcome: string][] = [
    [{ evidenceId: '1' }, 'a.pdf'],
    [{ evidenceId: 1, sourcePath: write('C1/a.pdf'), defaultName: 'b.pdf' }, 'b.pdf'],
    [{ sourcePath: write('C1/a.pdf') }, 'Select an evidence file before saving.'],
    [{ evidenceId: 1, caseId: 2 }, 'Evidence file not found.'],
    [{ evidenceId: 2 }, 'Only file-backed evidence can be saved.'],
    [{ evidenceId: 3 }, 'Source file not found.'],
    [{ evidenceId: 1, sourcePath: write('C1/A.pdf') }, 'Requested file does not match the evidence record.'],
  ];
  for (const [request, outcome] of rows) {
    const source = resolveEvidenceSaveAsSource(db(), request);
    assert.equal(source.ok ? source.defaultName : source.error, outcome);
  }
});
