/*
 * Shows the name and type fields of a rename draft that its caller owns. The dialog keeps no
 * state: each edit goes out through onChange as an update of the draft, comes back through props,
 * and onRename starts the work. While an operation is set, the fields are disabled; a failure
 * returns as the error of the draft and is described under the name.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Field, Input, Select } from '../../kit/controls/field.tsx';
import { FileGlyphIcon } from '../../kit/file-icons/file-icons.tsx';
import { describeEntryNameError } from '../workspace/entry-names.ts';
import { EntryDialog } from './entry-dialog.tsx';
import { buildFileTypeOptions, splitFileName } from './file-type-options.ts';
import type { NodeActionPopoverProps } from './node-action-popover.tsx';
import type { NodeActionDraft } from './use-entry-draft.ts';

/** Changes the name of an entry, and the type of a file. */
export function RenameEntryDialog(props: NodeActionPopoverProps): ReactNode {
  const { draft, fileIconTheme, onChange, onCancel, onRename } = props;
  const { node, operation, error, renameNameValue, renameExtensionValue, renameFocus } = draft;
  const { t } = useLocalization();
  const isFile = node.type !== 'folder';
  const isBusy = operation !== null;
  // Built from the extension the entry has now, not from the one picked in the draft, so picking
  // another type does not alter the list. Folders get none, and their type field is left out
  // below.
  const typeOptions = isFile
    ? buildFileTypeOptions(splitFileName(node.name).extension, props.offersFlows, t)
    : [];
  // Merges into the latest draft rather than the one rendered, so two quick edits do not undo each
  // other. An error belongs to the values that were submitted, so it goes away with the next edit.
  // Picking a type also sets renameFocus to 'type', which switches the title of the dialog.
  const change = (update: Partial<NodeActionDraft>) =>
    onChange((known) => ({ ...known, ...update, error: null }));
  return (
    <EntryDialog
      title={t(
        isFile && renameFocus === 'type' ? 'workspace.node.changeTypeTitle' : 'workspace.node.renameTitle',
      )}
      icon={
        // Without its name, so that a folder called "notes.md" does not look like a file.
        <FileGlyphIcon name={isFile ? node.name : ''} type={node.type} size={15} theme={fileIconTheme} />
      }
      submitLabel={t('common.action.save')}
      busyLabel={t('workspace.node.saving')}
      isBusy={isBusy}
      canSubmit={renameNameValue.trim() !== ''}
      onSubmit={onRename}
      onCancel={onCancel}
    >
      <Field label={t('workspace.node.name')} error={error !== null && describeEntryNameError(error, t)}>
        <Input
          value={renameNameValue}
          dir="auto"
          autoComplete="off"
          spellCheck={false}
          disabled={isBusy}
          data-desktop-dialog-initial-focus={renameFocus === 'name'}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => change({ renameNameValue: target.value })}
        />
      </Field>
      {isFile && (
        <Field label={t('workspace.node.type')}>
          <Select
            value={renameExtensionValue}
            disabled={isBusy}
            data-desktop-dialog-initial-focus={renameFocus === 'type'}
            onChange={({ target }) => change({ renameExtensionValue: target.value, renameFocus: 'type' })}
          >
            {typeOptions.map(({ label, extension }) => (
              <option key={extension} value={extension}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
      )}
    </EntryDialog>
  );
}
