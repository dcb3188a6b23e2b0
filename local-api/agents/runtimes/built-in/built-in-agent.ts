/*
 * Wraps the adapter for Pi's protocol so that the agent works with a borrowed model connection.
 * Opening picks a model, borrows its connection and only then starts the program, which gets the
 * configuration as private input. Each later turn, steering or compaction borrows again first, so
 * a connection that may no longer be used stops it before the agent hears of it. References pass
 * through the same gate and are remembered, and they decide which files outside the project may be
 * read. A stored conversation whose model or connection is gone is opened for reading, without a
 * key.
 */
import { realpath } from 'node:fs/promises';
import { codedError, codeOf } from '#shared/coded-error.ts';
import { dirname } from 'node:path';
import type { AgentModel, AgentOffer } from '#shared/agents/contract/runtime.ts';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import { findObstacle, type ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import {
  BUILT_IN_AGENT,
  modelBindingRevision,
  type ModelConnectionConfiguration,
} from '#shared/agents/models/model-lease.ts';
import { parseModelRoute } from '#shared/agents/models/model-route.ts';
import { offeredModels } from '#shared/agents/models/offered-models.ts';
import { isSameOrInsidePath } from '../../../files/path-policy.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { createPiRpcAdapter, PI_CAPABILITIES } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';
import { loadProjectInstructions } from '../../security/project-instructions.ts';
import {
  setupRequired,
  type AgentAdapter,
  type AgentAdapterOptions,
  type AgentPreparedReference,
} from '../agent-adapter.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { localHistorySourceScope } from '../history-source.ts';
import { createModelBinding } from './model-binding.ts';
import { explainModelFailure } from './model-failure.ts';
import {
  OUTSIDE_READ_PROTOCOL,
  OUTSIDE_REASON,
  parseMarroVekAgentApprovalRequest,
  READ_ONLY_VARIABLE,
  secretOf,
} from './worker-wire.ts';

/*
 * The agent for everybody who has a model and no agent: a program of ours that speaks Pi's protocol. It works with one of
 * the user's model connections, and asks before it changes anything.
 */

export const BUILT_IN_AGENT_RUNTIME: AgentRuntime = {
  id: BUILT_IN_AGENT,
  displayName: 'Built-in Agent',
  // The root is the folder above the sessions: for /data/sessions it is /data. The worker's
  // environment sets this variable, so the history is found where the program writes it.
  historySource({ PI_CODING_AGENT_SESSION_DIR: sessions = '' }) {
    return localHistorySourceScope(
      BUILT_IN_AGENT,
      { root: dirname(sessions), sessions },
      { root: '', sessions: '' },
    );
  },
  createAdapter: createBuiltInAgentAdapter,
};

const SETUP_MESSAGE = 'Add or verify a model connection in Settings → Model Connections.';
/** Its instructions and some files take that much, and the model forgets what does not fit. */
const ENOUGH_CONTEXT = 16_384;
const INSTRUCTIONS = ['AGENTS.md', 'CONTEXT.md'];

function createBuiltInAgentAdapter(options: AgentAdapterOptions): AgentAdapter {
  const { modelConnections } = options;
  const binding = createModelBinding(modelConnections);
  /** What the user has shown the agent, inside the project and elsewhere. */
  const shown: AgentPreparedReference[] = [];
  let offer: AgentOffer | undefined;
  // The route that was last borrowed with success. Steering and compacting name no model and use
  // this one.
  let selected = '';
  // Once set it stays so for the life of the adapter: launching then leaves out the key, and
  // borrowing fails.
  let isReadOnly = false;

  // Passes each event on unchanged, and adds a warning to the same turn when an activity's output
  // holds the reason for a refused read outside the project.
  function onEvent(event: AgentEvent): void {
    options.onEvent(event);
    const isOutside =
      event.type === 'activity.updated' && event.payload.output?.includes(OUTSIDE_REASON) === true;
    if (!isOutside) return;
    const tell = eventsOfTurn(event.turnId ?? null);
    options.onEvent(tell('notice', { kind: 'warning', problem: 'outside', message: '' }));
  }

  const agent = createPiRpcAdapter(
    BUILT_IN_AGENT_RUNTIME,
    { ...options, onEvent },
    {
      // Asked for through a function, because there is no offer until the conversation is opened,
      // and opening may still replace it.
      getOffer: () => offer,
      setupMessage: SETUP_MESSAGE,
      loadInstructions: (workspaceRoot) => loadProjectInstructions(workspaceRoot, INSTRUCTIONS),
      launch,
      readApproval: parseMarroVekAgentApprovalRequest,
      // Only the question about reading outside the project is decided here. Others get null,
      // which is no decision.
      confirm: ({ title, message }) => (title === OUTSIDE_READ_PROTOCOL ? isShown(String(message)) : null),
    },
  );

  // Needs a lease unless the conversation is read-only, so opening must borrow before it starts
  // the agent. The secret is also named as a sensitive value, besides being part of the private
  // input.
  function launch() {
    if (isReadOnly) return { environment: { [READ_ONLY_VARIABLE]: '1' } };
    const configuration = binding.configuration();
    if (!configuration) throw connectionError('AUTHORITY_REQUIRED');
    const secret = secretOf(configuration);
    return { privateInput: JSON.stringify(configuration), sensitiveValues: secret === null ? [] : [secret] };
  }

  // Resolves links in the shown paths anew for each question, and passes over those that no longer
  // exist. A shown folder covers what is in it: with /a/docs shown, /a/docs/x.txt may be read.
  async function isShown(path: string): Promise<boolean> {
    const places = await Promise.allSettled(shown.map((reference) => realpath(reference.path)));
    return places.some((place) => place.status === 'fulfilled' && isSameOrInsidePath(place.value, path));
  }

  /** A conversation whose connection is gone, or has become another one, can still be read. */
  const open: AgentAdapter['open'] = async (storedId, { model }) => {
    const known = await modelConnections.read();
    offer = offerOf(known);
    const { models, capabilities } = offer;
    const isMeant = (each: AgentModel) => each.model === model;
    // The default steps in only for a new conversation. A stored one whose model is gone must not
    // move to another model unnoticed, so it goes on to be read-only.
    const chosen = models.find(isMeant) ?? models.find(({ isDefault }) => isDefault && storedId === null);
    if (!chosen && storedId === null) throw isUnverified(known) ? unverified() : setupRequired(SETUP_MESSAGE);
    const configuration = chosen && (await borrow(chosen.model).catch(ignoreOtherConnection));
    if (configuration) {
      const opened = await agent.open(storedId, { model: selected });
      tellOfContext(configuration);
      return { ...opened, modelBindingRevision: modelBindingRevision(configuration) };
    }
    // Must be set before the agent is opened, since launching looks at it.
    isReadOnly = true;
    offer = { ...offer, capabilities: { ...capabilities, readOnly: true, compaction: false } };
    return agent.open(storedId, { model: null });
  };

  // A window of 8,192 gives a warning with that number, one of 16,384 gives none, and neither does
  // an unknown one.
  function tellOfContext({ models, selectedModelId }: ModelConnectionConfiguration): void {
    const { contextWindow = null } = models.find(({ id }) => id === selectedModelId) ?? {};
    if (contextWindow === null || contextWindow >= ENOUGH_CONTEXT) return;
    const notice = { kind: 'warning', problem: 'context', message: String(contextWindow) } as const;
    options.onEvent({ type: 'notice', payload: notice });
  }

  // The new route is kept only after the binding has accepted it, so a refused model leaves the
  // earlier choice in place.
  async function borrow(model: string | null): Promise<ModelConnectionConfiguration> {
    if (isReadOnly) throw explainModelFailure(connectionError('CONNECTION_UNAVAILABLE_READ_ONLY'));
    const route = model ?? selected;
    const configuration = await binding.borrow(route);
    selected = route;
    return configuration;
  }

  // The references count as shown only when the model and the pictures have passed. A message that
  // is turned away opens no files to the agent.
  async function admit(model: string | null, references: readonly AgentPreparedReference[]): Promise<void> {
    const { models } = await borrow(model);
    const { modelId } = parseModelRoute(selected);
    const seesPictures = models.find(({ id }) => id === modelId)?.capabilities.images === 'supported';
    if (!seesPictures && references.some(({ mime }) => mime.startsWith('image/'))) {
      throw explainModelFailure(connectionError('MODEL_IMAGE_UNSUPPORTED'));
    }
    shown.push(...references);
  }

  return {
    ...agent,
    open,
    async startTurn(input) {
      // Comes before the turn, so that the agent's first question about a shown file already finds
      // it.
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
    // The lease goes back after the program has ended, and also when ending it fails.
    dispose: () => agent.dispose().finally(binding.dispose),
  };
}

/**
 * Pictures are offered as soon as one usable model sees them; whether the chosen one does is
 * checked with each message. If none does, the limit of 0 bytes rules them out from the start.
 */
function offerOf(known: ModelConnectionSnapshot): AgentOffer {
  const seesPictures = known.connections.some((connection) =>
    connection.models.some(
      (model) => findObstacle(connection, model) === null && model.capabilities.images === 'supported',
    ),
  );
  return {
    models: offeredModels(known),
    modes: [],
    commands: [],
    capabilities: { ...PI_CAPABILITIES, ...(!seesPictures && { maxPictureBytes: 0 }) },
  };
}

/**
 * Turns a changed connection into undefined, which leads to reading only. Other failures go on to
 * the caller.
 */
function ignoreOtherConnection(error: unknown): undefined {
  if (codeOf(error) !== 'MODEL_BINDING_CHANGED') throw error;
}

/** There are models, and the user only has to try one. */
function isUnverified({ connections }: ModelConnectionSnapshot): boolean {
  return connections.some((connection) =>
    connection.models.some((model) => findObstacle(connection, model) === 'MODEL_VERIFICATION_REQUIRED'),
  );
}

const unverified = () => codedError('MODEL_VERIFICATION_REQUIRED', 'No model has been verified yet.');
