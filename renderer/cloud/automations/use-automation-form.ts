import { useState } from 'react';
import { useCloudAnswer } from '../answers/cloud.ts';
import { useDraft } from '../answers/use-draft.ts';
import { needsAutomationAccount } from './automation-catalog.ts';
import {
  findAutomationValueFault,
  listAutomationFields,
  normalizeAutomationPath,
  type AutomationConfigValues,
  type AutomationSourceSelection,
} from './automation-config.ts';
import { listCloudAutomationProviderResources, type AutomationProvider } from './automation-questions.ts';
import { findAutomationTriggerFault, type AutomationTriggerDraft } from './automation-trigger.ts';

interface AutomationFields extends AutomationTriggerDraft {
  readonly source: AutomationSourceSelection | null;
  /** As it is typed. */
  readonly targetPath: string;
}

interface AutomationFormOptions {
  /** Of the project and the automation, or the provider of a new one. */
  readonly name: string;
  /** Null while the service doesn't say what can be set. */
  readonly provider: AutomationProvider | null;
  readonly saved: AutomationFields;
  readonly savedValues: AutomationConfigValues;
  /** All of it is sent, and not only what has been typed. */
  readonly isNew: boolean;
}

export type AutomationForm = ReturnType<typeof useAutomationForm>;

/** What somebody types about an automation, and whether it can be sent. */
export function useAutomationForm({ name, provider, saved, savedValues, isNew }: AutomationFormOptions) {
  const main = useDraft(`automation ${name}`, saved);
  const values = useDraft(`values of automation ${name}`, savedValues);
  /** Nobody is told what is missing before they are done. */
  const [isTried, setIsTried] = useState(false);
  const [sourceMode, setSourceMode] = useState<'chosen' | 'browse' | 'manual'>('chosen');
  const listing = useAutomationListing(provider, isNew || sourceMode !== 'chosen');

  const { source: _, targetPath, ...trigger } = main.fields;
  const isTriggerEdited = isNew || Object.keys(trigger).some((field) => field in main.edited);
  const sent = isNew ? main.fields : main.edited;
  const faults = {
    source: 'source' in sent && isSourceMissing(main.fields.source, listing === 'available'),
    trigger: isTriggerEdited ? findAutomationTriggerFault(trigger) : null,
    path: normalizeAutomationPath(targetPath) === null,
    values: Object.fromEntries(
      (provider ? listAutomationFields(provider) : [])
        .filter(({ key }) => isNew || key in values.edited)
        .map((field) => [field.key, findAutomationValueFault(field, values.fields[field.key] ?? '')]),
    ),
  };
  const isComplete =
    !faults.source &&
    faults.trigger === null &&
    !faults.path &&
    Object.values(faults.values).every((fault) => fault === null);

  return {
    fields: main.fields,
    values: values.fields,
    trigger,
    edited: main.edited,
    editedValues: values.edited as AutomationConfigValues,
    isTriggerEdited,
    isEdited: Object.keys(main.edited).length + Object.keys(values.edited).length > 0,
    edit: main.edit,
    editValue: (key: string, value: string) => values.edit({ [key]: value }),
    listing,
    /** Whether the source is shown, chosen from a list or typed. */
    sourceMode,
    setSourceMode,
    faults,
    isTried,
    /** Whether it can be sent. If not, the fields now say why. */
    check() {
      setIsTried(!isComplete);
      return isComplete;
    },
    discard() {
      main.discard();
      values.discard();
      setIsTried(false);
      setSourceMode('chosen');
    },
    /** Once it is saved, or all but the schedule. What was typed meanwhile stays. */
    settle(part: 'all' | 'connection' = 'all') {
      const stored = Object.entries(main.edited).filter(([field]) => part === 'all' || !(field in trigger));
      main.settle(Object.fromEntries(stored));
      values.settle(values.edited);
    },
  };
}

/** An id is needed wherever there is something to choose from, and for whatever else was typed about the source. */
function isSourceMissing(source: AutomationSourceSelection | null, isNeeded: boolean): boolean {
  return source ? source.resourceId.trim() === '' : isNeeded;
}

/** Answers of a service without such a list. */
const HAS_NO_LIST = [404, 405, 501];

/** Whether one can choose from what a provider holds. `empty` and `unavailable` say why not; null: it never offers that. */
function useAutomationListing(
  provider: AutomationProvider | null,
  isWanted: boolean,
): 'available' | 'empty' | 'unavailable' | null {
  const canBrowse = provider !== null && needsAutomationAccount(provider);
  const { value, failure } = useCloudAnswer(
    canBrowse && isWanted ? listCloudAutomationProviderResources(provider.provider, '', '') : null,
  );
  if (!canBrowse) return null;
  if (value) return value.resources.length === 0 && value.next === '' ? 'empty' : 'available';
  return failure && HAS_NO_LIST.includes(failure.status ?? 0) ? 'unavailable' : 'available';
}
