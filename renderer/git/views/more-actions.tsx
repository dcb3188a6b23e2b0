import { Archive, Ellipsis, Undo2 } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { AnchoredMenu } from '#ui/kit/overlays/anchored-menu.tsx';
import { DesktopMenuItem, DesktopMenuSeparator } from '#ui/kit/overlays/desktop-menu.tsx';
import type { GitOperation } from '../git-controller.ts';
import type { SourceControlSidebarModel } from '../sidebar-model.ts';

interface MoreActionsProps {
  readonly model: SourceControlSidebarModel;
  readonly operation: GitOperation | null;
  readonly disabled: boolean;
  readonly onStash: () => void;
  readonly onDiscardAll: () => void;
}

export function MoreActions({
  model,
  operation,
  disabled,
  onStash,
  onDiscardAll,
}: MoreActionsProps): ReactNode {
  const { t } = useLocalization();
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const { showStagedSection, showUnstagedSection, hasConflicts, repositoryOperation } = model;
  if (!showStagedSection && !showUnstagedSection) return null;
  const choose = (action: () => void) => (): void => {
    setIsOpen(false);
    action();
  };
  return (
    <>
      <Button
        ref={button}
        tone="quiet"
        className="git-operation-button"
        leadingIcon={<Ellipsis size={14} strokeWidth={1.75} />}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t(operation === 'stash' ? 'source-control.action.stashing' : 'source-control.action.more')}
      </Button>
      <AnchoredMenu
        open={isOpen}
        anchorRef={button}
        ariaLabel={t('source-control.action.more')}
        onDismiss={() => setIsOpen(false)}
      >
        <DesktopMenuItem
          icon={<Archive size={15} strokeWidth={1.75} />}
          label={t('source-control.action.stash')}
          title={t('source-control.action.stashTitle')}
          disabled={disabled || hasConflicts || repositoryOperation !== null}
          onClick={choose(onStash)}
        />
        <DesktopMenuSeparator />
        <DesktopMenuItem
          icon={<Undo2 size={15} strokeWidth={1.75} />}
          label={t('source-control.action.discardAll')}
          destructive
          disabled={disabled || !showUnstagedSection}
          onClick={choose(onDiscardAll)}
        />
      </AnchoredMenu>
    </>
  );
}
