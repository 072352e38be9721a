import { jobRunner } from '../../../utils/job-worker.ts';
import type { Diagram } from './diagram.ts';

export interface DiagramJobs {
  /** Returns SVG. With thousands of edges it takes seconds to lead them around the nodes. */
  readonly drawDiagram: { readonly payload: Diagram; readonly result: string };
}

export const runDiagramJob = jobRunner<DiagramJobs>('diagram-worker.js');
