/*
 * Asks for the name of a new entry and hands it to the caller. The typed name lives in this
 * component, while EntryDialog runs the submit, shows the busy state and reports a failure.
 * Because the name is kept here, it survives a failed attempt and can be corrected and sent again.
 * For slides, a fixed panel below the field shows the template, with no choice to make.
 */
import { Check } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Input } from '../controls/field.tsx';
import type { EntryKind } from '../data-workspace/entry-names.ts';
import type { FileIconThemeId } from '../file-icons/file-icon-model.ts';
import { EntryKindIcon } from './create-entry-menu.tsx';
import './entry-actions.css';
import { EntryDialog } from './entry-dialog.tsx';

interface CreateEntryDialogProps {
  readonly kind: EntryKind;
  readonly fileIconTheme: FileIconThemeId;
  readonly onCancel: () => void;
  /**
   * A rejection keeps the dialog open and becomes its error text; resolving closes it through
   * onCancel.
   */
  readonly onCreate: (name: string) => Promise<void>;
}

export function CreateEntryDialog(props: CreateEntryDialogProps): ReactNode {
  const { kind, fileIconTheme, onCancel, onCreate } = props;
  const { t } = useLocalization();
  // Checked trimmed but passed on as typed: two spaces alone leave the submit button disabled,
  // while " a " reaches onCreate with its spaces.
  const [name, setName] = useState('');
  const label = t('workspace.node.kindName', { kind: t(`workspace.node.kind.${kind}`) });
  return (
    <EntryDialog
      title={t(`workspace.node.newKind.${kind}`)}
      icon={<EntryKindIcon kind={kind} theme={fileIconTheme} />}
      submitLabel={t('workspace.node.create')}
      busyLabel={t('workspace.node.creating')}
      canSubmit={name.trim() !== ''}
      onSubmit={() => onCreate(name)}
      onClose={onCancel}
    >
      {({ isBusy, clearError }) => (
        <>
          <Input
            aria-label={label}
            placeholder={label}
            value={name}
            dir="auto"
            autoComplete="off"
            spellCheck={false}
            disabled={isBusy}
            data-desktop-dialog-initial-focus="true"
            onChange={({ target }) => {
              // An error belongs to the name that caused it, so the next edit removes it.
              setName(target.value);
              clearError();
            }}
          />
          {kind === 'slides' && <SlidesTemplate />}
        </>
      )}
    </EntryDialog>
  );
}

/** There is one template so far. */
function SlidesTemplate(): ReactNode {
  const { t } = useLocalization();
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
