import type { MapPlanRevision } from '../../../src/shared/cases/map-records.ts';
import type { PageContext } from '../../page/context.ts';
import { createEvent } from '../../page/event.ts';
import { withoutExif } from './unturned-image.ts';

interface PlanImage {
  readonly sha256: string;
  /** The whole image, then its half, quarter and eighth. */
  readonly copies: readonly ImageBitmap[];
}

let api: PageContext['api'];
let image: PlanImage | null = null;
/** The revision that was asked for last: each is verified once. */
let askedId = '';
let hasFailed = false;
const arrived = createEvent();

/** The image of the shown building plan. */
export const qelMapPlanImage = Object.freeze({
  init(context: Pick<PageContext, 'api'>): void {
    api = context.api;
  },
});

/** Runs when an image has loaded, or can't be shown. */
export const onPlanImage = arrived.on;

/** The copies of a plan's image. Loads them if they are missing: until then, the answer says how it stands. */
export function copiesOfPlan(plan: MapPlanRevision): PlanImage['copies'] | 'loading' | 'failed' {
  if (plan.id !== askedId) void load(plan);
  if (hasFailed) return 'failed';
  return image?.sha256 === plan.sourceSha256 ? image.copies : 'loading';
}

/** Releases the memory of the image, of which a large plan takes hundreds of megabytes. */
export function dropPlanImage(): void {
  askedId = '';
  hasFailed = false;
  keep(null);
}

function keep(next: PlanImage | null): void {
  for (const copy of image?.copies ?? []) copy.close();
  image = next;
}

async function load({ id, caseId, workspaceId }: MapPlanRevision): Promise<void> {
  askedId = id;
  hasFailed = false;
  try {
    const { url, sha256 } = await api.caseMapPlansGetDisplay(caseId, id, workspaceId);
    if (askedId !== id) return;
    if (image?.sha256 !== sha256) {
      const file = new Uint8Array(await (await fetch(url)).arrayBuffer());
      const copies = await decode(new Blob([...withoutExif(file)]));
      if (askedId === id) keep({ sha256, copies });
      else for (const copy of copies) copy.close();
    }
  } catch {
    if (askedId !== id) return;
    hasFailed = true;
    console.warn('[QEL Maps] Building plan display failed.', { code: 'QEL_MAP_PLAN_DISPLAY_FAILED' });
  }
  if (askedId === id) arrived.emit();
}

/** Decodes and scales beside the page, which a large plan would stop for seconds. */
function decode(file: Blob): Promise<readonly ImageBitmap[]> {
  const script = URL.createObjectURL(new Blob([`(${answerDecoding})()`], { type: 'text/javascript' }));
  const worker = new Worker(script);
  return new Promise<readonly ImageBitmap[]>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<readonly ImageBitmap[] | null>) =>
      data ? resolve(data) : reject(new Error('The image could not be decoded.'));
    worker.onerror = () => reject(new Error('The image could not be decoded.'));
    worker.postMessage(file);
  }).finally(() => {
    worker.terminate();
    URL.revokeObjectURL(script);
  });
}

/** The worker's whole script: it can use nothing from outside. */
function answerDecoding(): void {
  addEventListener('message', async ({ data }: MessageEvent<Blob>) => {
    try {
      const whole = await createImageBitmap(data);
      const copies = [whole];
      for (let last = whole; copies.length < 4; copies.push(last)) {
        last = await createImageBitmap(last, {
          resizeWidth: Math.ceil(last.width / 2),
          resizeHeight: Math.ceil(last.height / 2),
          resizeQuality: 'medium',
        });
      }
      postMessage(copies, { transfer: copies });
    } catch {
      postMessage(null);
    }
  });
}
