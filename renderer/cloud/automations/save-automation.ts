/*
 * Saves the edited parts of an automation in up to two requests: first the connection with its
 * source, values and path, then the trigger. Parts that were not edited are not sent as changes;
 * the connection request fills them from a freshly asked row. If the second request fails, the
 * first one stays in effect, which is what `onHalfSaved` lets the caller record.
 */
import { codedError } from '#shared/coded-error.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';
import { buildAutomationConnectionConfig, normalizeAutomationPath } from './automation-config.ts';
import {
  updateCloudAutomationConnection,
  updateCloudAutomationTrigger,
  type AutomationProvider,
} from './automation-questions.ts';
import { listCloudAutomations } from './automation-rows.ts';
import { buildAutomationTrigger } from './automation-trigger.ts';
import type { AutomationForm } from './use-automation-form.ts';

interface AutomationToSave {
  readonly projectId: string;
  readonly id: string;
  /** Null where the service no longer lists it. */
  readonly provider: AutomationProvider | null;
  readonly form: AutomationForm;
}

/** Sends what has been typed. The schedule goes last, in a request of its own; `onHalfSaved` is called before. */
export async function saveAutomation(
  request: RequestCloud,
  { projectId, id, provider, form }: AutomationToSave,
  onHalfSaved: () => void,
): Promise<void> {
  const { edited, editedValues, isTriggerEdited } = form;
  // Tests for the key and not the value, because an edited source may be null and still counts as
  // a change.
  const isSourceEdited = 'source' in edited || Object.keys(editedValues).length > 0;
  if (isSourceEdited || 'targetPath' in edited) {
    // Colleagues may have changed the rest meanwhile.
    const now = (await listCloudAutomations(projectId).ask(request)).find((row) => row.id === id);
    // Carries a status like a failed request does, so callers can treat both alike.
    if (!now) throw Object.assign(codedError('AUTOMATION_GONE', 'It was deleted.'), { status: 404 });
    const change = { configValues: editedValues, source: edited.source, baseConfig: now.config };
    await updateCloudAutomationConnection(request, id, {
      config: provider ? buildAutomationConnectionConfig({ provider, ...change }) : now.config,
      target_path: 'targetPath' in edited ? normalizeAutomationPath(form.fields.targetPath) : now.path,
    });
    if (isTriggerEdited) onHalfSaved();
  }
  // Runs after the connection was stored, or alone if just the schedule was edited.
  if (isTriggerEdited) await updateCloudAutomationTrigger(request, id, buildAutomationTrigger(form.trigger));
}
