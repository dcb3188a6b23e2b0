/*
 * Lists a project's automations under one heading for each provider and hands the id of a pressed
 * row to the caller. The rows are grouped by provider first; the groups are then sorted by label
 * and the rows within them by name, with one collator for both. A row without a name shows the
 * label of its provider instead. The coloured mark in a row takes its tone from toneOfStatus,
 * which weighs the row's error as well as its status.
 */
import { ArrowRight, Folder } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CloudTime } from '../answers/cloud-time.tsx';
import { formatCloudStatusLabel } from '../answers/cloud-texts.ts';
import { findAutomationProviderName } from './automation-catalog.ts';
import { AutomationProviderIcon } from './automation-provider-icon.tsx';
import type { AutomationProvider } from './automation-questions.ts';
import type { AutomationRow } from './automation-rows.ts';

interface AutomationTableProps {
  readonly rows: readonly AutomationRow[];
  /** Null while nobody knows their names. */
  readonly providers: readonly AutomationProvider[] | null;
  readonly onOpenRow: (id: string) => void;
}

/** The automations of a project, by where they copy from. */
export function AutomationTable({ rows, providers, onOpenRow }: AutomationTableProps): ReactNode {
  const { t, formatNumber, getCollator } = useLocalization();
  // Base sensitivity ignores case and accents, and numeric order puts "Notes 2" before "Notes 10".
  const { compare } = getCollator({ sensitivity: 'base', numeric: true });
  // Object.groupBy types its groups as possibly undefined, hence the empty default. Both toSorted
  // calls make new arrays, so the caller's read-only `rows` keep their order.
  const groups = Object.entries(Object.groupBy(rows, ({ provider }) => provider))
    .map(([provider, group = []]) => ({
      provider,
      label: findAutomationProviderName(provider, providers),
      group: group.toSorted((a, b) => compare(a.name, b.name)),
    }))
    .toSorted((a, b) => compare(a.label, b.label));
  return (
    <div className="automation-groups">
      {groups.map(({ provider, label, group }) => (
        <section key={provider} aria-label={label}>
          <h3>
            <span dir="auto">{label}</span> <small>{formatNumber(group.length)}</small>
          </h3>
          <ul>
            {group.map((row) => (
              <li key={row.id}>
                <button type="button" onClick={() => onOpenRow(row.id)}>
                  <AutomationProviderIcon
                    provider={provider}
                    iconUrl={providers?.find((one) => one.provider === provider)?.icon_url}
                  />
                  <strong dir="auto" title={row.name}>
                    {row.name || label}
                  </strong>
                  <ArrowRight className="mv-directional-icon" size={13} strokeWidth={1.75} aria-hidden />
                  <span title={`/${row.path}`}>
                    <Folder size={14} strokeWidth={1.75} aria-hidden />
                    <bdi>/{row.path}</bdi>
                  </span>
                  <i data-tone={toneOfStatus(row)} aria-hidden />
                  <small>{formatCloudStatusLabel(row.status, t)}</small>
                  <small>
                    {row.lastRun ? <CloudTime time={row.lastRun} /> : t('automation.connection.neverRun')}
                  </small>
                  {row.error && <em dir="auto">{row.error}</em>}
                </button>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}

function toneOfStatus({ status, error }: AutomationRow): 'good' | 'bad' | 'quiet' {
  // Comes first because a row can fit both tests: one with status "active" and an error text is
  // bad, not good.
  if (error || /error|fail|needs|revoked|expired/i.test(status)) return 'bad';
  // Whatever neither pattern knows, such as "paused", stays quiet.
  return /active|ready|synced|syncing/i.test(status) ? 'good' : 'quiet';
}
