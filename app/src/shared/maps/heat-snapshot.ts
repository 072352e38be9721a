import type { GlobalHeatMapItem } from '../cases/map-records.ts';
import type { HeatPicture } from './heat-pixels.ts';
import type { LockedMapView } from './locked-view.ts';

export type HeatPin = Pick<GlobalHeatMapItem, 'id' | 'lat' | 'lng' | 'label' | 'iconKey' | 'iconSize'> & {
  readonly weight: number;
};

/** What the document of the heat map's picture draws. */
export interface HeatSnapshotOptions {
  readonly view: LockedMapView;
  readonly heat: Omit<HeatPicture, 'data'> & { readonly base64: string };
  readonly pins: readonly HeatPin[];
  readonly showPins: boolean;
  readonly showLabels: boolean;
}

/** The element that holds them. */
export const HEAT_SNAPSHOT_OPTIONS_ID = 'qel-heat-snapshot-options';
