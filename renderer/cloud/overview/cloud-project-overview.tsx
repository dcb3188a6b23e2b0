/*
 * Puts the overview of one project together from several answers that load independently, so that
 * the page can fill in piece by piece. Dashboard and tree give the storage figure, the project and
 * its recent changes the last update, and the access catalogue the number of connections. The file
 * list waits only for the tree and gets its times when the changes arrive. Clicks on the facts
 * lead to other pages through onShow.
 */
import { Settings } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { buildCloudAccessCatalog, type CloudAccessRow } from '../access/access-model.ts';
import { useCloudAccess } from '../access/use-cloud-access.ts';
import {
  getCloudProject,
  getCloudProjectDashboard,
  getCloudProjectIdentity,
  getCloudProjectTree,
} from '../answers/cloud-questions.ts';
import { CloudTime } from '../answers/cloud-time.tsx';
import { useCloudAnswer } from '../answers/cloud.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { CloudAnswered, CloudPage } from '../dialog/cloud-page.tsx';
import { RemoveCloudRemote } from '../project-settings/remove-cloud-remote.tsx';
import { CloudOverviewFact, CloudRepositoryPathFact, CloudStorageMeter } from './cloud-overview-facts.tsx';
import { CloudOverviewFileList } from './cloud-overview-file-list.tsx';
import './cloud-overview.css';
import { readRecentChanges } from './recent-changes.ts';
import { computeCloudStorageUsage } from './storage-usage.ts';

/** What the project holds, and how it can be reached. */
export function CloudProjectOverview(page: CloudProjectPageProps): ReactNode {
  const { projectId, workspace, may, onShow } = page;
  const { t, formatNumber, getCollator } = useLocalization();
  const project = useCloudAnswer(getCloudProject(projectId));
  // Its count of files is preferred. While that is missing, the file entries of the tree are
  // counted instead.
  const dashboard = useCloudAnswer(getCloudProjectDashboard(projectId));
  const tree = useCloudAnswer(getCloudProjectTree(projectId));
  const changes = useCloudAnswer(readRecentChanges(projectId));
  const identity = useCloudAnswer(getCloudProjectIdentity(projectId));
  const access = useCloudAccess(projectId);
  // Either value may still be null. The tree can give a figure before the dashboard has answered,
  // which is why the meter counts as loading only while bytes is null.
  const usage = useMemo(
    () => computeCloudStorageUsage(dashboard.value, tree.value),
    [dashboard.value, tree.value],
  );
  const collator = getCollator({ numeric: true }); // made while the answers are on their way
  // Date.parse gives NaN for an empty or unreadable text. Turning it into 0 matters, as a single
  // NaN would make the result of Math.max NaN too.
  const updatedAt = Date.parse(project.value?.updated_at ?? '') || 0;
  // Takes the later of the two times: a project updated on the 23rd with a commit from the 24th
  // shows the 24th. If neither is known the result is 0, which the fact gets as null and not as a
  // date in 1970.
  const lastChange = Math.max(updatedAt, changes.value?.newest ?? 0);
  const isActive = ({ accessPoint }: CloudAccessRow) => accessPoint.status.kind === 'ready';
  // Stays null while the access is not known, so that the box can tell this from a project with 0
  // active connections.
  const connections = access.value && buildCloudAccessCatalog(access.value).filter(isActive).length;
  // Chooses between two places: with the right, a button to the settings appears at the top;
  // without it, RemoveCloudRemote is drawn at the end of the page.
  const canManage = may('project.settings.manage');
  return (
    <CloudPage
      title={project.value?.name || workspace.name}
      answers={[project, dashboard, tree, changes, identity, access]}
      actions={
        canManage && (
          <IconButton
            label={t('cloud.route.settings.label')}
            icon={<Settings size={15} strokeWidth={1.75} aria-hidden />}
            onClick={() => onShow('settings')}
          />
        )
      }
    >
      <div className="cloud-overview-facts">
        <CloudStorageMeter usage={usage} isLoading={dashboard.loading && usage.bytes === null} />
        <CloudOverviewFact
          label={t('cloud.overview.lastUpdated')}
          value={lastChange === 0 ? null : <CloudTime time={lastChange} />}
          tooltip={t('cloud.overview.viewHistory')}
          isLoading={project.loading || changes.loading}
          failure={changes.failure}
          onClick={() => onShow('history')}
        />
        <CloudOverviewFact
          label={t('cloud.overview.activeConnections')}
          value={connections === null ? null : formatNumber(connections)}
          tooltip={t('cloud.overview.manageAccessPoints')}
          isLoading={access.loading}
          failure={access.failure}
          onClick={() => onShow('access')}
        />
        <CloudRepositoryPathFact address={identity.value} isLoading={identity.loading} />
      </div>
      <CloudAnswered answer={tree} label={t('cloud.loading.project')}>
        {(entries) => (
          <CloudOverviewFileList
            entries={entries}
            fileCount={dashboard.value?.files ?? entries.filter(({ type }) => type === 'file').length}
            changes={changes.value}
            collator={collator}
          />
        )}
      </CloudAnswered>
      {/* Others find it in the settings. Nobody needs a right to part their own folder from the project. */}
      {!canManage && <RemoveCloudRemote {...page} />}
    </CloudPage>
  );
}
