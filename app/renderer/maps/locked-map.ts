/*
 * Paints the layers that lie over a locked map's basemap, from the scene stored in the document.
 * The building plan is an image element placed with CSS, while the items are painted on a canvas.
 * Fonts, icons and the plan load side by side, and the items are painted once all are there, so
 * the returned promise also covers the plan.
 */
import { markerViewOn, planAtZoom, planOnScreen } from '../../src/shared/maps/building-plan.ts';
import { type IncidentMapScene, LOCKED_MAP_DATA_ID } from '../../src/shared/maps/incident-map-scene.ts';
import { createMapFrame } from '../../src/shared/maps/map-frame.ts';
import { DIRECTION_ARROW, getMarker } from '../../src/shared/maps/markers.ts';
import { el } from '../page/elements.ts';
import { loadIcons } from './drawing/icons.ts';
import { createScenePainter } from './drawing/scene-painter.ts';
import { loadFonts, openPictureCanvas, readPictureData } from './picture-canvas.ts';

/**
 * Draws what lies on the basemap of a locked map, if the document shows one: the building plan, and the items as the
 * Incident Map draws them.
 */
export async function drawLockedMap(): Promise<void> {
  const scene = readPictureData<IncidentMapScene>(LOCKED_MAP_DATA_ID);
  if (!scene) return;
  const { lockedView: view, items, buildingPlan } = scene;
  const frame = createMapFrame(view, view);
  const plan = planAtZoom(buildingPlan, view.zoom);
  await Promise.all([
    loadFonts(items.map(({ label, note }) => label + note)),
    loadIcons([
      DIRECTION_ARROW.assetUrl,
      ...items.map(({ type, iconKey }) => getMarker(type === 'text' ? 'note' : iconKey).assetUrl),
    ]),
    plan && showPlan(),
  ]);

  createScenePainter()(openPictureCanvas(view), {
    frame,
    items,
    markerView: markerViewOn(plan),
    positions: new Map(),
    selectedId: null,
  });

  // Uses `frame` and `plan`, which must be set before the first call.
  async function showPlan(): Promise<void> {
    if (!plan) return;
    const { centre, width, height, turn } = planOnScreen(plan, frame);
    const image = el<HTMLImageElement>('building-plan');
    // `left` and `top` are the corner of the unturned box: a centre at 400 and a width of 200 give
    // 300. CSS turns the box about its middle, so the centre stays in place.
    Object.assign(image.style, {
      left: `${centre.x - width / 2}px`,
      top: `${centre.y - height / 2}px`,
      width: `${width}px`,
      height: `${height}px`,
      rotate: `${turn}rad`,
      opacity: plan.viewMode === 'interior' ? '1' : String(plan.opacity),
    });
    image.src = URL.createObjectURL(await fetchPlan());
    // Waiting for the decoding keeps the page from counting as drawn before the plan can be shown.
    await image.decode();
  }
}

/**
 * Fetches numbered parts in order until an empty one marks the end. With three parts it asks for
 * 0, 1, 2 and 3, and joins the first three.
 */
async function fetchPlan(): Promise<Blob> {
  const parts: Blob[] = [];
  for (;;) {
    const part = await (await fetch(`plan/${parts.length}`)).blob();
    if (!part.size) return new Blob(parts);
    parts.push(part);
  }
}
