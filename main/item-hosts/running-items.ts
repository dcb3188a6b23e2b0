import { codedError } from '#shared/coded-error.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import type { ItemExecutionTarget } from '#shared/item-hosts/item-execution.ts';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import type { ItemHosts } from './item-hosts.ts';
import type { Execution } from './item-lifecycle-supervisor.ts';
import { createUtilityHost, type UtilityHost, type UtilityHostOptions } from './utility-host.ts';

/** What runs in a process of its own for a tab: a terminal, or a conversation with an agent. */
export interface RunningItem<Session> {
  readonly execution: Execution;
  readonly host: UtilityHost;
  readonly session: Session;
}

interface Item<Session> {
  readonly ownerId: number;
  readonly rootPath: string;
  readonly execution: Execution;
  host: UtilityHost | null;
  /** Null until it has begun. */
  session: Session | null;
}

export interface RunningItemsOptions<Answer, Session> extends Pick<
  UtilityHostOptions,
  'runtime' | 'module' | 'initialize'
> {
  readonly kind: ItemExecutionTarget['kind'];
  readonly hosts: Pick<ItemHosts, 'budget' | 'lifecycle' | 'startInTurn'>;
  readonly sessionOf: (answer: Answer) => Session;
  readonly onFailure: (ownerId: number, failure: SessionRuntimeFailure) => void;
}

interface ItemLife<Answer> extends Pick<UtilityHostOptions, 'handle'> {
  /** The first that the process is asked. */
  readonly begin: (host: UtilityHost) => Promise<Answer>;
  readonly onExit?: () => void;
  /** Nothing of it is left. */
  readonly release: () => void;
}

/** Starts and ends all of a kind, and knows to whom they belong. */
export function createRunningItems<Answer, Session extends { readonly instanceId: string }>(
  options: RunningItemsOptions<Answer, Session>,
) {
  const { runtime, module, initialize, kind, hosts, sessionOf, onFailure } = options;
  const { lifecycle } = hosts;
  const items = new Map<string, Item<Session>>();

  /** `id` is how pages call it. */
  async function start(
    { id, ...target }: { readonly id: string; readonly itemId: string; readonly creationId: string },
    { context, assertCurrent }: ProjectOperation,
    { begin, handle, onExit, release: onRelease }: ItemLife<Answer>,
  ): Promise<Answer> {
    const { ownerId, projectId, generation, rootPath } = context;
    // A page that was loaded while this began has it ended, and begins again.
    const before = items.get(id)?.execution;
    if (before?.summary.desiredLifecycle === 'terminated') {
      await lifecycle.close(before);
      assertCurrent();
    }
    // Two windows may ask for it at the same time.
    if (items.has(id)) throw codedError('SESSION_DUPLICATE', 'This is already starting or running.');
    const projectContext = { projectId, generation, rootPath };
    const execution = lifecycle.reserve({ ownerId, projectContext, kind, ...target });
    const item: Item<Session> = { ownerId, rootPath, execution, host: null, session: null };
    const release = () => {
      if (items.get(id) === item) items.delete(id);
      onRelease();
    };
    items.set(id, item);
    lifecycle.attach(execution, { release });
    try {
      const host = await hosts.startInTurn(async () => {
        lifecycle.assertActive(execution);
        const started = createUtilityHost({
          runtime,
          module,
          initialize,
          identity: { key: execution.summary.executionId, ownerId, projectId, kind },
          budget: hosts.budget,
          ...(handle && { handle }),
          onEvent: ({ code, message }) => tellFailure(id, item, code, message),
          onExit() {
            lifecycle.observeExit(execution);
            onExit?.();
          },
        });
        item.host = started;
        lifecycle.attach(execution, { host: started, release });
        await started.ready;
        return started;
      });
      const answer = await begin(host);
      assertCurrent();
      lifecycle.markLive(execution);
      item.session = sessionOf(answer);
      return answer;
    } catch (error) {
      const isWanted = execution.summary.desiredLifecycle === 'active';
      await lifecycle.close(execution).catch(() => {}); // what has not ended stays listed, and can be ended from there
      if (!isWanted) lifecycle.assertActive(execution); // its own last words tell nobody anything
      throw error;
    }
  }

  function tellFailure(id: string, { ownerId, session }: Item<Session>, code: string, message: string): void {
    onFailure(ownerId, { kind, id, instanceId: session?.instanceId ?? null, code, message });
  }

  /** Fails unless it belongs to this window and project, and is in this life where one is named. */
  function require(
    ownerId: number,
    rootPath: string,
    { id, instanceId }: { readonly id?: unknown; readonly instanceId?: unknown },
  ): RunningItem<Session> {
    const item = items.get(String(id));
    const isOwned = item?.ownerId === ownerId && item.rootPath === rootPath;
    const isSame = instanceId === undefined || item?.session?.instanceId === instanceId;
    if (!isOwned || !isSame || !item.host || !item.session) {
      throw codedError('SESSION_STALE', 'This instance is no longer owned by this project.');
    }
    return item as RunningItem<Session>;
  }

  async function closeMatching(matches: (item: Item<Session>) => boolean): Promise<void> {
    const closing = [...items.values()].filter(matches).map(({ execution }) => lifecycle.close(execution));
    const outcomes = await Promise.allSettled(closing);
    const reasons = outcomes.flatMap((outcome) =>
      outcome.status === 'rejected' ? [outcome.reason as unknown] : [],
    );
    if (reasons.length > 0) throw new AggregateError(reasons, 'Session process cleanup is incomplete.');
  }

  return Object.freeze({
    start,
    find: (id: string) => items.get(id) ?? null,
    require,
    /** Completes when nothing of it runs any more. */
    close: ({ execution }: Pick<RunningItem<Session>, 'execution'>) => lifecycle.close(execution),
    /** The same, and its page is told why. */
    async abort(id: string, code: string, message: string): Promise<void> {
      const item = items.get(id);
      if (!item) return;
      tellFailure(id, item, code, message);
      await lifecycle.close(item.execution);
    },
    closeProject: (ownerId: number, rootPath: string) =>
      closeMatching((item) => item.ownerId === ownerId && item.rootPath === rootPath),
    closeAll: () => closeMatching(() => true),
    count: () => items.size,
  });
}
