/*
 * Draws a project's folders as a tree in which one can be chosen. A row and its content render
 * each other in turn: an open row mounts the content, which asks for that one folder and makes a
 * row for each subfolder. Which rows are open is state of the row itself, while the chosen path
 * belongs to the caller and is handed down unchanged through all levels.
 */
import { ChevronRight, Folder } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { InlineLoading } from '#ui/kit/controls/loading-indicator.tsx';
import { listCloudProjectFolder } from '../answers/cloud-questions.ts';
import { useCloudAnswer } from '../answers/cloud.ts';
import { normalizeCloudAccessPath } from './access-model.ts';

interface CloudCreateAccessTreeProps {
  readonly projectId: string;
  /**
   * Compared with row paths by exact string, so it has to be in normalized form. Null selects
   * nothing, while the empty string selects the whole project.
   */
  readonly selectedPath: string | null;
  /** Folders that are open already. */
  readonly existingPaths?: ReadonlySet<string>;
  /**
   * Gets the empty string for the whole project, otherwise the normalized path of the folder.
   */
  readonly onSelect: (path: string) => void;
}

/** The folders of a project, to choose one. Each is asked for when it is opened. */
export function CloudCreateAccessTree(props: CloudCreateAccessTreeProps): ReactNode {
  const { t } = useLocalization();
  return (
    <ul
      className="cloud-access-tree"
      aria-label={t('cloud.access.create.folder')}
      data-mv-scrollbar="content"
    >
      <FolderRow {...props} path="" name={t('cloud.scope.wholeProject')} isFirst />
    </ul>
  );
}

interface FolderRowProps extends CloudCreateAccessTreeProps {
  readonly path: string;
  readonly name: string;
  readonly isFirst?: boolean;
}

/**
 * The first render decides whether the row starts open. With `docs/a/b` selected, `docs` and
 * `docs/a` start open and `docs/a/b` itself stays closed; the slash in the test keeps `doc` from
 * matching `docs/a`. Later selections don't open or close anything.
 */
function FolderRow({ path, name, isFirst = false, ...tree }: FolderRowProps): ReactNode {
  const { t } = useLocalization();
  // A folder that was chosen earlier can be seen.
  const [isOpen, setIsOpen] = useState(isFirst || (tree.selectedPath ?? '').startsWith(`${path}/`));
  const isSelected = path === tree.selectedPath;
  const toggle = t(isOpen ? 'cloud.access.create.collapseFolder' : 'cloud.access.create.expandFolder', {
    path: `/${path}`,
  });
  return (
    <li>
      <div className={joinClassNames('cloud-access-folder', isSelected && 'is-selected')}>
        <IconButton
          label={toggle}
          aria-expanded={isOpen}
          icon={<ChevronRight className="mv-directional-icon" size={13} strokeWidth={1.75} aria-hidden />}
          onClick={() => setIsOpen(!isOpen)}
        />
        <button type="button" aria-pressed={isSelected} onClick={() => tree.onSelect(path)}>
          <Folder size={14} strokeWidth={1.75} aria-hidden />
          <span dir="auto">{name}</span>
          {tree.existingPaths?.has(path) && <small>{t('cloud.access.create.hasAccess')}</small>}
        </button>
      </div>
      {isOpen && <FolderContent {...tree} path={path} />}
    </li>
  );
}

/**
 * Mounted only while its row is open, so closed folders cause no request.
 */
function FolderContent({ path, ...tree }: CloudCreateAccessTreeProps & { readonly path: string }): ReactNode {
  const { t, getCollator } = useLocalization();
  const { value, failure, refresh } = useCloudAnswer(listCloudProjectFolder(tree.projectId, path));
  // An empty folder answers an empty array, which is truthy and goes on to the note below. A
  // failure is shown only when there is no value to show.
  if (!value) {
    return failure ? (
      <p className="cloud-access-folder-note" role="alert">
        {t('cloud.access.create.folderLoadFailed')}
        <Button isCompact tone="quiet" onClick={refresh}>
          {t('cloud.common.tryAgain')}
        </Button>
      </p>
    ) : (
      <InlineLoading label={t('cloud.loading.folder')} />
    );
  }
  // Ignores case and accents, and compares digits as numbers: "part 2" comes before "part 10".
  const { compare } = getCollator({ sensitivity: 'base', numeric: true });
  // Access is given to folders, so files are dropped. A folder that holds nothing but files
  // therefore gets the same note as an empty one.
  const folders = value.filter(({ type }) => type === 'folder');
  if (folders.length === 0) {
    return <p className="cloud-access-folder-note">{t('cloud.access.create.emptyFolder')}</p>;
  }
  // Row paths are normalized here so that they can equal `selectedPath` and be found in
  // `existingPaths`.
  return (
    <ul>
      {folders
        .toSorted((one, other) => compare(one.name, other.name))
        .map((folder) => (
          <FolderRow
            key={folder.path}
            {...tree}
            path={normalizeCloudAccessPath(folder.path)}
            name={folder.name}
          />
        ))}
    </ul>
  );
}
