/*
 * Shows one automation with its editors, its past runs and the buttons that run, pause, resume or
 * delete it. Saving, controlling and deleting go through a single `useCloudChange`, so one of them
 * at a time is under way and they share one failure. What the user typed is held by the form apart
 * from the saved row, and is let go only after a save whose result has been loaded again. Readers
 * without the right to change get a plain summary instead of the editors.
 */
import { Pause, Play, Trash2 } from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { useCloud, useCloudAnswer, type AskedAnswer } from '../answers/cloud.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { CloudPage } from '../dialog/cloud-page.tsx';
import { AutomationAuthorizationState } from './automation-account.tsx';
import { findAutomationProviderName, needsAutomationAccount } from './automation-catalog.ts';
import {
  listAutomationFields,
  readAutomationConfigValues,
  readAutomationSource,
} from './automation-config.ts';
import { AutomationEditors, AutomationSteps } from './automation-form-sections.tsx';
import {
  controlCloudAutomation,
  deleteCloudAutomationConnection,
  getCloudAutomationOauthStatus,
  listCloudAutomationConnectionRuns,
  type AutomationProvider,
} from './automation-questions.ts';
import { listCloudAutomations, type AutomationRow } from './automation-rows.ts';
import { AutomationRunHistory, outcomeOfRun } from './automation-run-history.tsx';
import { explainAutomationFailure, summarizeAutomationTrigger } from './automation-texts.ts';
import { createDefaultAutomationTrigger, parseAutomationTriggerPreset } from './automation-trigger.ts';
import { saveAutomation } from './save-automation.ts';
import { useAutomationForm } from './use-automation-form.ts';
import { useRepeatedRefresh } from './use-repeated-refresh.ts';

/**
 * Each name is also the last part of a text key, `automation.notice.…`, so a new one needs its
 * text.
 */
type Notice = 'runQueued' | 'paused' | 'resumed' | 'saved' | 'halfSaved';

interface AutomationConnectionDetailProps {
  readonly projectId: string;
  readonly row: AutomationRow;
  readonly rows: AskedAnswer<readonly AutomationRow[]>;
  readonly providers: AskedAnswer<readonly AutomationProvider[]>;
  /** Others may read it. */
  readonly canChange: boolean;
  /** Before it is deleted. */
  readonly onDelete: () => void;
  readonly onBack: () => void;
}

/** One automation: what it does, what came of it, and how it can be changed. */
export function AutomationConnectionDetail(props: AutomationConnectionDetailProps): ReactNode {
  const { projectId, row, rows, providers, canChange, onDelete, onBack } = props;
  const localization = useLocalization();
  const { t } = localization;
  // Null while the providers are still loading, and also when the service no longer lists this
  // one. The page works in both cases: the name is then derived from `row.provider`, and the
  // editors get that id in place of the provider.
  const provider = providers.value?.find((one) => one.provider === row.provider) ?? null;
  const providerName = findAutomationProviderName(row.provider, providers.value);
  const runs = useCloudAnswer(listCloudAutomationConnectionRuns(row.id));
  // Asked only where the answer can be of use: the user may change the automation and its provider
  // needs an account. Otherwise null asks nothing and the request to connect stays hidden.
  const account = useCloudAnswer(
    provider && canChange && needsAutomationAccount(provider)
      ? getCloudAutomationOauthStatus(provider.provider)
      : null,
  );
  // The saved side is worked out from the row on each render, so a reloaded row reaches the form
  // by itself. Without a provider the fields are unknown, hence no saved values.
  const form = useAutomationForm({
    name: `${projectId} ${row.id}`,
    provider,
    saved: {
      ...parseAutomationTriggerPreset(createDefaultAutomationTrigger(), row.trigger),
      source: readAutomationSource(row.config),
      targetPath: row.path,
    },
    savedValues: provider ? readAutomationConfigValues(listAutomationFields(provider), row.config) : {},
    isNew: false,
  });
  const { answers } = useCloud();
  const { waits, isBusy, failure, run } = useCloudChange();
  const [notice, setNotice] = useState<Notice | null>(null);
  const [isAsked, setIsAsked] = useState(false);
  const formId = useId();
  // Repeats only while a run is still going. The rows are refreshed along with the runs because
  // the status and the error shown here come from the row.
  useRepeatedRefresh(runs.value?.some((one) => outcomeOfRun(one) === 'running') ?? false, () => {
    runs.refresh();
    rows.refresh();
  });

  // The old notice goes before the request starts, so it can't stand beside a new failure. A
  // failed change sets none, as `useCloudChange` already holds the reason.
  async function change(done: Notice, make: (request: RequestCloud) => Promise<unknown>): Promise<boolean> {
    setNotice(null);
    const isMade = await run(make);
    if (isMade) setNotice(done);
    return isMade;
  }

  const control = (action: 'refresh' | 'pause' | 'resume', done: Notice) =>
    void change(done, (request) => controlCloudAutomation(request, row.id, action));

  async function save(): Promise<void> {
    // The check comes last, so it runs only when there is something to send and nothing is in the
    // way.
    if (waits || !form.isEdited || !form.check()) return;
    // Set from within the save once its first part is stored. If the rest then fails, `isMade` is
    // false although the cloud has changed, and this flag tells that case from a plain failure.
    let isHalfSaved = false;
    const isMade = await change('saved', (request) =>
      saveAutomation(request, { projectId, id: row.id, provider, form }, () => (isHalfSaved = true)),
    );
    // Nothing was stored, so everything typed stays as an unsaved edit.
    if (!isMade && !isHalfSaved) return;
    if (!isMade) setNotice('halfSaved');
    // `run` has waited for the answers to be brought up to date. Should the list still not be
    // current, the form keeps what was typed, since dropping it would bring the old saved values
    // back into view. After half a save only the connection part is settled, and the rest remains
    // to be sent.
    if (answers.isCurrent(listCloudAutomations(projectId))) form.settle(isMade ? 'all' : 'connection');
  }

  // `onDelete` is called before the request, whatever comes of it; `onBack` only after success. On
  // failure the dialog stays open and shows the reason, because `isAsked` is left as it is.
  async function remove(): Promise<void> {
    onDelete();
    const isMade = await run((request) => deleteCloudAutomationConnection(request, row.id));
    if (isMade) onBack();
  }

  const explained = failure && explainAutomationFailure(failure, providerName, t);
  // Matches the word anywhere in the status and in either case.
  const isPaused = /paused/i.test(row.status);
  // Typing again after a save makes "saved" untrue for what is on screen, so the notice gives way
  // to the one about unsaved changes.
  const isOutdated = notice === 'saved' && form.isEdited;
  // Parts that don't apply are falsy and filtered out before joining. After half a save, for
  // example, the line holds that notice and the failure, but not the general hint about unsaved
  // changes. While the delete dialog is open, the failure appears there instead.
  const said = [
    notice && !isOutdated && t(`automation.notice.${notice}`),
    form.isEdited && notice !== 'halfSaved' && t('automation.notice.unsaved'),
    !isAsked && explained,
  ];
  return (
    <CloudPage
      title={row.name || providerName}
      detail={t('automation.connection.route', {
        provider: bidiIsolate(providerName),
        path: bidiIsolate(`/${row.path}`),
      })}
      answers={[rows, providers, runs]}
      onBack={onBack}
      actions={
        canChange && (
          <>
            <Button
              tone="quiet"
              disabled={waits}
              leadingIcon={isPaused ? undefined : <Pause size={13} strokeWidth={1.75} aria-hidden />}
              onClick={() => (isPaused ? control('resume', 'resumed') : control('pause', 'paused'))}
            >
              {t(isPaused ? 'automation.action.resume' : 'automation.action.pause')}
            </Button>
            <Button
              disabled={waits}
              leadingIcon={<Play size={13} strokeWidth={1.75} aria-hidden />}
              onClick={() => control('refresh', 'runQueued')}
            >
              {t('automation.action.run')}
            </Button>
            <IconButton
              label={t('automation.action.delete')}
              icon={<Trash2 size={15} strokeWidth={1.75} aria-hidden />}
              onClick={() => setIsAsked(true)}
            />
          </>
        )
      }
      footer={
        canChange && (
          <>
            <p role={explained ? 'alert' : 'status'} dir="auto">
              {said.filter(Boolean).join(' ')}
            </p>
            {form.isEdited && !isBusy && (
              <Button
                tone="quiet"
                onClick={() => {
                  form.discard();
                  // A notice such as `halfSaved` speaks of the edits that have just been dropped.
                  setNotice(null);
                }}
              >
                {t('cloud.common.discard')}
              </Button>
            )}
            <Button tone="primary" type="submit" form={formId} disabled={waits || !form.isEdited}>
              {t('cloud.common.saveChanges')}
            </Button>
          </>
        )
      }
    >
      {row.error && (
        <p className="automation-error" role="alert" dir="auto">
          {row.error}
        </p>
      )}
      {provider && account.value && account.value.account === null && (
        <AutomationAuthorizationState provider={provider} status={account} />
      )}
      <div className="automation-detail">
        {canChange ? (
          <AutomationEditors
            id={formId}
            projectId={projectId}
            provider={provider ?? row.provider}
            form={form}
            onSubmit={() => void save()}
          />
        ) : (
          <div>
            <AutomationSteps
              from={<p dir="auto">{form.fields.source?.resourceName || providerName}</p>}
              when={<p>{summarizeAutomationTrigger(form.trigger, localization)}</p>}
              to={<bdi>/{row.path}</bdi>}
            />
            <p className="automation-note">{t('cloud.settings.readOnly')}</p>
          </div>
        )}
        <AutomationRunHistory runs={runs} />
      </div>
      {isAsked && (
        <ConfirmDialog
          question={t('automation.delete.question', { name: bidiIsolate(row.name || providerName) })}
          detail={t('automation.delete.detail')}
          confirmLabel={t('automation.action.delete')}
          destructive
          busy={isBusy}
          error={explained}
          onConfirm={() => void remove()}
          onCancel={() => setIsAsked(false)}
        />
      )}
    </CloudPage>
  );
}
