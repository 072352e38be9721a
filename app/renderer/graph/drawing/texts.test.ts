import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boxesOverlap, discBox } from '../../../src/shared/graph/geometry.ts';
import { createTakenRoom } from '../../../src/shared/taken-room.ts';
import { networkOf, nodeOf } from '../test-network.ts';
import { UNMOVED } from '../viewport.ts';
import { fitCaptions, writeCaption } from './captions.ts';
import { placeEdgeLabels } from './edge-labels.ts';
import { findNamedLinks } from './named-links.ts';

const noLinks = findNamedLinks([], UNMOVED, { width: 0, height: 0 });
const measure = (text: string, size = 10) => text.length * size * 0.6;

test('captions cover neither each other nor other dots, nor stand at one, and the important ones come first', () => {
  const canvas = { width: 400, height: 400 };
  const fit = (ids: string, distance: number, strong = '') => {
    const drawn = networkOf(ids).nodes.map((node, index) => {
      const at = { x: 200 + (index % 3) * distance, y: 200 + Math.floor(index / 3) * distance };
      return { node, at, radius: 5, emphasis: node.id === strong ? 'strong' : null } as const;
    });
    const captions = fitCaptions(
      { named: drawn, drawn, links: noLinks },
      () => ({ side: [0, 1], isNarrow: false }),
      (node, isNarrow) => writeCaption(node, { scale: 1, isSelected: false, isNarrow }, measure),
      createTakenRoom(),
      canvas,
    );
    for (const [index, { node, box }] of captions.entries()) {
      assert.ok(captions.slice(index + 1).every((other) => !boxesOverlap(box, other.box)));
      const isMistakable = drawn.some(
        (one) => one.node !== node && boxesOverlap(box, discBox(one.at, 5 + 8)),
      );
      assert.ok(!isMistakable || node.type === 'case' || node.id === strong, node.id);
    }
    return captions.map(({ node }) => node.id);
  };
  const nine = 'tag_1, tag_2, tag_3, tag_4, case_1, person_1, tag_5, tag_6, tag_7';
  assert.deepEqual(fit(nine, 12), ['case_1'], 'no side is free of other dots');
  assert.deepEqual(fit(nine, 12, 'tag_4'), ['tag_4', 'case_1']);
  assert.deepEqual(fit(nine, 32).slice(0, 2), ['case_1', 'person_1']);
  assert.ok(fit(nine, 32).length < 9);
  assert.equal(fit(nine, 45).length, 9, 'each finds a side');
});

test('two names between two dots leave a gap, or they would be read as one', () => {
  const [upper, lower] = networkOf('person_1, phone_2').nodes.map((node, index) => {
    return { node, at: { x: 200, y: 200 + 45 * index }, radius: 5, emphasis: null };
  });
  assert.ok(upper && lower);
  const captions = fitCaptions(
    { named: [upper, lower], drawn: [upper, lower], links: noLinks },
    (node) => ({ side: [0, node === upper.node ? 1 : -1], isNarrow: false }),
    (node, isNarrow) => writeCaption(node, { scale: 0.4, isSelected: false, isNarrow }, measure),
    createTakenRoom(),
    { width: 400, height: 400 },
  );
  assert.deepEqual(
    captions.map(({ place }) => place.side),
    [
      [0, 1],
      [0, 1],
    ],
  );
});

test('no name covers a link of others, which would seem to end there', () => {
  const canvas = { width: 800, height: 400 };
  const network = networkOf('person_1 - person_2, person_1 - person_3, person_4');
  const sideOf = (
    places: Readonly<Record<string, readonly [x: number, y: number]>>,
    { strong = '', mayCoverLinks = false } = {},
  ) => {
    const drawn = Object.entries(places).map(([id, [x, y]]) => {
      const node = Object.assign(nodeOf(network, id), { x, y });
      return { node, at: { x, y }, radius: 5, emphasis: id === strong ? 'strong' : null } as const;
    });
    const edges = network.edges.filter(({ source, target }) => source.id in places && target.id in places);
    const captions = fitCaptions(
      { named: drawn, drawn, links: findNamedLinks(edges, UNMOVED, canvas), mayCoverLinks },
      () => ({ side: [0, 1], isNarrow: false }),
      (node, isNarrow) => writeCaption(node, { scale: 1, isSelected: false, isNarrow }, measure),
      createTakenRoom(),
      canvas,
    );
    return captions.find(({ node }) => node.id === 'person_4')?.place.side;
  };
  const between = { person_1: [20, 200], person_2: [780, 200] } as const;
  assert.deepEqual(sideOf({ ...between, person_4: [400, 100] }), [0, 1]);
  assert.deepEqual(sideOf({ ...between, person_4: [400, 185] }), [0, -1], 'the link runs below');
  const crossed = { ...between, person_3: [780, 201], person_4: [400, 200] } as const;
  assert.notEqual(sideOf(crossed), undefined);
  const everywhere = { person_1: [400, 380], person_2: [370, 20], person_3: [430, 20] } as const;
  const enclosed = { ...everywhere, person_4: [400, 40] } as const;
  assert.equal(sideOf(enclosed), undefined, 'rather no name');
  assert.notEqual(sideOf(enclosed, { strong: 'person_4' }), undefined, 'but for the selected one');
  assert.notEqual(sideOf(enclosed, { mayCoverLinks: true }), undefined, 'or where most would have none');
  const beside = { ...between, person_4: [400, 185] } as const;
  assert.deepEqual(sideOf(beside, { mayCoverLinks: true }), [0, -1], 'a free place is better');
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
