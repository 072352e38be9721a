/*
 * Puts a canvas surface and its gesture listener into a real page and checks when it draws and
 * what the pointer reports. The callbacks write short words into one `happened` list in the page.
 * `happenedAfter` does some work, lets frames pass and hands back what was written, which also
 * empties the list for the next check. The subtests share the page and run in order: the first one
 * shows the view that the later ones draw on and drag over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasSurface } from '../../app/renderer/page/canvas-surface.ts';
import { inContrastTheme } from '../pictures.ts';
import { openPageScript } from './open-page-modules.ts';

/**
 * These names are globals of the page, set at the end of the setup below. The functions given to
 * `page.evaluate` run there and cannot see variables of this test.
 */
declare const surface: CanvasSurface;
declare const textColour: () => string;
declare const happened: string[];
/** How many more frames the picture asks for. */
declare var moving: number;

test('a painted view is sharp, draws only when it must, and follows the pointer', async (t) => {
  const page = await openPageScript(t, 'view-modules');
  await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { id: 'painting' });
    // 301 × 1.5 is 451.5, so the canvas covers half a pixel at its edge. That makes rounding
    // visible: the test expects 452 × 300.
    Object.assign(canvas.style, { display: 'block', width: '301px', height: '200px', zoom: '1.5' });
    document.getElementById('auth-overlay')?.remove();
    document.getElementById('view-maps')?.replaceChildren(canvas);
    const happened: string[] = [];
    const { createCanvasSurface, keepLook, listenToGestures } = viewModules;
    const textColour = keepLook(() => getComputedStyle(document.body).getPropertyValue('--text-1'));
    const surface = createCanvasSurface(canvas, {
      resized: () => void happened.push('resized'),
      draw(painter) {
        happened.push('drawn');
        // Paints just the last pixel at the bottom right. If the size or the scale were off, the
        // corner that is read later would stay transparent.
        painter.fillRect(surface.width - 1, surface.height - 1, 1, 1);
        // The return value asks for another frame. With `moving` at 3 the draws leave 2, 1 and 0,
        // so the third one stops the movement.
        moving -= 1;
        return moving > 0;
      },
    });
    listenToGestures(canvas, {
      press: (at) => ({
        move: ({ x, y }) => void happened.push(`moved ${x - at.x} ${y - at.y}`),
        end: (end) => void happened.push(end ? 'released' : 'taken away'),
      }),
      hover: (at) => void happened.push(at ? 'over' : 'left'),
      wheel: (steps) => void happened.push(`${steps} steps`),
    });
    // `draw` reads the global `moving`, so it has to exist before the first frame. Setting it in
    // the same task as the surface ensures that.
    Object.assign(globalThis, { surface, textColour, happened, moving: 0 });
  });
  const happenedAfter = async (work: () => unknown) => {
    await page.evaluate(work);
    return page.evaluate(async () => {
      // Six frames are more than the longest movement here needs, so a draw too many would show up
      // in the list as well.
      for (let frames = 0; frames < 6; frames++) await new Promise(requestAnimationFrame);
      return happened.splice(0);
    });
  };
  const nothing = () => {};

  await t.test('it is drawn when it is shown, in the pixels of the screen', async () => {
    // The view is still hidden here, so a request to redraw leads to nothing. Showing the view
    // then brings the size first and one drawing after it.
    assert.deepEqual(await happenedAfter(() => surface.redraw()), []);
    assert.deepEqual(await happenedAfter(() => viewModules.switchView('maps')), ['resized', 'drawn']);
    const corner = await page.$eval('#painting', (element) => {
      const { width, height } = element as HTMLCanvasElement;
      const pixels = (element as HTMLCanvasElement)
        .getContext('2d')
        ?.getImageData(width - 1, height - 1, 1, 1);
      return { width, height, opacity: pixels?.data[3] };
    });
    assert.deepEqual(corner, { width: 452, height: 300, opacity: 255 });
  });

  await t.test('changes share a frame, and a movement has a frame for each step', async () => {
    assert.deepEqual(await happenedAfter(() => [1, 2, 3].forEach(surface.redraw)), ['drawn']);
    const move = () => {
      moving = 3;
      surface.redraw();
    };
    assert.deepEqual(await happenedAfter(move), ['drawn', 'drawn', 'drawn']);
  });

  await t.test(
    'a contrast theme that is switched on meanwhile is drawn at once, in its colours',
    async () => {
      const readColour = () => page.evaluate(() => textColour());
      assert.match(await readColour(), /^#/);
      await inContrastTheme(page, async () => {
        // Nobody calls `redraw` here: the change of theme alone has to cause the drawing, once on
        // the way in and once on the way out.
        assert.deepEqual(await happenedAfter(nothing), ['drawn']);
        assert.equal(await readColour(), 'CanvasText');
      });
      assert.deepEqual(await happenedAfter(nothing), ['drawn']);
      assert.match(await readColour(), /^#/);
    },
  );

  await t.test('a drag reaches it from anywhere, until the release or the loss of the pointer', async () => {
    const box = await (await page.$('#painting'))?.boundingBox();
    assert.ok(box);
    await page.mouse.move(box.x + 10, box.y + 10);
    await page.mouse.down();
    // The canvas is about 452 × 300 on the screen, so this point lies outside it. The move is
    // still reported, as the distance from the press: 500 - 10 and 400 - 10.
    await page.mouse.move(box.x + 500, box.y + 400);
    await page.mouse.up();
    assert.deepEqual(await happenedAfter(nothing), ['over', 'moved 490 390', 'released', 'left']);

    await page.mouse.move(box.x + 10, box.y + 10);
    await page.mouse.down();
    await page.mouse.move(box.x + 20, box.y + 10);
    // 1 is the id of the mouse pointer. Losing the capture ends the drag without a release, so the
    // next move counts as hovering although the button is still down.
    await page.$eval('#painting', (canvas) => canvas.releasePointerCapture(1));
    await page.mouse.move(box.x + 30, box.y + 10);
    assert.deepEqual(await happenedAfter(nothing), ['over', 'moved 10 0', 'taken away', 'over']);
    await page.mouse.up();
  });

  await t.test('a notch is one step, whatever the system scrolls for it', async () => {
    const turn = () => {
      // Steps follow `wheelDeltaY` divided by 120, whatever `deltaY` says: 120 gives 1, -240 gives
      // -2 and -6 gives -0.05.
      for (const [deltaY, wheelDeltaY] of [
        [-33, 120],
        [240, -240],
        [6, -6],
      ]) {
        const event = new WheelEvent('wheel', { deltaY, wheelDeltaY, cancelable: true } as WheelEventInit);
        document.getElementById('painting')?.dispatchEvent(event);
      }
    };
    assert.deepEqual(await happenedAfter(turn), ['1 steps', '-2 steps', '-0.05 steps']);
  });
});
