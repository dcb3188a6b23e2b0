import type { AgentModelCalls } from '#local-api/agents/conversation/agent-host-calls.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ModelLease } from '#shared/agents/models/model-lease.ts';
import { parseModelRoute } from '#shared/agents/models/model-route.ts';
import type { ModelConnectionService } from '../models/connection-service.ts';

interface ModelAccessOptions {
  readonly models: ModelConnectionService;
  /** The model that the conversation is to have if it can; null leaves the choice to the agent. */
  readonly route: string | null;
  /** That of a stored conversation, null when it has none; undefined for a new one. */
  readonly bindingRevision: string | null | undefined;
  /** Ends the process: the user has changed the connection that it works with. */
  readonly endProcess: () => Promise<unknown>;
}

/** What the process of one conversation may do with the user's models: it gets the key of one connection, no other. */
export function createModelAccess({ models, route, bindingRevision, endProcess }: ModelAccessOptions) {
  const scope = crypto.randomUUID();
  const preferred = route === null ? null : parseModelRoute(route).connectionId;
  let connectionId: string | null = null;
  let hasEnded = false;

  async function acquireModel(wanted: string): Promise<ModelLease> {
    const asked = parseModelRoute(wanted).connectionId;
    connectionId ??= asked;
    if (asked !== connectionId) {
      throw codedError('HOST_AUTHORITY', 'The session cannot acquire another model connection.');
    }
    const lease = await models.acquire({
      route: wanted,
      scope,
      expectedBindingRevision: bindingRevision,
      onRevoke: endProcess,
    });
    if (!hasEnded) return lease;
    models.releaseScope(scope);
    throw codedError('HOST_AUTHORITY', 'The execution closed while acquiring its model lease.');
  }

  const calls: { readonly [Name in keyof AgentModelCalls]: (...args: AgentModelCalls[Name]) => unknown } = {
    readModels: () => models.catalog(preferred),
    acquireModel,
    validateModel: (leaseId, validated) => models.validate(leaseId, scope, validated),
    releaseModel: (leaseId) => models.release(leaseId, scope),
  };
  return Object.freeze({
    calls,
    /** The process is gone. */
    end() {
      hasEnded = true;
      models.releaseScope(scope);
    },
  });
}
