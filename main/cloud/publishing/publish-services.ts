/*
 * Types only, gone at run time: the services that publishings share, and what one run carries
 * through its steps. Because PublishServices extends TieServices, it can be handed unchanged to
 * code that ties a folder to a project.
 */
import type { CloudGitConnectRecord } from '#local-api/git/cloud/connect-journal.ts';
import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import type { SteppedJournal } from '#local-api/git/journals/operation-journal.ts';
import type { CloudPublishProgress, CloudPublishStage } from '#shared/cloud/cloud-publishing.ts';
import type { CloudRuns } from './cloud-runs.ts';
import type { HeldRecord } from './held-record.ts';
import type { TieServices } from './tie-to-project.ts';

export interface PublishServices extends TieServices {
  readonly runs: CloudRuns;
  readonly journal: SteppedJournal<CloudInitializationRecord>;
  readonly connectJournal: SteppedJournal<CloudGitConnectRecord>;
  /** All windows hear of it: the project may be open in several. */
  onProgress(progress: CloudPublishProgress): void;
}

/** One publishing, while its run goes on. */
export interface PublishRun {
  readonly rootPath: string;
  readonly held: HeldRecord<CloudInitializationRecord>;
  readonly services: PublishServices;
  readonly signal: AbortSignal;
  /**
   * Takes the stage alone; the progress that windows hear also names the folder.
   */
  report(stage: CloudPublishStage): void;
}
