import type {
  AgentSessionRuntime,
  CreateAgentSessionRuntimeFactory,
  ModelRuntime,
  SessionManager,
} from '@earendil-works/pi-coding-agent';
import { sdk } from './agent-sdk.ts';
import { createSecretFilter } from './secret-filter.ts';
import { createMarroVekPolicyExtension } from './tool-policy.ts';
import { prepareTools } from './tools.ts';

interface SessionOptions {
  readonly workspaceRoot: string;
  /** Where the SDK keeps what is its own. */
  readonly agentDir: string;
  readonly sessionDir: string;
  /** The conversation that goes on. */
  readonly sessionId: string | undefined;
  readonly modelRuntime: ModelRuntime;
  /** The key of the model's server. It must not get into the conversation. */
  readonly secret: string | null;
  /** Null where nothing can be asked. */
  readonly model: { readonly provider: string; readonly id: string } | null;
}

const SYSTEM_PROMPT = `You are Built-in Agent, the coding agent of MarroVek.
Your kernel is the Pi SDK; towards the user you are Built-in Agent.
Stay within your assigned project. Go beyond it only for what the user has referred you to.
Use tools carefully, keep changes to what was asked, and explain plainly what you have done.`;

/**
 * The SDK takes nothing by itself from the project, where anybody may have put it: no settings, extensions, skills,
 * prompts or instructions.
 */
export async function openAgentSession(options: SessionOptions): Promise<AgentSessionRuntime> {
  const { workspaceRoot, agentDir, modelRuntime, model, secret } = options;
  const policy = createMarroVekPolicyExtension(workspaceRoot);
  const tools = prepareTools(workspaceRoot);

  const createRuntime: CreateAgentSessionRuntimeFactory = async ({ sessionManager, sessionStartEvent }) => {
    const services = await sdk.createAgentSessionServices({
      cwd: workspaceRoot,
      agentDir,
      modelRuntime,
      settingsManager: sdk.SettingsManager.inMemory(
        {
          compaction: { modelOverrides: fitCompaction(modelRuntime.getModels(model?.provider)) },
          httpIdleTimeoutMs: 0, // the way to the server has its own limits
        },
        { projectTrusted: false },
      ),
      resourceLoaderOptions: {
        noExtensions: true,
        noSkills: true,
        noPromptTemplates: true,
        noThemes: true,
        noContextFiles: true,
        systemPromptOverride: () => SYSTEM_PROMPT,
        appendSystemPromptOverride: () => [],
        extensionFactories: [policy, ...(secret === null ? [] : [createSecretFilter(secret)])],
      },
    });
    const known = model && modelRuntime.getModel(model.provider, model.id);
    const created = await sdk.createAgentSessionFromServices({
      services,
      sessionManager,
      ...(sessionStartEvent && { sessionStartEvent }),
      ...(known && { model: known }),
      ...tools,
    });
    return { ...created, services, diagnostics: services.diagnostics };
  };
  return sdk.createAgentSessionRuntime(createRuntime, {
    cwd: workspaceRoot,
    agentDir,
    sessionManager: resolveMarroVekSession(options),
  });
}

const MOST_RESERVED = 16_384;
const MOST_KEPT = 20_000;

/** By itself the SDK would keep more of a conversation than small models can take, and so never shorten it. */
function fitCompaction(models: ReturnType<ModelRuntime['getModels']>) {
  return Object.fromEntries(
    models.map(({ provider, id, contextWindow }) => [
      `${provider}/${id}`,
      {
        reserveTokens: Math.min(MOST_RESERVED, Math.floor(contextWindow / 4)),
        keepRecentTokens: Math.min(MOST_KEPT, Math.floor(contextWindow / 4)),
      },
    ]),
  );
}

function resolveMarroVekSession({ workspaceRoot, sessionDir, sessionId }: SessionOptions): SessionManager {
  if (sessionId === undefined) return sdk.SessionManager.create(workspaceRoot, sessionDir);
  const file = sdk.SessionManager.findById(workspaceRoot, sessionId, sessionDir);
  if (file === undefined) throw new Error(`Built-in Agent session not found: ${sessionId}`);
  return sdk.SessionManager.open(file, sessionDir, workspaceRoot);
}
