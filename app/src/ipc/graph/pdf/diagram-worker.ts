import { doJobOfWorker } from '../../../utils/job-worker.ts';
import { drawDiagram } from './diagram.ts';
import type { DiagramJobs } from './diagram-jobs.ts';

await doJobOfWorker<DiagramJobs>({ drawDiagram });
