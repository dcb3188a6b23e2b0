/*
 * Loads the appearances of a set of projects and keeps them in a map by project identity. One
 * effect reads the list when the set changes; the other listens for changes and replaces single
 * entries.
 */
import { useEffect, useState } from 'react';
import type { ProjectAppearanceBridge } from '#shared/appearance/project-appearance-bridge.ts';
import type { ProjectAppearance } from '#shared/appearance/project-appearance.ts';

type AppearanceMap = ReadonlyMap<string, ProjectAppearance>;

/** The icons that the user has given to these projects, also after they change in another window. */
export function useProjectAppearanceMap(
  { projectAppearance }: ProjectAppearanceBridge,
  projectIdentities: readonly string[],
): AppearanceMap {
  const [appearances, setAppearances] = useState<AppearanceMap>(new Map());
  // A string, so that a new array with the same projects does not load again: b, a, b gives
  // "a\nb".
  const key = [...new Set(projectIdentities)].toSorted().join('\n');
  useEffect(() => {
    let superseded = false;
    // The empty key needs its own case, because splitting it would give one empty identity.
    projectAppearance.list({ projectIdentities: key === '' ? [] : key.split('\n') }).then(
      (list) => {
        if (!superseded) setAppearances(new Map(list.map((entry) => [entry.projectIdentity, entry])));
      },
      (error: unknown) => console.error('Unable to load local Project appearances:', error),
    );
    // Stops a late answer for an older set from replacing the newer one.
    return () => void (superseded = true);
  }, [projectAppearance, key]);
  useEffect(
    () =>
      projectAppearance.onChanged((entry) =>
        setAppearances((known) => new Map(known).set(entry.projectIdentity, entry)),
      ),
    [projectAppearance],
  );
  return appearances;
}
