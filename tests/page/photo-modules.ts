/*
 * Empties the document and draws placeholders for people's photos in it, one set at a time. A test
 * reaches `drawPeople` and the shared `state` through a global object, and the loader that watches
 * the placeholders works on that same state.
 */
import { qelEntityPhotos } from '../../app/renderer/evidence/entity-photos.ts';
import { make } from '../../app/renderer/page/elements.ts';
import { createPageState } from '../../app/renderer/page/state.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';

declare const qelApi: QelApi;

const state = { ...createPageState(), activeCaseId: 1 };
qelEntityPhotos.init({ api: qelApi, state });
const root = make('div');
document.body.replaceChildren(root);
const scope = {};

/** Draws one placeholder for each person of case 1; the last one lies below the window. */
function drawPeople(ids: readonly number[]): void {
  const placeholders = ids.map((id) =>
    make('div', {
      class: 'pa-photo',
      ...qelEntityPhotos.attributes(qelEntityPhotos.reference(1, 'person', { id })),
    }),
  );
  // For an empty list there is no last element, and the style goes to a throwaway object.
  Object.assign(placeholders.at(-1)?.style ?? {}, { position: 'absolute', top: '5000px' });
  root.replaceChildren(...placeholders);
  qelEntityPhotos.watch(root, scope);
}

const photoModules = { state, drawPeople };
export type PhotoModules = typeof photoModules;
Object.assign(globalThis, { photoModules });
