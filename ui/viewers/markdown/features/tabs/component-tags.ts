/** A tag of a component: unlike those of HTML, its name begins with a capital. */
export interface MdxComponentTag {
  readonly from: number;
  readonly to: number;
  readonly name: string;
  readonly isClosing: boolean;
  readonly isSelfClosing: boolean;
  readonly attributes: string;
}

const TAG = /<(\/?)([A-Z][\w.-]*)((?:"[^"]*"|'[^']*'|\{[^{}]*\}|[^<>"'{}])*)>/y;
const FENCE = /^[ \t>]*(`{3,}|~{3,})/;

/** All of a text, but for what stands in blocks of code. */
export function scanMdxComponentTags(text: string): readonly MdxComponentTag[] {
  const tags: MdxComponentTag[] = [];
  let fence = '';
  for (let start = 0; start < text.length;) {
    const end = text.indexOf('\n', start);
    const lineTo = end === -1 ? text.length : end;
    const mark = readFence(text.slice(start, lineTo));
    let next = lineTo + 1;
    if (mark) fence = nextFence(fence, mark);
    else if (fence === '') {
      for (let index = text.indexOf('<', start); index !== -1 && index < lineTo;) {
        const tag = readTag(text, index);
        if (tag) tags.push(tag);
        const from = tag?.to ?? index + 1;
        next = Math.max(next, from); // it may go over several lines
        index = text.indexOf('<', from);
      }
    }
    start = next;
  }
  return tags;
}

export function readFence(line: string): string | null {
  return FENCE.exec(line)?.[1] ?? null;
}

/** The mark of the code in which the next line stands; empty outside. */
export function nextFence(current: string, mark: string): string {
  if (current === '') return mark;
  return mark.startsWith(current) ? '' : current;
}

function readTag(text: string, from: number): MdxComponentTag | null {
  TAG.lastIndex = from;
  const match = TAG.exec(text);
  if (!match) return null;
  const [whole, slash, name = '', rest = ''] = match;
  const isClosing = slash === '/';
  const attributes = rest.replace(/\/\s*$/, '');
  if (isClosing && attributes.trim() !== '') return null;
  const isSelfClosing = !isClosing && attributes !== rest;
  return { from, to: from + whole.length, name, isClosing, isSelfClosing, attributes };
}
