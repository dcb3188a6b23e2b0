/*
 * Offers a context menu at the pointer for a project's icon, and a dialog for typing an emoji. The
 * menu items for picture and reset close the menu and leave their promise to the owner's report.
 * The emoji path differs: the dialog takes the menu's place, waits for the save and shows a
 * failure itself, so the user can correct the entry. Both end through the same onClose.
 */
import { Image, RotateCcw, Smile } from 'lucide-react';
import { useState, type FormEvent, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ProjectAppearanceBridge } from '#shared/appearance/project-appearance-bridge.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import { ContextMenu } from '#ui/kit/overlays/context-menu.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { DesktopMenuItem } from '#ui/kit/overlays/desktop-menu.tsx';

interface ProjectIconMenuProps {
  readonly desktop: ProjectAppearanceBridge;
  readonly projectIdentity: string;
  /**
   * Decides whether the reset item is offered at all.
   */
  readonly hasIcon: boolean;
  readonly point: { readonly clientX: number; readonly clientY: number };
  /** Tells the user when it fails. */
  readonly report: (work: Promise<unknown>) => void;
  /**
   * The owner takes the component away here; nothing in it hides the menu by itself.
   */
  readonly onClose: () => void;
}

/** Gives a project a picture or an emoji as its icon, or removes it. */
export function ProjectIconMenu(props: ProjectIconMenuProps): ReactNode {
  const { projectIdentity, hasIcon, point, report, onClose } = props;
  const { projectAppearance } = props.desktop;
  const { t } = useLocalization();
  // Never set back to false: closing the dialog closes the whole component and does not return to
  // the menu.
  const [choosesEmoji, setChoosesEmoji] = useState(false);

  // The dialog must be rendered from here without calling onClose first, since that would remove
  // this component and the dialog with it.
  if (choosesEmoji) {
    return (
      <EmojiDialog
        onSubmit={(emoji) => projectAppearance.setEmoji({ projectIdentity, emoji })}
        onClose={onClose}
      />
    );
  }
  return (
    <ContextMenu point={point} onDismiss={onClose} ariaLabel={t('shell.projectIcon.title')}>
      <DesktopMenuItem
        icon={<Image size={15} strokeWidth={1.75} />}
        label={t('shell.projectIcon.choosePicture')}
        onClick={() => {
          // Closes before the picture is chosen, so the menu does not stay open during the work.
          // The promise goes to report, which belongs to the owner and can still tell of a failure
          // after the menu is gone.
          onClose();
          report(projectAppearance.chooseIcon({ projectIdentity }));
        }}
      />
      <DesktopMenuItem
        icon={<Smile size={15} strokeWidth={1.75} />}
        label={t('shell.projectIcon.chooseEmoji')}
        onClick={() => setChoosesEmoji(true)}
      />
      {hasIcon && (
        <DesktopMenuItem
          icon={<RotateCcw size={15} strokeWidth={1.75} />}
          label={t('shell.projectIcon.reset')}
          onClick={() => {
            // Same order as for the picture: close, then let the owner follow the work.
            onClose();
            report(projectAppearance.resetIcon({ projectIdentity }));
          }}
        />
      )}
    </ContextMenu>
  );
}

interface EmojiDialogProps {
  /**
   * Must reject on failure, because the dialog closes as soon as this resolves.
   */
  readonly onSubmit: (emoji: string) => Promise<unknown>;
  readonly onClose: () => void;
}

function EmojiDialog({ onSubmit, onClose }: EmojiDialogProps): ReactNode {
  const { t } = useLocalization();
  const [emoji, setEmoji] = useState('');
  const [error, setError] = useState<string | null>(null);
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form and load a page.
    event.preventDefault();
    // Entries of spaces alone are ignored; the save button is disabled by the same test.
    if (emoji.trim() === '') return;
    // Spaces around the emoji are cut off before it is sent. Success closes the dialog; failure
    // keeps it open with the typed text and an explanation at the field.
    onSubmit(emoji.trim()).then(onClose, (reason: unknown) => setError(explainFailure(reason, t)));
  };
  const title = t('shell.projectIcon.title');
  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface ariaLabel={title} width={360}>
        <DesktopDialogHeader title={title} onClose={onClose} />
        <form onSubmit={submit}>
          <div className="desktop-dialog-body">
            <Field label={t('shell.projectIcon.emoji')} error={error}>
              <Input
                value={emoji}
                maxLength={32}
                data-desktop-dialog-initial-focus="true"
                onChange={(event) => {
                  // An edit also clears the old error, which was about the former text.
                  setEmoji(event.target.value);
                  setError(null);
                }}
              />
            </Field>
          </div>
          <footer className="desktop-dialog-footer">
            <Button onClick={onClose}>{t('common.action.cancel')}</Button>
            <Button type="submit" tone="primary" disabled={emoji.trim() === ''}>
              {t('common.action.save')}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
