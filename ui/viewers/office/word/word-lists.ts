import { replaceSignFont } from './word-letters.ts';
import type { WordListLevel, WordModel, WordNode, WordStyleLookup } from './word-model.ts';
import { formatWordNumber } from './word-numbers.ts';

const LAST_LEVEL = 8;
const GAPS: Readonly<Record<string, readonly WordNode[]>> = {
  tab: [{ type: 'tab' }],
  space: [{ type: 'text', text: ' ' }],
};

/**
 * Writes the numbers and bullets of lists into their paragraphs. The renderer would count each list anew, though
 * several often go on with the same numbers, and would write all levels of "1.a" in the way of the last.
 */
export function numberWordLists(
  { numberingPart, stylesPart }: WordModel,
  roots: readonly WordNode[],
  findProperties: WordStyleLookup,
): void {
  if (!numberingPart) return;
  const { numberings, abstractNumberings, domNumberings } = numberingPart;
  const lists = new Map(numberings.map((list) => [list.id, list]));
  const levels = new Map(domNumberings.map((level) => [`${level.id} ${level.level}`, { ...level }]));
  for (const level of domNumberings) {
    if (level.bullet) continue; // a picture, which the renderer draws
    level.levelText = undefined;
    level.format = 'none';
  }
  /** By the definition that lists share. */
  const counts = new Map<string, (number | undefined)[]>();
  const begun = new Set<string>();

  /** A list can name a style that names the real one. */
  const findList = (id: string): string => {
    const link = abstractNumberings.find((list) => list.id === lists.get(id)?.abstractId)?.numberingStyleLink;
    const style = link && stylesPart?.styles.find((candidate) => candidate.id === link);
    return (style && style.paragraphProps?.numbering?.id) || id;
  };

  function count(level: WordListLevel): (number | undefined)[] {
    const list = lists.get(level.id)!;
    const numbers = counts.get(list.abstractId) ?? [];
    counts.set(list.abstractId, numbers);
    const isNew = !begun.has(level.id);
    begun.add(level.id);
    const restarts = new Map(list.overrides.map(({ level: number, start }) => [number, start]));
    const start = (number: number): number =>
      restarts.get(number) ?? levels.get(`${level.id} ${number}`)?.start ?? 1;
    for (const [number, first] of restarts) if (isNew && first !== undefined) numbers[number] = undefined;
    for (let above = 0; above < level.level; above += 1) numbers[above] ??= start(above);
    numbers[level.level] = (numbers[level.level] ?? start(level.level) - 1) + 1;
    numbers.length = level.level + 1; // those below begin anew
    return numbers;
  }

  function write(paragraph: WordNode): void {
    const given = findProperties(paragraph).flatMap(({ numbering }) => numbering ?? []);
    const found = given.find(({ id }) => id !== undefined)?.id;
    if (found === undefined) return;
    const id = findList(found);
    const ofStyle = domNumberings.find(
      (level) => level.id === id && level.pStyleName === paragraph.styleName,
    );
    const number = given.find(({ level }) => level !== undefined)?.level ?? ofStyle?.level ?? 0;
    paragraph.numbering = { id, level: number };
    const level = levels.get(`${id} ${number}`);
    if (!level || level.bullet || level.level > LAST_LEVEL) return;
    const numbers = count(level);
    const text = (level.levelText ?? '').replace(/%(\d)/g, (_, place: string) => {
      const index = Number(place) - 1;
      return formatWordNumber(numbers[index] ?? 1, levels.get(`${id} ${index}`)?.format);
    });
    const signs = replaceSignFont(text, level.rStyle['font-family']);
    const { 'font-family': family = '', ...style } = level.rStyle;
    const label: WordNode = {
      type: 'run',
      cssStyle: { ...style, ...(signs === null && family !== '' && { 'font-family': family }) },
      children: [{ type: 'text', text: signs ?? text }, ...(text === '' ? [] : (GAPS[level.suff] ?? []))],
    };
    paragraph.children = [label, ...(paragraph.children ?? [])];
  }

  const visit = (node: WordNode): void => {
    if (node.type === 'paragraph') write(node);
    node.children?.forEach(visit);
  };
  roots.forEach(visit);
}
