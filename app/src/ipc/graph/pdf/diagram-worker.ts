/*
 * Answers drawing jobs with SVG text, checking for cancellation before each edge is routed.
 */
import { answerJobs } from '../../../utils/job-worker.ts';
import { drawDiagram } from './diagram.ts';
import type { DiagramJobs } from './diagram-jobs.ts';

answerJobs<DiagramJobs>({
  drawDiagram: (diagram, { throwIfCancelled }) => drawDiagram(diagram, throwIfCancelled),
});
