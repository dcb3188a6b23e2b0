/*
 * Draws the bar of controls for the selected element of an edited page. What it shows is read from
 * the `selection` message, and what is chosen goes out through `apply` as a style or attribute
 * operation, so the bar holds no styles of its own. Its one piece of state is the open tray: a
 * palette for the text or background colour, or the field for the picture's description. Lists,
 * the file dialog and compositions can take the focus from the text, so their begin and end are
 * told to the parent through callbacks.
 */
import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  Bold,
  ImageUp,
  PaintBucket,
  RotateCcw,
  Text,
} from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { focusQuietly } from '../../../kit/overlays/focus.ts';
import type { HtmlEditOperation } from '../source/compile-edit.ts';
import type { HtmlSelectionMessage } from './bridge-messages.ts';

const COLORS = [
  '#111827',
  '#64748b',
  '#ffffff',
  '#ef4444',
  '#f97316',
  '#22c55e',
  '#14b8a6',
  '#2563eb',
  '#8b5cf6',
] as const;
const FONT_SIZES = [12, 14, 16, 18, 20, 24, 28, 32, 40, 48, 64, 72] as const;
const ALIGNMENTS = [
  ['left', AlignLeft],
  ['center', AlignCenter],
  ['right', AlignRight],
] as const;
/**
 * In pixels. `toggleTray` reckons with it before the tray is drawn, so the tray has to be this
 * wide for its centring and its right limit to hold.
 */
const TRAY_WIDTH = 154;
const PANE_MARGIN = 8;

type Palette = 'color' | 'background-color' | 'alt';

interface HtmlFloatingToolbarProps {
  readonly selection: HtmlSelectionMessage;
  readonly pane: RefObject<HTMLElement | null>;
  readonly hasText: boolean;
  readonly isImage: boolean;
  readonly alt: string;
  readonly disabled: boolean;
  readonly apply: (operation: HtmlEditOperation) => boolean;
  /** Null where pictures can't be stored. */
  readonly importImage: ((file: File) => void) | null;
  /** The text for those who can't see the picture is being written. */
  readonly onDescribing: (isOpen: boolean) => void;
  /**
   * True from the press on the size list or the opening of the file dialog. Several events may
   * report the end of the same control, so false can come more than once in a row.
   */
  readonly onNativeControl: (isOpen: boolean) => void;
  readonly onComposition: (isComposing: boolean) => void;
}

/** What can be changed of the element, besides its text. */
export function HtmlFloatingToolbar(props: HtmlFloatingToolbarProps): ReactNode {
  const { selection, hasText, isImage, disabled, apply, importImage } = props;
  const { pane, onNativeControl, onComposition } = props;
  const { styles } = selection;
  const { t } = useLocalization();
  const bar = useRef<HTMLDivElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  // The button that opened the tray, which gets the focus back when a colour has been chosen with
  // the keyboard.
  const opener = useRef<HTMLElement>(null);
  /** Whoever chooses a size with the pointer writes on there. */
  const writtenIn = useRef<Element>(null);
  // `left` counts from the left edge of the bar, not of the window.
  const [tray, setTray] = useState<{ readonly palette: Palette; readonly left: number } | null>(null);
  const setStyle = (
    property: 'color' | 'background-color' | 'font-size' | 'font-weight' | 'text-align',
    value: string,
  ) => apply({ kind: 'style', property, value });

  // A file dialog that is cancelled may bring no change event, but the window gets its focus back,
  // which ends the native control here. The cleanup reports both ends, or a bar that goes away
  // halfway would leave the parent waiting.
  useEffect(() => {
    const close = () => onNativeControl(false);
    addEventListener('focus', close);
    return () => {
      removeEventListener('focus', close);
      onNativeControl(false);
      onComposition(false);
    };
  }, [onNativeControl, onComposition]);

  // Whoever opens the colours with the keyboard chooses one with it.
  useLayoutEffect(() => {
    // A press with the pointer leaves the focus where it was, so a focused opener points to the
    // keyboard. The tray for the description has no button to find, and its field takes the focus
    // by itself.
    if (tray && document.activeElement === opener.current)
      bar.current!.querySelector<HTMLElement>('.html-toolbar-tray button')?.focus();
  }, [tray]);

  /** A colour that was chosen with the keyboard would take the focus along. */
  function closeTray(): void {
    const { activeElement } = document;
    // This has to come before the tray is removed: afterwards the focused button is gone, and the
    // focus with it.
    if (tray && tray.palette !== 'alt' && activeElement?.closest('.html-toolbar-tray'))
      opener.current?.focus();
    setTray(null);
  }

  /** Also for whoever writes on in the text: that stays open, as does the toolbar itself. */
  const giveUpTray = useStableEventCallback((event: KeyboardEvent): void => {
    // Escape within a composition belongs to the input method. With no tray open the key passes on
    // untouched; with one open it is stopped here, so the first Escape closes the tray and the
    // next one reaches the other handlers.
    if (event.key !== 'Escape' || event.isComposing || !tray) return;
    event.stopPropagation();
    closeTray();
  });
  useEffect(() => {
    const area = pane.current!;
    // Capturing at the pane gets the key before the elements inside it do, such as the textarea
    // that is being written in.
    area.addEventListener('keydown', giveUpTray, { capture: true });
    return () => area.removeEventListener('keydown', giveUpTray, { capture: true });
  }, [pane, giveUpTray]);

  /** Centred on its button, and within the pane. */
  function toggleTray(palette: Palette, button: HTMLElement): void {
    // A second press on the same button closes the tray; a press on another button moves it there
    // with its own palette.
    if (tray?.palette === palette) return setTray(null);
    opener.current = button;
    const anchor = (palette === 'alt' ? bar.current! : button).getBoundingClientRect();
    const own = bar.current!.getBoundingClientRect();
    const area = pane.current!.getBoundingClientRect();
    // A button at 400 that is 24 wide gives 400 + 12 - 77 = 335. In a pane from 0 to 1000 the last
    // place is 1000 - 8 - 154 = 838, so 335 stands; a button at 960 would give 895 and is held at
    // 838.
    const centred = anchor.left + anchor.width / 2 - TRAY_WIDTH / 2;
    const last = area.right - PANE_MARGIN - TRAY_WIDTH;
    // The left margin is applied last and so wins in a pane too narrow for both. Taking off
    // `own.left` turns window coordinates into those of the bar: 335 with a bar at 300 becomes 35.
    setTray({ palette, left: Math.max(area.left + PANE_MARGIN, Math.min(centred, last)) - own.left });
  }

  const fontSize = styles.fontSize ?? '16px';
  // The list needs an option for the size the element has, or the select couldn't show it. 17.6px
  // is put between 16 and 18, while 16px is already there and the set drops it.
  const sizes = [...new Set([...FONT_SIZES, Number.parseFloat(fontSize)])].toSorted(
    (one, other) => one - other,
  );
  // Weights arrive as text, mostly numbers: '600' counts as bold and the button then sets 400,
  // while '500' doesn't and gets 700. A missing weight becomes NaN, which is not bold.
  const isBold = styles.fontWeight === 'bold' || Number(styles.fontWeight) >= 600;
  const alignment = styles.textAlign === 'start' ? 'left' : styles.textAlign;
  return (
    <div
      ref={bar}
      role="presentation"
      className="html-toolbar"
      onPointerDown={(event) => {
        event.stopPropagation();
        // The list and the fields need the default action to open or to take the focus; the
        // buttons work without it.
        if (!(event.target as Element).closest('select, input')) event.preventDefault(); // the caret stays
      }}
      onKeyDown={(event) => {
        // The pattern takes one visible character: 'a' or '5' moves the focus during keydown, so
        // that the character itself lands in the textarea. Space and longer names such as 'Enter'
        // don't match and still press the button.
        const { key, ctrlKey, metaKey, altKey } = event;
        // Tab led here from the text. What is typed belongs there; digits would choose another font size.
        if (/^\S$/u.test(key) && !ctrlKey && !metaKey && !altKey)
          pane.current!.querySelector('textarea')?.focus({ preventScroll: true });
      }}
    >
      {tray && (
        <div
          className="html-toolbar-tray"
          role="dialog"
          aria-label={
            tray.palette === 'alt' ? t('editor.html.altText') : t(`editor.html.style.${tray.palette}`)
          }
          style={{ left: tray.left }}
        >
          {tray.palette === 'alt' ? (
            <AltText {...props} close={() => setTray(null)} />
          ) : (
            <ColorTray
              choose={(color) => {
                // The branch around this has ruled out 'alt'. The reset button comes this way too,
                // with an empty string as the colour.
                setStyle(tray.palette as 'color' | 'background-color', color);
                closeTray();
              }}
            />
          )}
        </div>
      )}
      <div
        className="html-toolbar-row"
        role="toolbar"
        aria-label={t('editor.html.formatText')}
        data-mv-scrollbar="hidden"
      >
        {hasText && (
          <>
            <select
              aria-label={t('editor.html.style.font-size')}
              title={t('editor.html.style.font-size')}
              value={fontSize}
              disabled={disabled}
              onPointerDown={() => {
                // The focus has not moved yet at pointerdown, so this is still the element that
                // was being written in.
                writtenIn.current = document.activeElement;
                onNativeControl(true);
              }}
              onBlur={() => onNativeControl(false)}
              onKeyDown={({ key }) => (key === 'Escape' || key === 'Enter') && onNativeControl(false)}
              onChange={({ target }) => {
                onNativeControl(false);
                setStyle('font-size', target.value);
                // Only a textarea gets the focus back; someone who came to the list with the
                // keyboard stays in it. Forgetting the element afterwards keeps a later choice by
                // keyboard from jumping to it.
                if (writtenIn.current instanceof HTMLTextAreaElement) focusQuietly(writtenIn.current);
                writtenIn.current = null;
              }}
            >
              {sizes.map((size) => (
                <option key={size} value={`${size}px`}>
                  {size}
                </option>
              ))}
            </select>
            <ToolButton
              label={t('editor.html.bold')}
              pressed={isBold}
              disabled={disabled}
              onPress={() => setStyle('font-weight', isBold ? '400' : '700')}
            >
              <Bold size={14} aria-hidden />
            </ToolButton>
            <ToolButton
              label={t('editor.html.style.color')}
              pressed={tray?.palette === 'color'}
              disabled={disabled}
              onPress={(button) => toggleTray('color', button)}
            >
              <span className="html-color-letter" style={{ color: styles.color }}>
                A
              </span>
            </ToolButton>
          </>
        )}
        <ToolButton
          label={t('editor.html.style.background-color')}
          pressed={tray?.palette === 'background-color'}
          disabled={disabled}
          onPress={(button) => toggleTray('background-color', button)}
        >
          <span className="html-color-chip" style={{ background: styles.backgroundColor }}>
            <PaintBucket size={10} aria-hidden />
          </span>
        </ToolButton>
        {hasText &&
          ALIGNMENTS.map(([side, Icon]) => (
            <ToolButton
              key={side}
              label={t(`editor.html.align.${side}`)}
              pressed={alignment === side}
              disabled={disabled}
              onPress={() => setStyle('text-align', side)}
            >
              <Icon size={14} aria-hidden />
            </ToolButton>
          ))}
        {isImage && (
          <>
            <ToolButton
              label={t('editor.html.replaceImage')}
              disabled={disabled || !importImage}
              onPress={() => {
                // Told before the dialog opens, since that takes the focus from the window.
                onNativeControl(true);
                picker.current!.click();
              }}
            >
              <ImageUp size={14} aria-hidden />
            </ToolButton>
            <input
              ref={picker}
              type="file"
              hidden
              accept="image/png,image/jpeg,image/gif,image/webp"
              onChange={({ target }) => {
                onNativeControl(false);
                const file = target.files?.[0];
                // The file is taken out first, because this empties the list. Without emptying it,
                // choosing the same file again would bring no change event.
                target.value = '';
                if (file) importImage?.(file);
              }}
            />
            <ToolButton
              label={t('editor.html.altText')}
              pressed={tray?.palette === 'alt'}
              disabled={disabled}
              onPress={(button) => toggleTray('alt', button)}
            >
              <Text size={14} aria-hidden />
            </ToolButton>
          </>
        )}
      </div>
    </div>
  );
}

interface ToolButtonProps {
  readonly label: string;
  /**
   * Left out for a button that only acts: `aria-pressed` is then absent, and it isn't announced as
   * a toggle.
   */
  readonly pressed?: boolean;
  readonly disabled: boolean;
  /**
   * Gets the button itself, even when the press was on the icon in it, so that a tray can be
   * placed by it.
   */
  readonly onPress: (button: HTMLElement) => void;
  readonly children: ReactNode;
}

function ToolButton({ label, pressed, disabled, onPress, children }: ToolButtonProps): ReactNode {
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      disabled={disabled}
      onClick={({ currentTarget }) => onPress(currentTarget)}
    >
      {children}
    </button>
  );
}

/**
 * Hands on the chosen colour as text, or an empty string to take the style away. Applying it and
 * closing the tray are left to `choose`.
 */
function ColorTray({ choose }: { readonly choose: (color: string) => void }): ReactNode {
  const { t } = useLocalization();
  return (
    <>
      {COLORS.map((color) => (
        <button
          key={color}
          type="button"
          className="html-color-chip"
          style={{ background: color }}
          title={color}
          aria-label={t('editor.html.chooseColor', { color })}
          onClick={() => choose(color)}
        />
      ))}
      <button
        type="button"
        title={t('editor.html.removeStyle')}
        aria-label={t('editor.html.removeStyle')}
        onClick={() => choose('')}
      >
        <RotateCcw size={13} aria-hidden />
      </button>
    </>
  );
}

/** For those who can't see the picture. */
function AltText({
  alt,
  disabled,
  apply,
  onDescribing,
  onComposition,
  close,
}: Pick<HtmlFloatingToolbarProps, 'alt' | 'disabled' | 'apply' | 'onDescribing' | 'onComposition'> & {
  readonly close: () => void;
}): ReactNode {
  const { t } = useLocalization();
  // `alt` is just the starting value. What is typed lives here, so the field can show
  // half-composed text that hasn't been written yet.
  const [text, setText] = useState(alt);
  // A ref, because the change handler has to see the new value at once, without waiting for
  // another render.
  const isComposing = useRef(false);
  useEffect(() => {
    onDescribing(true);
    return () => onDescribing(false);
  }, [onDescribing]);
  const write = (value: string) => apply({ kind: 'attribute', name: 'alt', value });
  const compose = (isGoingOn: boolean): void => {
    isComposing.current = isGoingOn;
    onComposition(isGoingOn);
  };
  return (
    <input
      type="text"
      // oxlint-disable-next-line jsx-a11y/no-autofocus -- it was asked for
      autoFocus
      aria-label={t('editor.html.altText')}
      placeholder={t('editor.html.altText')}
      value={text}
      disabled={disabled}
      onChange={({ target: { value } }) => {
        setText(value);
        // Each ordinary keystroke is written straight away, but the steps of a composition are
        // only shown.
        if (!isComposing.current) write(value);
      }}
      onCompositionStart={() => compose(true)}
      onCompositionEnd={({ currentTarget: { value } }) => {
        // The flag is lowered first, then the finished text is written once, as the changes during
        // the composition were held back.
        compose(false);
        write(value);
      }}
      onKeyDown={({ key, nativeEvent, currentTarget: { value } }) => {
        // An Enter that accepts a composed word must not close the field.
        if (key !== 'Enter' || nativeEvent.isComposing) return;
        write(value);
        close();
      }}
    />
  );
}
