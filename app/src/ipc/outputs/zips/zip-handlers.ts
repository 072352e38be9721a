/*
 * Connects two IPC channels to the ZIP exports. Compressed files are exported by a function that
 * takes the context per call, while the selected-files service is created once, at registration,
 * and keeps it.
 */
import { evidenceChannels } from '../../../shared/channels/evidence.ts';
import { outputChannels } from '../../../shared/channels/outputs.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { exportCompressedFiles } from './compressed-files-export.ts';
import { createSelectedEvidenceExportService } from './selected-evidence-export.ts';

export function registerZipHandlers(context: IpcHandlerContext): void {
  context.attach(evidenceChannels, {
    'evidence:package': (payload, call) => exportCompressedFiles(context, payload, call),
  });
  context.attach(outputChannels, { 'evidence:exportSelected': createSelectedEvidenceExportService(context) });
}
