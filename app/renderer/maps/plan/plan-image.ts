import type { MapPlanRevision } from '../../../src/shared/cases/map-records.ts';
import type { PageContext } from '../../page/context.ts';
import { createEvent } from '../../page/event.ts';
import { withoutExif } from './unturned-image.ts';

interface PlanImage {
  readonly sha256: string;
  /** The whole image, then its half, quarter and eighth. Only a rough last one until the others are made. */
  readonly copies: readonly ImageBitmap[];
}

let api: PageContext['api'];
let image: PlanImage | null = null;
/** The revision that was asked for last: each is verified once. */
let askedId = '';
let hasFailed = false;
/** Ends when another revision is asked for, or the image is no longer needed. */
let loading = new AbortController();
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
  loading.abort();
  askedId = '';
  hasFailed = false;
  keep(null);
}

function keep(next: PlanImage | null): void {
  closeAll(image?.copies ?? []);
  image = next;
}

function closeAll(copies: readonly ImageBitmap[]): void {
  for (const copy of copies) copy.close();
}

async function load({ id, caseId, workspaceId }: MapPlanRevision): Promise<void> {
  loading.abort();
  loading = new AbortController();
  const { signal } = loading;
  askedId = id;
  hasFailed = false;
  try {
    const { url, sha256 } = await api.caseMapPlansGetDisplay(caseId, id, workspaceId);
    if (signal.aborted) return;
    // An earlier revision of the plan may have left the same image, or a rough copy.
    if (image?.sha256 !== sha256 || image.copies.length === 1) {
      const file = new Uint8Array(await (await fetch(url, { signal })).arrayBuffer());
      const show = (copies: readonly ImageBitmap[]) => {
        if (signal.aborted) return closeAll(copies);
        keep({ sha256, copies });
        arrived.emit();
      };
      await decodePlanImage(file, show, signal);
    }
  } catch {
    if (signal.aborted) return;
    hasFailed = true;
    console.warn('[QEL Maps] Building plan display failed.', { code: 'QEL_MAP_PLAN_DISPLAY_FAILED' });
  }
  if (!signal.aborted) arrived.emit();
}

/**
 * Decodes a plan's image and scales it, beside the page, which a large plan would stop for seconds. Calls `show` twice,
 * with the copies that `PlanImage` describes: whoever gets them must close them.
 */
export function decodePlanImage(
  file: Uint8Array<ArrayBuffer>,
  show: (copies: readonly ImageBitmap[]) => void,
  signal: AbortSignal,
): Promise<void> {
  const script = URL.createObjectURL(new Blob([`(${answerDecoding})()`], { type: 'text/javascript' }));
  const worker = new Worker(script);
  return new Promise<void>((resolve, reject) => {
    const fail = () => reject(new Error('The image could not be decoded.'));
    worker.onerror = fail;
    signal.addEventListener('abort', fail);
    worker.onmessage = ({ data }: MessageEvent<readonly ImageBitmap[] | null>) => {
      if (!data) return fail();
      show(data);
      if (data.length > 1) resolve();
    };
    worker.postMessage(new Blob([...withoutExif(file)]));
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
      // Scaling well takes as long again as decoding, so a rough copy comes first.
      const rough = new OffscreenCanvas(Math.ceil(whole.width / 8), Math.ceil(whole.height / 8));
      rough.getContext('2d')?.drawImage(whole, 0, 0, rough.width, rough.height);
      const preview = rough.transferToImageBitmap();
      postMessage([preview], { transfer: [preview] });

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
