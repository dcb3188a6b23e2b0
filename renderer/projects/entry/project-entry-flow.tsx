/*
 * Runs the project entry dialogs as a small state machine in which one step value decides what is
 * on screen. The hook owns that step and hands out a controller; the component reads the
 * controller and renders the matching dialog, or nothing when closed. The launcher moves to the
 * create or import step through the same controller, so one dialog replaces another and they never
 * stack. Opening a folder is not a step: it closes the flow and passes control to the caller.
 */
import { FolderOpen, FolderPlus, GitBranch, Plus } from 'lucide-react';
import { useMemo, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import type { ProjectEntryActions } from './connect-project-entry.ts';
import { CreateProjectDialog } from './create-project-dialog.tsx';
import { ImportPreviewMarks } from './import-source-mark.tsx';
import './project-entry.css';
import { ProjectImportDialog } from './project-import-dialog.tsx';

type ProjectEntryStep = 'closed' | 'launcher' | 'create' | 'import';

interface ProjectEntryFlowController {
  readonly step: ProjectEntryStep;
  readonly close: () => void;
  readonly openLauncher: () => void;
  readonly openCreate: () => void;
  readonly openImport: () => void;
}

/**
 * Call it once in the screen that renders ProjectEntryFlow and pass the result on, because each
 * call holds a separate step.
 */
export function useProjectEntryFlow(): ProjectEntryFlowController {
  const [step, setStep] = useState<ProjectEntryStep>('closed');
  // State setters keep their identity, so step is the only dependency, and the controller object
  // changes only when the step does.
  return useMemo(
    () => ({
      step,
      close: () => setStep('closed'),
      openLauncher: () => setStep('launcher'),
      openCreate: () => setStep('create'),
      openImport: () => setStep('import'),
    }),
    [step],
  );
}

interface ProjectEntryFlowProps {
  readonly controller: ProjectEntryFlowController;
  readonly actions: ProjectEntryActions;
  readonly onOpenFolder: () => void;
}

/** The dialogs that create, open or import a project. Shows the one of the current step. */
export function ProjectEntryFlow({ controller, actions, onOpenFolder }: ProjectEntryFlowProps): ReactNode {
  const { step, close } = controller;
  // The dialog is told to close before the caller's folder action starts, so the step is already
  // 'closed' whether that action succeeds, fails or is cancelled. The launcher and the import
  // guide both use this path.
  const closeAndOpenFolder = (): void => {
    close();
    onOpenFolder();
  };
  switch (step) {
    case 'closed':
      return null;
    case 'launcher':
      return <ProjectEntryLauncher controller={controller} onOpenFolder={closeAndOpenFolder} />;
    case 'create':
      return <CreateProjectDialog locations={actions} onSubmit={actions.onCreateProject} onClose={close} />;
    case 'import':
      return <ProjectImportDialog actions={actions} onOpenFolder={closeAndOpenFolder} onClose={close} />;
    default:
      // A new member of ProjectEntryStep without its own case makes this line a type error.
      return step satisfies never;
  }
}

function ProjectEntryLauncher({
  controller,
  onOpenFolder,
}: Pick<ProjectEntryFlowProps, 'controller' | 'onOpenFolder'>): ReactNode {
  const { t } = useLocalization();
  const { close, openCreate, openImport } = controller;
  const title = t('shell.workspaceSwitcher.createNew');
  // The labels also serve as React keys, so they must differ from each other in every language.
  // The first option is the one that takes the initial focus.
  const options = [
    { label: t('onboarding.action.createLocalProject'), icon: FolderPlus, run: openCreate },
    { label: t('onboarding.action.openFolder'), icon: FolderOpen, run: onOpenFolder },
    {
      label: t('onboarding.action.cloneRepository'),
      icon: GitBranch,
      run: openImport,
      marks: <ImportPreviewMarks />,
    },
  ];
  return (
    <DesktopDialog onClose={close}>
      <DesktopDialogSurface ariaLabel={title} width={360}>
        <DesktopDialogHeader
          title={title}
          leadingIcon={<Plus size={15} strokeWidth={1.75} />}
          onClose={close}
        />
        <div className="desktop-dialog-body project-import-sources">
          {options.map(({ label, icon: Icon, run, marks }, index) => (
            <Button
              key={label}
              data-desktop-dialog-initial-focus={index === 0}
              leadingIcon={<Icon size={15} strokeWidth={1.75} aria-hidden />}
              onClick={run}
            >
              {label}
              {marks}
            </Button>
          ))}
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
