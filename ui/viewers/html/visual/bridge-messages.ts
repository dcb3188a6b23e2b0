import { fieldsOf } from '#shared/fields.ts';

/*
 * What the page that is edited tells. It runs only our own script, but stands in a frame that a document fills: whatever
 * does not fit is dropped.
 */

export interface HtmlPoint {
  readonly x: number;
  readonly y: number;
}

export interface HtmlBox extends HtmlPoint {
  readonly width: number;
  readonly height: number;
}

const STYLE_NAMES = [
  'fontFamily',
  'fontSize',
  'fontWeight',
  'lineHeight',
  'color',
  'backgroundColor',
  'textAlign',
  'letterSpacing',
  'fontStyle',
  'textTransform',
  'textDecoration',
  'padding',
  'borderRadius',
  'width',
  'height',
  'margin',
  'direction',
] as const;

/** The element that was chosen on the page; places count from the frame's corner. */
export interface HtmlSelectionMessage {
  readonly type: 'selection';
  readonly id: string;
  /** "measure": it is the same, and may have moved. */
  readonly reason: 'focus' | 'select' | 'measure';
  /** Whoever chose it wants to edit it. */
  readonly edit: boolean;
  readonly rect: HtmlBox;
  readonly anchor: HtmlBox;
  /** How much of it is hidden on each side. */
  readonly clip: {
    readonly top: number;
    readonly right: number;
    readonly bottom: number;
    readonly left: number;
  };
  readonly styles: Partial<Readonly<Record<(typeof STYLE_NAMES)[number], string>>> & {
    /** It is turned or scaled, so that nothing can be laid over it. */
    readonly transformed?: boolean;
  };
}

export type HtmlFrameMessage =
  | { readonly type: 'ready'; readonly ids: readonly string[] }
  | { readonly type: 'viewport' | 'pointer'; readonly x: number; readonly y: number }
  | HtmlSelectionMessage
  | { readonly type: 'style-check'; readonly request: string; readonly supported: boolean }
  | { readonly type: 'clear' }
  /** The pointer is down on the page, or no longer. */
  | { readonly type: 'press'; readonly isHeld: boolean }
  /** Pressed before the input over the text had the focus. */
  | { readonly type: 'key'; readonly key: string }
  | { readonly type: 'history'; readonly direction: 'undo' | 'redo' };

/** Brings the page that is shown up to date. */
export type HtmlPreviewPatch =
  | { readonly id: string; readonly kind: 'text'; readonly value: string; readonly lineBreaks: boolean }
  | {
      readonly id: string;
      readonly kind: 'attribute';
      readonly name: 'src' | 'alt' | 'style';
      readonly value: string | null;
    };

export type HtmlHostMessage =
  | { readonly type: 'restore-scroll' | 'scroll'; readonly x: number; readonly y: number }
  | { readonly type: 'enabled'; readonly value: boolean }
  | { readonly type: 'base'; readonly value: string | null }
  | { readonly type: 'typing' | 'active' | 'reveal' | 'edit'; readonly id: string | null }
  | { readonly type: 'clear' }
  | { readonly type: 'patch'; readonly patches: readonly HtmlPreviewPatch[] }
  | {
      readonly type: 'check-style';
      readonly request: string;
      readonly id: string;
      readonly property: string;
      readonly value: string;
    };

const MAX_IDS = 12_000;
const FARTHEST = 10_000_000;
const MAX_STYLE = 256;
const MAX_KEY = 16;

/** Null for what no page of ours would tell. */
export function decodeHtmlBridgeMessage(value: unknown): HtmlFrameMessage | null {
  const { type, ...fields } = fieldsOf(value);
  switch (type) {
    case 'ready': {
      const { ids } = fields;
      return Array.isArray(ids) && ids.length <= MAX_IDS && ids.every(isTargetId) ? { type, ids } : null;
    }
    case 'viewport':
    case 'pointer': {
      const { x, y } = fields;
      return isPlace(x) && isPlace(y) ? { type, x, y } : null;
    }
    case 'selection':
      return decodeSelection(fields);
    case 'style-check': {
      const { request, supported } = fields;
      const fits = typeof request === 'string' && request.length < 80 && typeof supported === 'boolean';
      return fits ? { type, request, supported } : null;
    }
    case 'clear':
      return { type };
    case 'press': {
      const { isHeld } = fields;
      return typeof isHeld === 'boolean' ? { type, isHeld } : null;
    }
    case 'key': {
      const { key } = fields;
      return typeof key === 'string' && key.length <= MAX_KEY ? { type, key } : null;
    }
    case 'history': {
      const { direction } = fields;
      return direction === 'undo' || direction === 'redo' ? { type, direction } : null;
    }
    default:
      return null;
  }
}

function decodeSelection(fields: Readonly<Record<string, unknown>>): HtmlSelectionMessage | null {
  const { id, reason, edit } = fields;
  const rect = decodeBox(fields['rect']);
  const anchor = fields['anchor'] === undefined ? rect : decodeBox(fields['anchor']);
  const { top, right, bottom, left } = fieldsOf(fields['clip']);
  const isKnownReason = reason === 'focus' || reason === 'select' || reason === 'measure';
  if (!isTargetId(id) || !isKnownReason || typeof edit !== 'boolean' || !rect || !anchor) return null;
  if (!isLength(top) || !isLength(right) || !isLength(bottom) || !isLength(left)) return null;
  const told = fieldsOf(fields['styles']);
  const styles = STYLE_NAMES.flatMap((name) => {
    const style = told[name];
    return typeof style === 'string' && style.length <= MAX_STYLE ? [[name, style] as const] : [];
  });
  return {
    type: 'selection',
    id,
    reason,
    edit,
    rect,
    anchor,
    clip: { top, right, bottom, left },
    styles: { ...Object.fromEntries(styles), transformed: told['transformed'] === true },
  };
}

function decodeBox(value: unknown): HtmlBox | null {
  const { x, y, width, height } = fieldsOf(value);
  return isPlace(x) && isPlace(y) && isLength(width) && isLength(height) ? { x, y, width, height } : null;
}

function isTargetId(value: unknown): value is string {
  return typeof value === 'string' && /^t[\da-z]{1,8}$/.test(value);
}

function isPlace(value: unknown): value is number {
  return typeof value === 'number' && Math.abs(value) <= FARTHEST; // false for what is no number at all
}

function isLength(value: unknown): value is number {
  return isPlace(value) && value >= 0;
}
