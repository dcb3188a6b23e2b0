/*
 * Edits a name in two parts and joins them again on save. A file name is split into name and
 * extension, each with its own field; a folder name stays whole, so a dot in it has no special
 * meaning. EntryDialog runs the save and shows a failure, while the edited parts stay here for
 * another try. The parts from the first render are kept beside the edited ones, because
 * joinFileName takes both.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Field, Input, Select } from '../controls/field.tsx';
import type { DataNode } from '../core/data-node.ts';
import type { FileIconThemeId } from '../file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../file-icons/file-icons.tsx';
import { EntryDialog } from './entry-dialog.tsx';
import { buildFileTypeOptions, joinFileName, splitFileName } from './file-type-options.ts';

interface RenameEntryDialogProps {
  readonly node: DataNode;
  /**
   * Sets the title and the field marked for the initial focus; a file can have both parts edited
   * either way.
   */
  readonly focus: 'name' | 'type';
  readonly fileIconTheme: FileIconThemeId;
  readonly onCancel: () => void;
  readonly onRename: (nextName: string) => Promise<void>;
}

/** Changes the name of an entry, and the type of a file. */
export function RenameEntryDialog(props: RenameEntryDialogProps): ReactNode {
  const { node, focus, fileIconTheme, onCancel, onRename } = props;
  const { t } = useLocalization();
  const isFile = node.type !== 'folder';
  // State without a setter, so this keeps the parts from the first render even if node changes
  // while the dialog is open.
  const [before] = useState(() => (isFile ? splitFileName(node.name) : { name: node.name, extension: '' }));
  const [parts, setParts] = useState(before);
  // Built once from the original extension, so the options do not change while another type is
  // being chosen.
  const [typeOptions] = useState(() => buildFileTypeOptions(parts.extension, t));
  return (
    <EntryDialog
      title={t(focus === 'type' ? 'workspace.node.changeType' : 'workspace.node.rename')}
      icon={
        // Without its name, so that a folder called "notes.md" does not look like a file.
        <FileGlyphIcon name={isFile ? node.name : ''} type={node.type} size={15} theme={fileIconTheme} />
      }
      submitLabel={t('common.action.save')}
      busyLabel={t('workspace.node.saving')}
      canSubmit={parts.name.trim() !== ''}
      onSubmit={() => onRename(isFile ? joinFileName(parts, before) : parts.name.trim())}
      onClose={onCancel}
    >
      {({ isBusy, clearError }) => {
        // Takes only the changed part and keeps the other: a new extension leaves the typed name
        // as it is. An edit also clears the last error.
        const change = (next: Partial<typeof parts>) => {
          setParts({ ...parts, ...next });
          clearError();
        };
        return (
          <>
            <Field label={t('workspace.node.name')}>
              <Input
                value={parts.name}
                dir="auto"
                autoComplete="off"
                spellCheck={false}
                disabled={isBusy}
                data-desktop-dialog-initial-focus={focus === 'name'}
                onFocus={({ target }) => target.select()}
                onChange={({ target }) => change({ name: target.value })}
              />
            </Field>
            {isFile && (
              <Field label={t('workspace.node.type')}>
                <Select
                  value={parts.extension}
                  disabled={isBusy}
                  data-desktop-dialog-initial-focus={focus === 'type'}
                  onChange={({ target }) => change({ extension: target.value })}
                >
                  {typeOptions.map(({ label, extension }) => (
                    <option key={extension} value={extension}>
                      {label}
                    </option>
                  ))}
                </Select>
              </Field>
            )}
          </>
        );
      }}
    </EntryDialog>
  );
}
