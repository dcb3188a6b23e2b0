import { ChevronDown, ChevronRight, Folder } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import { listCloudProjectFolder } from '../answers/cloud-questions.ts';
import { useCloudAnswer } from '../answers/cloud.ts';
import { CloudAnswered } from '../dialog/cloud-page.tsx';
import { normalizeCloudPath } from '../overview/recent-changes.ts';
import { normalizeAutomationPath } from './automation-config.ts';

interface AutomationDestinationEditorProps {
  readonly projectId: string;
  /** As it is typed. */
  readonly targetPath: string;
  readonly onChange: (path: string) => void;
}

/** Which folder of the project receives the data. It need not be there yet. */
export function AutomationDestinationEditor(props: AutomationDestinationEditorProps): ReactNode {
  const { projectId, targetPath, onChange } = props;
  const { t } = useLocalization();
  const [isOpen, setIsOpen] = useState(false);
  const path = normalizeAutomationPath(targetPath);
  return (
    <>
      <Field
        label={t('automation.destination.projectFolder')}
        hint={t('automation.destination.finalPath', { path: bidiIsolate(`/${path}`) })}
        error={path === null && t('automation.fault.path')}
      >
        <Input
          dir="auto"
          placeholder={t('automation.destination.folderPlaceholder')}
          leadingIcon={<Folder size={14} strokeWidth={1.75} aria-hidden />}
          value={targetPath}
          onChange={(event) => onChange(event.target.value)}
        />
      </Field>
      <button
        type="button"
        className="automation-disclosure"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Chevron isOpen={isOpen} />
        {t('automation.destination.chooseFolders')}
      </button>
      {isOpen && (
        <div className="automation-folders" data-mv-scrollbar="content">
          <AutomationFolderTree projectId={projectId} path="" selectedPath={path} onSelect={onChange} />
        </div>
      )}
    </>
  );
}

interface AutomationFolderTreeProps {
  readonly projectId: string;
  /** Of the folder whose folders are shown. */
  readonly path: string;
  readonly selectedPath: string | null;
  readonly onSelect: (path: string) => void;
}

/** One level. Those below are asked for when they are opened. */
function AutomationFolderTree({ path, ...tree }: AutomationFolderTreeProps): ReactNode {
  const { projectId, selectedPath, onSelect } = tree;
  const { t, getCollator } = useLocalization();
  const { compare } = getCollator({ sensitivity: 'base', numeric: true });
  const answer = useCloudAnswer(listCloudProjectFolder(projectId, path));
  const [opened, setOpened] = useState<readonly string[]>([]);
  return (
    <CloudAnswered answer={answer} label={t('automation.destination.loadingFolders')}>
      {(entries) => {
        const folders = entries.filter(({ type }) => type === 'folder');
        if (folders.length === 0) return <p>{t('automation.destination.noSubfolders')}</p>;
        return (
          <ul>
            {folders
              .toSorted((a, b) => compare(a.name, b.name))
              .map(({ name, path: folderPath }) => {
                const folder = normalizeCloudPath(folderPath);
                const isOpen = opened.includes(folder);
                const action = isOpen ? 'collapseFolder' : 'expandFolder';
                return (
                  <li key={folder}>
                    <div>
                      <IconButton
                        label={t(`automation.destination.${action}`, { name: bidiIsolate(name) })}
                        aria-expanded={isOpen}
                        icon={<Chevron isOpen={isOpen} />}
                        onClick={() =>
                          setOpened(isOpen ? opened.filter((one) => one !== folder) : [...opened, folder])
                        }
                      />
                      <button
                        type="button"
                        aria-pressed={folder === selectedPath}
                        onClick={() => onSelect(folder)}
                      >
                        <bdi>{name}</bdi>
                      </button>
                    </div>
                    {isOpen && <AutomationFolderTree {...tree} path={folder} />}
                  </li>
                );
              })}
          </ul>
        );
      }}
    </CloudAnswered>
  );
}

function Chevron({ isOpen }: { readonly isOpen: boolean }): ReactNode {
  return isOpen ? (
    <ChevronDown size={14} strokeWidth={1.75} aria-hidden />
  ) : (
    <ChevronRight className="mv-directional-icon" size={14} strokeWidth={1.75} aria-hidden />
  );
}
