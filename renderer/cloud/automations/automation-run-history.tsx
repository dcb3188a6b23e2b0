/*
 * Lists the recent runs of an automation, with a coloured mark, a text, a time and the error if
 * there is one. The parent passes in the answer, and CloudAnswered is given what to show for
 * loading, for an empty list and for the runs. The status words of each run are first reduced to
 * one of four outcomes, which picks both the tone and the text.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CloudTime } from '../answers/cloud-time.tsx';
import type { AskedAnswer } from '../answers/cloud.ts';
import { CloudAnswered } from '../dialog/cloud-page.tsx';
import type { AutomationRun } from './automation-questions.ts';

/** What has come of an automation lately. */
export function AutomationRunHistory({
  runs,
}: {
  readonly runs: AskedAnswer<readonly AutomationRun[]>;
}): ReactNode {
  const { t } = useLocalization();
  return (
    <section className="automation-runs" aria-label={t('automation.runs.recent')}>
      <h3>{t('automation.runs.recent')}</h3>
      <CloudAnswered
        answer={runs}
        label={t('automation.runs.loading')}
        empty={<p>{t('automation.runs.none')}</p>}
      >
        {(list) => (
          <ul>
            {list.map((run) => {
              const outcome = outcomeOfRun(run);
              return (
                <li key={run.id}>
                  <i data-tone={TONES[outcome]} aria-hidden />
                  <span dir="auto">
                    {(outcome === 'done' && run.result_summary) || t(`automation.runs.${outcome}`)}
                  </span>
                  <CloudTime time={run.started_at || run.finished_at} />
                  {run.error && <em dir="auto">{run.error}</em>}
                </li>
              );
            })}
          </ul>
        )}
      </CloudAnswered>
    </section>
  );
}

/**
 * The keys are also the type of an outcome and the last part of its translation key, so a new
 * outcome needs a text as well.
 */
const TONES = { done: 'good', failed: 'bad', canceled: 'quiet', running: 'quiet' } as const;

/** Services have many words for it. */
export function outcomeOfRun({ status, error, finished_at: end }: AutomationRun): keyof typeof TONES {
  // The order decides. A run with status "skipped" and an error counts as canceled, and a failed
  // run that has an end time must be caught before the end time makes it done. A status that
  // matches nothing, without error or end, counts as running.
  if (/cancel|skip/i.test(status)) return 'canceled';
  if (error || /fail|error|time.?out/i.test(status)) return 'failed';
  if (end || /succe|complete|done|finish|ok/i.test(status)) return 'done';
  return 'running';
}
