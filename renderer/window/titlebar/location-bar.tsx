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
  const [shown, setShown] = useState({ path, text: path, isBeingTyped: false, isRefused: false });
  if (shown.path !== path) {
    setShown({ ...shown, path, ...(!shown.isBeingTyped && { text: path, isRefused: false }) });
  }
  const { text, isRefused } = shown;
  const address = t('shell.locationBar.address');
  const go = t('shell.locationBar.go');

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    const typed = text.trim();
    endTyping();
    const isThere = typed === '' || (await onNavigate(typed)); // an empty field shows again where one is
    setShown((now) =>
      now.isBeingTyped ? now : { ...now, text: isThere ? now.path : now.text, isRefused: !isThere },
    );
  }
  const endTyping = () => setShown((now) => ({ ...now, isBeingTyped: false }));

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
            setShown({ path, text: event.target.value, isBeingTyped: true, isRefused: false })
          }
          onBlur={endTyping}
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
