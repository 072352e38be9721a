/*
 * Turns a case's package records into the list of saved packages. Records without a usable id are
 * dropped, the rest are sorted newest first, and each becomes a list item with its name, a line of
 * facts and a Verify button. If nothing is left, a muted sentence takes the place of the list. The
 * button has no handler here: its data attributes name the action and the package for whatever
 * listens.
 */
import type { CasePackage } from '../../../src/shared/cases/case-bundle.ts';
import { packageChannels } from '../../../src/shared/channels/packages.ts';
import { fmtBytes } from '../../../src/shared/text.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { mutedLine, present } from './page-parts.ts';

const FOLDER_HINT = 'Folder package: use the verify_integrity.html included in manifest-enabled packages.';

/**
 * Compares the dates as text, which gives time order as long as they share one sortable format.
 * '2024-05-02' against '2024-05-01' gives 0 - 1 = -1, so the later one leads. A missing date
 * counts as '' and goes last; equal dates fall through to the higher id.
 */
function newestFirst(one: CasePackage, other: CasePackage): number {
  const [oneTime, otherTime] = [one.createdAt ?? '', other.createdAt ?? ''];
  return Number(oneTime < otherTime) - Number(oneTime > otherTime) || other.id - one.id;
}

export function buildSavedPackages(packages: readonly CasePackage[]): HTMLElement {
  // `filter` makes a new array, so the in-place `sort` does not reorder the caller's list.
  const rows = packages
    .filter(({ id }) => Number.isSafeInteger(id) && id > 0)
    .sort(newestFirst)
    .map(packageRow);
  return rows.length ? make('ol', {}, ...rows) : mutedLine('No packages saved for this case yet.');
}

function packageRow(saved: CasePackage): HTMLElement {
  const { id, version, createdAt, sizeBytes, packageHash, purpose } = saved;
  const name = saved.name.trim() || `Package ${id}`;
  const type = typeOf(saved.filePath.trim());
  const facts = present([
    version !== null && `Version ${version}`,
    make('strong', {}, type),
    createdAt && (QelTimeFormat.formatLocalDateTime(createdAt, { fallback: '' }) || createdAt),
    sizeBytes > 0 && fmtBytes(sizeBytes),
    packageHash
      ? make('span', { class: 'mono', title: packageHash }, `SHA-256 ${packageHash.slice(0, 12)}…`)
      : 'Hash not recorded',
  ]);
  // Facts may be elements, so they cannot be joined as a string. Each gets a separator before it
  // and `slice(1)` drops the first one: a, b becomes a, ' · ', b.
  const lines = present([
    make('p', { class: 'mono exp-name' }, name),
    make('p', { class: 'field-hint' }, ...facts.flatMap((fact) => [' · ', fact]).slice(1)),
    purpose && make('p', { class: 'field-hint' }, `Purpose: ${purpose}`),
    type === 'Folder' && make('p', { class: 'field-hint' }, FOLDER_HINT),
  ]);
  const verify = {
    type: 'button',
    class: 'btn btn-sm',
    id: `exp-verify-${id}`,
    'aria-label': `Verify ${name}`,
    'data-qel-action': 'verify-saved-package',
    'data-package-id': id,
    ...gateOf(packageChannels.caseVerifyExport),
  };
  return make('li', {}, make('div', {}, ...lines), make('button', verify, icon('shield-halved'), 'Verify'));
}

function typeOf(path: string): string {
  if (!path) return 'Type unknown';
  return /\.zip$/i.test(path) ? 'ZIP' : 'Folder';
}
