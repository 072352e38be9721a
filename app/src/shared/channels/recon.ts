import { ofCase, toCase } from './common-payloads.ts';
import { channel, nothing } from './define.ts';

interface ColumnMapping {
  /** Which field each column of the log fills. */
  readonly mappedHeaders: Readonly<Record<string, string>>;
  /** 'auto', 'dmy' or 'mdy' */
  readonly dateOrder: string;
}

const ofSession = (sessionId: number) => ({ sessionId });
const ofSource = (sourceId: number) => ({ sourceId });
const ofClip = (clipId: number) => ({ clipId });
const ofMapClip = (mapClipId: number) => ({ mapClipId });

export const reconChannels = {
  reconSessionList: channel('recon:sessionList', 'viewer', ofCase),
  reconSessionCreate: channel('recon:sessionCreate', 'investigator', toCase),
  reconSessionGet: channel('recon:sessionGet', 'viewer', ofSession),
  reconSessionUpdate: channel('recon:sessionUpdate', 'investigator', (sessionId: number, patch: object) => ({
    sessionId,
    patch,
  })),
  reconSessionDelete: channel('recon:sessionDelete', 'investigator', ofSession),

  reconSourceList: channel('recon:sourceList', 'viewer', ofSession),
  reconSourceAdd: channel('recon:sourceAdd', 'investigator', (sessionId: number, category: string) => ({
    sessionId,
    category,
  })),
  reconSourceGetPreview: channel('recon:sourceGetPreview', 'viewer', ofSource),
  reconSourceUpdate: channel('recon:sourceUpdate', 'investigator', (sourceId: number, patch: object) => ({
    sourceId,
    patch,
  })),
  reconSourceRemove: channel('recon:sourceRemove', 'investigator', ofSource),
  reconParseSource: channel(
    'recon:parseSource',
    'investigator',
    (sessionId: number, sourceId: number, candidateMapping?: ColumnMapping) => ({
      sessionId,
      sourceId,
      ...(candidateMapping && { candidateMapping }),
    }),
  ),

  reconEventList: channel('recon:eventList', 'viewer', (sessionId: number, includeExcluded?: boolean) => ({
    sessionId,
    includeExcluded,
  })),
  reconEventUpdate: channel(
    'recon:eventUpdate',
    'investigator',
    (eventId: number, patch: object, actor?: string) => ({ eventId, patch, actor }),
  ),

  reconClipList: channel('recon:clipList', 'viewer', ofSession),
  reconClipAdd: channel('recon:clipAdd', 'investigator', ofSession),
  reconClipUpdate: channel('recon:clipUpdate', 'investigator', (clipId: number, patch: object) => ({
    clipId,
    patch,
  })),
  reconClipRemove: channel('recon:clipRemove', 'investigator', ofClip),
  reconClipProbe: channel('recon:clipProbe', 'viewer', ofClip),
  reconClipPlaybackUrl: channel('recon:clipPlaybackUrl', 'viewer', ofClip),
  reconResolvePlaybackProxy: channel('recon:resolvePlaybackProxy', 'viewer', ofClip),
  reconPreparePlayback: channel('recon:preparePlayback', 'viewer', ofClip),
  reconPurgeProxyCache: channel('recon:purgeProxyCache', 'investigator', nothing),

  reconMapArtifactList: channel('recon:mapArtifactList', 'viewer', ofSession),
  reconMapClipList: channel('recon:mapClipList', 'viewer', ofSession),
  reconMapClipScene: channel('recon:mapClipScene', 'viewer', ofMapClip),
  reconMapClipAdd: channel(
    'recon:mapClipAdd',
    'investigator',
    (sessionId: number, mapArtifactId: string) => ({ sessionId, mapArtifactId }),
  ),
  reconMapClipUpdate: channel('recon:mapClipUpdate', 'investigator', (mapClipId: number, patch: object) => ({
    mapClipId,
    patch,
  })),
  reconMapClipRemove: channel('recon:mapClipRemove', 'investigator', ofMapClip),

  reconTemplateList: channel('recon:templateList', 'viewer', (category?: string) => ({ category })),
  reconTemplateSave: channel(
    'recon:templateSave',
    'investigator',
    (
      name: string,
      category: string,
      mappedHeaders: ColumnMapping['mappedHeaders'],
      dateOrder: ColumnMapping['dateOrder'],
    ) => ({ name, category, mappedHeaders, dateOrder }),
  ),
  reconTemplateDelete: channel('recon:templateDelete', 'investigator', (name: string) => ({ name })),

  reconGetDiagnostics: channel('recon:getDiagnostics', 'investigator', nothing),
  reconExportPdf: channel('recon:exportPdf', 'investigator', (sessionId: number, actor?: string) => ({
    sessionId,
    actor,
  })),
} as const;

/** Registered only so that the host refuses them with its own sentence; the bridge has no member for them. */
export const closedReconChannels = {
  reconSourceAddByPath: channel('recon:sourceAddByPath', 'investigator', nothing),
} as const;
