import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import { describeActivity, type ActivityChange } from './activity-view.ts';
import { boundOutput } from './bound-output.ts';

/** All that is known of something that the agent has done. */
export function ActivityDetail({ activity }: { readonly activity: AgentActivity }): ReactNode {
  const { command, changes, steps, request, result } = describeActivity(activity);
  return (
    <div className="agent-activity-detail">
      {command !== '' && (
        <pre dir="ltr" className="agent-activity-command">
          <span aria-hidden>$ </span>
          {command}
        </pre>
      )}
      {request !== '' && <Output text={request} />}
      {changes.map((change) => (
        <Change key={change.path} change={change} />
      ))}
      {steps.length > 0 && (
        <ul>
          {steps.map(({ step, isDone }) => (
            <li key={step} data-done={isDone || undefined} dir="auto">
              {isDone && <Check size={12} strokeWidth={1.75} aria-hidden />}
              {step}
            </li>
          ))}
        </ul>
      )}
      {result !== '' && <Output text={result} />}
    </div>
  );
}

function Change({ change }: { readonly change: ActivityChange }): ReactNode {
  const { formatNumber } = useLocalization();
  const { path, additions, deletions, removed, added, diff } = change;
  return (
    <div dir="ltr">
      <p className="agent-change-path">
        <span>{path}</span>
        {additions !== null && <ins>+{formatNumber(additions)}</ins>}
        {deletions !== null && <del>−{formatNumber(deletions)}</del>}
      </p>
      {removed.length + added.length > 0 ? (
        <>
          <Lines mark="-" text={removed.join('\n')} />
          <Lines mark="+" text={added.join('\n')} />
        </>
      ) : (
        diff !== '' && <Output text={diff} />
      )}
    </div>
  );
}

function Lines({ mark, text }: { readonly mark: '+' | '-'; readonly text: string }): ReactNode {
  if (text === '') return null;
  const { head, tail } = boundOutput(text);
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
