/*
 * Lays out an automation as three steps, from, when and to, and fills them with the editors that
 * share one form object. The source, trigger and destination editors read their part of that
 * object and write back through its edit functions. The submit button may stand outside the form
 * element, linked by the id. Submitting runs the parent's handler first and then moves the focus
 * to the first invalid field.
 */
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { AutomationDestinationEditor } from './automation-destination-editor.tsx';
import type { AutomationProvider } from './automation-questions.ts';
import { AutomationSourceEditor } from './automation-source-editor.tsx';
import { AutomationTriggerEditor } from './automation-trigger-editor.tsx';
import type { AutomationForm } from './use-automation-form.ts';

interface AutomationStepsProps {
  readonly from: ReactNode;
  readonly when: ReactNode;
  readonly to: ReactNode;
}

/** The three things that make an automation. */
export function AutomationSteps({ from, when, to }: AutomationStepsProps): ReactNode {
  const { t } = useLocalization();
  return (
    <>
      <section className="automation-step">
        <h3>{t('automation.step.from')}</h3>
        {from}
      </section>
      <section className="automation-step">
        <h3>{t('automation.step.when')}</h3>
        {when}
      </section>
      <section className="automation-step">
        <h3>{t('automation.step.to')}</h3>
        {to}
      </section>
    </>
  );
}

interface AutomationEditorsProps {
  /** Names the form for the buttons below the page. */
  readonly id: string;
  readonly projectId: string;
  /**
   * A plain string when only the provider's name is at hand. Its fields are then unknown, so the
   * source is shown as text and can't be edited, while trigger and destination still can.
   */
  readonly provider: AutomationProvider | string;
  readonly form: AutomationForm;
  readonly onSubmit: () => void;
}

/** The form of a new automation, or of one that exists. */
export function AutomationEditors({
  id,
  projectId,
  provider,
  form,
  onSubmit,
}: AutomationEditorsProps): ReactNode {
  const isKnown = typeof provider !== 'string';
  return (
    <form
      id={id}
      noValidate // our own messages say more
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        // Whatever faults onSubmit puts into state must be in the DOM before the search below.
        // With React's usual batching the fields would not carry aria-invalid yet, and a first
        // failed attempt would focus nothing.
        flushSync(onSubmit);
        // What still has to be corrected may stand out of view.
        event.currentTarget.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
      }}
    >
      <AutomationSteps
        from={
          isKnown ? (
            <AutomationSourceEditor provider={provider} form={form} />
          ) : (
            <p dir="auto">{form.fields.source?.resourceName || provider}</p>
          )
        }
        when={
          <AutomationTriggerEditor
            provider={isKnown ? provider.provider : provider}
            draft={form.trigger}
            fault={form.faults.trigger}
            onChange={form.edit}
          />
        }
        to={
          <AutomationDestinationEditor
            projectId={projectId}
            targetPath={form.fields.targetPath}
            onChange={(targetPath) => form.edit({ targetPath })}
          />
        }
      />
    </form>
  );
}
