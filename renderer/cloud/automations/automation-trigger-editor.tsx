/*
 * Edits the trigger of an automation without keeping any state: values come from `draft`, and a
 * change goes to the caller as a partial draft. The preset decides which further controls appear.
 * Below them stands either an alert about the time or the zone, or, when there is no fault, a
 * sentence that sums up the schedule with the next run if one can be computed. A fault in the cron
 * expression is shown at its own field instead.
 */
import { useMemo, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Field, Input, Select } from '#ui/kit/controls/field.tsx';
import { supportsCloudAutomationOauth } from './automation-questions.ts';
import { formatWeekday, summarizeAutomationTrigger } from './automation-texts.ts';
import {
  AUTOMATION_TRIGGER_PRESETS,
  computeAutomationNextRun,
  listAutomationTimeZones,
  type AutomationTriggerDraft,
  type AutomationTriggerPreset,
  type findAutomationTriggerFault,
} from './automation-trigger.ts';

/**
 * In the order shown, with Monday first. The values are those of the draft, where Sunday is "0".
 */
const WEEKDAYS = ['1', '2', '3', '4', '5', '6', '0'];

interface AutomationTriggerEditorProps {
  readonly provider: string;
  readonly draft: AutomationTriggerDraft;
  /**
   * Found by the caller. Null means that the draft is in order, and only then is the summary
   * shown.
   */
  readonly fault: ReturnType<typeof findAutomationTriggerFault>;
  /**
   * Receives just the field that was edited; the caller has to merge it into the draft and pass
   * the result back, or the controls keep their old values.
   */
  readonly onChange: (change: Partial<AutomationTriggerDraft>) => void;
}

/** When an automation runs. */
export function AutomationTriggerEditor(props: AutomationTriggerEditorProps): ReactNode {
  const { provider, draft, fault, onChange } = props;
  const localization = useLocalization();
  const { t, formatDate } = localization;
  const { preset, time, weekday, customCron, timezone } = draft;
  // Passing the current zone keeps an option for it in the list even if the browser doesn't list
  // that name. The list is rebuilt only when the zone changes.
  const zones = useMemo(() => listAutomationTimeZones(timezone), [timezone]);
  // Only those with an account can tell that something has changed.
  const presets = AUTOMATION_TRIGGER_PRESETS.filter(
    (one) => one !== 'realtime' || one === preset || supportsCloudAutomationOauth(provider),
  );
  // Hourly, daily, weekly and custom schedules are all read in a time zone, so these four show the
  // zone selector.
  const isScheduled = preset !== 'manual' && preset !== 'realtime';
  // Null for manual, realtime and custom triggers, for a faulty draft, and for a time that the
  // clock skips. It is reckoned from the moment of rendering, so it moves on only with the next
  // render.
  const nextRun = computeAutomationNextRun(draft);
  return (
    <div className="automation-trigger" data-preset={preset}>
      <Select
        aria-label={t('automation.trigger.runTrigger')}
        value={preset}
        onChange={(event) => onChange({ preset: event.target.value as AutomationTriggerPreset })}
      >
        {presets.map((one) => (
          <option key={one} value={one}>
            {t(`automation.trigger.preset.${one}`)}
          </option>
        ))}
      </Select>
      {preset === 'weekly' && (
        <Select
          aria-label={t('automation.trigger.day')}
          value={weekday}
          onChange={(event) => onChange({ weekday: event.target.value })}
        >
          {WEEKDAYS.map((day) => (
            <option key={day} value={day}>
              {formatWeekday(day, formatDate)}
            </option>
          ))}
        </Select>
      )}
      {(preset === 'daily' || preset === 'weekly') && (
        <Input
          aria-label={t('automation.trigger.time')}
          aria-invalid={fault === 'time' || undefined}
          placeholder="07:30"
          value={time}
          onChange={(event) => onChange({ time: event.target.value })}
        />
      )}
      {preset === 'custom' && (
        <Field
          label={t('automation.trigger.cronExpression')}
          hint={t('automation.trigger.cronHint')}
          error={fault === 'customCron' && t('automation.fault.customCron')}
        >
          <Input
            dir="ltr"
            placeholder="0 9 * * 1-5"
            value={customCron}
            onChange={(event) => onChange({ customCron: event.target.value })}
          />
        </Field>
      )}
      {isScheduled && (
        <Select
          className="automation-zone"
          aria-label={t('automation.trigger.timezone')}
          aria-invalid={fault === 'timezone' || undefined}
          value={timezone}
          onChange={(event) => onChange({ timezone: event.target.value })}
        >
          {zones.map((zone) => (
            <option key={zone} value={zone}>
              {zone}
            </option>
          ))}
        </Select>
      )}
      {fault === 'time' || fault === 'timezone' ? (
        <p role="alert">{t(`automation.fault.${fault}`)}</p>
      ) : (
        fault === null && (
          <p>
            {summarizeAutomationTrigger(draft, localization)}
            {nextRun && (
              <>
                <br />
                {t('automation.trigger.nextRun', {
                  date: bidiIsolate(formatDate(nextRun, { ...NEXT_RUN_FORMAT, timeZone: timezone })),
                })}
              </>
            )}
          </p>
        )
      )}
    </div>
  );
}

/**
 * The zone of the draft is added where this is used, so the date reads as the clock there and not
 * as that of the computer. It may stand below the component because it is read only when that
 * renders.
 */
const NEXT_RUN_FORMAT = {
  weekday: 'long',
  day: 'numeric',
  month: 'long',
  hour: '2-digit',
  minute: '2-digit',
} as const;
