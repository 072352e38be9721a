/*
 * Checks where nodes, captions, edges and names end up on the printed diagram. Small graphs are
 * laid out from position hints, then routed or drawn, and the results are measured: by sampling
 * points along a route, or by reading coordinates out of the SVG with regular expressions.
 * Expected numbers follow from the room of a node, 184 across and 108 down, so a change of that
 * size means working them out again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Point } from '../../../shared/graph/geometry.ts';
import { drawDiagram } from './diagram.ts';
import { type EdgeRoute, pointOnRoute, routeGraphEdges } from './edge-routing.ts';
import { layoutGraph } from './print-layout.ts';

/**
 * Gives count + 1 nodes with the case first, which makes it the anchor of the rings. Without a
 * hint it stands at 0,0.
 */
const caseAnd = (count: number) => [
  { id: 'case_1', type: 'case' as const, label: 'C-1' },
  ...Array.from({ length: count }, (_, index) => {
    const label = `file_${index + 1}`;
    return { id: label, type: 'file' as const, label };
  }),
];
/**
 * Sines and cosines leave tiny remainders, such as 2e-14 for 0, which rounding removes.
 */
const rounded = ({ x, y }: Point) => `${Math.round(x)},${Math.round(y)}`;

test('nodes stand where the page shows them, the others in rings around their case', () => {
  const origin = '0,0';
  // Three nodes on the first ring stand at -90, 30 and 150 degrees of an ellipse of 320 by 190,
  // hence 277,95 for the second. One or two start at 0 degrees instead. For two on one point, the
  // search around 0,0 finds nothing free at half a node's room, then takes the first place at a
  // full one: 184,0.
  for (const [what, count, hints, expected] of [
    ['one node', 0, [], [origin]],
    ['two', 1, [], [origin, '320,0']],
    ['three', 2, [], [origin, '320,0', '-320,0']],
    ['four', 3, [], [origin, '0,-190', '277,95', '-277,95']],
    ['moved case', 1, [{ id: 'case_1', x: 100, y: 50 }], ['100,50', '420,50']],
    [
      'only the first valid hint for a known node counts',
      1,
      [
        { id: 'file_9', x: 1, y: 1 },
        { id: 'file_1', x: '7', y: 7 },
        { id: 'file_1', x: 1e8, y: 7 },
        { id: 'file_1', x: Number.NaN, y: 7 },
        null,
        { id: 'file_1', x: 500, y: 7 },
        { id: 'file_1', x: 900, y: 7 },
      ],
      [origin, '500,7'],
    ],
    ['two on one point', 1, [{ id: 'file_1', x: 0, y: 0 }], [origin, '184,0']],
    ['no list', 1, 'hints', [origin, '320,0']],
  ] as const) {
    const { positions } = layoutGraph(caseAnd(count), hints);
    assert.deepEqual([...positions.values()].map(rounded), expected, what);
  }
  // Two nodes 320 apart need less than the least box of 800 by 360. It is centred on 160,0 and
  // moved down by 14 for the captions: 160 - 400 = -240 and -180 + 14 = -166.
  assert.deepEqual(layoutGraph(caseAnd(1), []).viewBox, { x: -240, y: -166, width: 800, height: 360 });
});

test('no caption of a large graph covers another', () => {
  const nodes = caseAnd(400);
  // The 401 nodes share 35 points within 6 by 4 units, so nearly all of them have to be moved to a
  // free place.
  const heap = nodes.map(({ id }, index) => ({ id, x: index % 7, y: index % 5 }));
  const edges = nodes.slice(1).map(({ id }, index) => ({ source: nodes[index % 3]?.id ?? '', target: id }));
  for (const hints of [[], heap]) {
    const placed = [...layoutGraph(nodes, hints, edges).positions.values()];
    const overlaps = placed.flatMap((one, place) =>
      placed.slice(place + 1).filter((other) => {
        // If the upper caption hangs down and the lower one stands up, both lie in the gap between
        // the two nodes, which must then be larger: 128 instead of 108.
        const [upper, lower] = one.y < other.y ? [one, other] : [other, one];
        const doCaptionsMeet = !upper.isCaptionAbove && lower.isCaptionAbove;
        return Math.abs(one.x - other.x) < 184 && lower.y - upper.y < (doCaptionsMeet ? 128 : 108);
      }),
    );
    assert.deepEqual(overlaps, []);
    // Without a caption above its node, the check of pairs would pass without having tried the
    // harder case.
    assert.ok(placed.some(({ isCaptionAbove }) => isCaptionAbove));
  }
});

test('an edge is led around other nodes, and beside earlier edges of the same two', () => {
  // file_2 stands halfway on the straight line from the case to file_1, so the last edge has to
  // bend.
  const layout = layoutGraph(caseAnd(3), [
    { id: 'file_1', x: 600, y: 0 },
    { id: 'file_2', x: 300, y: 0 },
    { id: 'file_3', x: 0, y: 400 },
  ]);
  const edge = (source: string, target: string) => ({ source, target });
  const { routes, viewBox } = routeGraphEdges(
    [edge('case_1', 'file_3'), edge('file_3', 'case_1'), edge('case_1', 'file_3'), edge('case_1', 'file_1')],
    layout,
    () => {},
  );
  // The first edge of the pair keeps the middle, 0,200. The other two bow 55 to either side,
  // though one of them runs in the opposite direction.
  assert.deepEqual(
    routes.slice(0, 3).map(({ control }) => rounded(control)),
    ['0,200', '-55,200', '55,200'],
  );
  const blocker = layout.positions.get('file_2') as Point;
  const around = Array.from({ length: 101 }, (_, step) => pointOnRoute(routes[3] as EdgeRoute, step / 100));
  assert.ok(around.every(({ x, y }) => Math.hypot(x - blocker.x, y - blocker.y) >= 40));
  // The box that comes back with the routes has to hold the curves as well, not just the nodes.
  for (const { x, y } of around) {
    assert.ok(
      x >= viewBox.x && x <= viewBox.x + viewBox.width && y >= viewBox.y && y <= viewBox.y + viewBox.height,
    );
  }
});

test('an edge runs behind captions rather than on a long way around them', () => {
  // Nine nodes from -482 to 382, as close as their room allows, form a wall between the two ends.
  // The straight line at y = 0 passes between those at -50 and 58; a way around would be hundreds
  // of units longer.
  const column = Array.from({ length: 9 }, (_, row) => ({
    id: `file_${row + 2}`,
    x: 300,
    y: -482 + 108 * row,
  }));
  const layout = layoutGraph(caseAnd(10), [{ id: 'file_1', x: 600, y: 0 }, ...column]);
  const [route] = routeGraphEdges([{ source: 'case_1', target: 'file_1' }], layout, () => {}).routes;
  const along = Array.from({ length: 101 }, (_, step) => pointOnRoute(route as EdgeRoute, step / 100));
  assert.ok(along.every(({ x, y }) => column.every((node) => Math.hypot(x - node.x, y - node.y) > 25)));
  assert.ok(Math.max(...along.map(({ y }) => Math.abs(y))) < 100);
});

test('a line across a large diagram has dashes that can be seen, not thousands', () => {
  const nodes = caseAnd(1);
  const edges = [{ source: 'case_1', target: 'file_1', label: '', type: 'cross-case-match' }] as const;
  // With "3 5" a dash and its gap take 8 units, which would make 4972 dashes on the long line. "60
  // 100" is the same pattern 20 times as large and leaves about 249.
  for (const [length, dashes] of [
    [1000, '3 5'],
    [39_776, '60 100'],
  ] as const) {
    const drawn = drawDiagram({ nodes, edges, nodePositions: [{ id: 'file_1', x: length, y: 0 }] });
    assert.equal(/stroke-dasharray="([^"]*)"/.exec(drawn)?.[1], dashes);
  }
});

test('where two added links cross stands the name of neither', () => {
  // The two links are the diagonals of a square and cross at 800,0, which is also the middle of
  // both.
  const places = [
    [600, -200],
    [1000, 200],
    [600, 200],
    [1000, -200],
  ].map(([x, y], index) => ({ id: `file_${index + 1}`, x, y }));
  const link = { label: 'knows', type: 'manual' } as const;
  const edges = [
    { ...link, source: 'file_1', target: 'file_2' },
    { ...link, source: 'file_3', target: 'file_4' },
  ];
  const drawn = drawDiagram({ nodes: caseAnd(4), edges, nodePositions: places });
  const names = [...drawn.matchAll(/class="relation" x="(.+?)" y="(.+?)"/g)];
  // Both names must still be drawn; leaving them out would satisfy the distance check too.
  assert.equal(names.length, 2);
  for (const [, x, y] of names) assert.ok(Math.hypot(Number(x) - 800, Number(y)) > 40, `${x}, ${y}`);
});

test('an added link is seen behind the name of another record, but not behind those of its ends', () => {
  const column = Array.from({ length: 9 }, (_, row) => ({
    id: `file_${row + 3}`,
    x: 300,
    y: -482 + 108 * row,
  }));
  const nodePositions = [{ id: 'file_1', x: 600, y: 0 }, { id: 'file_2', x: 0, y: 500 }, ...column];
  const link = { label: 'knows', source: 'case_1' } as const;
  const drawn = drawDiagram({
    nodes: caseAnd(11),
    edges: [
      { ...link, type: 'manual', target: 'file_1' },
      { ...link, type: 'manual', target: 'file_2' },
      { ...link, type: 'case-file', target: 'file_3' },
    ],
    nodePositions,
  });
  // SVG paints in document order, so the order of matches tells what covers what. A match is
  // either the start of a curve, with its y, or a plate, known by its height of 15.
  const order = [...drawn.matchAll(/<(?:path d="M([-\d.]+) ([-\d.]+)[CQ]|rect[^>]*(height="15"))/g)];
  const [recorded, ...others] = order.map(([, , y, plate]) => (plate ? 'plate' : Number(y)));
  const [across, down] = others.filter((one) => one !== 'plate');
  // The recorded edge comes first although it is last in the input, then the plates, then the
  // added link across the column.
  assert.deepEqual([recorded, others.lastIndexOf('plate') < others.indexOf(across as number)], [0, true]);
  assert.equal(across, 0);
  assert.ok(Number(down) > 45, `${down}: it begins below the name of the case`);
});

test('added links cross steeply, or the eye would go on along the wrong one', () => {
  // The second link falls just 240 over a length of 2000. Drawn straight, it would stay within 20
  // of the first for a sixth of its way, or 17 of the 101 samples.
  const places = [
    [0, 0],
    [2000, 0],
    [0, 120],
    [2000, -120],
  ].map(([x, y], index) => ({ id: `file_${index + 1}`, x, y }));
  const layout = layoutGraph(caseAnd(4), [{ id: 'case_1', x: 1000, y: 900 }, ...places]);
  const countNear = (type: 'manual' | 'case-file') => {
    const edges = [
      { source: 'file_1', target: 'file_2', type },
      { source: 'file_3', target: 'file_4', type },
    ];
    const [, second] = routeGraphEdges(edges, layout, () => {}).routes;
    const along = Array.from({ length: 101 }, (_, step) => pointOnRoute(second as EdgeRoute, step / 100));
    return along.filter(({ y }) => Math.abs(y) < 20).length;
  };
  assert.ok(countNear('manual') < countNear('case-file') / 2);
});

test('a link never runs on under its target, where its arrow would point away', () => {
  const places = [
    [0, 0],
    [600, 100],
    [500, -50],
    [242, 0],
    [150, 300],
    [200, -150],
    [692, -100],
  ].map(([x, y], index) => ({ id: `file_${index + 1}`, x, y }));
  const layout = layoutGraph(caseAnd(7), [{ id: 'case_1', x: 0, y: 3000 }, ...places]);
  // Each pair holds the numbers of source and target: "1 7" leads from file_1 to file_7.
  const links = ['1 7', '5 7', '7 4', '3 1'].map((pair) => {
    const [source = '', target = ''] = pair.split(' ').map((number) => `file_${number}`);
    return { source, target, type: 'manual' as const };
  });
  for (const route of routeGraphEdges(links, layout, () => {}).routes) {
    const { x, y } = route.target;
    const along = Array.from({ length: 201 }, (_, step) => pointOnRoute(route, step / 200));
    const isUnder = along.map((point) => Math.hypot(point.x - x, point.y - y) < 25);
    // Once within 25 of the target, the route must stay there to its end: the first point under it
    // directly follows the last one outside. A route that passes under and comes out again fails,
    // as does one that never gets there.
    assert.equal(isUnder.indexOf(true), isUnder.lastIndexOf(false) + 1);
  }
});
