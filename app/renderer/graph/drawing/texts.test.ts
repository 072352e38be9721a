import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTakenRoom } from '../../../src/shared/taken-room.ts';
import { networkOf } from '../test-network.ts';
import { captionLines, captionOf, fitCaptions } from './captions.ts';
import { placeEdgeLabels } from './edge-labels.ts';

const measure = (text: string, size = 10) => text.length * size * 0.6;

test('a label is cut where its kind needs it least', () => {
  for (const [type, label, lines] of [
    ['statement', 'Statement of witness', ['Statement of witness']],
    ['statement', 'Statement of witness two', ['Statement of witne…']],
    ['file', 'Statement of witness two', ['Statement of witness', 'two']],
  ] as const) {
    assert.deepEqual(captionLines({ type, label }), lines);
  }
});

test('captions never cover each other, and the important ones come first', () => {
  const shown = (ids: string, distance: number, { strong = '', light = '', isSmall = false } = {}) => {
    const drawn = networkOf(ids).nodes.map((node, index) => {
      const at = { x: 0, y: index * distance };
      const emphasis = node.id === strong ? 'strong' : node.id === light ? 'light' : null;
      return { node, at, radius: 5, emphasis } as const;
    });
    const write = ({ node, at }: (typeof drawn)[number]) =>
      captionOf(node, { at, radius: 5, scale: 1, isBold: false }, measure);
    return fitCaptions(drawn, isSmall, write, createTakenRoom()).map(({ node }) => node.id);
  };
  assert.deepEqual(shown('tag_1, person_1, case_1, tag_2', 4), ['case_1']);
  assert.deepEqual(shown('tag_1, person_1, case_1, tag_2', 4, { strong: 'tag_2' }), ['tag_2']);
  assert.deepEqual(shown('tag_1, person_1, tag_2', 4, { light: 'tag_2' }), ['tag_2']);
  assert.deepEqual(shown('tag_1, person_1, tag_2', 200), ['person_1', 'tag_1', 'tag_2']);
  // Small: the case's caption covers a file, a person's doesn't.
  assert.deepEqual(shown('case_1, file_1', 16, { isSmall: true }), ['case_1']);
  assert.deepEqual(shown('person_1, file_1', 16, { isSmall: true }), ['file_1']);
  assert.deepEqual(shown('person_1, file_1', 16), ['person_1']);
});

test('an edge label stands on its edge, and never where it could belong to another one', () => {
  const size = { width: 200, height: 100 };
  const edge = (pair: string, fromX: number, fromY: number, toX: number, toY: number) => {
    return { text: 'knows', pair, from: { x: fromX, y: fromY }, to: { x: toX, y: toY } };
  };
  const place = (...edges: readonly ReturnType<typeof edge>[]) => {
    const room = createTakenRoom();
    room.take({ left: 110, right: 120, top: 0, bottom: 20 });
    return placeEdgeLabels(edges, measure, room, size).map(({ at }) => [Math.round(at.x), Math.round(at.y)]);
  };
  const flat = edge('a b', 0, 20, 200, 20);
  assert.deepEqual(place(flat), [[84, 20]], 'beside what is taken');
  assert.deepEqual(place(flat, edge('c d', 84, 0, 84, 100)), [
    [52, 20],
    [84, 50],
  ]);
  assert.deepEqual(place(flat, edge('c d', 0, 22, 200, 22)), [], 'two edges too near to tell apart');
  assert.deepEqual(place(flat, edge('a b', 0, 28, 200, 28)).length, 2, 'the same two nodes');
  assert.deepEqual(place({ ...flat, to: flat.from }, { ...flat, text: '' }), []);
});
