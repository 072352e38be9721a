import type { QelApi } from '../src/shared/channels/bridge.ts';
import type { HostMeta } from '../src/shared/host-meta.ts';

declare global {
  const qelApi: QelApi;
  const qelMeta: HostMeta;
}

/** Until there is more to show: what runs here, and on which workspace. */
async function showWorkspace(): Promise<void> {
  const { dataDir } = (await qelApi.getPaths()) as { dataDir: string };
  for (const [id, text] of Object.entries({
    'app-name': qelMeta.productName,
    'app-version': `Version ${qelMeta.version}, build ${qelMeta.buildLabel}`,
    'workspace-path': dataDir,
  })) {
    const place = document.getElementById(id);
    if (place) place.textContent = text;
  }
}

showWorkspace();
