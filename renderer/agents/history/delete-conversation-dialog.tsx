/*
 * Asks before a conversation is removed and, if it is deletable, offers a switch for deleting it
 * at the agent as well. The deletion itself is the caller's: confirm waits for onDelete and then
 * calls onClose, or keeps the dialog open with the explained error.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentSessionListItem } from '#shared/agents/contract/requests.ts';
import { DesktopSettingsSwitch } from '#ui/kit/controls/choice.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';

interface DeleteConversationDialogProps {
  readonly conversation: AgentSessionListItem;
  readonly onDelete: (deleteNative: boolean) => Promise<void>;
  readonly explain: (error: unknown) => string;
  readonly onClose: () => void;
}

/** Takes a conversation from the list, and from its agent where that can be. */
export function DeleteConversationDialog({
  conversation: { title, isDeletable },
  onDelete,
  explain,
  onClose,
}: DeleteConversationDialogProps): ReactNode {
  const { t } = useLocalization();
  // Off until the user turns it on. Where the conversation is not deletable the switch is absent,
  // so onDelete gets false.
  const [deleteNative, setDeleteNative] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  // The dialog stays busy after a success, since onClose is what takes it away. Only a failure
  // makes it usable again for another try, and the former error stays in place until a later one
  // replaces it.
  async function confirm(): Promise<void> {
    setBusy(true);
    try {
      await onDelete(deleteNative);
      onClose();
    } catch (failure) {
      setError(explain(failure));
      setBusy(false);
    }
  }

  return (
    <ConfirmDialog
      destructive
      question={t('agent.history.deleteQuestion', { title })}
      detail={t(deleteNative ? 'agent.history.deleteNativeDetail' : 'agent.history.deleteDetail')}
      confirmLabel={t('common.action.remove')}
      busy={isBusy}
      error={error}
      onCancel={onClose}
      onConfirm={() => void confirm()}
    >
      {isDeletable && (
        <div className="agent-history-choice">
          <span>{t('agent.history.deleteNative')}</span>
          <DesktopSettingsSwitch
            label={t('agent.history.deleteNative')}
            checked={deleteNative}
            disabled={isBusy}
            onChange={setDeleteNative}
          />
        </div>
      )}
    </ConfirmDialog>
  );
}
