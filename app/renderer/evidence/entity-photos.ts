import type { EntityPhotoType, PhotoReference } from '../../src/shared/cases/entity-photo.ts';
import type { PageContext } from '../page/context.ts';
import { make } from '../page/elements.ts';
import { createPhotoCache, type PhotoCache } from './photo-cache.ts';

const PLACEHOLDER = 'data-qel-entity-photo';
const MAX_LOADS = 2;
/** No SVG: it could carry a script. */
const SAFE_IMAGE = /^data:image\/(jpeg|png|webp|gif|bmp);base64,[a-z0-9+/=\s]+$/i;

let context: Pick<PageContext, 'api' | 'state'>;
let observer: IntersectionObserver;
const watched = new Set<HTMLElement>();
const queue: HTMLElement[] = [];
let runningLoads = 0;
const rootCaches = new WeakMap<Element, { readonly scope: object; readonly cache: PhotoCache }>();
const placeholderCaches = new WeakMap<Element, PhotoCache | undefined>();

/** Thumbnails of people, assets, devices and vehicles, fetched when their placeholder scrolls into view. */
export const qelEntityPhotos = Object.freeze({
  init(given: typeof context): void {
    context = given;
    observer = new IntersectionObserver(queueVisible);
  },
  reference: (
    caseId: number,
    entityType: EntityPhotoType,
    record: { readonly id?: number; readonly _qelEntityId?: string },
    index?: number,
  ): PhotoReference => ({
    caseId,
    entityType,
    entityKey: entityType === 'vehicle' ? record._qelEntityId || undefined : record.id,
    index,
  }),
  /** The attributes that make an element a placeholder. Its class gives the image its size and shape. */
  attributes: (photo: PhotoReference) => ({ [PLACEHOLDER]: JSON.stringify(photo) }),
  get,
  watch,
});

/** Returns the thumbnail as a data address; '' when there is none, or it is no safe image. */
async function get(photo: PhotoReference): Promise<string> {
  const { dataUri } = await context.api.caseEntityPhotoGet(photo);
  return SAFE_IMAGE.test(dataUri) ? dataUri : '';
}

/** Loads the placeholders under `root` lazily. Thumbnails are cached for as long as `scope` is the same object. */
function watch(root: Element, scope?: object): void {
  if (!scope) rootCaches.delete(root);
  else if (rootCaches.get(root)?.scope !== scope) rootCaches.set(root, { scope, cache: createPhotoCache() });
  for (const placeholder of watched) if (!placeholder.isConnected) unwatch(placeholder);
  for (const placeholder of root.querySelectorAll<HTMLElement>(`[${PLACEHOLDER}]`)) {
    placeholderCaches.set(placeholder, rootCaches.get(root)?.cache);
    watched.add(placeholder);
    observer.observe(placeholder);
  }
}

function unwatch(placeholder: HTMLElement): void {
  watched.delete(placeholder);
  observer.unobserve(placeholder);
}

function queueVisible(entries: readonly IntersectionObserverEntry[]): void {
  for (const { target, isIntersecting } of entries) {
    if (!isIntersecting) continue;
    unwatch(target as HTMLElement);
    queue.push(target as HTMLElement);
  }
  startLoads();
}

function startLoads(): void {
  while (runningLoads < MAX_LOADS && queue.length) {
    runningLoads += 1;
    void load(queue.shift() as HTMLElement)
      .catch((error) => console.warn('A thumbnail could not be loaded.', error)) // The placeholder stays.
      .finally(() => {
        runningLoads -= 1;
        startLoads();
      });
  }
}

async function load(placeholder: HTMLElement): Promise<void> {
  const key = placeholder.getAttribute(PLACEHOLDER) ?? '';
  const photo: PhotoReference = JSON.parse(key);
  const isWanted = () => placeholder.isConnected && context.state.activeCaseId === photo.caseId;
  if (!isWanted()) return;
  const request = () => get(photo);
  const src = await (placeholderCaches.get(placeholder)?.load(key, request) ?? request());
  if (!src || !isWanted()) return;
  const image = make('img', { src, alt: '', class: placeholder.className });
  image.style.cssText = placeholder.style.cssText;
  image.style.objectFit = 'cover';
  placeholder.replaceWith(image);
}
