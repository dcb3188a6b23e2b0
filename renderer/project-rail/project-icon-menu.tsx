/*
 * Lets the user give a project a picture or an emoji, or reset it, starting from a context menu.
 * One step value decides what is rendered: the menu, nothing while a request runs, or the emoji
 * dialog. Menu and dialog send their requests through `change`, which closes on success and shows
 * the error in the emoji dialog on failure, whichever request it was.
 */
import { Image, RotateCcw, Smile } from 'lucide-react';
import { useState, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import type { ProjectAppearanceBridge } from '#shared/desktop-bridge/project-appearance-bridge.ts';
import { Button } from '#ui/controls/button.tsx';
import { Field, Input } from '#ui/controls/field.tsx';
import { ContextMenu } from '#ui/overlays/context-menu.tsx';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from '#ui/overlays/desktop-dialog.tsx';
import { DesktopMenuItem } from '#ui/overlays/desktop-menu.tsx';

interface ProjectIconMenuProps {
  readonly desktop: ProjectAppearanceBridge;
  readonly projectIdentity: string;
  /**
   * Decides whether the reset entry is offered.
   */
  readonly hasIcon: boolean;
  readonly point: { readonly clientX: number; readonly clientY: number };
  readonly onClose: () => void;
}

/** A picture, an emoji, or neither for a project. */
export function ProjectIconMenu(props: ProjectIconMenuProps): ReactNode {
  const { desktop, projectIdentity, hasIcon, point, onClose } = props;
  const { projectAppearance } = desktop;
  const { t } = useLocalization();
  const [step, setStep] = useState<'menu' | 'emoji' | 'working'>('menu');
  const [error, setError] = useState<string | null>(null);

  // A failure ends up in state instead of being thrown, which is why the callers can drop the
  // promise with `void`.
  async function change(work: () => Promise<unknown>): Promise<void> {
    // This takes the menu or dialog off the screen at once, so no second request can be started
    // while the first one runs.
    setStep('working');
    try {
      await work();
      onClose();
    } catch (reason) {
      setError(describeError(reason));
      setStep('emoji'); // it can still be an emoji
    }
  }

  // The component stays mounted although it shows nothing, so its state is still there to bring up
  // the dialog after a failure.
  if (step === 'working') return null;
  if (step === 'emoji') {
    return (
      <EmojiDialog
        error={error}
        onSubmit={(emoji) => void change(() => projectAppearance.setEmoji({ projectIdentity, emoji }))}
        onClose={onClose}
      />
    );
  }
  return (
    <ContextMenu point={point} onDismiss={onClose} aria-label={t('shell.projectIcon.title')}>
      <DesktopMenuItem
        icon={<Image size={15} strokeWidth={1.75} />}
        label={t('shell.projectIcon.choosePicture')}
        onClick={() => void change(() => projectAppearance.chooseIcon({ projectIdentity }))}
      />
      <DesktopMenuItem
        icon={<Smile size={15} strokeWidth={1.75} />}
        label={t('shell.projectIcon.chooseEmoji')}
        onClick={() => setStep('emoji')}
      />
      {hasIcon && (
        <DesktopMenuItem
          icon={<RotateCcw size={15} strokeWidth={1.75} />}
          label={t('shell.projectIcon.reset')}
          onClick={() => void change(() => projectAppearance.resetIcon({ projectIdentity }))}
        />
      )}
    </ContextMenu>
  );
}

interface EmojiDialogProps {
  /**
   * Null until a request has failed.
   */
  readonly error: string | null;
  readonly onSubmit: (emoji: string) => void;
  readonly onClose: () => void;
}

function EmojiDialog({ error, onSubmit, onClose }: EmojiDialogProps): ReactNode {
  const { t } = useLocalization();
  // The input's limit of 32 counts UTF-16 units, not visible characters: a flag emoji takes 4, and
  // a family of four joined people takes 11.
  const [emoji, setEmoji] = useState('');
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and navigate the page.
    event.preventDefault();
    // Spaces around the emoji are cut before it is sent, and input of nothing but spaces is
    // ignored.
    if (emoji.trim() !== '') onSubmit(emoji.trim());
  };
  const title = t('shell.projectIcon.title');
  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface ariaLabel={title} width={320}>
        <DesktopDialogHeader title={title} onClose={onClose} />
        <form onSubmit={submit}>
          <div className="desktop-dialog-body">
            <Field label={t('shell.projectIcon.emoji')} error={error}>
              <Input
                value={emoji}
                maxLength={32}
                data-desktop-dialog-initial-focus="true"
                onChange={(event) => setEmoji(event.target.value)}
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
