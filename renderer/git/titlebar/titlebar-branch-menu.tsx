/*
 * Draws the titlebar button that names the current branch, and the popover for switching to
 * another or creating one. It has three outcomes: a placeholder while the repository is being
 * read, a disabled button where there is none, and the menu. Local and remote branches go through
 * the same group component with the same `group` props, so being busy or blocked affects both
 * alike. The work itself is left to the callbacks, which run after the menu has been told to
 * close.
 */
import { GitBranch as BranchIcon, Plus } from 'lucide-react';
import { useDeferredValue, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitBranch, WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { DesktopMenuItem, DesktopMenuSection } from '#ui/kit/overlays/desktop-menu.tsx';
import { TitlebarPopover } from '#ui/kit/overlays/titlebar-popover.tsx';
import type { BranchChoice } from '../git-controller.ts';
import './titlebar-branch-menu.css';

/** More than fit into the menu. The others follow while one reads. */
const BRANCHES_AT_ONCE = 50;

interface TitlebarBranchMenuProps {
  /**
   * Null counts as no repository once `isLoading` is false.
   */
  readonly status: WorkspaceGitStatus | null;
  /** The repository has not been read yet. */
  readonly isLoading: boolean;
  /**
   * Disables the choices in the menu; the menu itself can still be opened and read.
   */
  readonly isBusy: boolean;
  readonly onCheckout: (branch: BranchChoice) => void;
  readonly onCreateBranch: () => void;
}

/** The branch that the project is on, and the way to others. */
export function TitlebarBranchMenu({
  status,
  isLoading,
  isBusy,
  onCheckout,
  onCreateBranch,
}: TitlebarBranchMenuProps): ReactNode {
  const { t } = useLocalization();
  const wrapper = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  // The returns from here on are conditional, so new hooks belong above this line: React needs the
  // same hooks in the same order on every render.
  if (isLoading) return <span className="desktop-titlebar-branch-placeholder" aria-hidden />;
  if (!status?.isRepo) {
    return (
      <div className="desktop-titlebar-branch">
        <button type="button" disabled title={t('shell.branch.noGit')}>
          <BranchIcon size={14} strokeWidth={1.75} aria-hidden />
          {t('shell.branch.noGit')}
        </button>
      </div>
    );
  }
  const { operation } = status.sourceControl;
  // The operation's branch goes first because git detaches HEAD during a rebase, and the status
  // alone could then not name the branch being worked on.
  const branch = operation?.branch ?? status.branch;
  const name = branch === null || branch === 'detached' ? t('shell.branch.detached') : branch;
  // The name is isolated because it stands inside a translated sentence that may run in the other
  // direction. Without an operation the bare name is enough, as the button wraps it in `bdi`.
  const label = operation ? t('shell.branch.unfinished', { branch: bidiIsolate(name) }) : name;
  const close = (): void => setIsOpen(false);
  // Shared by both groups, so that a checkout from either closes the menu in the same way.
  const group = {
    isBusy,
    isBlocked: operation !== null,
    onCheckout: (choice: BranchChoice) => {
      close(); // a question that follows takes the focus
      onCheckout(choice);
    },
  };
  return (
    <div ref={wrapper} className="desktop-titlebar-branch">
      <button
        type="button"
        aria-label={t('shell.branch.switch', { branch: bidiIsolate(label) })}
        title={t('shell.branch.title', { branch: bidiIsolate(label) })}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <BranchIcon size={14} strokeWidth={1.75} aria-hidden />
        <bdi>{label}</bdi>
      </button>
      <TitlebarPopover
        open={isOpen}
        anchorRef={wrapper}
        onDismiss={close}
        ariaLabel={t('shell.branch.switch', { branch: bidiIsolate(label) })}
        gap={4}
        preferredMaxHeight={440}
        className="desktop-branch-menu"
      >
        <BranchMenuGroup
          {...group}
          title={t('shell.branch.localBranches')}
          branches={status.branches.filter(({ remote }) => !remote)}
        />
        {status.branches.length === 0 && (
          <DesktopMenuItem
            icon={<BranchIcon size={15} strokeWidth={1.75} />}
            label={t('shell.branch.noBranches')}
            disabled
          />
        )}
        {status.headCommitId !== null && (
          <DesktopMenuItem
            icon={<Plus size={15} strokeWidth={1.75} />}
            label={t('shell.branch.create')}
            disabled={isBusy || operation !== null}
            onClick={() => {
              // Closes before the callback, as for a checkout, so that the menu is not in the way
              // of what the callback opens.
              close();
              onCreateBranch();
            }}
          />
        )}
        <BranchMenuGroup
          {...group}
          title={t('shell.branch.remoteBranches')}
          branches={status.branches.filter(({ remote }) => remote)}
        />
      </TitlebarPopover>
    </div>
  );
}

interface BranchMenuGroupProps extends Pick<TitlebarBranchMenuProps, 'onCheckout' | 'isBusy'> {
  readonly title: string;
  readonly branches: readonly GitBranch[];
  /** Git leaves no branch in the middle of something. */
  readonly isBlocked: boolean;
}

/**
 * Draws one section of branches, or nothing for an empty list. The current branch is marked and
 * cannot be chosen again.
 */
function BranchMenuGroup({
  title,
  branches,
  isBusy,
  isBlocked,
  onCheckout,
}: BranchMenuGroupProps): ReactNode {
  const { t } = useLocalization();
  // The second argument is what the first render shows. Of 200 branches, 50 are drawn at once and
  // React renders all 200 afterwards in the background, so a long list does not delay the opening.
  // Later changes are deferred too, so `shown` can briefly lag behind `branches`.
  const shown = useDeferredValue(branches, branches.slice(0, BRANCHES_AT_ONCE));
  // Tests `branches` and not `shown`, so a list that has become empty disappears without waiting
  // for the deferred render.
  if (branches.length === 0) return null;
  return (
    <DesktopMenuSection label={title}>
      {shown.map(({ name, current, remote, lastCommitMessage }) => (
        <DesktopMenuItem
          key={name}
          icon={<BranchIcon size={15} strokeWidth={1.75} />}
          label={<bdi>{name}</bdi>}
          // A long name is cut off in the list.
          title={isBlocked ? t('source-control.error.unfinished') : `${name}\n${lastCommitMessage ?? ''}`}
          selected={current}
          {...(current && { trailing: t('source-control.branch.current') })}
          disabled={isBusy || isBlocked || current}
          onClick={() => onCheckout({ branchName: name, remote })}
        />
      ))}
    </DesktopMenuSection>
  );
}
