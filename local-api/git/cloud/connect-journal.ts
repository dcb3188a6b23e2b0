/*
 * Defines the journal for connecting a repository to an existing project. A stored value is parsed
 * against `RULES`, and an update is accepted only if `NEXT_PHASES` permits the step from the old
 * phase to the new one.
 */
import { createSteppedJournal } from '../journals/operation-journal.ts';
import { TIE_RULES, type CloudTie } from './cloud-tie.ts';
import { oneOf, parseJournalRecord, text, type RecordRules } from './journal-fields.ts';

const PHASES = [
  'prepared',
  'credential-issued',
  'remote-configured',
  'compensation-pending',
  'completed',
] as const;
type ConnectPhase = (typeof PHASES)[number];

/**
 * Phases never go back, and once compensation is pending, completion is the only way on.
 */
const NEXT_PHASES: Readonly<Record<ConnectPhase, readonly ConnectPhase[]>> = {
  prepared: ['credential-issued', 'compensation-pending'],
  'credential-issued': ['remote-configured', 'compensation-pending'],
  'remote-configured': ['completed', 'compensation-pending'],
  'compensation-pending': ['completed'],
  completed: [],
};

/** How far a repository has come on its way to a project that is on the cloud already. */
export interface CloudGitConnectRecord extends CloudTie {
  readonly version: 1;
  readonly kind: 'configure-existing-remote';
  readonly phase: ConnectPhase;
  /**
   * Narrower than in `CloudTie`, where it may be null: here the project is known from the first
   * record.
   */
  readonly project_id: string;
}

const RULES: RecordRules<CloudGitConnectRecord> = {
  ...TIE_RULES,
  version: oneOf([1]),
  kind: oneOf(['configure-existing-remote']),
  phase: oneOf(PHASES),
  project_id: text,
};

/**
 * A record may also change within its phase. Going from "prepared" straight to "completed" is
 * refused.
 */
export const cloudGitConnectJournal = createSteppedJournal<CloudGitConnectRecord>(
  'pending-cloud-git-connect.v1.json',
  (value) => parseJournalRecord('Cloud Git connect journal', value, RULES),
  ({ phase }, next) => phase === next.phase || NEXT_PHASES[phase].includes(next.phase),
);
