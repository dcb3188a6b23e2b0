/** `- [x] done` */
export interface MarkdownTaskLine {
  readonly from: number;
  readonly to: number;
  readonly depth: number;
  readonly checked: boolean;
  /** Indentation, marker, checkbox and one space. */
  readonly prefixFrom: number;
  readonly prefixTo: number;
  readonly checkboxFrom: number;
  readonly checkboxTo: number;
  readonly content: string;
  readonly contentFrom: number;
  readonly contentTo: number;
}

/** Not a link that is called so, as `- [X](https://x.com/name)`. */
const TASK = /^(((?:[ \t]*>[ \t]?)*\s*)(?:[-*+]|\d+[.)])\s+)\[([ xX])\](?![([])\s?/;

export function getMarkdownTaskLine({
  from,
  to,
  text,
}: {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}): MarkdownTaskLine | null {
  const match = TASK.exec(text);
  if (!match) return null;
  const [prefix, beforeBox = '', indentation = '', state] = match;
  const contentFrom = from + prefix.length;
  return {
    from,
    to,
    depth: getListDepth(indentation),
    checked: state !== ' ',
    prefixFrom: from,
    prefixTo: contentFrom,
    checkboxFrom: from + beforeBox.length,
    checkboxTo: from + beforeBox.length + 3,
    content: text.slice(prefix.length),
    contentFrom,
    contentTo: to,
  };
}

/** Two spaces are a level, a tab is two. */
function getListDepth(indentation: string): number {
  return Math.floor(indentation.replaceAll('\t', '    ').length / 2);
}
