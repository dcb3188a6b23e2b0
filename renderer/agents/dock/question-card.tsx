/*
 * Collects the answers to a set of questions on one card, where each question is a fieldset with
 * options, a text field or both. The answers live in an array that runs parallel to the questions.
 * The inputs write to it through change, and rows turns it into the form that onAnswer takes.
 * Continuing is possible once each row has an entry, while skipping sends null.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentQuestion } from '#shared/agents/contract/display.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { RequestCard } from './request-card.tsx';

interface QuestionCardProps {
  readonly question: AgentQuestion;
  /** A row for each question; null refuses to answer. */
  readonly onAnswer: (answers: readonly (readonly string[])[] | null) => void;
}

interface Answer {
  /**
   * These are option labels, not indexes. A radio question holds one at most.
   */
  readonly chosen: readonly string[];
  /** Kept apart from the choices, which it may quote. */
  readonly written: string;
}

/** What the agent wants to know. */
export function QuestionCard({ question, onAnswer }: QuestionCardProps): ReactNode {
  const { t } = useLocalization();
  // The array is built once per mount and has to stay as long as the list of questions, so a
  // different set of questions needs a new mount.
  const [answers, setAnswers] = useState<readonly Answer[]>(() =>
    question.questions.map(() => ({ chosen: [], written: '' })),
  );
  const isAnswered = question.replyStatus === 'dispatching' || question.replyStatus === 'accepted';
  // Merges a partial answer into one place and leaves the others alone. It starts from the answers
  // of the current render, so an event must put all its changes into one call: a second call would
  // start from the same old array and undo the first.
  const change = (index: number, next: Partial<Answer>) =>
    setAnswers(answers.with(index, { ...answers[index]!, ...next }));
  // Choices come first, then the trimmed text unless it is blank. Small chosen with " blue "
  // written gives Small, blue. Blank text without a choice gives an empty row, which keeps the
  // continue button disabled.
  const rows = answers.map(({ chosen, written }) => [
    ...chosen,
    ...(written.trim() === '' ? [] : [written.trim()]),
  ]);

  return (
    <RequestCard
      label={t('agent.question.ariaLabel')}
      title={t('agent.question.ariaLabel')}
      status={t('agent.approval.waiting')}
      actions={
        <>
          <Button disabled={isAnswered} onClick={() => onAnswer(null)}>
            {t('agent.question.skip')}
          </Button>
          <span />
          <Button
            tone="primary"
            disabled={isAnswered || rows.some((row) => row.length === 0)}
            onClick={() => onAnswer(rows)}
          >
            {t('agent.question.continue')}
          </Button>
        </>
      }
    >
      {question.questions.map(({ header, question: text, options, multiple, custom }, index) => {
        const { chosen, written } = answers[index]!;
        return (
          // oxlint-disable-next-line react/no-array-index-key -- they never change their places
          <fieldset key={index} disabled={isAnswered}>
            <legend dir="auto">{text || header}</legend>
            {options.map(({ label, description }) => (
              <label key={label}>
                <input
                  type={multiple ? 'checkbox' : 'radio'}
                  name={`${question.requestId}-${index}`}
                  checked={chosen.includes(label)}
                  onChange={({ target }) => {
                    // A radio choice starts from an empty list and so replaces the former one.
                    // With checkboxes A and B ticked, ticking C gives A, B, C and unticking A
                    // gives B. Written text is kept in both cases.
                    const others = multiple ? chosen.filter((each) => each !== label) : [];
                    change(index, { chosen: target.checked ? [...others, label] : others });
                  }}
                />
                <span dir="auto">{label}</span>
                {description !== '' && <small dir="auto">{description}</small>}
              </label>
            ))}
            {custom && (
              <input
                type="text"
                dir="auto"
                value={written}
                aria-label={t('agent.question.typeAnswer')}
                placeholder={t('agent.question.typeAnswer')}
                onChange={({ target }) => change(index, { written: target.value })}
              />
            )}
          </fieldset>
        );
      })}
    </RequestCard>
  );
}
