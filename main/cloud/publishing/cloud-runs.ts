import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { withCloudGitLease } from '#local-api/git/cloud/cloud-git-lease.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '#local-api/git/repository-identity.ts';
import { normalizeCloudApiBaseUrl } from '#shared/cloud/cloud-address.ts';
import type { CloudFolderRequest } from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type { CloudAuthService } from '../account/cloud-auth-service.ts';

export interface RepositoryContext {
  readonly rootPath: string;
  readonly repository: GitRepository;
  /** Another one when the repository has been replaced by another at the same place. */
  readonly fingerprint: string;
}

/** One operation at a time ties a repository to the cloud or unties it, in whatever window or process. */
export interface CloudRuns {
  /** The signal tells that the application quits, or that the account has signed out. */
  run<Result>(
    context: RepositoryContext,
    request: CloudFolderRequest,
    operation: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result>;
  /** Tells requests that the application quits: the record says how to go on. */
  getQuitting(): AbortSignal;
  /** Completes when nothing runs any more. */
  quit(): Promise<void>;
}

export function createCloudRuns(account: Pick<CloudAuthService, 'readSession' | 'subscribe'>): CloudRuns {
  const queue = createKeyedQueue<string>();
  const running = new Set<Promise<unknown>>();
  let quitting = new AbortController();

  async function assertActiveSession({ userId, apiBaseUrl }: CloudFolderRequest): Promise<void> {
    const session = await account.readSession();
    const isSame = session?.user_id === userId;
    if (isSame && normalizeCloudApiBaseUrl(session.api_base_url) === apiBaseUrl) return;
    throw createPublishError('SESSION_REQUIRED', 'Sign in with the selected Cloud account.', true);
  }

  async function runInTurn<Result>(
    context: RepositoryContext,
    request: CloudFolderRequest,
    operation: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { signal } = quitting;
    return queue.run(context.repository.commonDir, () =>
      withCloudGitLease(context.rootPath, async () => {
        const { fingerprint } = await resolveRepositoryContext(context.rootPath);
        if (fingerprint !== context.fingerprint) {
          const message = 'Git repository identity changed during Cloud initialization.';
          throw createPublishError('IDENTITY_MISMATCH', message);
        }
        const signedOut = new AbortController();
        const unsubscribe = account.subscribe(({ session }) => {
          if (session?.user_id !== request.userId) signedOut.abort();
        });
        try {
          await assertActiveSession(request);
          return await operation(AbortSignal.any([signal, signedOut.signal]));
        } finally {
          unsubscribe();
        }
      }),
    );
  }

  return Object.freeze<CloudRuns>({
    async run(context, request, operation) {
      const result = runInTurn(context, request, operation);
      running.add(result);
      try {
        return await result;
      } finally {
        running.delete(result);
      }
    },
    getQuitting: () => quitting.signal,
    async quit() {
      quitting.abort();
      quitting = new AbortController(); // the application may stay after all
      await Promise.allSettled(running);
    },
  });
}

export async function resolveRepositoryContext(rootPath: string): Promise<RepositoryContext> {
  const repository = await resolveGitRepositoryIdentity(rootPath);
  if (!repository.repository) {
    throw createPublishError('REPOSITORY_REQUIRED', 'Current workspace is not a Git repository.');
  }
  const { commonDir, gitDir, topLevel } = repository;
  const { dev, ino } = await stat(commonDir, { bigint: true }).catch((error: unknown) => {
    throw createPublishError('REPOSITORY_REQUIRED', 'Unable to inspect the Git repository.', false, error);
  });
  const identity = ['marrovek-publish-repository-v1', dev, ino, commonDir, gitDir, topLevel].join('\0');
  return { rootPath, repository, fingerprint: createHash('sha256').update(identity).digest('hex') };
}
