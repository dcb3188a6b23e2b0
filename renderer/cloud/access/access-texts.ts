import { GitBranch, Link, Monitor, Server, SquareTerminal, Zap, type LucideIcon } from 'lucide-react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { CloudScope } from '../answers/cloud-records.ts';
import {
  normalizeCloudAccessPath,
  normalizeCloudProviderName,
  quoteIfNeeded,
  type CloudAccessKind,
  type CloudAccessPoint,
} from './access-model.ts';

/** What a page of access shows; the texts are `cloud.access.filter.ID.…`. */
export type CloudAccessFilterKind = 'all' | 'cli' | 'git' | 'mcp';
export const CLOUD_ACCESS_FILTER_ORDER: readonly CloudAccessFilterKind[] = ['all', 'cli', 'git', 'mcp'];

export const CLOUD_ACCESS_ICONS: Readonly<Record<CloudAccessKind | 'all', LucideIcon>> = {
  all: Link,
  cli: SquareTerminal,
  git: GitBranch,
  mcp: Server,
  vm: Monitor,
  custom: Zap,
};

export function formatCloudScopeName({ name, target }: CloudScope, t: MessageFormatter): string {
  return target.kind === 'project_root' || name.trim() === '' ? t('cloud.scope.wholeProject') : name;
}

export const formatCloudScopePath = ({ path }: CloudScope): string => `/${normalizeCloudAccessPath(path)}`;

/** Its own name, or what it is. */
export function formatCloudAccessTitle(
  { title, kind, sourceProvider }: CloudAccessPoint,
  t: MessageFormatter,
) {
  return title || formatCloudAccessKind(kind, sourceProvider, t);
}

/** Such as "Git"; a service that this version doesn't know keeps its name: "google_drive" becomes "Google Drive". */
export function formatCloudAccessKind(kind: CloudAccessKind, provider: string, t: MessageFormatter): string {
  if (kind !== 'custom') return t(`cloud.access.method.${kind}.title`);
  return normalizeCloudProviderName(provider)
    .split(/[_\s]+/)
    .filter(Boolean)
    .map((word) => word.slice(0, 1).toUpperCase() + word.slice(1))
    .join(' ');
}

/** What one tells an agent or a colleague so that they find their way in. It may hold a key: it is copied, never shown. */
export function buildCloudAccessPrompt(
  scope: CloudScope,
  point: CloudAccessPoint,
  t: MessageFormatter,
): string {
  const commands = point.commands
    .filter(({ disabled }) => !disabled)
    .map(({ id, value }) => `${t(`cloud.access.command.${id}`)}\n${value}`)
    .join('\n\n');
  const isAgent = point.kind === 'mcp';
  const place = isAgent ? formatCloudScopePath(scope) : formatCloudScopeName(scope, t);
  const connection = commands || point.endpoint?.api_key_hint || t('cloud.access.connectionPreparing');
  return [
    isAgent ? connection : t(`cloud.access.method.${point.kind}.description`),
    !isAgent && commands,
    // Somebody may paste all of it into a terminal.
    t('cloud.access.prompt.scope', { scope: bidiIsolate(quoteIfNeeded(place)) }),
  ]
    .filter(Boolean)
    .join('\n\n');
}
