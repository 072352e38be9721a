/*
 * Builds the map pane's elements once and returns them by name, so that `map-pane.ts` can fill and
 * switch them without searching the page. The buttons have no listeners: their `data-qel-action`
 * values must match the handlers registered there.
 */
import { icon, make } from '../../page/elements.ts';

/**
 * The short label is the accessible name. The title may say more, and is the same text if none is
 * given.
 */
const control = (action: string, name: string, label: string, title = label) =>
  make(
    'button',
    { type: 'button', class: 'btn btn-sm', title, 'aria-label': label, 'data-qel-action': action },
    icon(name),
  );

/** The elements of the map pane: the ground, what is drawn on it, and above them notes and buttons. */
export function makePaneParts() {
  // The order of these keys is the order of the buttons, since `Object.values` lays them out
  // below.
  const controls = {
    zoomOut: control('recon-map-zoom-out', 'minus', 'Zoom out'),
    zoomIn: control('recon-map-zoom-in', 'plus', 'Zoom in'),
    fit: control('recon-map-fit', 'expand', 'Fit Scene', 'Fit the complete retained Incident Map scene'),
    savedView: control(
      'recon-map-saved-view',
      'rotate-left',
      'Saved View',
      "Restore the retained map's saved center and zoom",
    ),
    follow: control(
      'recon-map-follow',
      'crosshairs',
      'Follow Marker',
      'Keep the first moving marker centered',
    ),
  };
  const ground = make('div', { class: 'recon-map-ground' });
  const canvas = make('canvas', { role: 'img', 'aria-label': 'Incident Map' });
  const notice = make('p', { class: 'recon-map-notice', role: 'status' });
  const label = make('span', { class: 'recon-pane-badge truncate' });
  const time = make('span', { class: 'recon-pane-badge recon-pane-badge--time' });
  const pane = make(
    'div',
    { class: 'recon-video-pane recon-map-pane' },
    ground,
    canvas,
    make('span', { class: 'recon-map-source' }, 'Protomaps © OpenStreetMap'),
    notice,
    label,
    time,
    make('div', { class: 'recon-map-controls' }, ...Object.values(controls)),
  );
  return { pane, ground, canvas, notice, label, time, controls };
}
