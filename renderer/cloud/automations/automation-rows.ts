/*
 * Answers which automations a project has, as rows ready for display. The question asks for the
 * project's connectors and scopes, then joins them by target, because a connector may lack a
 * folder of its own that its scope can supply. Connectors that are outbound, have a blank provider
 * or belong to another access family are left out.
 */
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { normalizeCloudAccessPath, resolveCloudAccessFamily } from '../access/access-model.ts';
import type { CloudQuestion } from '../answers/cloud-answers.ts';
import { listCloudConnectors, listCloudScopes, pathOf } from '../answers/cloud-questions.ts';
import { isSameTarget, textOf, type CloudConnector, type CloudScope } from '../answers/cloud-records.ts';

/** An automation that exists. */
export interface AutomationRow {
  readonly id: string;
  readonly provider: string;
  /** Empty where it has none. */
  readonly name: string;
  /**
   * Reads "active" where the connector gives no status.
   */
  readonly status: string;
  /** The folder of the project that receives the data; empty for the project itself. */
  readonly path: string;
  readonly lastRun: string;
  readonly error: string;
  readonly config: Fields;
  readonly trigger: Fields;
}

export function listCloudAutomations(projectId: string): CloudQuestion<readonly AutomationRow[]> {
  return {
    path: `${pathOf(projectId)}/connectors#automations`,
    async ask(request) {
      const questions = [listCloudConnectors(projectId), listCloudScopes(projectId)] as const;
      // Both are asked at the same time, and the failure of either fails the whole question, so
      // rows are never built from one half.
      const [connectors, scopes] = await Promise.all([questions[0].ask(request), questions[1].ask(request)]);
      return buildAutomationRows(connectors, scopes);
    },
  };
}

function buildAutomationRows(
  connectors: readonly CloudConnector[],
  scopes: readonly CloudScope[],
): readonly AutomationRow[] {
  return connectors
    .filter(
      ({ provider, fields }) =>
        provider.trim() !== '' &&
        resolveCloudAccessFamily(provider) === 'custom' && // all others are ways into the project
        fields['direction'] !== 'outbound',
    )
    .map(({ id, provider, status, target, config, fields }) => {
      const scope = scopes.find((one) => isSameTarget(one.target, target));
      // Only an undefined target_path falls back to the scope. An empty one counts as given and
      // means the project itself. With neither a target_path nor a matching scope the path is
      // built from an empty text.
      const folder = fields['target_path'] === undefined ? scope?.path : textOf(fields, 'target_path');
      return {
        id,
        provider,
        name: textOf(fields, 'name').trim(),
        status: status || 'active',
        path: normalizeCloudAccessPath(folder ?? ''),
        lastRun: textOf(fields, 'last_run_at'),
        error: textOf(fields, 'error_message'),
        config,
        trigger: fieldsOf(fields['trigger']),
      };
    });
}
