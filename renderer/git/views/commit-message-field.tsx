/*
 * Draws the commit message box, whose text the owner holds, and commits on Ctrl+Enter or
 * Cmd+Enter.
 */
import type { KeyboardEvent, ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { TextArea } from '#ui/kit/controls/field.tsx';

interface CommitMessageFieldProps {
  readonly message: string;
  readonly onChange: (message: string) => void;
  /** Null while there is nothing to commit. */
  readonly onCommit: (() => void) | null;
}

export function CommitMessageField({ message, onChange, onCommit }: CommitMessageFieldProps): ReactNode {
  const { t } = useLocalization();
  function commitOnEnter(event: KeyboardEvent): void {
    const isCommand = event.ctrlKey || event.metaKey;
    // Plain Enter stays with the text area and starts a new line. Enter that confirms a word in an
    // input method is left alone too.
    if (event.key !== 'Enter' || !isCommand || event.nativeEvent.isComposing) return;
    // Comes before the null check, so the shortcut adds no line break even when there is nothing
    // to commit.
    event.preventDefault();
    onCommit?.();
  }
  return (
    <div className="git-message">
      <TextArea
        aria-label={t('source-control.commit.message')}
        placeholder={t('source-control.commit.placeholder')}
        rows={1}
        dir="auto"
        value={message}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={commitOnEnter}
      />
    </div>
  );
}
