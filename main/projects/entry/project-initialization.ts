import { createHash } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { removeAbandoned } from '#local-api/files/remove-abandoned.ts';
import { renameWithoutReplacing } from '#local-api/files/rename-without-replacing.ts';
import {
  materializeTemplate,
  TEMPLATE_STAGING_PREFIX,
} from '#local-api/project-templates/materialize-template.ts';
import { resolveProjectTemplate } from '#local-api/project-templates/project-template-catalog.ts';
import type { ValidatedTemplatePlan } from '#local-api/project-templates/template-plan.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type { ProjectInitializationReceipt } from '#shared/projects/project-entry-records.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { hasFolderIdentity, readFolderIdentity, type FolderIdentity } from './folder-identity.ts';

export interface ProjectInitializationRequest {
  /** Canonical, and allowed to whoever asks. */
  readonly parentPath: string;
  readonly name: string;
  /** Unchecked. */
  readonly source: unknown;
  readonly locale: string;
  /** A UUID, the same for every retry of one creation. */
  readonly operationId: string;
}

export interface ProjectInitializationService {
  /**
   * Creates the folder of a new project, complete or not at all. Whoever asks again for the same operation, also
   * after this application was killed, gets the same project and never a second one.
   */
  initialize(request: ProjectInitializationRequest): Promise<ProjectInitializationReceipt>;
}

interface Creation {
  /** Differs for requests that ask for something else. */
  readonly fingerprint: string;
  readonly receipt: ProjectInitializationReceipt;
}

/** Written just before the prepared folder gets its name: from then on the project may exist. */
interface JournalRecord extends Creation {
  readonly state: 'publishing' | 'committed';
  readonly stagingPath: string;
  readonly identity: FolderIdentity | null;
}

const OPERATION_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

export function createProjectInitializationService({
  journalDirectory,
  templatesRoot,
}: {
  readonly journalDirectory: string;
  readonly templatesRoot: string;
}): ProjectInitializationService {
  const queue = createKeyedQueue<string>();

  async function initialize(request: ProjectInitializationRequest): Promise<ProjectInitializationReceipt> {
    const { parentPath, name, source, locale, operationId } = request;
    if (!OPERATION_ID.test(operationId)) throw new Error('Invalid initialization operation ID.');
    const { plan, origin } = await resolveProjectTemplate(templatesRoot, source, locale);
    const { digest } = plan;
    const fingerprint = createHash('sha256')
      .update(JSON.stringify({ parentPath, name, source, locale: origin?.resolvedLocale, digest }))
      .digest('hex');
    const receipt: ProjectInitializationReceipt = {
      operationId,
      outcome: 'committed',
      path: path.join(parentPath, name),
      name,
      createdPaths: [...plan.directories, ...plan.files.map((file) => file.path)],
      initialOpenPath: plan.initialOpenPath,
      template: origin && { ...origin, digest },
    };
    // A retry that overtakes the first attempt waits for it, and then finds what it has written.
    return queue.run(operationId, async () => {
      const begun = await readJournal(operationId);
      return begun ? finish(begun, { fingerprint, receipt }) : create(plan, { fingerprint, receipt });
    });
  }

  async function create(
    plan: ValidatedTemplatePlan,
    creation: Creation,
  ): Promise<ProjectInitializationReceipt> {
    const { path: projectPath, operationId } = creation.receipt;
    const parentPath = path.dirname(projectPath);
    void removeAbandoned(parentPath);
    const published = await materializeTemplate(parentPath, plan, async (stagingPath) => {
      const identity = await readFolderIdentity(stagingPath);
      const record: JournalRecord = { state: 'publishing', ...creation, stagingPath, identity };
      await writeJournal(record);
      await renameWithoutReplacing(stagingPath, projectPath);
      return record;
    }).catch(async (error: unknown) => {
      const record = await readJournal(operationId);
      // Some network drives do what they report as failed.
      if (record && (await hasFolderIdentity(projectPath, record.identity))) return record;
      await rm(journalOf(operationId), { force: true });
      throw error;
    });
    return commit(published);
  }

  /** Takes up an operation that was begun before, perhaps by a process that was killed. */
  async function finish(
    begun: JournalRecord,
    { fingerprint, receipt }: Creation,
  ): Promise<ProjectInitializationReceipt> {
    if (begun.fingerprint !== fingerprint) {
      throw new Error('This initialization ID belongs to a different request.');
    }
    if (!isJournalOf(begun, receipt)) {
      throw new Error('Invalid initialization journal. No project files were changed.');
    }
    if (begun.state === 'committed') return begun.receipt;
    if (!(await hasFolderIdentity(receipt.path, begun.identity))) {
      if (!(await hasFolderIdentity(begun.stagingPath, begun.identity))) {
        throw new Error(
          'The previous creation could not be safely recovered. Check the project location before starting a new creation.',
        );
      }
      await renameWithoutReplacing(begun.stagingPath, receipt.path);
    }
    return commit(begun);
  }

  /** The project exists, so this may fail: the record it leaves tells how to recognise the folder. */
  async function commit(record: JournalRecord): Promise<ProjectInitializationReceipt> {
    await writeJournal({ ...record, state: 'committed' }).catch(() => {});
    return record.receipt;
  }

  function journalOf(operationId: string): string {
    return path.join(journalDirectory, `${operationId}.json`);
  }

  async function readJournal(operationId: string): Promise<JournalRecord | null> {
    const text = await readFile(journalOf(operationId), 'utf8').catch(allowMissing);
    return text === null ? null : Object(JSON.parse(text));
  }

  async function writeJournal(record: JournalRecord): Promise<void> {
    await mkdir(journalDirectory, { recursive: true, mode: 0o700 });
    await writeDurableFile(journalOf(record.receipt.operationId), JSON.stringify(record));
  }

  return Object.freeze({ initialize });
}

function isJournalOf(record: Partial<JournalRecord>, expected: ProjectInitializationReceipt): boolean {
  const { state, receipt, stagingPath = '' } = record;
  return (
    (state === 'publishing' || state === 'committed') &&
    receipt?.operationId === expected.operationId &&
    receipt.path === expected.path &&
    path.dirname(stagingPath) === path.dirname(expected.path) &&
    path.basename(stagingPath).startsWith(TEMPLATE_STAGING_PREFIX)
  );
}
