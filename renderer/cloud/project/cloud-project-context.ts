import { isCloudRepository } from '#shared/cloud/cloud-address.ts';
import { classifyCloudGitRemotes } from '#shared/git/cloud-remotes.ts';
import type { GitRemote } from '#shared/git/workspace-git-status.ts';
import type { CloudAnswer } from '../answers/cloud-answers.ts';
import { isSameTarget, type CloudRepositoryContext, type CloudTarget } from '../answers/cloud-records.ts';
import { mayPass, type CloudFailure } from '../answers/cloud-requests.ts';

/** Where the remotes of a folder lead. */
export type CloudPlace =
  /** Nobody knows its remotes yet. */
  | { readonly status: 'unknown' }
  | { readonly status: 'none' }
  /** They lead to different places, or one of them fetches from there and pushes elsewhere. */
  | { readonly status: 'conflict'; readonly remotes: readonly string[] }
  | {
      readonly status: 'found';
      readonly target: CloudTarget;
      readonly origin: string;
      readonly remoteName: string;
      /** Names it to the user. */
      readonly displayId: string;
    };

/** What a folder is on the cloud, as far as the service has confirmed it. */
export type CloudProjectContext =
  | { readonly status: 'local-only' | 'resolving' }
  | {
      readonly status: 'resolved';
      readonly projectId: string;
      readonly target: CloudTarget;
      readonly scopePath: string;
      readonly capabilities: readonly string[];
    }
  | {
      readonly status: CloudObstacle;
      /** What stood in the way, as far as there is more to say. */
      readonly detail?: string;
      readonly failure?: CloudFailure;
    };

export type CloudObstacle =
  | 'locator-conflict'
  /** The service has answered with another project than was asked for. */
  | 'response-mismatch'
  | 'wrong-host'
  | 'wrong-account'
  | 'not-authorized'
  | 'not-found'
  | 'temporarily-unavailable'
  | 'unresolvable';

export function findCloudPlace(remotes: readonly GitRemote[] | null): CloudPlace {
  if (remotes === null) return { status: 'unknown' };
  const found = classifyCloudGitRemotes(remotes, ({ kind }) => kind !== 'access-point');
  if (found.status !== 'unique') return found;
  const { info, remote } = found;
  if (info.kind === 'access-point') return { status: 'none' };
  const { projectId: project_id, origin, displayId } = info;
  return {
    status: 'found',
    target:
      info.kind === 'scope'
        ? { kind: 'scope', project_id, scope_id: info.scopeId }
        : { kind: 'project_root', project_id },
    origin,
    remoteName: remote.name,
    displayId,
  };
}

/** `answer` is that to `resolveCloudRepositoryContext`; a project that was found stays while nobody can be reached. */
export function deriveCloudProjectContext(
  place: CloudPlace,
  apiBase: string | null,
  { value, failure }: CloudAnswer<CloudRepositoryContext>,
): CloudProjectContext {
  if (place.status === 'unknown') return { status: 'resolving' };
  if (place.status === 'none') return { status: 'local-only' };
  if (place.status === 'conflict') return { status: 'locator-conflict', detail: place.remotes.join(', ') };
  if (!isCloudRepository(place.origin, apiBase)) return { status: 'wrong-host', detail: place.origin };
  const obstacle = failure && obstacleOf(failure);
  if (obstacle && (!value || obstacle !== 'temporarily-unavailable')) return { status: obstacle, failure };
  if (!value) return { status: 'resolving' };
  if (value.projectId !== place.target.project_id || !isSameTarget(value.target, place.target)) {
    return { status: 'response-mismatch' };
  }
  return { status: 'resolved', ...value };
}

/** Null where the next answer is on its way already. */
function obstacleOf(failure: CloudFailure): CloudObstacle | null {
  const { status, code } = failure;
  if (code === 'SESSION_CHANGED') return null;
  if (status === 401) return 'wrong-account';
  if (status === 403) return 'not-authorized';
  if (status === 404) return 'not-found';
  return mayPass(failure) ? 'temporarily-unavailable' : 'unresolvable';
}
