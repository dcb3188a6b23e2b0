/*
 * Shows the text of a file in a `pre`, or in a textarea if it may be edited, and reports an edit
 * as the content of the whole file. `readFileText` parts the content into text and form, and only
 * the text is shown. An edit is reduced to a change of that text, applied to it, and written back
 * with the form. The component keeps no draft: the field shows what `content` says, so the owner
 * must pass the new content back in.
 */
import { ChangeSet } from '@codemirror/state';
import { useMemo, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { ConflictMarkerBanner } from '../conflicts/conflict-marker-banner.tsx';
import { readFileText, writeFileText } from '../../documents/models/file-text-form.ts';
import { findTextChange } from '#shared/files/text-changes.ts';
import './plain-text-editor.css';
import { isTechnicalTextName } from './technical-text-name.ts';
import { useTextLabel } from './use-text-label.ts';

export interface PlainTextEditorProps {
  readonly content: string;
  readonly nodeName?: string;
  readonly readOnly?: boolean;
  /** Gets the whole new text. */
  readonly onChange?: ((content: string) => void) | undefined;
  readonly textSelectionScope?: 'csv';
}

/** A text in a simple field, for views that have no editor of their own for their source. */
export function PlainTextEditor(props: PlainTextEditorProps): ReactNode {
  // Without `readOnly={false}` there is no field, even where `onChange` is given.
  const { content, nodeName = '', readOnly = true, onChange, textSelectionScope } = props;
  const { t, locale } = useLocalization();
  const text = useMemo(() => readFileText(content).text.toString(), [content]);
  const isTechnical = isTechnicalTextName(nodeName);
  const surface = {
    'data-technical': isTechnical,
    dir: isTechnical ? 'ltr' : 'auto',
    'aria-label': useTextLabel(props),
  };
  return (
    <div
      className="plain-text-editor"
      data-mv-selection-scope={textSelectionScope}
      data-mv-scrollbar="content"
      data-mv-typography-role="content"
      lang={locale}
    >
      <ConflictMarkerBanner content={content} onResolve={readOnly ? undefined : onChange} />
      <div className="plain-text-editor__rail">
        {readOnly ? (
          <pre className="plain-text-editor__surface" role="region" {...surface}>
            {text}
          </pre>
        ) : (
          <textarea
            className="plain-text-editor__surface plain-text-editor__input"
            {...surface}
            value={text}
            placeholder={t('editor.text.placeholder')}
            spellCheck={false}
            onChange={({ target }) => onChange?.(replaceFileText(content, target.value))}
          />
        )}
      </div>
    </div>
  );
}

/** A field ends all lines in one way; the file keeps its own line endings, and its byte-order mark. */
function replaceFileText(content: string, next: string): string {
  const { text, form } = readFileText(content);
  const change = findTextChange(text.toString(), next);
  // Nothing differs, so the content goes back as it came, without being written anew.
  if (!change) return content;
  // The length is that of the text before the change; `apply` throws for a text of another length.
  const changes = ChangeSet.of(change, text.length);
  // The exceptions belong to places in the old text and must move with the change, or they would
  // be written at the wrong ones.
  return writeFileText(changes.apply(text), { ...form, exceptions: form.exceptions.map(changes) });
}
