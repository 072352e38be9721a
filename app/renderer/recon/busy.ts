import { el } from '../page/elements.ts';
import { onReconSessionLeft } from './state.ts';

interface Job {
  readonly title: string;
  readonly detail: string;
}

let jobs: readonly Job[] = [];

/** Covers Timeline Reconstruction while it waits for something that changes all of it. */
export const qelReconBusy = Object.freeze({
  init(): void {
    onReconSessionLeft(() => showJobs([]));
  },
});

/** Returns what ends the job. Of several jobs, the newest is shown. */
export function showBusy(title: string, detail: string): () => void {
  const job = { title, detail };
  showJobs([...jobs, job]);
  return () => showJobs(jobs.filter((one) => one !== job));
}

function showJobs(wanted: readonly Job[]): void {
  jobs = wanted;
  const job = jobs.at(-1);
  el('recon-busy').hidden = !job;
  el('recon-busy-title').textContent = job?.title ?? '';
  el('recon-busy-detail').textContent = job?.detail ?? '';
}
