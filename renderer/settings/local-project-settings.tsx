/*
 * Shows the facts of a local project and lets the user remove it from the app after a
 * confirmation. Removal goes from 'idle' to 'asking', which opens the dialog, and then to
 * 'removing', which closes the dialog and disables the button. A failure leads back to 'idle' with
 * a message on the row, and cancelling leads back without one.
 */
import { FolderMinus, ShieldCheck } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { DesktopSettingsValueRow, SettingsPage, SettingsRow } from './settings-parts.tsx';

interface LocalProjectSettingsProps {
  /**
   * Only the name and the path are read from it here; the rows for mode and status show fixed
   * messages.
   */
  readonly workspace: Workspace;
  /** Takes the project out of the window and of the recent list. */
  readonly onUnlinkWorkspace: () => Promise<void>;
  /** What else can be set for the project. */
  readonly children: ReactNode;
}

export function LocalProjectSettingsSection({
  workspace,
  onUnlinkWorkspace,
  children,
}: LocalProjectSettingsProps): ReactNode {
  const { t } = useLocalization();
  // One value in place of two flags, so the dialog cannot be open while a removal is running.
  const [step, setStep] = useState<'idle' | 'asking' | 'removing'>('idle');
  const [error, setError] = useState<string | null>(null);

  // Catches its own failures, which is why the dialog can call it without waiting for it.
  async function unlink(): Promise<void> {
    setStep('removing');
    // An earlier message is cleared only once a new attempt starts, so it stays visible while the
    // question is asked again.
    setError(null);
    try {
      await onUnlinkWorkspace(); // closes this page too
    } catch (reason) {
      // Success needs no step back to 'idle', since the page goes away. After a failure the page
      // remains, and the button has to become usable again for another try.
      setError(explainFailure(reason, t));
      setStep('idle');
    }
  }

  // The project name is isolated in the question because its writing direction may differ from
  // that of the sentence around it.
  return (
    <SettingsPage title={t('settings.localProject.title')} detail={t('settings.localProject.detail')}>
      <DesktopSettingsValueRow
        label={t('settings.localProject.name')}
        value={workspace.name}
        title={workspace.name}
      />
      <DesktopSettingsValueRow
        label={t('settings.localProject.path')}
        value={workspace.path}
        title={workspace.path}
        monospace
      />
      <DesktopSettingsValueRow
        label={t('settings.localProject.mode')}
        value={t('settings.localProject.modeLocal')}
      />
      <DesktopSettingsValueRow
        label={t('settings.localProject.status')}
        value={
          <>
            <ShieldCheck size={14} strokeWidth={1.75} aria-hidden /> {t('settings.localProject.protected')}
          </>
        }
      />
      {children}
      <SettingsRow label={t('settings.localProject.recentWorkspace')} error={error}>
        <Button
          title={t('settings.localProject.unlink.title')}
          disabled={step === 'removing'}
          leadingIcon={<FolderMinus size={14} strokeWidth={1.75} aria-hidden />}
          onClick={() => setStep('asking')}
        >
          {t(
            step === 'removing'
              ? 'settings.localProject.unlink.progress'
              : 'settings.localProject.unlink.action',
          )}
        </Button>
      </SettingsRow>
      {step === 'asking' && (
        <ConfirmDialog
          question={t('settings.localProject.unlink.confirm', { workspace: bidiIsolate(workspace.name) })}
          detail={t('settings.localProject.unlink.detail')}
          confirmLabel={t('common.action.remove')}
          onConfirm={() => void unlink()}
          onCancel={() => setStep('idle')}
        />
      )}
    </SettingsPage>
  );
}
