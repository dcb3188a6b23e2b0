import { randomUUID } from 'node:crypto';
import type { Page } from '#runtime/port.ts';
import type { ProjectLocationGrant } from '#shared/projects/project-entry-records.ts';

/**
 * Where a page may create a project. The page sees the path of its latest grant, but names only the id; and a grant
 * that has served one creation serves nothing but the retries of that one.
 */
export interface ProjectLocationGrantStore {
  issue(sender: Page, canonicalPath: string): ProjectLocationGrant;
  /** The path of the grant. Only a creation has an operation. */
  resolve(sender: Page, grantId: unknown, operationId?: string): string;
  bindCommittedOperation(sender: Page, operationId: string): void;
  revoke(sender: Page): void;
}

interface IssuedGrant extends ProjectLocationGrant {
  readonly committedOperation?: string;
}

export function createProjectLocationGrantStore(): ProjectLocationGrantStore {
  const latest = new WeakMap<Page, IssuedGrant>();

  function issue(sender: Page, canonicalPath: string): ProjectLocationGrant {
    const grant = { grantId: randomUUID(), path: canonicalPath };
    latest.set(sender, grant);
    return grant;
  }

  function resolve(sender: Page, grantId: unknown, operationId?: string): string {
    const grant = latest.get(sender);
    if (!grant || grant.grantId !== grantId) {
      throw new Error('Choose a project location before creating the project.');
    }
    if (grant.committedOperation !== undefined && grant.committedOperation !== operationId) {
      throw new Error('Choose a new project location grant for a different creation operation.');
    }
    return grant.path;
  }

  function bindCommittedOperation(sender: Page, operationId: string): void {
    const grant = latest.get(sender);
    if (grant) latest.set(sender, { ...grant, committedOperation: operationId });
  }

  return Object.freeze({
    issue,
    resolve,
    bindCommittedOperation,
    revoke: (sender: Page) => void latest.delete(sender),
  });
}
