import { createHash } from 'node:crypto';
import { codedError } from '#shared/coded-error.ts';
import type { Environment } from '../../programs/process-invocation.ts';
import { agentFolder } from './agent-folder.ts';

type Selectors = Readonly<Record<string, string>>;

/**
 * Names the store in which an agent keeps its conversations: "default" for the usual one. Of any other it only tells that
 * it is another.
 */
export function localHistorySourceScope(namespace: string, selectors: Selectors, usual: Selectors): string {
  const [chosen, expected] = [selectors, usual].map((each) =>
    Object.entries(each).toSorted(([one], [other]) => (one < other ? -1 : 1)),
  );
  if (JSON.stringify(chosen) === JSON.stringify(expected)) return 'default';
  const digest = createHash('sha256')
    .update(JSON.stringify([namespace, chosen]))
    .digest('hex');
  return `local:${digest}`;
}

/** Of an agent that keeps everything in one folder: the one that a variable names, or else this one of the user's. */
export function folderSource(namespace: string, variables: readonly string[], usual: string) {
  return (environment: Environment): string =>
    localHistorySourceScope(
      namespace,
      { root: agentFolder(environment, variables, usual) },
      { root: agentFolder({}, [], usual) },
    );
}

/** Elsewhere, an agent would say that it does not know the conversation. `stored` is undefined where nobody has noted it. */
export function assertHistorySourceScope(actual: string, stored: string | undefined): void {
  if (stored === undefined || stored === actual) return;
  throw codedError(
    'SOURCE_CHANGED',
    'The Agent history source changed. Restore the original profile or refresh History.',
  );
}
