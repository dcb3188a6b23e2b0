import { enforceMonotonicUpdateState, type UpdateState } from '#shared/updates/update-state.ts';

interface PreviewRequest {
  readonly requestedStatus: string | undefined;
  readonly version: string | undefined;
}

/**
 * An update that is ready, for whoever works on the window: no build from sources has a real one. Null unless
 * `VITE_UPDATE_PREVIEW=downloaded npx vite` asks for it.
 */
export function createUpdatePreviewState(request: PreviewRequest): UpdateState | null {
  const { requestedStatus, version } = request;
  if (requestedStatus?.trim().toLowerCase() !== 'downloaded') return null;
  const availableVersion = version?.trim() || '0.3.0-preview.1';
  return enforceMonotonicUpdateState({
    status: 'downloaded',
    currentVersion: '0.2.1-dev.preview',
    channel: 'dev',
    availableVersion,
    updateInfo: {
      version: availableVersion,
      releaseName: 'MarroVek update preview',
      releaseDate: null,
      releaseNotes: null,
    },
    progress: null,
    blockers: [],
    error: null,
    reason: 'development-preview',
    code: null,
    lastCheckedAt: null,
    updatedAt: new Date().toISOString(),
    automaticallyDownloadUpdates: true,
  });
}
