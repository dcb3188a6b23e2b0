import type { RowGraph } from './lane-layout.ts';

export interface HistoryRefLabel {
  readonly name: string;
  readonly kind: 'local' | 'cloud' | 'remote' | 'tag';
  /** The project is there. */
  readonly current: boolean;
}

/** Numbers of files and of lines, which the cloud doesn't count. */
export interface HistoryChangeStats {
  readonly files: number;
  readonly addedFiles: number;
  readonly deletedFiles: number;
  readonly additions: number;
  readonly deletions: number;
}

/** A commit, or a branch whose latest commit is not among those shown. */
export interface HistoryLaneRow {
  readonly id: string;
  readonly kind: 'commit' | 'ref';
  /** Of a branch that has no commit yet, null. */
  readonly commitId: string | null;
  readonly message: string;
  readonly author: string;
  readonly createdAt: string | null;
  readonly stats: HistoryChangeStats | null;
  readonly labels: readonly HistoryRefLabel[];
  readonly graph: RowGraph;
}

export type RefEntry = Pick<HistoryLaneRow, 'commitId' | 'message' | 'createdAt' | 'labels'>;

export const HEAD = 'HEAD';

const KINDS = ['local', 'cloud', 'remote', 'tag'];
const HISTORY_LABEL_COLORS: Readonly<Record<HistoryRefLabel['kind'], string>> = {
  local: 'var(--mv-terminal-green)',
  cloud: 'var(--mv-terminal-blue)',
  remote: 'var(--mv-terminal-magenta)',
  tag: 'var(--mv-terminal-yellow)',
};

/** What the project is at comes first, then branches before tags. */
export function sortLabels(labels: readonly HistoryRefLabel[]): readonly HistoryRefLabel[] {
  const rank = ({ kind, current }: HistoryRefLabel): number => (current ? -1 : KINDS.indexOf(kind));
  return labels.toSorted((one, other) => rank(one) - rank(other) || compareTexts(one.name, other.name));
}

/** The newest first. */
export function buildRefOnlyHistoryRows(entries: readonly RefEntry[]): readonly HistoryLaneRow[] {
  const timeOf = ({ createdAt }: RefEntry): number => Date.parse(createdAt ?? '') || 0;
  return entries
    .toSorted(
      (one, other) => timeOf(other) - timeOf(one) || compareTexts(one.labels[0]!.name, other.labels[0]!.name),
    )
    .map((entry) => {
      const labels = sortLabels(entry.labels);
      const names = labels.map(({ name }) => name).join('|');
      return {
        ...entry,
        id: `ref:${entry.commitId ?? labels[0]!.kind}:${names}`,
        kind: 'ref',
        author: '',
        stats: null,
        labels,
        graph: {
          nodeLane: 0,
          nodeColor: HISTORY_LABEL_COLORS[labels[0]!.kind],
          laneCount: 1,
          segments: [],
        },
      };
    });
}

function compareTexts(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
