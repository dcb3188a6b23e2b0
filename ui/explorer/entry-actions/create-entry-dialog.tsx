/*
 * Shows the second step of creating an entry: the chosen kind is fixed, and its name is typed. The
 * draft belongs to the caller; typing goes out through `onChange` and comes back as a new `draft`.
 * While the entry is created, the name is locked and another field takes the focus, so that
 * further typing is not lost.
 */
import { Check } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { getDataResourceNames } from '../../core/data-resource-path.ts';
import { Field, Input } from '../../kit/controls/field.tsx';
import { TypedAhead } from '../../kit/controls/typed-ahead.tsx';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { describeEntryNameError } from '../workspace/entry-names.ts';
import { EntryKindIcon } from './create-entry-menu.tsx';
import './entry-actions.css';
import { EntryDialog } from './entry-dialog.tsx';
import { getCreateEntryOption } from './entry-kind-catalog.ts';
import type { ChangeDraft, CreateEntryDraft } from './use-entry-draft.ts';

/**
 * The dialog keeps no state of its own: its progress and its errors, too, come from `draft`.
 */
interface CreateEntryDialogProps {
  readonly draft: CreateEntryDraft;
  readonly fileIconTheme: FileIconThemeId;
  /** Takes what is typed while the entry is created: it is meant for the new document. */
  readonly typedAhead: Ref<HTMLTextAreaElement>;
  /**
   * Gets a function from the known draft to the next one. Typing also clears `error`, which was
   * about the former name.
   */
  readonly onChange: ChangeDraft<CreateEntryDraft>;
  readonly onCancel: () => void;
  /**
   * Called without the name, which the caller has in the draft. It is offered once the name has
   * more than white space, but the draft is not trimmed here.
   */
  readonly onCreate: () => void;
}

/** Asks for the name of a new entry, once its kind is chosen. */
export function CreateEntryDialog(props: CreateEntryDialogProps): ReactNode {
  const { draft, fileIconTheme, typedAhead, onChange, onCancel, onCreate } = props;
  // `creatingKind` is null until the creation runs. Then the dialog is busy, the name is disabled,
  // and `TypedAhead` is mounted with the focus, which a disabled field can't keep.
  const { selectedKind, name, error, creatingKind } = draft;
  const { t } = useLocalization();
  // No kind is chosen yet, so there is nothing to name.
  if (selectedKind === null) return null;
  const option = getCreateEntryOption(selectedKind);
  // The names `['p1', 'notes', 'drafts']` give `notes/drafts`. Directly in the project the result
  // is empty, and the hint is left out.
  const folder = getDataResourceNames(draft.parentPath).slice(1).join('/'); // without the id of the project
  return (
    <EntryDialog
      title={t(option.dialogTitle)}
      icon={<EntryKindIcon option={option} theme={fileIconTheme} />}
      submitLabel={t('workspace.node.create')}
      busyLabel={t('workspace.node.creating')}
      isBusy={creatingKind !== null}
      canSubmit={name.trim() !== ''}
      onSubmit={onCreate}
      onCancel={onCancel}
    >
      <Field
        label={t('workspace.node.name')}
        hint={folder && t('workspace.node.createIn', { folder: bidiIsolate(folder) })}
        error={error !== null && describeEntryNameError(error, t)}
      >
        <Input
          value={name}
          dir="auto"
          autoComplete="off"
          spellCheck={false}
          disabled={creatingKind !== null}
          data-desktop-dialog-initial-focus="true"
          onChange={({ target }) => onChange((known) => ({ ...known, name: target.value, error: null }))}
        />
      </Field>
      {selectedKind === 'slides' && <SlidesTemplate />}
      {creatingKind !== null && (
        <TypedAhead
          ref={typedAhead}
          aria-label={t('workspace.node.creating')}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the field before has just been disabled
          autoFocus
        />
      )}
    </EntryDialog>
  );
}

/** There is one template so far. */
function SlidesTemplate(): ReactNode {
  const { t } = useLocalization();
  // Only a picture of the choice: nothing here can be clicked, and the check mark is fixed. The
  // preview is hidden from screen readers, which get the label and the template's name and detail.
  return (
    <section className="entry-slides-template" aria-label={t('workspace.node.create.slides.templateLabel')}>
      <span className="entry-slides-preview" aria-hidden>
        <small>{t('workspace.node.create.slides.brand')}</small>
        <strong>{t('workspace.node.create.slides.previewTitle')}</strong>
      </span>
      <span>
        <strong>{t('workspace.node.create.slides.defaultTemplate')}</strong>
        <small>{t('workspace.node.create.slides.defaultTemplateDetail')}</small>
      </span>
      <Check size={14} strokeWidth={1.75} aria-hidden />
    </section>
  );
}
