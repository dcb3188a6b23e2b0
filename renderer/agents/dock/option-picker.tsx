/*
 * Shows the current choice on a button and, after a click, a menu of the options, in groups and
 * with a search field when there are many. OptionPicker holds whether the menu is open, while
 * Options holds the search text. A choice travels from Options to OptionPicker, which closes the
 * menu and then passes the id on. The chosen value belongs to the caller, so the button changes
 * when new props arrive.
 */
import { Check, ChevronDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { holdsWords } from '#ui/core/holds-words.ts';
import { AnchoredMenu } from '#ui/kit/overlays/anchored-menu.tsx';
import { DesktopMenuItem, DesktopMenuSection } from '#ui/kit/overlays/desktop-menu.tsx';

export interface PickerOption {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  /** Also found by these. */
  readonly keywords?: string;
  readonly icon?: ReactNode;
  /** Those of one group stand together. */
  readonly group?: string;
}

interface OptionPickerProps {
  readonly label: string;
  readonly value: string | null;
  readonly options: readonly PickerOption[];
  readonly disabled: boolean;
  readonly onChoose: (id: string) => void;
}

/** So many can be seen at once. */
const MAX_UNSEARCHED = 8;

/** One of several; nothing where there is nothing to choose. */
export function OptionPicker({ label, value, options, disabled, onChoose }: OptionPickerProps): ReactNode {
  const place = useRef<HTMLSpanElement>(null);
  const [isOpen, setOpen] = useState(false);
  // This stands after the hooks because React needs the same hooks on each render, even when the
  // list fills or empties later.
  if (options.length === 0) return null;
  // The value may be an id that the list does not hold. The button then shows that id as it
  // stands, and the label if the value is null.
  const chosen = options.find(({ id }) => id === value);
  return (
    <span ref={place}>
      <button
        type="button"
        className="agent-option"
        title={label}
        aria-label={`${label}: ${chosen?.name ?? value ?? ''}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        {chosen?.icon}
        <bdi>{chosen?.name ?? value ?? label}</bdi>
        {!disabled && <ChevronDown size={12} strokeWidth={1.75} aria-hidden />}
      </button>
      <AnchoredMenu
        className="agent-option-menu"
        open={isOpen && !disabled}
        anchorRef={place}
        ariaLabel={label}
        preferredWidth={options.some(({ description }) => description) ? 300 : 200}
        onDismiss={() => setOpen(false)}
      >
        <Options
          {...{ label, value, options }}
          onChoose={(id) => {
            setOpen(false);
            onChoose(id);
          }}
        />
      </AnchoredMenu>
    </span>
  );
}

/**
 * Filters the options, sorts the matches into groups and renders a section for each. An option
 * without a group falls under the empty name. Headings appear only when the matches span more than
 * one group, so a flat list has none.
 */
function Options({ value, options, onChoose }: Omit<OptionPickerProps, 'disabled'>): ReactNode {
  const { t } = useLocalization();
  const field = useRef<HTMLInputElement>(null);
  const [search, setSearch] = useState('');
  // With eight options or fewer there is no field, the ref stays null and the focus is left alone.
  useLayoutEffect(() => field.current?.focus(), []);
  // The group name is searched along with the name, description and keywords, so a word from each
  // can narrow the list together. The id is not searched.
  const found = options.filter(({ name, description = '', keywords = '', group = '' }) =>
    holdsWords([name, description, keywords, group].join(' '), search),
  );
  // Groups keep the order of their first match, and members keep the order of the list: A1, B1, A2
  // becomes A1, A2, B1. The first match is therefore also the first row on screen, which is the
  // one Enter chooses.
  const groups = Map.groupBy(found, ({ group = '' }) => group);
  return (
    <>
      {options.length > MAX_UNSEARCHED && (
        <input
          ref={field}
          type="search"
          dir="auto"
          value={search}
          aria-label={t('agent.model.search')}
          placeholder={t('agent.model.search')}
          onChange={({ target }) => setSearch(target.value)}
          onKeyDown={(event) => {
            // An Enter that confirms an input method's composition must not choose an option, and
            // without a match there is nothing to choose.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing || !found[0]) return;
            event.preventDefault();
            onChoose(found[0].id);
          }}
        />
      )}
      {[...groups].map(([group, members]) => (
        <DesktopMenuSection key={group} label={groups.size > 1 ? <bdi>{group}</bdi> : undefined}>
          {members.map(({ id, name, description, icon }) => (
            <DesktopMenuItem
              key={id}
              role="menuitemradio"
              aria-checked={id === value}
              icon={icon}
              label={<bdi>{name}</bdi>}
              detail={description ? <bdi title={description}>{description}</bdi> : undefined}
              trailing={id === value ? <Check size={14} strokeWidth={1.75} aria-hidden /> : undefined}
              onClick={() => onChoose(id)}
            />
          ))}
        </DesktopMenuSection>
      ))}
      {found.length === 0 && <p role="status">{t('agent.model.nothingFound')}</p>}
    </>
  );
}
