/*
 * Draws the find field, the count of matches, the step buttons and an optional second row for
 * replacing. Query and result come from the owner through props, and each change or click goes
 * back through a callback, so the bar itself never searches. Its one piece of state is the
 * replacement text. The keyboard handlers here cover Tab between the two fields and Enter in the
 * replacement field; Enter in the find field and Escape are left to the owner.
 */
import { ChevronDown, ChevronRight, ChevronUp, Replace, ReplaceAll, Search, X } from 'lucide-react';
import { useRef, useState, type KeyboardEvent, type ReactNode, type RefObject } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EditorFindDirection, EditorFindResult } from './editor-find-contract.ts';
import './editor-find.css';

interface FindBarProps {
  /**
   * Belongs to the owner, which selects the text when the bar opens and recognises Enter by this
   * element.
   */
  readonly field: RefObject<HTMLInputElement | null>;
  readonly query: string;
  readonly result: EditorFindResult;
  /** Null where nothing can be replaced. */
  readonly replacing: boolean | null;
  /**
   * Gets the state that is wanted, not a mere signal to toggle.
   */
  readonly onReplacingChange: (replacing: boolean) => void;
  readonly onQuery: (query: string) => void;
  readonly onStep: (direction: EditorFindDirection) => void;
  readonly onReplace: (replacement: string, all: boolean) => void;
  readonly onClose: () => void;
}

export function FindBar(props: FindBarProps): ReactNode {
  const { field, query, result, replacing, onReplacingChange, onQuery, onStep, onReplace, onClose } = props;
  const { t, direction } = useLocalization();
  // Kept in the bar and not in the row, so folding the row away keeps the text. It is lost when
  // the bar itself is taken off the page.
  const [replacement, setReplacement] = useState('');
  const { current, total } = result;
  // With `current` 2 and `total` 5 both numbers go into the message. An empty query also has a
  // total of 0, but the output below stays blank then instead of saying that nothing was found.
  const found = total === 0 ? t('editor.find.noResults') : t('editor.find.resultCount', { current, total });
  const isEmpty = total === 0;
  const replacementField = useRef<HTMLInputElement>(null);
  /** Between the two fields, Tab passes the buttons: who types on there would replace everything by nothing. */
  const onTab = (event: KeyboardEvent, isBackwards: boolean, next: HTMLInputElement | null): void => {
    // The find field passes false and reacts to plain Tab; the replacement field passes true and
    // reacts to Shift+Tab. While the second row is hidden, `next` is null and Tab moves on as
    // usual.
    if (event.key !== 'Tab' || event.shiftKey !== isBackwards || event.ctrlKey || !next) return;
    event.preventDefault();
    next.focus();
    next.select();
  };
  const onReplaceKey = (event: KeyboardEvent): void => {
    // May move the focus, but a Tab then ends at the check for Enter below.
    onTab(event, true, field.current);
    // Enter that confirms a composition of an input method must not replace anything.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // The focus stays in this field, so pressing Enter again replaces the next match.
    onReplace(replacement, false);
  };
  const onReplaceClick = (all: boolean): void => {
    onReplace(replacement, all);
    field.current?.focus(); // without a match left, the button can't keep the focus
  };
  return (
    <search className="editor-find-widget" dir={direction}>
      <div className="editor-find-widget__row">
        {replacing === null ? (
          <Search size={14} strokeWidth={1.75} aria-hidden />
        ) : (
          <FindButton
            label={t('editor.find.toggleReplace')}
            icon={replacing ? ChevronDown : ChevronRight}
            expanded={replacing}
            onClick={() => onReplacingChange(!replacing)}
          />
        )}
        <input
          ref={field}
          type="text"
          value={query}
          placeholder={t('editor.find.placeholder')}
          aria-label={t('editor.find.label')}
          autoComplete="off"
          spellCheck={false}
          onChange={({ target }) => onQuery(target.value)}
          onKeyDown={(event) => onTab(event, false, replacementField.current)}
        />
        <output className="editor-find-widget__result">{query === '' ? '' : found}</output>
        <FindButton
          label={t('editor.find.previous')}
          icon={ChevronUp}
          disabled={isEmpty}
          onClick={() => onStep('previous')}
        />
        <FindButton
          label={t('editor.find.next')}
          icon={ChevronDown}
          disabled={isEmpty}
          onClick={() => onStep('next')}
        />
        <FindButton
          label={t('editor.find.close')}
          icon={X}
          className="editor-find-widget__close"
          onClick={onClose}
        />
      </div>
      {replacing === true && (
        <div className="editor-find-widget__row">
          <input
            ref={replacementField}
            type="text"
            value={replacement}
            placeholder={t('editor.find.replacePlaceholder')}
            aria-label={t('editor.find.replaceLabel')}
            autoComplete="off"
            spellCheck={false}
            onChange={({ target }) => setReplacement(target.value)}
            onKeyDown={onReplaceKey}
          />
          <FindButton
            label={t('editor.find.replace')}
            icon={Replace}
            disabled={isEmpty}
            onClick={() => onReplaceClick(false)}
          />
          <FindButton
            label={t('editor.find.replaceAll')}
            icon={ReplaceAll}
            disabled={isEmpty}
            onClick={() => onReplaceClick(true)}
          />
        </div>
      )}
    </search>
  );
}

interface FindButtonProps {
  readonly label: string;
  /**
   * Any icon of the library fits; `X` merely lends its type.
   */
  readonly icon: typeof X;
  readonly className?: string;
  readonly disabled?: boolean;
  /**
   * Given by the toggle alone. Left undefined, React writes no `aria-expanded`, so the other
   * buttons don't pass for ones that unfold something.
   */
  readonly expanded?: boolean;
  readonly onClick: () => void;
}

function FindButton(props: FindButtonProps): ReactNode {
  const { label, icon: Icon, className, disabled = false, expanded, onClick } = props;
  return (
    <button
      type="button"
      className={className}
      title={label}
      aria-label={label}
      aria-expanded={expanded}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon size={14} strokeWidth={1.75} aria-hidden />
    </button>
  );
}
