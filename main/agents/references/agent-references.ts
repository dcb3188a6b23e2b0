/*
 * Turns the references of a prompt into paths that an agent may read. Files and folders of the
 * project go through authorizeWorkspaceReferences and keep their place; other files become copies
 * in the attachment store. A page first stages, resolves or picks drafts; prepare then authorizes
 * them afresh for a turn and claims the copies for its conversation. After that the caller has to
 * end the claim: finish once the agent has read them, release if it has not taken them.
 */
import path from 'node:path';
import type { AgentPreparedReference } from '#local-api/agents/runtimes/agent-adapter.ts';
import type { DesktopRuntime, RequestEvent } from '#runtime/port.ts';
import { agentReferenceMentionText } from '#shared/agents/contract/reference-identity.ts';
import { referenceRefused } from '#shared/agents/contract/reference-input.ts';
import type {
  AgentDraftReference,
  AgentPromptReferenceMention,
  AttachmentSource,
} from '#shared/agents/contract/references.ts';
import type { AgentCommandRequest, AgentRequestOf } from '#shared/agents/contract/requests.ts';
import { createWorkspaceResourceResolver } from '../../files/transfer/workspace-resource-resolver.ts';
import type { Projects } from '../../projects/projects.ts';
import type { ProjectOperation } from '../../projects/sessions/project-operation-registry.ts';
import type { Windows } from '../../windows/windows.ts';
import { createAttachmentStore } from './attachment-store.ts';
import {
  authorizeWorkspaceReferences,
  createReferenceBudget,
  spend,
  type AuthorizedReference,
} from './workspace-references.ts';

interface AgentReferencesSetup {
  readonly runtime: DesktopRuntime;
  readonly userDataPath: string;
  readonly windows: Pick<Windows, 'getDialogOwnerWindow'>;
  readonly projects: Pick<Projects, 'sessions' | 'authorizeWorkspaceRoot'>;
}

/** A prompt's files, ready for its agent. */
interface PreparedReferences {
  readonly preparedReferences: readonly AgentPreparedReference[];
  /** The agent has not taken them. */
  release(): void;
}

export type AgentReferences = ReturnType<typeof startAgentReferences>;

/** What prompts point at. Pages name files and folders; where these lie is found, and allowed, here, for each turn anew. */
export function startAgentReferences({ runtime, userDataPath, windows, projects }: AgentReferencesSetup) {
  const { sessions, authorizeWorkspaceRoot } = projects;
  const store = createAttachmentStore(path.join(userDataPath, 'agent-runtime/attachments'));
  const resolveResource = createWorkspaceResourceResolver({
    getWindowFolders: sessions.folders,
    authorizeWorkspaceRoot,
  });
  sessions.join({ name: 'agent-reference', closed: store.closeProject });
  runtime.on('quitting', store.close);

  const resolverOf = (event: RequestEvent, rootPath: string) => (resource: string) =>
    resolveResource(event, resource, { legacyRoot: rootPath });

  async function prepare(
    request: AgentCommandRequest<'start' | 'steer'>,
    { context: { ownerId, rootPath } }: ProjectOperation,
    event: RequestEvent,
  ): Promise<PreparedReferences> {
    const { references = [], promptMentions = [], referenceEpoch: epoch = '', sessionId } = request;
    // One budget covers both sorts: the entries get it during authorization, the copies are
    // charged to it below by size. Entries come first, as a refusal there leaves no claim to undo.
    const budget = createReferenceBudget();
    const entries = await authorizeWorkspaceReferences(
      references.filter((reference) => reference.kind === 'workspace-entry'),
      rootPath,
      resolverOf(event, rootPath),
      budget,
    );
    const attached = references.filter((reference) => reference.kind === 'staged-attachment');
    const attachments = await store.claim({ ownerId, rootPath, epoch }, attached, sessionId);
    // Names the paths of this request, so that copies claimed for an earlier turn of the same
    // conversation stay claimed.
    const release = () =>
      store.release(
        sessionId,
        attachments.map((attachment) => attachment.path),
      );
    // From here on the copies are claimed, so a refusal for size or mentions has to give them back
    // to the draft before it goes on to the caller.
    try {
      for (const { draft } of attachments) spend(budget, draft.size);
      const authorized: readonly AuthorizedReference[] = [...entries, ...attachments];
      assertMentions(request.kind === 'start' ? request.prompt : request.message, promptMentions, authorized);
      return { preparedReferences: authorized.map(prepareReference), release };
    } catch (error) {
      release();
      throw error;
    }
  }

  /** Of a file of the project the agent gets no copy: it would change that, and nobody would ever see it. */
  async function findOwn(
    source: AttachmentSource,
    rootPath: string,
    event: RequestEvent,
  ): Promise<AgentDraftReference | undefined> {
    // A source of bytes has no place in the project and is copied.
    if (!('path' in source)) return undefined;
    // A refusal here is no error: it becomes an empty list, and stage copies the file instead.
    const found = await authorizeWorkspaceReferences(
      [source.path],
      rootPath,
      resolverOf(event, rootPath),
    ).catch(() => []);
    return found[0]?.draft;
  }

  return Object.freeze({
    async stage(
      { epoch, sources }: AgentRequestOf<'agent:reference-stage'>,
      { context: { ownerId, rootPath } }: ProjectOperation,
      event: RequestEvent,
    ): Promise<readonly AgentDraftReference[]> {
      // The answer keeps the order of the sources. With a project file, an outside one and another
      // project file, own is [a, undefined, c] and staged is [b]; filling the gap from the
      // iterator gives [a, b, c].
      const own = await Promise.all(sources.map((source) => findOwn(source, rootPath, event)));
      const others = sources.filter((_, index) => !own[index]);
      const staged = others.length > 0 ? await store.stage({ ownerId, rootPath, epoch }, others) : [];
      const rest = staged.values();
      return own.flatMap((found) => found ?? rest.next().value ?? []);
    },
    async revoke({ tokens }: AgentRequestOf<'agent:reference-revoke'>, { context }: ProjectOperation) {
      store.revoke(context, tokens);
    },
    async resolve(
      { paths }: AgentRequestOf<'agent:reference-resolve-workspace'>,
      { context: { rootPath } }: ProjectOperation,
      event: RequestEvent,
    ): Promise<readonly AgentDraftReference[]> {
      const found = await authorizeWorkspaceReferences(paths, rootPath, resolverOf(event, rootPath));
      return found.map(({ draft }) => draft);
    },
    async pick(
      { entryType }: AgentRequestOf<'agent:reference-pick-workspace'>,
      { context: { rootPath }, signal }: ProjectOperation,
      event: RequestEvent,
    ): Promise<readonly AgentDraftReference[]> {
      const kind = entryType === 'file' ? 'file' : 'folder';
      // The dialog may lie forgotten behind the window, which could otherwise not be closed.
      const closing = new Promise<readonly string[]>((resolve) =>
        signal.addEventListener('abort', () => resolve([]), { once: true }),
      );
      // An abort of the operation ends the wait with an empty choice, even while the dialog is
      // still open. What was chosen is authorized like a named path, since the dialog starts in
      // the project but can leave it.
      const chosen = await Promise.race([
        runtime.dialogs.pick(
          { kind, several: true, startIn: rootPath },
          windows.getDialogOwnerWindow(event.page),
        ),
        closing,
      ]);
      const found = await authorizeWorkspaceReferences(chosen, rootPath, resolverOf(event, rootPath));
      return found.map(({ draft }) => draft);
    },
    prepare,
    /** The agent has read these, or nobody will. */
    finish: store.finish,
    /** The agent has refused these, or the process of the conversation has gone. */
    release: store.release,
  });
}

/** What the user reads in a prompt is what the agent gets. */
function assertMentions(
  prompt: string,
  mentions: readonly AgentPromptReferenceMention[],
  authorized: readonly AuthorizedReference[],
): void {
  // End of the previous mention: they have to come in ascending order and may touch but not
  // overlap. After one from 5 to 12, a start of 12 passes and 11 is refused.
  let last = 0;
  for (const { referenceId, start, end } of mentions) {
    const reference = authorized.find(({ draft }) => draft.id === referenceId)?.draft;
    // The marked stretch has to equal the mention text of the authorized reference, so neither an
    // unknown id nor an edited name gets through.
    const isSame = reference && prompt.slice(start, end) === agentReferenceMentionText(reference);
    if (!isSame || start < last) throw referenceRefused('reference-gone');
    last = end;
  }
}

/**
 * Copies named fields only, so the token of an attachment stays out of what the agent gets.
 * workspaceName is added only where there is one, so the key is absent instead of undefined.
 */
function prepareReference({ draft, path: location }: AuthorizedReference): AgentPreparedReference {
  const { id, kind, displayName, mime = '', size = 0 } = draft;
  const common = { id, kind, displayName, path: location, mime, size };
  if (draft.kind === 'staged-attachment') return { ...common, entryType: 'file' };
  const { entryType, relativePath, workspaceName } = draft;
  return { ...common, entryType, relativePath, ...(workspaceName !== undefined && { workspaceName }) };
}
