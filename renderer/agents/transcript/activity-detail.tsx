/*
 * Renders the details of one agent activity: its command or request, the file it concerns, file
 * changes, plan steps and output. describeActivity decides which of these apply, and an empty
 * string from it means that the part is left out. Long text goes through boundOutput, which keeps
 * a head and a tail, whereas search results are cut to a fixed number of lines. File names become
 * buttons wherever the conversation context supplies a way to open them.
 */
import { use, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { revealControls } from '#localization/reveal-controls.ts';
import type { AgentActivity, AgentFileChange } from '#shared/agents/contract/display.ts';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import { describeActivity, pathOfSearchResult } from './activity-view.ts';
import { boundOutput } from './bound-output.ts';
import { ConversationContext } from './conversation-context.ts';
import { PlanSteps } from './plan-steps.tsx';

/**
 * Of 100 results, 80 are listed and a last line counts the other 20.
 */
const MAX_FOUND = 80;

/** All that is known of something that the agent has done. */
export function ActivityDetail({ activity }: { readonly activity: AgentActivity }): ReactNode {
  const { status, changes = [], steps = [], output, truncated: isCut } = activity;
  const { glyph, command, path, request } = describeActivity(activity);
  const { t } = useLocalization();
  // Stands above the output when there is a command, and below it otherwise.
  const partial = <p className="agent-output-omitted">{t('agent.activity.partial')}</p>;
  // Holds only for searches and listings without a command line. A failed one is excluded, as its
  // output need not be a list of places and is shown as plain text instead. When this holds, the
  // searched path is left out too.
  const isFound = command === '' && status !== 'failed' && (glyph === 'search' || glyph === 'list');
  return (
    <div className="agent-activity-detail" data-kind={activity.kind} data-mv-scrollbar="panel">
      <div>
        {command !== '' && (
          <pre dir="ltr" className="agent-activity-command">
            <span aria-hidden>$ </span>
            {command}
          </pre>
        )}
        {request !== '' && <Output text={request} />}
        {path !== '' && !isFound && (
          <p className="agent-change-path" dir="ltr">
            <FileName path={path} />
          </p>
        )}
        <FileChanges changes={changes} />
        {steps.length > 0 && <PlanSteps steps={steps} />}
        {isCut && command !== '' && partial}
        {output !== '' && (isFound ? <Found text={output} /> : <Output text={output} />)}
        {isCut && command === '' && partial}
      </div>
    </div>
  );
}

/**
 * What opens and what is shown can differ: a search result passes its whole line as the child,
 * while the path alone decides which file opens. Without a child, the path is shown.
 */
function FileName({
  path,
  children = path,
}: {
  readonly path: string;
  readonly children?: string;
}): ReactNode {
  // Gives nothing when the path cannot be opened from here, and the name is then plain text
  // instead of a button.
  const open = use(ConversationContext).fileOpener(path);
  const name = revealControls(children);
  return open ? (
    <button type="button" title={name} onClick={open}>
      {name}
    </button>
  ) : (
    <span title={name}>{name}</span>
  );
}

/** A line for each place, which opens its file. */
function Found({ text }: { readonly text: string }): ReactNode {
  const { t } = useLocalization();
  // Blank lines go before the counting, so a trailing line break neither makes an empty entry nor
  // adds to the number of further results.
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  const rest = lines.length - MAX_FOUND;
  return (
    <ul className="agent-found" dir="ltr">
      {lines.slice(0, MAX_FOUND).map((line, index) => {
        // Null for a line that names no file, such as "Found 3 matches", which is then listed as
        // it is.
        const path = pathOfSearchResult(line);
        // oxlint-disable-next-line react/no-array-index-key -- they never change their places
        return <li key={index}>{path === null ? line : <FileName path={path}>{line}</FileName>}</li>;
      })}
      {rest > 0 && (
        <li className="agent-output-omitted">{t('agent.activity.moreResults', { count: rest })}</li>
      )}
    </ul>
  );
}

/** What has become of the lines of some files, or would. */
export function FileChanges({ changes }: { readonly changes: readonly AgentFileChange[] }): ReactNode {
  // The path is the key, so each file should occur once in a list of changes.
  return changes.map((change) => <Change key={change.path} change={change} />);
}

function Change({ change }: { readonly change: AgentFileChange }): ReactNode {
  const { t, formatNumber } = useLocalization();
  // The counts may be undefined, which hides them; a count of zero still shows. In a block,
  // likewise, an undefined side is left out.
  const { path, additions, deletions, blocks, text, truncated } = change;
  return (
    <div dir="ltr">
      <p className="agent-change-path">
        <FileName path={path} />
        {additions !== undefined && <ins>+{formatNumber(additions)}</ins>}
        {deletions !== undefined && <del>−{formatNumber(deletions)}</del>}
      </p>
      {blocks.map(({ removed, added }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- they never change their places
        <div key={index} className="agent-change-block">
          {removed !== undefined && <Lines mark="-" text={removed} />}
          {added !== undefined && <Lines mark="+" text={added} />}
        </div>
      ))}
      {text !== '' && <Output text={text} />}
      {truncated && <p className="agent-output-omitted">{t('agent.activity.partial')}</p>}
    </div>
  );
}

function Lines({ mark, text }: { readonly mark: '+' | '-'; readonly text: string }): ReactNode {
  const { head, tail } = boundOutput(text);
  // An empty head or tail is dropped first, so the ellipsis appears only between two real parts.
  // The mark is then put before every line: "a" and "b" on two lines become "+ a" and "+ b".
  const lines = [head, tail].filter((part) => part !== '').join('\n…\n');
  return (
    <pre className="agent-change-lines" data-mark={mark}>
      {lines.replaceAll(/^/gmu, `${mark} `)}
    </pre>
  );
}

function Output({ text }: { readonly text: string }): ReactNode {
  const { t } = useLocalization();
  const { head, tail, omittedLines, omittedCharacters } = boundOutput(text);
  // With nothing omitted, the head alone has to be the whole text. Otherwise the copy button still
  // receives the full text, not the two shortened parts.
  if (omittedCharacters === 0) return <pre dir="auto">{head}</pre>;
  return (
    <>
      <pre dir="auto">{head}</pre>
      <p className="agent-output-omitted">
        {t('agent.activity.outputOmitted', { lines: omittedLines, characters: omittedCharacters })}
        <CopyButton label={t('agent.activity.copyFullOutput')} text={text} />
      </p>
      <pre dir="auto">{tail}</pre>
    </>
  );
}
