import { createKeyedQueue } from '#shared/keyed-queue.ts';

/** A folder of a project that git sees as a repository of its own. */
export interface Area {
  readonly id: string;
  readonly folder: string;
}

export interface Areas {
  /** Brings what the project holds in the folder by now. */
  refresh(projectId: string, area: Area): Promise<void>;
  /** Puts what was pushed to the area into the project. */
  deliver(projectId: string, area: Area): Promise<void>;
}

type Place = readonly [branch: string, folder: string];

/** An area is a namespace in the repository of its project, with one branch: the files of the folder and nothing else. */
export function createAreas(
  askGit: (projectId: string, args: readonly string[], input?: string) => Promise<string>,
): Areas {
  const queue = createKeyedQueue<string>();
  const ofProject = ({ folder }: Area): Place => ['refs/heads/main', folder];
  const ofArea = ({ id }: Area): Place => [`refs/namespaces/${id}/refs/heads/main`, ''];

  /** The folder gets what the other one holds, by a commit that looks like the last one there. */
  async function copy(projectId: string, [from, source]: Place, [to, target]: Place): Promise<void> {
    const ask = async (...args: readonly string[]) => (await askGit(projectId, args)).trim();
    const find = (object: string) => ask('rev-parse', '--verify', '--quiet', object).catch(() => '');
    const files = await find(`${from}:${source}`);
    if (files === '' || files === (await find(`${to}:${target}`))) return;
    const last = ['log', '-1', '--format=%an <%ae> %at +0000%n%B', from, ...(source ? ['--', source] : [])];
    const [author, ...message] = (await ask(...last)).split('\n');
    const parent = await find(to);
    const commit = [
      `commit ${to}`,
      `committer ${author}`,
      `data ${Buffer.byteLength(message.join('\n'))}`,
      ...message,
      ...(parent ? [`from ${parent}`] : []),
      `M 040000 ${files} ${target || '""'}`,
    ];
    await askGit(projectId, ['fast-import', '--quiet'], `${commit.join('\n')}\n`);
  }

  return {
    refresh: (projectId, area) =>
      queue.run(projectId, async () => {
        const [branch] = ofArea(area);
        await askGit(projectId, ['symbolic-ref', `refs/namespaces/${area.id}/HEAD`, branch]);
        await copy(projectId, ofProject(area), ofArea(area));
      }),
    deliver: (projectId, area) => queue.run(projectId, () => copy(projectId, ofArea(area), ofProject(area))),
  };
}
