import { fieldsOf } from '#shared/fields.ts';
import { createGitOperationJournal } from '../journals/operation-journal.ts';

/** An automatic commit that is under way. */
export interface AutoCommitEntry {
  readonly schema_version: 1;
  /** Stands in the message of the commit, too. */
  readonly operation_id: string;
  readonly branch_ref: string;
  /** Null before the first commit of the branch. */
  readonly expected_head: string | null;
  /** From the top of the checkout. */
  readonly paths: readonly string[];
  readonly created_at: string;
}

export const autoCommitJournal = createGitOperationJournal('pending-auto-commit.v1.json', parseEntry);

const FORMS: Readonly<Record<string, RegExp>> = {
  operation_id: /^[\da-f-]{36}$/,
  branch_ref: /^refs\/heads\/./,
  created_at: /^\d{4}-\d\d-\d\dT[\d:.]+Z$/,
};

function parseEntry(value: unknown): AutoCommitEntry {
  const fields = fieldsOf(value);
  const { schema_version: version, expected_head: head, paths } = fields;
  const isEntry =
    version === 1 &&
    Object.entries(FORMS).every(([name, form]) => isText(fields[name], form)) &&
    (head === null || isText(head, /^[\da-f]{40,64}$/)) &&
    Array.isArray(paths) &&
    paths.every((file) => isText(file, /./));
  if (!isEntry) throw new Error('The journal of automatic commits is damaged.');
  return value as AutoCommitEntry;
}

function isText(value: unknown, form: RegExp): boolean {
  return typeof value === 'string' && form.test(value);
}
