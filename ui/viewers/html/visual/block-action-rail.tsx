/*
 * Draws the pencil beside the chosen element and the holder for its tools. A layout effect
 * measures the pane and the menu, lets placeRail work out the places, keeps them as state and
 * tells the parent where the pencil is. It runs again when the selection or the editing state
 * changes, and the observer repeats the placing when a size changes. Until there is a layout, the
 * whole rail stays hidden.
 */
import { Pencil } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { HtmlBox, HtmlSelectionMessage } from './bridge-messages.ts';
import { placeRail, type RailLayout } from './place-rail.ts';

interface HtmlBlockActionRailProps {
  readonly selection: HtmlSelectionMessage;
  readonly pane: RefObject<HTMLElement | null>;
  /** Hears where the pencil is, and null when there is none. */
  readonly onHandle: (box: HtmlBox | null) => void;
  /** The element is being edited. */
  readonly isActive: boolean;
  readonly keep: () => void;
  readonly activate: () => void;
  readonly children: ReactNode;
}

/** The pencil beside the chosen element, and its tools once it is edited. */
export function HtmlBlockActionRail(props: HtmlBlockActionRailProps): ReactNode {
  const { selection, pane, onHandle, isActive, keep, activate, children } = props;
  const { t } = useLocalization();
  const menu = useRef<HTMLDivElement>(null);
  const [layout, setLayout] = useState<RailLayout | null>(null);

  useLayoutEffect(() => {
    const area = pane.current;
    if (!area) return;
    const place = (): void => {
      // Without children there is no menu element, so its size counts as 0 by 0.
      const { offsetWidth = 0, offsetHeight = 0 } = menu.current ?? {};
      const next = placeRail(
        selection,
        { width: area.clientWidth, height: area.clientHeight },
        { width: offsetWidth, height: offsetHeight },
        isActive,
      );
      // No pencil is drawn during editing, so the parent is told that there is none even though a
      // layout exists.
      onHandle(isActive ? null : (next?.handle ?? null));
      // Handing back the known object when nothing has moved lets React skip the render.
      setLayout((known) => (JSON.stringify(known) === JSON.stringify(next) ? known : next));
    };
    const sizes = new ResizeObserver(place);
    sizes.observe(area);
    // The menu may come or go with isActive; that is a dependency, so a new run finds the menu
    // that is there now.
    if (menu.current) sizes.observe(menu.current);
    place();
    return () => {
      // The parent must not go on reckoning with a pencil whose place belongs to an old selection.
      sizes.disconnect();
      onHandle(null);
    };
  }, [selection, pane, onHandle, isActive]);

  return (
    <div
      className="html-block-rail"
      data-placement={layout?.dock}
      style={{
        insetBlockStart: layout?.y ?? 0,
        height: layout?.height,
        visibility: layout ? undefined : 'hidden',
      }}
    >
      {!isActive && (
        <button
          type="button"
          className="html-edit-block"
          data-html-control
          style={{ left: layout?.handle.x, top: layout ? layout.handle.y - layout.y : 0 }}
          title={t('editor.html.editBlock')}
          aria-label={t('editor.html.editBlock')}
          onPointerEnter={keep}
          onFocus={keep}
          onClick={activate}
        >
          <Pencil size={14} strokeWidth={1.75} aria-hidden />
        </button>
      )}
      {children !== null && (
        <div
          ref={menu}
          className="html-block-menu"
          data-html-control
          style={{
            left: layout?.menu?.x ?? 0,
            top: layout?.menu?.y ?? 0,
            visibility: layout?.menu ? undefined : 'hidden',
          }}
          onPointerEnter={keep}
          onFocus={keep}
        >
          {children}
        </div>
      )}
    </div>
  );
}
