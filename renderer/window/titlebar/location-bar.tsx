/*
 * Shows the current path in a field where another can be typed and submitted. One state object
 * holds the text, the path it was last matched with, and whether the user is busy with the field.
 * A new `path` replaces the text only while nobody is changing it, and an answer from `onNavigate`
 * counts only if the field still holds what was submitted.
 */
import { ArrowRight, ChevronDown, Folder } from 'lucide-react';
import { useState, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './location-bar.css';

interface DesktopShellLocationBarProps {
  readonly path: string;
  /** Answers whether there is such a place. */
  readonly onNavigate: (typed: string) => Promise<boolean>;
}

/** An address bar below the title bar. */
export function DesktopShellLocationBar({ path, onNavigate }: DesktopShellLocationBarProps): ReactNode {
  const { t } = useLocalization();
  // `path` here is the last one taken over from the props and may lag behind them while a change
  // is about to begin.
  const [shown, setShown] = useState({ path, text: path, isBeingChanged: false, isRefused: false });
  // A new text would unmark what somebody is about to type over.
  const isAboutToChange = shown.isBeingChanged && shown.text === shown.path;
  // Setting state during render is allowed here because the copied `path` makes the condition
  // false next time. With `/kitchen` typed over `/garden`, a new path `/garden/plan.txt` is noted
  // but the text stays. An untouched text waits until the field is left or edited.
  if (shown.path !== path && !isAboutToChange) {
    setShown({ ...shown, path, ...(!shown.isBeingChanged && { text: path, isRefused: false }) });
  }
  const { text, isRefused } = shown;
  const address = t('shell.locationBar.address');
  const go = t('shell.locationBar.go');

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    const typed = text.trim();
    // Must come before the wait: if `isBeingChanged` is true afterwards, the user has turned to
    // the field again.
    endChange();
    const isThere = typed === '' || (await onNavigate(typed)); // an empty field shows again where one is
    // `text` is what was submitted, while `now` is the state when the answer arrives. A refused
    // address stays as typed, and an accepted one gives way to the current path.
    setShown((now) =>
      now.isBeingChanged || now.text !== text
        ? now // something newer is there
        : { ...now, text: isThere ? now.path : text, isRefused: !isThere },
    );
  }
  // Called on focus and also when a range is selected, because after Enter the field keeps the
  // focus and no new focus event would come.
  const beginChange = () => setShown((now) => ({ ...now, isBeingChanged: true }));
  const endChange = () => setShown((now) => ({ ...now, isBeingChanged: false }));

  return (
    <form
      className="desktop-shell-location-bar"
      data-window-no-drag="true"
      onSubmit={(event) => void submit(event)}
    >
      <span className="desktop-shell-location-bar-label">{address}</span>
      <span className="desktop-shell-location-bar-field">
        <Folder className="desktop-shell-location-bar-icon" size={14} strokeWidth={1.75} aria-hidden />
        <input
          className="desktop-shell-location-bar-value"
          type="text"
          dir="ltr"
          aria-label={address}
          aria-invalid={isRefused || undefined}
          spellCheck={false}
          title={text}
          value={text}
          onChange={(event) =>
            setShown({ path, text: event.target.value, isBeingChanged: true, isRefused: false })
          }
          onFocus={beginChange}
          onSelect={({ currentTarget: { selectionStart, selectionEnd } }) =>
            selectionStart !== selectionEnd && beginChange()
          }
          onBlur={endChange}
        />
        <ChevronDown
          className="desktop-shell-location-bar-dropdown"
          size={12}
          strokeWidth={1.75}
          aria-hidden
        />
      </span>
      <button type="submit" className="desktop-shell-location-bar-go" aria-label={go}>
        <ArrowRight className="mv-directional-icon" size={14} strokeWidth={1.75} aria-hidden />
        <span>{go}</span>
      </button>
    </form>
  );
}
