/*
 * Runs the closing of a tab from request to end, with a question in between if its contribution
 * wants one, and draws the dialog and the failure notice for it. requestClose asks decide first:
 * without a question commit closes the tab, otherwise the question becomes the pending state from
 * which the dialog is drawn. Confirming runs commit from there. Both ways pass through
 * exclusively, which keeps a second close of the same tab out and turns whatever is thrown into
 * the failure.
 */
import { X } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import { Button, IconButton } from '../kit/controls/button.tsx';
import { ConfirmDialog } from '../kit/overlays/confirm-dialog.tsx';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from '../kit/overlays/desktop-dialog.tsx';
import type { WorkbenchCloseDecision } from './workbench-item.ts';
import type { AuxiliaryWorkbenchStore } from './workbench-store.ts';

interface PendingClose {
  readonly itemId: string;
  /**
   * A decision to close at once never gets here, so whatever is pending has a dialog to show.
   */
  readonly decision: Exclude<WorkbenchCloseDecision, { kind: 'close' }>;
  readonly committing: boolean;
}

interface ItemClose {
  readonly requestClose: (itemId: string) => void;
  readonly dialog: ReactNode;
  /** Why a tab could not be closed. */
  readonly failure: { readonly itemId: string; readonly detail: string } | null;
  readonly dismissFailure: () => void;
}

/** Closes tabs: the kind of a tab decides whether the user is asked first, and ends what runs in it. */
export function useItemClose(store: AuxiliaryWorkbenchStore, onClosed: (itemId: string) => void): ItemClose {
  // A ref, because the mark has to count immediately: a second click may come before React has
  // rendered any new state.
  const busy = useRef(new Set<string>());
  const [pending, setPending] = useState<PendingClose | null>(null);
  const [failure, setFailure] = useState<ItemClose['failure']>(null);

  /** One close of a tab at a time. */
  async function exclusively(itemId: string, work: () => Promise<void>): Promise<void> {
    // Dropped, not queued. Closes of different tabs may run side by side.
    if (busy.current.has(itemId)) return;
    busy.current.add(itemId);
    setFailure(null);
    try {
      await work();
    } catch (error) {
      setFailure({ itemId, detail: describeError(error) });
    } finally {
      busy.current.delete(itemId);
    }
  }

  async function commit(itemId: string): Promise<boolean> {
    const context = store.itemContext(itemId);
    const contribution = context && store.contributionOf(context.item.kind);
    // The contribution ends what runs in the tab and may refuse with false; then onClosed is not
    // called. A tab with no context or no contribution has nothing to end and goes straight to
    // onClosed.
    if (contribution && !(await contribution.close(context))) return false;
    onClosed(itemId);
    return true;
  }

  /** Null when there is nothing to ask. */
  async function decide(itemId: string): Promise<PendingClose | null> {
    const context = store.itemContext(itemId);
    // Also undefined when the store has no context for the tab or no contribution for its kind,
    // which counts as nothing to ask.
    const decision = context && (await store.contributionOf(context.item.kind)?.decideClose(context));
    if (!decision || decision.kind === 'close') return null;
    return { itemId, decision, committing: false };
  }

  const requestClose = (itemId: string) =>
    void exclusively(itemId, async () => {
      // What runs in the tab may change between the two steps: decide finds nothing to ask, commit
      // is refused, and the second decide fetches the question that now applies.
      const question = await decide(itemId);
      if (question) setPending(question);
      else if (!(await commit(itemId))) setPending(await decide(itemId)); // it has changed its mind
    });

  const confirm = (asked: PendingClose) =>
    void exclusively(asked.itemId, async () => {
      // Touches the dialog only while it still shows this tab. If it was dismissed during the
      // close, or another tab's question has taken its place, that stays as it is.
      const answer = (next: PendingClose | null) =>
        setPending((current) => (current?.itemId === asked.itemId ? next : current));
      answer({ ...asked, committing: true });
      let question: PendingClose | null = null;
      try {
        if (!(await commit(asked.itemId))) question = await decide(asked.itemId);
      } finally {
        // If commit or decide throws, the question is still null: the dialog goes away and the
        // failure is shown instead. If the close was refused, the dialog shows the new question,
        // ready to be confirmed again.
        answer(question);
      }
    });

  return {
    requestClose,
    dialog: pending && (
      <CloseDialog pending={pending} onConfirm={() => confirm(pending)} onDismiss={() => setPending(null)} />
    ),
    failure,
    dismissFailure: () => setFailure(null),
  };
}

interface CloseDialogProps {
  readonly pending: PendingClose;
  readonly onConfirm: () => void;
  readonly onDismiss: () => void;
}

function CloseDialog({ pending, onConfirm, onDismiss }: CloseDialogProps): ReactNode {
  const { kind, tone, dialog } = pending.decision;
  // Only this kind can go on to commit. The other one is a mere notice, whose single button
  // dismisses it and leaves the tab open.
  if (kind === 'confirm') {
    return (
      <ConfirmDialog
        question={dialog.title}
        detail={dialog.detail}
        confirmLabel={dialog.actionLabel}
        destructive={tone === 'danger'}
        busy={pending.committing}
        onConfirm={onConfirm}
        onCancel={onDismiss}
      />
    );
  }
  return (
    <DesktopDialog onClose={onDismiss}>
      <DesktopDialogSurface role="alertdialog" ariaLabel={dialog.title} width={380}>
        <DesktopDialogHeader title={dialog.title} />
        <div className="desktop-dialog-body">
          <p>{dialog.detail}</p>
        </div>
        <footer className="desktop-dialog-footer">
          <Button data-desktop-dialog-initial-focus="true" onClick={onDismiss}>
            {dialog.actionLabel}
          </Button>
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

/**
 * The message is the visible text; the detail shows only as the tooltip. The buttons to retry and
 * to manage appear only when their callbacks are given, while dismissing is always possible.
 */
interface WorkbenchFailureProps {
  readonly message: string;
  readonly detail: string;
  readonly onRetry?: () => void;
  readonly onManage?: (() => void) | undefined;
  readonly onDismiss: () => void;
}

/** What is shown in the workbench while something is not as the user wants it. */
export function WorkbenchFailure({
  message,
  detail,
  onRetry,
  onManage,
  onDismiss,
}: WorkbenchFailureProps): ReactNode {
  const { t } = useLocalization();
  return (
    <div className="desktop-terminal-failure" role="alert" title={detail} data-native-surface-occluder="true">
      <span>{message}</span>
      {onRetry && (
        <Button tone="quiet" onClick={onRetry}>
          {t('common.action.retry')}
        </Button>
      )}
      {onManage && (
        <Button tone="quiet" onClick={onManage}>
          {t('terminal.workbench.manage')}
        </Button>
      )}
      <IconButton
        label={t('terminal.workbench.dismissError')}
        icon={<X size={14} strokeWidth={1.75} aria-hidden />}
        onClick={onDismiss}
      />
    </div>
  );
}
