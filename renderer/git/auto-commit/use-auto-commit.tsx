/*
 * Adds the automatic commit rows to the settings, one among the experiments and one for each
 * project. A bridge without the service gets no feature at all. Both rows come from one module,
 * which is imported only when a row is needed.
 */
import { hasService } from '#shared/has-service.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import type { WindowContext, WindowFeature } from '../../window/window-feature.ts';

const AutoCommitSettings = lazyComponent(
  async () => (await import('./auto-commit-settings.tsx')).AutoCommitSettings,
);
const AutoCommitOptInRow = lazyComponent(
  async () => (await import('./auto-commit-settings.tsx')).AutoCommitOptInRow,
);

/** Commits of new files that MarroVek makes by itself. */
export function useAutoCommit({ desktop }: WindowContext): WindowFeature | null {
  if (!hasService(desktop, 'git-auto-commit')) return null;
  return {
    settingsRows: {
      experimental: { gitAutoCommit: <AutoCommitOptInRow desktop={desktop} /> },
      project: (rootPath) => <AutoCommitSettings desktop={desktop} rootPath={rootPath} />,
    },
  };
}
