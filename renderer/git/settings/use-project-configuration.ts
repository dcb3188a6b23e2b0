import { useCallback, useEffect, useRef, useState } from 'react';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type { GitPort } from '../git-port.ts';

export type ProjectConfigurationPort = Pick<
  GitPort,
  'readMarrovekConfig' | 'writeMarrovekConfig' | 'watchWorkspace'
>;

interface ProjectConfiguration {
  /** Null until it has been read, and while its file cannot be understood. */
  readonly config: MarrovekWorkspaceConfig | null;
  readonly error: Failure | null;
  /** Reads the file again before it writes, so that changes by others are kept. */
  readonly change: (edit: (config: MarrovekWorkspaceConfig) => MarrovekWorkspaceConfig) => void;
}

const CONFIG_PATHS = ['.marrovek', '.marrovek/config.json'];
const RELOAD_MS = 150;

/** The settings in the project's own configuration file, kept current while it changes. */
export function useProjectConfiguration(
  rootPath: string,
  desktop: ProjectConfigurationPort,
): ProjectConfiguration {
  const [config, setConfig] = useState<MarrovekWorkspaceConfig | null>(null);
  const [error, setError] = useState<Failure | null>(null);
  const lastStep = useRef<Promise<unknown>>(Promise.resolve());

  /** Runs reads and writes one after the other, so that the last answer is the newest. */
  const enqueue = useCallback((step: () => Promise<unknown>) => {
    lastStep.current = lastStep.current
      .then(step)
      .then(undefined, (reason: unknown) => setError(failureOf(reason)));
  }, []);
  const read = useCallback(async () => {
    const answer = await desktop.readMarrovekConfig({ rootPath }).catch((reason: unknown) => {
      setConfig(null); // hides the form: it would overwrite the file with defaults
      throw reason;
    });
    setConfig(answer);
    setError(null);
    return answer;
  }, [desktop, rootPath]);

  useEffect(() => {
    const reload = () => enqueue(read);
    reload();
    let timer: ReturnType<typeof setTimeout>;
    const watch = desktop.watchWorkspace(rootPath, ({ paths }) => {
      if (paths && !paths.some((path) => CONFIG_PATHS.includes(path))) return;
      clearTimeout(timer);
      timer = setTimeout(reload, RELOAD_MS);
    });
    watch.ready.catch(() => {}); // without the watch, changes show at the next visit
    return () => {
      clearTimeout(timer);
      watch.stop();
    };
  }, [desktop, rootPath, read, enqueue]);

  const change = useCallback<ProjectConfiguration['change']>(
    (edit) =>
      enqueue(async () => {
        const stored = await read();
        setConfig(await desktop.writeMarrovekConfig({ rootPath, config: edit(stored) }));
      }),
    [desktop, rootPath, read, enqueue],
  );
  return { config, error, change };
}
