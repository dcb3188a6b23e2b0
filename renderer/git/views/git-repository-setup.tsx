/*
 * Draws the empty state of a folder that has no repository, with one button to enable it and the
 * last error below.
 */
import { History } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';

/**
 * The caller owns the whole state. While pending is true the button is disabled and says that it
 * is working, which keeps a second click from starting the same thing again.
 */
interface GitRepositorySetupProps {
  readonly pending: boolean;
  /**
   * Already worded for the user. Null or absent draws no alert, while an empty string would still
   * draw an empty one.
   */
  readonly error?: string | null;
  readonly onEnable: () => void;
}

/** A project without a repository, and the button that makes one. */
export function GitRepositorySetup({ pending, error = null, onEnable }: GitRepositorySetupProps): ReactNode {
  const { t } = useLocalization();
  return (
    <div className="git-setup">
      <EmptyState
        icon={<History size={22} strokeWidth={1.75} />}
        title={t('source-control.history.inactive')}
        description={t('source-control.setup.detail')}
        action={
          <Button tone="primary" disabled={pending} aria-busy={pending} onClick={onEnable}>
            {t(pending ? 'source-control.setup.enabling' : 'source-control.setup.enable')}
          </Button>
        }
      />
      {error !== null && (
        <p className="git-note danger" role="alert" dir="auto">
          {error}
        </p>
      )}
    </div>
  );
}
