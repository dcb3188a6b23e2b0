import { fieldsOf } from '#shared/fields.ts';
import { read } from '../answers/cloud-questions.ts';
import { requireList, textOf } from '../answers/cloud-records.ts';

/** When each path was changed last, folders by what is in them, and the newest change of all. */
export interface RecentChanges {
  readonly newest: number | null;
  readonly times: ReadonlyMap<string, number>;
}

const COMMITS = 20;

/** As far as the newest commits tell. */
export const readRecentChanges = (projectId: string) =>
  read(`/content/${encodeURIComponent(projectId)}/commits?limit=${COMMITS}&order=topo`, parseRecentChanges);

export function parseRecentChanges(value: unknown): RecentChanges {
  const times = new Map<string, number>();
  let newest: number | null = null;
  requireList(fieldsOf(value)['commits'], (commit) => {
    const time = Date.parse(textOf(commit, 'created_at'));
    if (Number.isNaN(time)) return;
    newest = Math.max(newest ?? time, time);
    const scope = normalizeCloudPath(textOf(commit, 'scope_path'));
    requireList(commit['changes'] ?? [], (change) => {
      const path = normalizeCloudPath(textOf(change, 'path'));
      // Some commits name a file from their scope on, others from the project on.
      const paths = scope === '' || path.startsWith(`${scope}/`) ? [path] : [path, `${scope}/${path}`];
      for (const touched of paths.flatMap(listWithFolders)) {
        times.set(touched, Math.max(times.get(touched) ?? time, time));
      }
    });
  });
  return { newest, times };
}

export function normalizeCloudPath(path: string): string {
  return path.replace(/^\/+|\/+$/g, '');
}

/** `a/b/c` lies in `a/b` and in `a`. */
function listWithFolders(path: string): readonly string[] {
  const names = path.split('/');
  return names.map((_, index) => names.slice(0, index + 1).join('/'));
}
