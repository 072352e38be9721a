import { PDFDocument } from 'pdf-lib';
import { answerJobs } from '../../utils/job-worker.ts';
import type { JoinJobs } from './joined-pdf.ts';

const joined = PDFDocument.create({ updateMetadata: false });

answerJobs<JoinJobs>({
  async appendPages({ pdf }) {
    const [whole, stretch] = [await joined, await PDFDocument.load(pdf, { updateMetadata: false })];
    if (!whole.getPageCount()) {
      whole.setTitle(stretch.getTitle() ?? '');
      whole.setProducer(stretch.getProducer() ?? '');
      whole.setCreationDate(stretch.getCreationDate() ?? new Date());
    }
    for (const page of await whole.copyPages(stretch, stretch.getPageIndices())) whole.addPage(page);
    return whole.getPageCount();
  },
  async finishWith({ pdf }, { transfer }) {
    const whole = await joined;
    const layers = await whole.embedPdf(pdf, [...whole.getPageIndices()]);
    for (const [index, page] of whole.getPages().entries()) {
      const layer = layers[index];
      if (layer) page.drawPage(layer);
    }
    const bytes = await whole.save();
    transfer(bytes.buffer as ArrayBuffer);
    return bytes;
  },
});
