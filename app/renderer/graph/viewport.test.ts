/*
 * Checks the arithmetic between world and canvas: zooming about the pointer, fitting a network,
 * and hitting nodes and edges. The views and places are plain numbers, so no canvas is needed.
 * Expected scales are written out, while fitting is judged by whether each node's box lies within
 * the canvas.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { edgeAt, nodeAt } from './hit-test.ts';
import { networkOf } from './test-network.ts';
import { fitAll, toWorld, zoomAt } from './viewport.ts';

test('the wheel zooms about the pointer, up to its limits and never against them', () => {
  const at = { x: 300, y: 200 };
  // Scale, wheel steps, fitted scale, expected scale. With a fitted scale of 0.05 the lower limit
  // gives way, so 0.21 shrinks to 0.21 * 0.88 = 0.1848; with 1 it stops at 0.2. A view at 0.04 is
  // already below the limit and stays there on zooming out.
  for (const [scale, steps, fitted, expected] of [
    [1, 1, 1, 1.14],
    [1, -1, 1, 0.88],
    [1, 0.5, 1, 1.14 ** 0.5],
    [2.9, 1, 1, 3],
    [0.21, -1, 1, 0.2],
    [0.21, -1, 0.05, 0.1848],
    [0.05, -1, 0.05, 0.05],
    [0.04, -1, 0.05, 0.04],
    [0.04, 1, 0.05, 0.0456],
  ] as const) {
    const view = { x: 20, y: -30, scale };
    const zoomed = zoomAt(view, steps, at, fitted);
    assert.ok(Math.abs(zoomed.scale - expected) < 1e-9, `${scale} ${steps}: ${zoomed.scale}`);
    // The same point of the canvas must show the same place of the world before and after.
    const [before, after] = [toWorld(view, at), toWorld(zoomed, at)];
    assert.ok(Math.hypot(before.x - after.x, before.y - after.y) < 1e-6);
  }
});

test('a fitted network is whole on the canvas, with its captions', () => {
  const size = { width: 800, height: 500 };
  const boxOf = (_node: object, { x, y }: { readonly x: number; readonly y: number }) => ({
    left: x - 80,
    right: x + 80,
    top: y - 10,
    bottom: y + 40,
  });
  // A single node and two with the same x have no width to divide by; forty nodes 3000 units apart
  // need a scale far below 0.2.
  for (const [count, distance] of [
    [1, 0],
    [2, 0],
    [5, 90],
    [40, 3000],
  ] as const) {
    const nodes = Array.from({ length: count }, (_, index) => ({ x: index * distance, y: index * 7 }));
    const view = fitAll(nodes, size, boxOf);
    for (const node of nodes) {
      const box = boxOf(node, { x: node.x * view.scale + view.x, y: node.y * view.scale + view.y });
      assert.ok(box.left >= 0 && box.right <= 800 && box.top >= 0 && box.bottom <= 500, `${count}`);
    }
  }
});

test('a node is hit where it is drawn, and a dot within six pixels', () => {
  const { nodes, edges } = networkOf('tag_1 - tag_2');
  for (const [index, node] of nodes.entries()) Object.assign(node, { x: index * 30, y: 0 });
  const hit = (x: number, scale: number) => nodeAt(nodes, { x, y: 0 }, scale)?.id;
  assert.deepEqual([hit(13, 1), hit(15, 1), hit(17, 1)], ['tag_1', undefined, 'tag_2']);
  // At a scale of 0.1, 50 units are five pixels and 70 are seven, so only the first is within six.
  assert.deepEqual([hit(-50, 0.1), hit(-70, 0.1)], ['tag_1', undefined]);
  const near = (y: number) => edgeAt(edges, { x: 15, y }, 1)?.source.id;
  assert.deepEqual([near(7), near(8)], ['tag_1', undefined]);
});
