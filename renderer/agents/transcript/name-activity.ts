import type { LocalizationContextValue } from '#localization/localization-provider.tsx';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { describeActivity } from './activity-view.ts';

type Words = Pick<LocalizationContextValue, 't' | 'formatNumber'>;

/** In words what the sign of an activity and its colour say. */
export function nameActivity(activity: AgentActivity, { t, formatNumber }: Words): string {
  const { glyph, subject } = describeActivity(activity);
  if (glyph === 'thought') {
    const duration = spellDuration(activity.durationMs ?? 0, formatNumber);
    return duration === ''
      ? t('agent.activity.thoughtBriefly')
      : t('agent.activity.thoughtFor', { duration });
  }
  const title = t(`agent.tool.${glyph}`);
  const name = subject === '' ? title : t('agent.activity.named', { title, subject });
  const status = shownStatus(activity);
  if (status === 'failed') return `${name}\n${t('agent.status.failed')}`;
  return status === 'cancelled' ? `${name}\n${t('agent.turn.status.interrupted')}` : name;
}

/** What was cut short has not been done; a plan only stays as it was. */
export function shownStatus({ kind, status }: AgentActivity): AgentActivity['status'] {
  if (status !== 'unknown') return status;
  return kind === 'plan' ? 'completed' : 'cancelled';
}

const UNITS = [
  ['hour', 3_600, Number.POSITIVE_INFINITY],
  ['minute', 60, 60],
  ['second', 1, 60],
] as const;

/** Such as "2 minutes 5 seconds"; empty below a second. */
function spellDuration(milliseconds: number, formatNumber: Words['formatNumber']): string {
  const seconds = milliseconds < 1_000 ? 0 : Math.round(milliseconds / 1_000);
  return UNITS.map(([unit, length, limit]) => [unit, Math.floor(seconds / length) % limit] as const)
    .filter(([, count]) => count > 0)
    .map(([unit, count]) => formatNumber(count, { style: 'unit', unit, unitDisplay: 'long' }))
    .join(' ');
}
