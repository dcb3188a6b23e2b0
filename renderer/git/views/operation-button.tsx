/*
 * Supplies the button that git actions share, along with the loading line and the notice about
 * incoming commits that is built on that button. A button receives the operation now running and
 * compares it with its own key, so the parent passes one value down and the matching button turns
 * busy by itself. Nothing here keeps state.
 */
import { ArrowDown, ArrowDownUp, ArrowUp, Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { InlineLoading, PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import type { GitOperation } from '../git-controller.ts';
import './operation-button.css';

interface GitOperationButtonProps {
  readonly label: string;
  readonly title?: string;
  /** Shown while the operation runs. */
  readonly loadingLabel: string;
  /**
   * The operation that this button stands for. Two buttons with the same key turn busy together.
   */
  readonly loadingKey: GitOperation;
  readonly operation: GitOperation | null;
  readonly icon?: ReactNode;
  readonly primary?: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

/**
 * Elements made once when the module loads. React elements are immutable, so several buttons can
 * share them.
 */
export const OPERATION_ICONS = {
  upload: <ArrowUp size={13} strokeWidth={1.75} />,
  download: <ArrowDown size={13} strokeWidth={1.75} />,
  check: <Check size={13} strokeWidth={1.75} />,
};

/** A button that says what runs while it does. */
export function GitOperationButton({
  label,
  title,
  loadingLabel,
  loadingKey,
  operation,
  icon,
  primary = false,
  disabled = false,
  onClick,
}: GitOperationButtonProps): ReactNode {
  // Affects the label, the icon and aria-busy but does not disable the button. Whoever passes the
  // operation has to set disabled too.
  const isLoading = operation === loadingKey;
  return (
    <Button
      isCompact
      tone={primary ? 'primary' : 'neutral'}
      title={title}
      disabled={disabled}
      aria-busy={isLoading}
      leadingIcon={isLoading ? <PulseGridLoader size="xs" ariaHidden /> : icon}
      onClick={({ detail }) => {
        // The browser counts clicks in detail: 1 for the first, 2 for the second of a double
        // click, and 0 for a press by keyboard. So the first click and the keys get through.
        if (detail < 2) onClick(); // after the first click of two, another button may have taken this place
      }}
    >
      {isLoading ? loadingLabel : label}
    </Button>
  );
}

export function GitLoadingState({ label }: { readonly label: string }): ReactNode {
  return (
    <div className="git-loading">
      <InlineLoading label={label} />
    </div>
  );
}

interface GitIncomingNoticeProps {
  readonly count: number;
  /** There are new commits here too, so that a pull has to join both. */
  readonly diverged: boolean;
  readonly title: string;
  /**
   * Set by the parent, which combines a running operation with a pull that is not possible. The
   * notice itself stays visible in both cases, so the count can still be read.
   */
  readonly disabled: boolean;
  readonly operation: GitOperation | null;
  readonly primary: boolean;
  readonly onPull: () => void;
}

/** Others have committed something that the project does not have yet. */
export function GitIncomingNotice({
  count,
  diverged,
  title,
  disabled,
  operation,
  primary,
  onPull,
}: GitIncomingNoticeProps): ReactNode {
  const { t } = useLocalization();
  // An output element is a live region, so a screen reader can announce a new count without a move
  // of the focus.
  return (
    <output className="git-notice" data-diverged={diverged}>
      {diverged ? (
        <ArrowDownUp size={14} strokeWidth={1.75} aria-hidden />
      ) : (
        <ArrowDown size={14} strokeWidth={1.75} aria-hidden />
      )}
      <span>{t('source-control.commit.commits', { count })}</span>
      <GitOperationButton
        label={t('source-control.sync.pull')}
        title={title}
        loadingLabel={t('source-control.sync.pulling')}
        loadingKey="pull"
        {...{ operation, primary, disabled }}
        onClick={onPull}
      />
    </output>
  );
}
