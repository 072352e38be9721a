import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boxesOverlap } from '../../../src/shared/graph/geometry.ts';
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

test('edge labels find room beside their edges, or are left out', () => {
  const [room, size] = [createTakenRoom(), { width: 200, height: 60 }];
  room.take({ left: 80, right: 120, top: 0, bottom: 20 });
  const edge = { text: 'knows', from: { x: 0, y: 20 }, to: { x: 200, y: 20 } };
  const labels = placeEdgeLabels(Array(60).fill(edge), measure, room, size);
  assert.ok(labels.length > 2 && labels.length < 41, String(labels.length));
  const clashes = labels.filter(({ box }, index) =>
    labels.slice(index + 1).some((other) => boxesOverlap(box, other.box)),
  );
  assert.deepEqual(clashes, []);
  assert.deepEqual(labels[0]?.at, { x: 52, y: 9 });
  assert.deepEqual(
    placeEdgeLabels(
      [
        { ...edge, to: edge.from },
        { ...edge, text: '' },
      ],
      measure,
      room,
      size,
    ),
    [],
  );
});
