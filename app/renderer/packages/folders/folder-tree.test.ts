/*
 * Tests the functions behind the folder editor: changing the tree, merging, reading stored rules
 * and previewing names. The tree cases start from one five-folder `TREE` and compare a printed
 * outline, so that order and depth are checked together. Since the functions return new lists, the
 * cases can share `TREE` without affecting one another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_EXPORT_FOLDER_RULES } from '../../../src/shared/document-types.ts';
import {
  addFolder,
  efBuildOrdered,
  efNormalizeFilter,
  efResolvePreview,
  indentFolder,
  mergeFolders,
  moveFolder,
  outdentFolder,
  type Rules,
  readStoredRules,
  removeFolder,
} from './folder-tree.ts';

const rule = (id: string, parentId: string | null) => ({
  id,
  name: id,
  parentId,
  accepts: ['all'],
  createIfEmpty: false,
});
const TREE = [rule('a', null), rule('b', 'a'), rule('c', 'b'), rule('d', null), rule('e', 'd')];
/** One dot for each level. */
const outline = (rules: Rules) =>
  efBuildOrdered(rules)
    .map(({ rule: { id }, depth }) => '.'.repeat(depth) + id)
    .join(' ');

test('a folder moves with its subfolders, and never into itself', () => {
  // Adding n below a puts it behind c, the last rule of a's branch, at index 3. In the last case
  // `lost` isn't listed because its parent is missing, and the second e, its own parent, appears
  // once instead of looping.
  const cases: [Rules, string][] = [
    [addFolder(TREE, 'n', 'a'), 'a .b ..c .n d .e'],
    [addFolder(TREE, 'n', null), 'a .b ..c d .e n'],
    [indentFolder(TREE, 'e'), 'a .b ..c ..e d'],
    [outdentFolder(TREE, 'b'), 'a b .c d .e'],
    [moveFolder(TREE, 'e', 'b', 'after'), 'a .b ..c .e d'],
    [moveFolder(TREE, 'd', 'b', 'before'), 'a .d ..e .b ..c'],
    [[...TREE, rule('lost', 'gone'), rule('e', 'e')], 'a .b ..c d .e ..e'],
  ];
  for (const [rules, expected] of cases) assert.equal(outline(rules), expected);
  assert.deepEqual(removeFolder(TREE, 'a'), TREE.slice(3));
  // Strict equality asks for the same list, by which `editTree` knows that nothing moved.
  assert.equal(moveFolder(TREE, 'a', 'c', 'after'), TREE);
});

test('two administrators change the folders at once, and each keeps the other’s changes', () => {
  const named = (rules: Rules, id: string, name: string) =>
    rules.map((one) => (one.id === id ? { ...one, name } : one));
  const theirs = named(addFolder(removeFolder(TREE, 'c'), 'new', 'd'), 'e', 'Theirs');
  // Removing d also takes e, so the other's `new` loses its parent and moves to the top. A folder
  // that they deleted stays if it was renamed here, as c is in the last case.
  const cases: [mine: Rules, expected: string][] = [
    [TREE, 'a .b d .e .new'],
    [addFolder(TREE, 'mine', 'b'), 'a .b ..mine d .e .new'],
    [moveFolder(TREE, 'e', 'b', 'after'), 'a .b .e d .new'],
    [removeFolder(TREE, 'd'), 'a .b new'],
    [named(TREE, 'c', 'Mine'), 'a .b ..c d .e .new'],
  ];
  for (const [mine, expected] of cases) assert.equal(outline(mergeFolders(TREE, theirs, mine)), expected);
  const both = mergeFolders(TREE, theirs, outdentFolder(TREE, 'e')).find(({ id }) => id === 'e');
  assert.deepEqual([both?.name, both?.parentId], ['Theirs', null]);
});

test('stored filters become one of the choices, or none', () => {
  // `images` is refused before `all` is looked at, and two of the five document codes match no
  // choice.
  const cases = [
    [undefined, 'all'],
    ['doc:IMG', 'route:images'],
    [['doc:CHN', 'doc:EVD'], 'route:evidence'],
    [['doc:STM', 'doc:REP', 'doc:DOC', 'doc:MAN', 'doc:LGL'], 'route:documents'],
    [['unmatched'], 'route:other'],
    [['doc:DOC', 'doc:MAN'], null],
    [['doc:XYZ'], null],
    [['all', 'images'], null],
  ];
  for (const [accepts, choice] of cases) assert.equal(efNormalizeFilter(accepts), choice, String(accepts));
});

test('loading keeps unknown fields and rules without a parent, and refuses filters it would lose', () => {
  const lost = { ...rule('lost', 'gone'), colour: 'red' };
  assert.deepEqual(readStoredRules([{ ...lost, accepts: ['doc:IMG'] }]), [
    { ...lost, accepts: ['doc:IMG', 'doc:PHO'] },
  ]);
  assert.equal(readStoredRules([...TREE, { ...lost, accepts: ['images'] }]), null);
  assert.equal(readStoredRules([]), DEFAULT_EXPORT_FOLDER_RULES);
});

test('the name preview resolves only the known tokens', () => {
  // `{CaseNo}` stays because case matters, and `{constructor}` because the samples are looked up
  // in a Map, where inherited names aren't entries. In the date below, months count from 0, so 2
  // is March.
  const name = '{caseNo}_{date}_{CaseNo}{constructor}';
  assert.equal(efResolvePreview(name, new Date(2026, 2, 5)), '→ INV-00001_20260305_{CaseNo}{constructor}');
  assert.equal(efResolvePreview('Photos {1}'), '');
});
