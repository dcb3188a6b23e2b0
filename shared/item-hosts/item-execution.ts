import type { ProjectSessionContext } from '../projects/project-session-contract.ts';
import { codedError } from '../coded-error.ts';

/** What a tab of the workbench runs, and which attempt to run it this is. The page draws both ids. */
export interface ItemExecutionTarget {
  readonly kind: 'agent' | 'terminal';
  readonly itemId: string;
  readonly creationId: string;
}

export interface ItemExecutionRequest extends ItemExecutionTarget {
  readonly projectContext: ProjectSessionContext;
  /** Names one wish to end it: asked again under the same name, nothing happens twice. */
  readonly operationId: string;
}

/** How things stand with one execution; a later summary has a higher revision. */
export interface ItemExecutionSummary extends ItemExecutionTarget {
  readonly executionId: string;
  readonly projectContext: ProjectSessionContext;
  readonly desiredLifecycle: 'active' | 'terminated';
  readonly observedLifecycle: 'starting' | 'live' | 'stopping' | 'exited';
  /** Whether all that it had started is gone: "unconfirmed" can be tried again. */
  readonly cleanup: 'pending' | 'running' | 'confirmed' | 'unconfirmed';
  /** The operation that ended it. */
  readonly operationId: string | null;
  readonly revision: number;
  /** Why the clean-up is unconfirmed. */
  readonly errorCode: string | null;
}

/**
 * What became of a tab that was closed: the main process sees to the rest of what was handed off.
 */
export type ItemCloseResult =
  | { readonly kind: 'released' }
  | { readonly kind: 'handed-off'; readonly receipt: ItemExecutionSummary };

const ID = /^[\w-]{1,128}$/;

export function parseItemExecutionTarget(
  value: unknown,
): ItemExecutionTarget & Pick<ItemExecutionRequest, 'operationId'> {
  const given = (value ?? {}) as Partial<Record<keyof ItemExecutionRequest, unknown>>;
  const { kind } = given;
  if (kind !== 'agent' && kind !== 'terminal') throw codedError('HOST_PAYLOAD', 'Invalid execution kind.');
  const id = (name: 'itemId' | 'creationId' | 'operationId'): string => {
    const text = given[name];
    if (typeof text === 'string' && ID.test(text)) return text;
    throw codedError('HOST_PAYLOAD', `Invalid ${name}.`);
  };
  return { kind, itemId: id('itemId'), creationId: id('creationId'), operationId: id('operationId') };
}
