/*
 * Assembles the reconstruction view from modules that each handle one part of it, and passes on
 * the `enter` and `leave` of sessions.ts as the view's own. The modules share the `recon` state:
 * whoever changes it calls `drawRecon`, and those that registered with `onReconChanged` then draw
 * themselves. The order of the array matters twice: qelReconRecords takes the `api` that its
 * loading functions use for the others, and a module registers its listeners in `init`, so moving
 * an entry changes when it hears of a change. A new part of the view has to be imported and added
 * to the array.
 */
import type { PageModule } from '../page/context.ts';
import { qelReconBusy } from './busy.ts';
import { qelReconClipImports } from './clips/add-clips.ts';
import { qelReconClipDrawer } from './clips/clip-drawer.ts';
import { qelReconClipList } from './clips/clip-list.ts';
import { qelReconPlaceButton } from './clips/place-button.ts';
import { qelReconDrawer } from './drawer.ts';
import { qelReconEventDrawer } from './feed/event-drawer.ts';
import { qelReconFeed } from './feed/feed.ts';
import { qelReconPanelWidth } from './feed/panel-width.ts';
import { qelReconKeys } from './keys.ts';
import { qelReconMapClipChanges } from './map-clips/changes.ts';
import { qelReconMapClipDrawer } from './map-clips/clip-drawer.ts';
import { qelReconMapClipList } from './map-clips/clip-list.ts';
import { qelReconMapPane } from './map-clips/map-pane.ts';
import { qelReconMapPicker } from './map-clips/map-picker.ts';
import { qelReconFullscreen } from './playback/fullscreen.ts';
import { qelReconMedia } from './playback/media.ts';
import { qelReconPlayback } from './playback/playback.ts';
import { qelReconTransport } from './playback/transport.ts';
import { qelReconRecords } from './records.ts';
import { qelReconSessions } from './sessions.ts';
import { qelReconShownEvents } from './shown-events.ts';
import { qelReconAlign } from './sources/align-panel.ts';
import { qelReconImports } from './sources/import-source.ts';
import { qelReconMapping } from './sources/mapping-drawer.ts';
import { qelReconNotes } from './sources/notes.ts';
import { qelReconParsing } from './sources/parse-source.ts';
import { qelReconSourceRows } from './sources/source-rows.ts';
import { qelReconSourcesPage } from './sources/sources-page.ts';
import { qelReconTrim } from './sources/trim-panel.ts';
import { qelReconStats } from './stats-bar.ts';
import { qelReconTabs } from './tabs.ts';
import { qelReconClipDrag } from './timeline/clip-drag.ts';
import { qelReconTimeline } from './timeline/timeline.ts';

export { enter, leave } from './sessions.ts';

/**
 * `enter` can reject: a failure to list the sessions isn't caught there. A failure to open one
 * session is, by `showSession`, which tells it in a toast.
 */
export const returnsOnFailure = true;

/** Listeners run in this order: the events are filtered, and the parts of a tab are shown, before the rest draws. */
export const modules: readonly PageModule[] = [
  qelReconRecords,
  qelReconShownEvents,
  qelReconTabs,
  qelReconDrawer,
  qelReconBusy,
  qelReconSessions,
  qelReconStats,
  qelReconParsing,
  qelReconImports,
  qelReconMapping,
  qelReconNotes,
  qelReconSourcesPage,
  qelReconSourceRows,
  qelReconAlign,
  qelReconTrim,
  qelReconMapClipChanges,
  qelReconMapClipList,
  qelReconMapClipDrawer,
  qelReconMapPicker,
  qelReconMapPane,
  qelReconTimeline,
  qelReconClipDrag,
  qelReconFeed,
  qelReconPanelWidth,
  qelReconEventDrawer,
  qelReconMedia,
  qelReconPlayback,
  qelReconTransport,
  qelReconFullscreen,
  qelReconClipList,
  qelReconClipDrawer,
  qelReconPlaceButton,
  qelReconClipImports,
  qelReconKeys,
];
