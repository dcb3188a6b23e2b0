/*
 * Leads the user from a launcher to creating, opening or cloning a project, with at most one
 * dialog shown at a time. The hook holds the current step, and the flow component picks the dialog
 * for it from the actions it was given. The launcher moves the same controller on to the next
 * step, and the dialogs get its `close` to end the flow.
 */
import { FolderOpen, FolderPlus, GitBranch, Plus } from 'lucide-react';
import { useMemo, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type {
  CreateProjectRequest,
  CreateProjectResult,
  RepositoryImportRequest,
} from '#shared/project-entry-records.ts';
import { Button } from '#ui/controls/button.tsx';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from '#ui/overlays/desktop-dialog.tsx';
import type { ExperimentalSettings } from '../preferences/experimental-settings.ts';
import { CreateProjectDialog } from './create-project-dialog.tsx';
import { getVisibleImportSources } from './import-sources.ts';
import type { ProjectLocationSource } from './location-field.tsx';
import './project-entry.css';
import { ProjectImportDialog } from './project-import-dialog.tsx';

type ProjectEntryStep = 'closed' | 'launcher' | 'create' | 'import';

export interface ProjectEntryFlowController {
  readonly step: ProjectEntryStep;
  readonly close: () => void;
  readonly openLauncher: () => void;
  readonly openCreate: () => void;
  readonly openImport: () => void;
}

export function useProjectEntryFlow(): ProjectEntryFlowController {
  const [step, setStep] = useState<ProjectEntryStep>('closed');
  // The controller object changes only when the step does, so it can be a dependency or a prop
  // without needless updates. The setters can sit inside because React keeps `setStep` the same
  // between renders.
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

/** What is absent is not offered. */
export interface ProjectEntryActions extends ProjectLocationSource {
  readonly onOpenFolder: () => void;
  readonly onCreateProject?: ((request: CreateProjectRequest) => Promise<CreateProjectResult>) | undefined;
  readonly onImportRepository?: ((request: RepositoryImportRequest) => Promise<unknown>) | undefined;
}

/** The ways to bring a project into the window: the dialog of the current step. */
export function ProjectEntryFlow({
  controller,
  experimentalSettings,
  ...actions
}: ProjectEntryActions & {
  readonly controller: ProjectEntryFlowController;
  readonly experimentalSettings: ExperimentalSettings;
}): ReactNode {
  const { step, close } = controller;
  // Read out of `actions` so that the checks below narrow them from optional to defined before
  // they are passed on as required props.
  const { onCreateProject, onChooseLocation, onImportRepository } = actions;
  if (step === 'launcher') return <ProjectEntryLauncher {...actions} controller={controller} />;
  // Creating needs a folder picker as well as the create call. When one of them is missing, this
  // step falls through to the null at the end and shows nothing.
  if (step === 'create' && onCreateProject && onChooseLocation) {
    return <CreateProjectDialog {...actions} onClose={close} onSubmit={onCreateProject} />;
  }
  if (step === 'import' && onImportRepository) {
    const visibleSources = getVisibleImportSources(experimentalSettings);
    return (
      <ProjectImportDialog
        {...actions}
        visibleSources={visibleSources}
        onClose={close}
        onImportRepository={onImportRepository}
      />
    );
  }
  return null;
}

function ProjectEntryLauncher({
  controller,
  onOpenFolder,
  onCreateProject,
  onChooseLocation,
  onImportRepository,
}: ProjectEntryActions & { readonly controller: ProjectEntryFlowController }): ReactNode {
  const { t } = useLocalization();
  const { close, openCreate, openImport } = controller;
  // The same condition guards the create step in `ProjectEntryFlow`. Keep the two alike, or an
  // enabled button could lead to a step that shows nothing.
  const canCreate = Boolean(onCreateProject && onChooseLocation);
  const title = t('shell.workspaceSwitcher.createNew');
  // This option has no step of its own, so the flow is closed before the caller takes over.
  const openFolder = (): void => {
    close();
    onOpenFolder();
  };
  // Exactly one option asks for the initial focus: creating when it is possible, otherwise opening
  // a folder, which is never disabled. An option whose action is missing stays visible but
  // disabled.
  const options = [
    {
      label: t('onboarding.action.createLocalProject'),
      icon: FolderPlus,
      disabled: !canCreate,
      isFirst: canCreate,
      run: openCreate,
    },
    {
      label: t('onboarding.action.openFolder'),
      icon: FolderOpen,
      disabled: false,
      isFirst: !canCreate,
      run: openFolder,
    },
    {
      label: t('onboarding.action.cloneRepository'),
      icon: GitBranch,
      disabled: !onImportRepository,
      isFirst: false,
      run: openImport,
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
          {options.map(({ label, icon: Icon, disabled, isFirst, run }) => (
            <Button
              key={label}
              disabled={disabled}
              data-desktop-dialog-initial-focus={isFirst ? 'true' : undefined}
              leadingIcon={<Icon size={15} strokeWidth={1.75} aria-hidden />}
              onClick={run}
            >
              {label}
            </Button>
          ))}
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
