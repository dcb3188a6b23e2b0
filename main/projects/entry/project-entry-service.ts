import { mkdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { DesktopRuntime, Page } from '#runtime/port.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { usableText } from '#shared/fields.ts';
import type {
  CreateProjectRequest,
  CreateProjectResult,
  ProjectInitializationReceipt,
  ProjectLocationGrant,
  RepositoryImportRequest,
} from '#shared/projects/project-entry-records.ts';
import type {
  CompositionResult,
  OpenWorkspaceResult,
} from '#shared/projects/workspace-navigation-results.ts';
import type { DesktopLocaleService } from '../../localization/desktop-locale-service.ts';
import type { ApplicationWindows } from '../../windows/application-windows.ts';
import type { WorkspaceNavigation } from '../navigation/workspace-navigation.ts';
import { cloneRepository } from './clone-repository.ts';
import { explainTakenName, requireGitRepository, requireProjectName } from './project-entry-rules.ts';
import type { ProjectInitializationRequest, ProjectInitializationService } from './project-initialization.ts';
import { createProjectLocationGrantStore } from './project-location-grants.ts';

/**
 * New projects, created or cloned, open in the window that asks for them. A window does one of these things at a
 * time. An answer of null means that the user cancelled the dialog.
 */
export interface ProjectEntryService {
  createProjectForCurrentWindow(
    sender: Page,
    request: Unchecked<CreateProjectRequest>,
  ): Promise<CreateProjectResult>;
  selectProjectLocationForCurrentWindow(sender: Page): Promise<ProjectLocationGrant | null>;
  /** The folder "Marrovek" in the user's documents, which is made if need be. */
  getDefaultProjectLocationForCurrentWindow(sender: Page): Promise<ProjectLocationGrant>;
  cloneRepositoryForCurrentWindow(
    sender: Page,
    request: Unchecked<RepositoryImportRequest>,
  ): Promise<OpenWorkspaceResult | null>;
  selectWorkspaceForCurrentComposition(sender: Page): Promise<CompositionResult | null>;
}

interface ProjectEntryDependencies {
  readonly runtime: Pick<DesktopRuntime, 'dialogs' | 'facts'>;
  readonly windows: Pick<ApplicationWindows, 'getDialogOwnerWindow'>;
  readonly navigation: WorkspaceNavigation;
  readonly locale: Pick<DesktopLocaleService, 't' | 'getSnapshot'>;
  readonly initialization: ProjectInitializationService;
  /** The user trusts the place where the project at this path comes from. */
  readonly onCloned?: ((projectPath: string) => void) | undefined;
}

const DEFAULT_PROJECTS_FOLDER_NAME = 'Marrovek';

export function createProjectEntryService(dependencies: ProjectEntryDependencies): ProjectEntryService {
  const { runtime, windows, navigation, locale, initialization } = dependencies;
  const { documents } = runtime.facts.folders;
  const grants = createProjectLocationGrantStore();
  const busySenders = new WeakSet<Page>();

  async function runProjectEntryOperation<T>(sender: Page, operation: () => Promise<T>): Promise<T> {
    if (busySenders.has(sender)) throw new Error('Another project operation is already in progress.');
    busySenders.add(sender);
    return operation().finally(() => busySenders.delete(sender));
  }

  async function createProjectForCurrentWindow(
    sender: Page,
    request: Unchecked<CreateProjectRequest>,
  ): Promise<CreateProjectResult> {
    const name = requireProjectName(request.name, locale.t);
    const { source } = request;
    const operationId = usableText(request.operationId);
    if (operationId === null || !source) throw new Error('A project initialization request is required.');
    return runProjectEntryOperation(sender, () =>
      navigation.run(sender, async (assertOpen) => {
        const receipt = await initialize({
          parentPath: await requireDirectory(grants.resolve(sender, request.locationGrantId, operationId)),
          name,
          source,
          locale: usableText(request.locale) ?? locale.getSnapshot().locale,
          operationId,
        });
        grants.bindCommittedOperation(sender, operationId);
        return { initialization: receipt, opening: await open(sender, receipt.path, assertOpen) };
      }),
    );
  }

  async function initialize(request: ProjectInitializationRequest): Promise<ProjectInitializationReceipt> {
    return initialization.initialize(request).catch((error: NodeJS.ErrnoException) => {
      throw error.code === 'EEXIST' ? explainTakenName(request.name, locale.t) : error;
    });
  }

  /** The project exists by now: the page has to learn of it also when the window cannot show it. */
  async function open(
    sender: Page,
    projectPath: string,
    assertOpen: () => void,
  ): Promise<CreateProjectResult['opening']> {
    try {
      assertOpen();
      const result = await navigation.openWorkspaceInCurrentWindowNow(sender, projectPath, assertOpen);
      return { status: 'opened', result };
    } catch (error) {
      return { status: 'failed', message: describeError(error) };
    }
  }

  async function selectProjectLocationForCurrentWindow(sender: Page): Promise<ProjectLocationGrant | null> {
    return runProjectEntryOperation(sender, async () => {
      const chosen = await selectProjectParentDirectory(sender, 'create');
      return chosen === null ? null : grants.issue(sender, await realpath(chosen));
    });
  }

  async function getDefaultProjectLocationForCurrentWindow(sender: Page): Promise<ProjectLocationGrant> {
    return runProjectEntryOperation(sender, async () => {
      const folder = path.join(documents, DEFAULT_PROJECTS_FOLDER_NAME);
      await mkdir(folder, { recursive: true });
      return grants.issue(sender, await realpath(folder));
    });
  }

  async function selectProjectParentDirectory(
    sender: Page,
    kind: 'create' | 'clone',
  ): Promise<string | null> {
    const [chosen] = await runtime.dialogs.pick(
      {
        kind: 'folder',
        mayCreateFolder: true,
        title: locale.t(`native.workspace.${kind}.chooseParent`),
        button: locale.t(`native.workspace.${kind}.chooseParentButton`),
        startIn: documents,
      },
      windows.getDialogOwnerWindow(sender),
    );
    return chosen ?? null;
  }

  async function cloneRepositoryForCurrentWindow(
    sender: Page,
    request: Unchecked<RepositoryImportRequest>,
  ): Promise<OpenWorkspaceResult | null> {
    const repository = requireGitRepository(request.repositoryUrl, locale.t, request.provider);
    return runProjectEntryOperation(sender, async () => {
      const { locationGrantId } = request;
      const parentPath = locationGrantId
        ? grants.resolve(sender, locationGrantId)
        : await selectProjectParentDirectory(sender, 'clone');
      if (parentPath === null) return null;

      const folder = await requireDirectory(parentPath);
      const windowClosed = new AbortController();
      const off = sender.on('destroyed', () => windowClosed.abort());
      const projectPath = await cloneRepository(folder, repository, locale.t, windowClosed.signal).finally(
        off,
      );
      dependencies.onCloned?.(projectPath);
      if (locationGrantId) grants.revoke(sender);
      return navigation.openWorkspaceInCurrentWindow(sender, projectPath);
    });
  }

  async function selectWorkspaceForCurrentComposition(sender: Page): Promise<CompositionResult | null> {
    return runProjectEntryOperation(sender, async () => {
      const chosen = await navigation.showWorkspaceOpenDialog(sender);
      return chosen === null ? null : navigation.attachWorkspaceToCurrentWindow(sender, chosen);
    });
  }

  return Object.freeze({
    createProjectForCurrentWindow,
    selectProjectLocationForCurrentWindow,
    getDefaultProjectLocationForCurrentWindow,
    cloneRepositoryForCurrentWindow,
    selectWorkspaceForCurrentComposition,
  });
}

/** The real path of the folder that will hold the project. */
async function requireDirectory(folderPath: string): Promise<string> {
  const canonical = await realpath(folderPath);
  if ((await stat(canonical)).isDirectory()) return canonical;
  throw codedError('INVALID_PARENT_DIRECTORY', 'Choose a folder for the project.');
}
