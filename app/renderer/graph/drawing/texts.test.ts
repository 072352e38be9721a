import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boxesOverlap } from '../../../src/shared/graph/geometry.ts';
import { networkOf } from '../test-network.ts';
import { captionLines, captionOf, fitCaptions } from './captions.ts';
import { placeEdgeLabels } from './edge-labels.ts';
import { createTakenRoom } from './taken-room.ts';

const measure = (text: string, size = 10) => text.length * size * 0.6;

test('a label is cut where its kind needs it least', () => {
  for (const [type, label, lines] of [
    ['statement', 'Statement of witness', ['Statement of witness']],
    ['statement', 'Statement of witness two', ['Statement of witne…']],
    ['file', 'Statement of witness two', ['Statement of witness', 'two']],
    ['person', 'Ann\u202eexe.Smith', ['Ann[U+202E]exe.Smith']],
  ] as const) {
    assert.deepEqual(captionLines({ type, label }), lines);
  }
});

test('captions never cover each other, and the marked and weighty ones come first', () => {
  const { nodes } = networkOf('tag_1, file_1, person_1, case_1, tag_2');
  const place = new Map(nodes.map((node, index) => [node, { x: index * 4, y: 0 }]));
  const shownWith = (marked: string, width: number) => {
    for (const [index, at] of [...place.values()].entries()) Object.assign(at, { x: index * width });
    const write = (node: (typeof nodes)[number]) =>
      captionOf(node, { at: place.get(node) ?? { x: 0, y: 0 }, radius: 5, scale: 1, isBold: false }, measure);
    return fitCaptions(nodes, ({ id }) => id === marked, write, createTakenRoom()).map(({ node }) => node.id);
  };
  assert.deepEqual(shownWith('', 4), ['case_1']);
  assert.deepEqual(shownWith('tag_2', 4), ['tag_2']);
  assert.equal(shownWith('', 200).length, 5);
});

test('edge labels find room beside their edges, or are left out', () => {
  const room = createTakenRoom();
  room.take({ left: 80, right: 120, top: -20, bottom: 0 });
  const edge = { text: 'knows', from: { x: 0, y: 0 }, to: { x: 200, y: 0 } };
  const labels = placeEdgeLabels(Array(60).fill(edge), measure, room);
  assert.ok(labels.length > 5 && labels.length < 41, String(labels.length));
  const clashes = labels.filter(({ box }, index) =>
    labels.slice(index + 1).some((other) => boxesOverlap(box, other.box)),
  );
  assert.deepEqual(clashes, []);
  assert.deepEqual(labels[0]?.at, { x: 52, y: -11 });
  assert.deepEqual(
    placeEdgeLabels(
      [
        { ...edge, to: edge.from },
        { ...edge, text: '' },
      ],
      measure,
      room,
    ),
    [],
  );
});
