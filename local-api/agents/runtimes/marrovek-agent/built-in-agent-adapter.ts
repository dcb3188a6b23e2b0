/*
 * Wraps the Pi RPC adapter so that its worker runs on one of the user's model connections. The
 * returned adapter takes over the inner agent's methods and puts a borrow from the binding before
 * those that open a session, run or steer a turn, or compact; launch reads the configuration from
 * the same binding. The closure shares what was shown so far, the route selected last and a
 * read-only flag, which bootstrapSession sets when a conversation can no longer use its
 * connection.
 */
import { realpath } from 'node:fs/promises';
import type {
  AgentCapabilities,
  AgentModel,
  AgentRuntimeInspection,
} from '#shared/agents/contract/runtime.ts';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import {
  modelBindingRevision,
  type ModelConnectionConfiguration,
  type ModelConnectionPort,
} from '#shared/agents/models/model-lease.ts';
import { parseModelRoute } from '#shared/agents/models/model-route.ts';
import { fieldsOf } from '#shared/fields.ts';
import { isSameOrInsidePath } from '../../../files/path-policy.ts';
import { createPiRpcAdapter } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';
import { loadProjectInstructions } from '../../security/project-instructions.ts';
import { runtimeDescriptorFromManifest } from '../runtime-manifest.ts';
import type {
  AgentPreparedReference,
  AgentProviderSession,
  AgentRuntimeAdapter,
  AgentRuntimeAdapterOptions,
  AgentSessionChoices,
} from '../runtime-port.ts';
import { MARROVEK_AGENT_CAPABILITIES, MARROVEK_AGENT_RUNTIME_MANIFEST } from './built-in-agent-manifest.ts';
import { connectionModels, connectionProviders } from './connection-models.ts';
import { createModelBinding } from './model-binding.ts';
import { explainModelFailure } from './model-failure.ts';
import {
  OUTSIDE_READ_PROTOCOL,
  parseMarroVekAgentApprovalRequest,
  READ_ONLY_VARIABLE,
  secretOf,
} from './worker-wire.ts';

/*
 * The built-in agent is a program of ours that speaks Pi's protocol. It works with one of the user's model connections,
 * and asks before it changes anything.
 */

const SETUP_MESSAGE = 'Add or verify a model connection in Settings → Model Connections.';
const INSTRUCTIONS = ['AGENTS.md', 'CONTEXT.md'];
const descriptor = runtimeDescriptorFromManifest(MARROVEK_AGENT_RUNTIME_MANIFEST);

export function createBuiltInAgentAdapter(
  options: AgentRuntimeAdapterOptions,
  connections: ModelConnectionPort,
): AgentRuntimeAdapter {
  const binding = createModelBinding(connections);
  /** What the user has shown the agent, inside the project and elsewhere. */
  const shown: AgentPreparedReference[] = [];
  // The route borrowed last. Steering and compaction pass no model and fall back to it.
  let selected: string | null = null;
  // Goes to true in bootstrapSession and never back, so from then on borrow refuses every model.
  let isReadOnly = false;

  const agent = createPiRpcAdapter(options, {
    descriptor,
    sourceScopeId: 'default', // beside the list of conversations, and moves with it
    capabilities: MARROVEK_AGENT_CAPABILITIES,
    setupMessage: SETUP_MESSAGE,
    loadInstructions: (workspaceRoot) => loadProjectInstructions(workspaceRoot, INSTRUCTIONS),
    launch,
    readApproval: parseMarroVekAgentApprovalRequest,
    // The message of such a question is taken as the path to be read. Questions with another title
    // get null here.
    confirm: ({ title, message }) => (title === OUTSIDE_READ_PROTOCOL ? isShown(String(message)) : null),
  });

  function launch() {
    const { environment } = options.readiness;
    // A read-only worker gets the variable in place of a model configuration. This has to come
    // before the check below, which throws when the binding holds none.
    if (isReadOnly) return { environment: { ...environment, [READ_ONLY_VARIABLE]: '1' } };
    const configuration = binding.configuration();
    if (!configuration) throw connectionError('AUTHORITY_REQUIRED');
    const secret = secretOf(configuration);
    return { privateInput: JSON.stringify(configuration), sensitiveValues: secret === null ? [] : [secret] };
  }

  async function isShown(path: string): Promise<boolean> {
    // A shown file may be gone by now, and allSettled keeps its failed realpath from rejecting the
    // whole answer. A reference that is a link counts as its target, and a shown folder covers
    // what lies inside it.
    const places = await Promise.allSettled(shown.map((reference) => realpath(reference.path)));
    return places.some((place) => place.status === 'fulfilled' && isSameOrInsidePath(place.value, path));
  }

  async function inspect(): Promise<AgentRuntimeInspection> {
    const snapshot = await connections.read();
    const models = connectionModels(snapshot);
    // One usable model is enough. With none, the account is null and the setup message goes along
    // as the error.
    const isReady = models.length > 0;
    return {
      runtime: { ...descriptor, ...(options.readiness.version && { version: options.readiness.version }) },
      readiness: null,
      account: {
        account: isReady ? { type: descriptor.id, email: null, planType: null } : null,
        requiresOpenaiAuth: false,
        requiresRuntimeSetup: !isReady,
        ...(!isReady && { setupReason: 'runtime-setup-required', error: SETUP_MESSAGE }),
      },
      providers: connectionProviders(snapshot, models),
      models,
      modes: [],
      commands: [],
      capabilities: capabilitiesFor(models, snapshot.revision),
      warnings: [],
    };
  }

  /** A conversation whose connection is gone, or has become another one, can still be read. */
  async function bootstrapSession({
    kind,
    threadId,
    model,
  }: AgentSessionChoices & { readonly kind: 'create' | 'resume'; readonly threadId: string | null }) {
    const inspection = await inspect();
    // There is no earlier thread to reopen, so the inspection alone is the answer.
    if (kind === 'create' || threadId === null) return { inspection };
    const isOffered = inspection.models.some((each) => each.model === model);
    // A route that is no longer offered is not borrowed at all. A model of null also ends up on
    // the read-only path.
    if (model !== null && isOffered && (await isStillBound(model))) return { inspection };
    // Must be set before the resume, because launch looks at it. The inner agent is called
    // directly, since begin would borrow a model and now be refused.
    isReadOnly = true;
    const providerSession = await agent.resumeSession({ threadId, model: null });
    const capabilities = { ...inspection.capabilities!, readOnly: true, compaction: false } as const;
    return {
      inspection: { ...inspection, capabilities },
      providerSession: { ...providerSession, model, effort: null },
    };
  }

  async function isStillBound(model: string): Promise<boolean> {
    try {
      await binding.borrow(model);
      return true;
    } catch (error) {
      // Only a changed binding means no. Any other failure goes on to the caller, so that it does
      // not turn the conversation read-only.
      if (fieldsOf(error)['code'] === 'MODEL_BINDING_CHANGED') return false;
      throw error;
    }
  }

  // Borrows before it opens, so that a refused model leaves no new session behind. The session
  // then carries the revision of the configuration with which it was opened.
  async function begin(
    model: string | null,
    open: () => Promise<AgentProviderSession>,
  ): Promise<AgentProviderSession> {
    const configuration = await borrow(model);
    const session = await open();
    return { ...session, effort: null, modelBindingRevision: modelBindingRevision(configuration) };
  }

  async function borrow(model: string | null): Promise<ModelConnectionConfiguration> {
    if (isReadOnly) throw explainModelFailure(connectionError('CONNECTION_UNAVAILABLE_READ_ONLY'));
    const route = model ?? selected ?? '';
    const configuration = await binding.borrow(route);
    // Noted only after the borrow has succeeded, so a refused route does not become the fallback
    // of later calls.
    selected = route;
    return configuration;
  }

  async function admit(model: string | null, references: readonly AgentPreparedReference[]): Promise<void> {
    const { models } = await borrow(model);
    // The borrow above has just set the selected route, so this is the model in use even where the
    // caller passed null.
    const { modelId } = parseModelRoute(selected);
    const seesPictures = models.find(({ id }) => id === modelId)?.capabilities.images === 'supported';
    // A model missing from the configuration counts as one without pictures. One reference of type
    // image/png is then enough to refuse the whole input, while text files pass.
    if (!seesPictures && references.some(({ mime }) => mime.startsWith('image/'))) {
      throw explainModelFailure(connectionError('MODEL_IMAGE_UNSUPPORTED'));
    }
    // Reached only by admitted input. Nothing removes an entry, so isShown still finds in later
    // turns what was shown in an earlier one.
    shown.push(...references);
  }

  return {
    ...agent,
    inspect,
    bootstrapSession,
    createSession: (choices) => begin(choices.model, () => agent.createSession(choices)),
    resumeSession: (choices) => begin(choices.model, () => agent.resumeSession(choices)),
    async startTurn(input) {
      await admit(input.model, input.references);
      return agent.startTurn(input);
    },
    async steerTurn(input) {
      await admit(null, input.references);
      await agent.steerTurn?.(input);
    },
    async compactSession() {
      await borrow(null);
      await agent.compactSession?.();
    },
    // The binding is released after the agent's disposal has settled, also when that rejects.
    dispose: (reason) => agent.dispose(reason).finally(binding.dispose),
  };
}

/**
 * Adapts the fixed capabilities to the connections. A snapshot of revision 7 gives
 * "marrovek-model-connections:7", so the name changes with the snapshot. Pictures are accepted as
 * soon as one model supports them; whether the chosen one does is left to admit.
 */
function capabilitiesFor(models: readonly AgentModel[], revision: number): AgentCapabilities {
  const { referenceInputs } = MARROVEK_AGENT_CAPABILITIES;
  const { attachments } = referenceInputs;
  const accepted = models.some(({ modelCapabilities }) => modelCapabilities?.images === 'supported');
  return {
    ...MARROVEK_AGENT_CAPABILITIES,
    revision: `marrovek-model-connections:${revision}`,
    referenceInputs: {
      ...referenceInputs,
      attachments: { ...attachments, image: { ...attachments.image, accepted } },
    },
  };
}
