import type { MapView } from '../../src/shared/maps/projection.ts';
import { createEvent } from '../page/event.ts';
import { onSessionEnd } from '../page/session.ts';

/** How the Global Heat Map shows its points. Which ones it shows, `heat-data.ts` knows. */
interface HeatDisplay {
  /** Null until there is something that the map can be fitted to. */
  view: MapView | null;
  /** In pixels. */
  radius: number;
  /** In percent. */
  intensity: number;
  showPins: boolean;
  showLabels: boolean;
}

const freshDisplay = (): HeatDisplay => ({
  view: null,
  radius: 70,
  intensity: 100,
  showPins: false,
  showLabels: false,
});

export const display = freshDisplay();

const changed = createEvent();

/** Runs after every change of the points, their filters and how they are shown. */
export const onHeatChanged = changed.on;

/** To be called after such a change. A move of the map only calls `redrawHeat`. */
export const drawHeat = (): void => changed.emit();

/** Must come after `qelHeatData`, whose points are drawn here as gone. */
export const qelHeatDisplay = Object.freeze({
  init(): void {
    onSessionEnd(() => {
      Object.assign(display, freshDisplay());
      drawHeat();
    });
  },
});
