/*
 * Compares two revisions of a Word document in a worker and shows the changed blocks with their
 * words marked. `WordDiff` only hands the definition `redline` to `AsyncDiffModelView`. The
 * definition loads both revisions, gives their bytes to the worker, turns its answer into a model
 * or an error, and draws the model. Failures travel as message text, so the wording of errors
 * thrown while comparing decides which explanation is shown.
 */
import { useDeferredValue, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitIssuedRevisionPair } from '#shared/git/git-revision.ts';
import { runEditorWorker } from '#ui/documents/tasks/editor-workers.ts';
import { AsyncDiffModelView, type DiffModelDefinition } from '../diff/async-diff-model-view.tsx';
import { ProsePassage } from './prose-passage.tsx';
import type { RevisionReader } from './read-revisions.ts';
import type { WordRedline } from './word-redline.ts';
import type { WordRedlineAnswer } from './word-redline.worker.ts';
// oxlint-disable-next-line import/default -- the bundler makes the address
import script from './word-redline.worker.ts?worker&url';
import './word-diff.css';

interface WordDiffProps {
  readonly revisionPair: GitIssuedRevisionPair;
  readonly readRevisions: RevisionReader;
}

const COMPARISON_MS = 60_000;

/** More than fit into a window. The others follow while one reads. */
const CHANGES_AT_ONCE = 50;

/**
 * The first pattern that fits wins, so the order counts: "Encrypted ZIP entry" would also fit the
 * last one through "ZIP". The patterns follow the wording used in `buildWordRedline` and
 * `extractWordBlocks`; whoever rewords an error there has to look here too. "Word document XML
 * exceeds the element budget." ends in " budget." and so counts as too long.
 */
const FAILURES = [
  [/password-protected|Encrypted ZIP entry/, 'source-control.diff.docx.protected'],
  [/ budget\.$| limit\.$|too many|compression ratio/, 'source-control.diff.docx.tooLong'],
  [/\bZIP\b|\barchive\b|\bpackage\b|malformed|document type/, 'source-control.diff.docx.damaged'],
] as const;

const redline: DiffModelDefinition<WordDiffProps, WordRedline> = {
  loadIdentity: ({ revisionPair }) => revisionPair.selectionIdentity,
  async load({ revisionPair, readRevisions }, signal) {
    const revisions = await readRevisions(revisionPair, signal);
    // A side without a file is null and contributes no buffer.
    const buffers = Object.values(revisions).flatMap((bytes) => (bytes ? [bytes.buffer] : []));
    return runEditorWorker('word-redline', {
      script,
      signal,
      inputBytes: buffers.reduce((sum, { byteLength }) => sum + byteLength, 0),
      timeoutMs: COMPARISON_MS,
      message: revisions,
      transfer: buffers,
      decode(data) {
        const answer = data as WordRedlineAnswer;
        // The worker reports a failure as an ordinary answer; throwing it here makes the load fail
        // with the same text.
        if ('failure' in answer) throw new Error(answer.failure);
        return answer.redline;
      },
    });
  },
  // Null means that no pattern fits the message.
  explainError(message, t) {
    const known = FAILURES.find(([words]) => words.test(message));
    return known ? t(known[1]) : null;
  },
  renderModel: ({ model }) => <WordRedlineView redline={model} />,
};

/** What has changed in the text of a Word document, word by word. */
export function WordDiff(props: WordDiffProps): ReactNode {
  return <AsyncDiffModelView definition={redline} props={props} />;
}

function WordRedlineView({
  redline: { changes, truncated, ...counts },
}: {
  redline: WordRedline;
}): ReactNode {
  const { t } = useLocalization();
  // The first render draws at most 50 changes, and React renders the full list afterwards at a
  // lower priority. The numbers in the summary come from the model, so they do not grow with the
  // list.
  const shown = useDeferredValue(changes, changes.slice(0, CHANGES_AT_ONCE));
  const { wordsAdded, wordsDeleted, blocksChanged } = counts;
  return (
    <>
      <p className="git-note">
        {changes.length === 0
          ? t('source-control.diff.noText')
          : t('source-control.diff.docx.summary', { wordsAdded, wordsDeleted, blocksChanged })}
      </p>
      <div className="prose-diff word-diff">
        {shown.map(({ id, blockKind, place, segments }) => (
          <div key={id} data-block={blockKind}>
            <small>
              {t(`source-control.diff.docx.block.${blockKind}`)} <code dir="ltr">{place}</code>
            </small>
            <ProsePassage segments={segments} />
          </div>
        ))}
      </div>
      {truncated && (
        <p className="git-note">{t('source-control.diff.docx.truncated', { count: changes.length })}</p>
      )}
      <p className="git-note">{t('source-control.diff.docx.bodyTextOnly')}</p>
    </>
  );
}
