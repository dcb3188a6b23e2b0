/*
 * Shows the page on which a user sets up an automation for one provider, and sends the request
 * that creates it. A provider that needs an account shows the authorization state until its status
 * answers with one; after that the editors and the footer buttons appear. The editors write into
 * the shared form object, and submitting them calls create, which checks the form, builds the
 * request from its fields, values and trigger, and sends it under a key. That key is kept in a
 * draft of its own next to the content it belongs to, so an unchanged request can be repeated
 * under the same key.
 */
import { useId, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { useCloudAnswer } from '../answers/cloud.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { useDraft } from '../answers/use-draft.ts';
import { CloudPage } from '../dialog/cloud-page.tsx';
import { AutomationAuthorizationState } from './automation-account.tsx';
import { needsAutomationAccount } from './automation-catalog.ts';
import { buildAutomationConnectionConfig, isWebPage, normalizeAutomationPath } from './automation-config.ts';
import { AutomationEditors } from './automation-form-sections.tsx';
import {
  createCloudAutomation,
  getCloudAutomationOauthStatus,
  type AutomationProvider,
} from './automation-questions.ts';
import { explainAutomationFailure } from './automation-texts.ts';
import { buildAutomationTrigger, createDefaultAutomationTrigger } from './automation-trigger.ts';
import { useAutomationForm } from './use-automation-form.ts';

interface AutomationCreationProps {
  readonly projectId: string;
  readonly provider: AutomationProvider;
  readonly onBack: () => void;
  readonly onCreated: (id: string) => void;
}

/** From a provider to a new automation. Its account comes first, since nothing can be chosen without it. */
export function AutomationCreation(props: AutomationCreationProps): ReactNode {
  const { projectId, provider, onBack, onCreated } = props;
  const { t } = useLocalization();
  const needsAccount = needsAutomationAccount(provider);
  const status = useCloudAnswer(needsAccount ? getCloudAutomationOauthStatus(provider.provider) : null);
  // While the status has no value yet, this is false for a provider that needs an account, so the
  // page begins without editors and without a footer.
  const isReady = !needsAccount || Boolean(status.value?.account);
  const form = useAutomationForm({
    name: `${projectId} new ${provider.provider}`,
    provider: isReady ? provider : null, // without its account, it would seem to hold nothing
    saved: { ...createDefaultAutomationTrigger(), source: null, targetPath: provider.display_name },
    savedValues: {},
    isNew: true,
  });
  const { waits, isBusy, failure, run } = useCloudChange();
  const formId = useId();
  /** The same request is made once, also by whoever leaves the page before its answer and comes back. */
  const last = useDraft(`request for automation ${projectId} ${provider.provider}`, { content: '', key: '' });

  async function create(): Promise<void> {
    // The form is checked only when nothing is under way, because a true waits ends the condition
    // first. A failed check stops here, before a key is made.
    if (waits || !form.check()) return;
    const { source, targetPath } = form.fields;
    // False for a provider that isn't a web page and null for an address that can't be parsed.
    // Either way the name falls back to the source's name, then its id, then the provider's
    // display name.
    const page = isWebPage(provider.provider) && URL.parse(form.values['resource_url'] ?? '');
    const automation = {
      provider: provider.provider,
      name: (page ? page.host : source?.resourceName || source?.resourceId) || provider.display_name,
      config: buildAutomationConnectionConfig({
        provider,
        configValues: form.values,
        source,
        baseConfig: null,
      }),
      target_path: normalizeAutomationPath(targetPath),
      trigger: buildAutomationTrigger(form.trigger),
    };
    const content = JSON.stringify(automation);
    // The key follows the content. Sending the same JSON twice reuses the key, while changing only
    // the target folder in between gives another JSON text and so a new UUID.
    const key = last.fields.content === content ? last.fields.key : crypto.randomUUID();
    // Stored before the request starts, so that the key outlives a failure or a page that is left
    // too early.
    last.edit({ content, key });
    // Filled in by the callback, since run itself only tells whether the change succeeded.
    let id = '';
    const isMade = await run(async (request) => {
      id = await createCloudAutomation(request, projectId, automation, key);
    });
    if (!isMade) return;
    // Reached only after success. If the draft stayed, asking later for an identical automation
    // would send the old key again, and no second one would be created.
    last.discard();
    form.settle();
    onCreated(id);
  }

  return (
    <CloudPage
      title={provider.display_name}
      detail={t('automation.create.title')}
      answers={needsAccount ? [status] : []}
      onBack={onBack}
      footer={
        isReady && (
          <>
            <p role={failure ? 'alert' : undefined} dir="auto">
              {failure && explainAutomationFailure(failure, provider.display_name, t)}
            </p>
            {form.isEdited && !isBusy && (
              <Button tone="quiet" onClick={form.discard}>
                {t('cloud.common.discard')}
              </Button>
            )}
            <Button tone="primary" type="submit" form={formId} disabled={waits}>
              {t(isBusy ? 'automation.create.creating' : 'automation.create.create')}
            </Button>
          </>
        )
      }
    >
      {isReady ? (
        <AutomationEditors
          id={formId}
          projectId={projectId}
          provider={provider}
          form={form}
          onSubmit={() => void create()}
        />
      ) : (
        <AutomationAuthorizationState provider={provider} status={status} />
      )}
    </CloudPage>
  );
}
