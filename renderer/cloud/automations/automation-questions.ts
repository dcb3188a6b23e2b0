import { codedError } from '#shared/coded-error.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import { read } from '../answers/cloud-questions.ts';
import { requireList, requireText, textOf } from '../answers/cloud-records.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';

/* What the pages of automations ask and change. The service calls an automation a connection. */

/** A setting that a provider wants to know. */
export interface AutomationField {
  readonly key: string;
  readonly label: string;
  readonly required: boolean;
  readonly type: string;
  /** To choose from; empty where one types. */
  readonly options: readonly { readonly value: string; readonly label: string }[];
  readonly placeholder: string;
  readonly hint: string;
}

/** Where data can come from. */
export interface AutomationProvider {
  readonly provider: string;
  readonly display_name: string;
  readonly category: string;
  readonly icon_url: string;
  /** `none` for those that need no account. */
  readonly auth: string;
  readonly fields: readonly AutomationField[];
}

/** Something of a provider that can be copied, such as a page or a table. */
export interface AutomationResource {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly subtitle: string;
  readonly url: string;
  /** Whether the connected account may read it. */
  readonly authorized: boolean;
  readonly metadata: Fields;
}

export interface AutomationRun {
  readonly id: string;
  readonly status: string;
  readonly result_summary: string;
  readonly started_at: string;
  readonly finished_at: string;
  readonly error: string;
}

/** Their accounts are connected in the browser. */
const OAUTH_PROVIDERS = new Set([
  'airtable',
  'github',
  'gmail',
  'google_calendar',
  'google_docs',
  'google_drive',
  'google_search_console',
  'google_sheets',
  'linear',
  'notion',
]);

export function supportsCloudAutomationOauth(provider: string): boolean {
  return OAUTH_PROVIDERS.has(normalizeProvider(provider));
}

const normalizeProvider = (provider: string): string => provider.trim().toLowerCase();

const oauthPathOf = (provider: string): string =>
  `/oauth/${normalizeProvider(provider).replaceAll('_', '-')}`;

const connectionPathOf = (connectionId: string): string =>
  `/integrations/connections/${encodeURIComponent(connectionId)}`;

export const listCloudAutomationProviderSpecs = () =>
  read('/integrations/connectors', (value): readonly AutomationProvider[] =>
    requireList(value, (spec) => {
      const provider = requireText(spec, 'provider');
      return {
        provider,
        display_name: textOf(spec, 'display_name').trim() || provider,
        category: textOf(spec, 'category'),
        icon_url: textOf(spec, 'icon_url'),
        auth: textOf(spec, 'auth'),
        fields: requireList(spec['config_fields'] ?? [], parseField),
      };
    }),
  );

function parseField(field: Fields): AutomationField {
  const key = requireText(field, 'key');
  return {
    key,
    label: textOf(field, 'label').trim() || key,
    required: field['required'] === true,
    type: textOf(field, 'type'),
    options: listOf(field['options'])
      .map(fieldsOf)
      .map((option) => {
        const value = valueTextOf(option['value']);
        return { value, label: textOf(option, 'label') || value };
      }),
    placeholder: textOf(field, 'placeholder'),
    hint: textOf(field, 'hint'),
  };
}

/** Services also keep numbers and switches; a form shows texts. */
export function valueTextOf(value: unknown): string {
  const isPlain = typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean';
  return isPlain ? String(value) : '';
}

/** The account of the provider that the user has connected; null without one. */
export const getCloudAutomationOauthStatus = (provider: string) =>
  read(`${oauthPathOf(provider)}/status`, (value) => {
    const status = fieldsOf(value);
    const workspaceName = textOf(status, 'workspace_name').trim();
    const isConnected = status['connected'] ?? workspaceName !== '';
    return { account: isConnected === true ? { workspaceName } : null };
  });

/** Where the user connects an account. Anything but an ordinary web page is refused. */
export async function getCloudAutomationOauthAuthorizeUrl(
  request: RequestCloud,
  provider: string,
): Promise<string> {
  const answer = fieldsOf(await request(`${oauthPathOf(provider)}/authorize`));
  const address = textOf(answer, 'authorization_url').trim();
  const url = URL.parse(address);
  if (url && /^https?:$/.test(url.protocol) && url.username + url.password === '') return url.href;
  const problem = address === '' ? 'did not return an' : url ? 'returned an unsafe' : 'returned an invalid';
  throw codedError('CLOUD_ANSWER_UNREADABLE', `Cloud ${problem} authorization URL.`);
}

/** A page of them; the first one without a cursor. */
export function listCloudAutomationProviderResources(provider: string, search: string, cursor: string) {
  const query = new URLSearchParams({
    ...(search.trim() !== '' && { q: search.trim() }),
    ...(cursor !== '' && { cursor }),
  });
  const path = `/integrations/providers/${encodeURIComponent(provider)}/resources`;
  return read(query.size === 0 ? path : `${path}?${query}`, (value) => {
    const page = fieldsOf(value);
    return { resources: requireList(page['resources'], parseResource), next: textOf(page, 'next_cursor') };
  });
}

function parseResource(resource: Fields): AutomationResource {
  const id = requireText(resource, 'id');
  return {
    id,
    name: textOf(resource, 'name').trim() || id,
    type: textOf(resource, 'type'),
    subtitle: textOf(resource, 'subtitle'),
    url: textOf(resource, 'url'),
    authorized: resource['authorized'] !== false,
    metadata: fieldsOf(resource['metadata']),
  };
}

/** The newest first. */
export const listCloudAutomationConnectionRuns = (connectionId: string) =>
  read(`${connectionPathOf(connectionId)}/runs?limit=10`, (value): readonly AutomationRun[] =>
    requireList(value, (run) => ({
      id: requireText(run, 'id'),
      status: textOf(run, 'status'),
      result_summary: textOf(run, 'result_summary'),
      started_at: textOf(run, 'started_at'),
      finished_at: textOf(run, 'finished_at'),
      error: textOf(run, 'error'),
    })),
  );

/** With the same key it is created once, however often it is asked for. Answers its id, as far as it is known. */
export async function createCloudAutomation(
  request: RequestCloud,
  projectId: string,
  automation: object,
  key: string,
): Promise<string> {
  const created = await request('/integrations/connections', {
    method: 'POST',
    headers: { 'Idempotency-Key': key },
    body: {
      project_id: projectId,
      target: { kind: 'project_root', project_id: projectId },
      direction: 'inbound',
      ...automation,
    },
  });
  return textOf(fieldsOf(created), 'id');
}

export const updateCloudAutomationConnection = (request: RequestCloud, id: string, change: object) =>
  request(connectionPathOf(id), { method: 'PATCH', body: { ...change, direction: 'inbound' } });

export const updateCloudAutomationTrigger = (request: RequestCloud, id: string, trigger: object) =>
  request(`${connectionPathOf(id)}/trigger`, { method: 'PATCH', body: trigger });

/** "refresh" runs it now. */
export const controlCloudAutomation = (
  request: RequestCloud,
  id: string,
  action: 'refresh' | 'pause' | 'resume',
) => request(`${connectionPathOf(id)}/${action}`, { method: 'POST', body: {} });

export const deleteCloudAutomationConnection = (request: RequestCloud, id: string) =>
  request(connectionPathOf(id), { method: 'DELETE' });
