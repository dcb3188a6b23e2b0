/*
 * Asks the questions in a form and gives the answers back as rows of strings. Typing and choosing
 * both go through change, which stores the answer and reports the unmasked text to onWrite in the
 * same step. The rows and their completeness are derived from that state on each render, and
 * submitting passes the rows to onResolve. Unless a question allows multiple choices, its option
 * and its written text exclude each other.
 */
import { useId, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentQuestion } from '#shared/agents/contract/display.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Input } from '#ui/kit/controls/field.tsx';
import { RequestCard } from './request-card.tsx';

interface AgentQuestionDockProps {
  readonly request: AgentQuestion;
  /** How many requests wait, with this one. */
  readonly queueLength: number;
  /** All that was written so far, but for what nobody should see. */
  readonly onWrite: (text: string) => void;
  /** A row for each question; null refuses to answer. */
  readonly onResolve: (answers: readonly (readonly string[])[] | null) => void;
}

interface Answer {
  /**
   * These are option labels. A question without multiple choice holds one at most.
   */
  readonly chosen: readonly string[];
  /** Kept apart from the choices, which it may quote. */
  readonly written: string;
}

/** What the agent wants to know. */
export function AgentQuestionDock({
  request,
  queueLength,
  onWrite,
  onResolve,
}: AgentQuestionDockProps): ReactNode {
  const { t } = useLocalization();
  const { requestId, questions, isAnswered } = request;
  // The submit button is handed to RequestCard as an action and lies outside the form element.
  // This id ties the two together, so that the button, and Enter in a text field, can submit.
  const form = useId();
  // Built once per mount and read by question index afterwards, so a request with other questions
  // needs a new mount.
  const [answers, setAnswers] = useState<readonly Answer[]>(() =>
    questions.map(() => ({ chosen: [], written: '' })),
  );
  // Replaces one answer and reports the text. The new array is kept in a local variable because
  // the state still holds the old one until the next render.
  function change(index: number, next: Partial<Answer>): void {
    const changed = answers.with(index, { ...answers[index]!, ...next });
    setAnswers(changed);
    // The index is that of the full array and so matches the questions. With 3, a masked rose and
    // blue written, the report is 3 and blue with an empty line between them. When no open text is
    // left, it is an empty string.
    const open = changed.filter(({ written }, place) => written.trim() !== '' && !questions[place]!.masked);
    onWrite(open.map(({ written }) => written).join('\n\n'));
  }
  // Trimming only decides whether the text counts; it is sent as typed, spaces included.
  const rows = answers.map(({ chosen, written }) => (written.trim() === '' ? chosen : [...chosen, written]));
  // every is true for an empty list, so the length check keeps a request without questions from
  // counting as complete.
  const isComplete = rows.length > 0 && rows.every((row) => row.length > 0);

  return (
    <RequestCard
      label={t('agent.question.ariaLabel')}
      title={t('agent.question.ariaLabel')}
      status={
        queueLength > 1 ? t('agent.approval.pending', { count: queueLength }) : t('agent.approval.waiting')
      }
      refusal={
        <Button disabled={isAnswered} onClick={() => onResolve(null)}>
          {t('agent.question.skip')}
        </Button>
      }
      actions={
        <Button type="submit" form={form} tone="primary" disabled={isAnswered || !isComplete}>
          {t('agent.question.continue')}
        </Button>
      }
    >
      <form
        id={form}
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and navigate. A disabled submit
          // button also stops Enter, so incomplete rows do not get here from the keyboard.
          event.preventDefault();
          onResolve(rows);
        }}
      >
        {questions.map(({ header, question, options, multiple, custom, masked }, index) => {
          const { chosen, written } = answers[index]!;
          // Without options a question gets a text field even if custom is false, as it would have
          // no input at all otherwise.
          const hasOptions = options.length > 0;
          return (
            // oxlint-disable-next-line react/no-array-index-key -- they never change their places
            <fieldset key={index} disabled={isAnswered}>
              {(header || question) && (
                <legend dir="auto">{header || t('agent.question.number', { number: index + 1 })}</legend>
              )}
              {question !== '' && <p dir="auto">{question}</p>}
              {options.map(({ label, description }) => (
                <label key={label}>
                  <input
                    type={multiple ? 'checkbox' : 'radio'}
                    name={`agent-question-${requestId}-${index}`}
                    checked={chosen.includes(label)}
                    onChange={({ target }) => {
                      // Taking the label out first keeps it from standing there twice. A radio
                      // choice also empties the written text, just as typing below empties the
                      // choice.
                      const others = chosen.filter((each) => each !== label);
                      if (multiple) change(index, { chosen: target.checked ? [...others, label] : others });
                      else change(index, { chosen: [label], written: '' });
                    }}
                  />
                  <span dir="auto">{label}</span>
                  {description !== '' && <small dir="auto">{description}</small>}
                </label>
              ))}
              {(custom || !hasOptions) && (
                <Input
                  type={masked ? 'password' : 'text'}
                  dir="auto"
                  value={written}
                  aria-label={hasOptions ? t('agent.question.otherFor', { question }) : question || header}
                  placeholder={t(hasOptions ? 'agent.question.other' : 'agent.question.typeAnswer')}
                  onChange={({ target }) =>
                    change(index, { written: target.value, ...(!multiple && { chosen: [] }) })
                  }
                />
              )}
            </fieldset>
          );
        })}
      </form>
    </RequestCard>
  );
}
