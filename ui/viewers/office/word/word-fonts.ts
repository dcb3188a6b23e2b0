import type { WordModel, WordNode } from './word-model.ts';

/** Of fonts. A small file can name one of many megabytes thousands of times. */
const MOST_FACES = 60;

let families = 0;

/**
 * The fonts that a document brings along. They get names of their own, which the document then uses: under their real
 * ones they would also change the letters of the rest of the window.
 */
export async function readWordFonts(
  model: WordModel,
  roots: readonly WordNode[],
): Promise<readonly FontFace[]> {
  const names = new Map<string, string>();
  const faces: Promise<FontFace | null>[] = [];
  for (const { name, embedFontRefs } of model.fontTablePart?.fonts ?? []) {
    if (embedFontRefs.length === 0) continue;
    families += 1;
    const family = `word-font-${families}`;
    names.set(name.toLowerCase(), family);
    for (const { id, key, type } of embedFontRefs.slice(0, MOST_FACES - faces.length)) {
      const looks = {
        weight: /bold/i.test(type) ? 'bold' : 'normal',
        style: /italic/i.test(type) ? 'italic' : 'normal',
      };
      faces.push(loadFace(family, model.loadFont(id, key), looks));
    }
  }
  if (names.size === 0) return [];

  const rename = (style: Record<string, string> | undefined): void => {
    if (!style?.['font-family']) return;
    style['font-family'] = style['font-family']
      .split(',')
      .flatMap((name) =>
        [
          names.get(
            name
              .trim()
              .replace(/^['"]|['"]$/g, '')
              .toLowerCase(),
          ) ?? [],
          name,
        ].flat(),
      )
      .join(',');
  };
  const visit = (node: WordNode): void => {
    rename(node.cssStyle);
    node.children?.forEach(visit);
  };
  roots.forEach(visit);
  for (const { values } of model.stylesPart?.styles.flatMap(({ styles }) => styles) ?? []) rename(values);
  const { majorFont, minorFont } = model.themePart?.theme?.fontScheme ?? {};
  for (const font of [majorFont, minorFont]) {
    const family = names.get(font?.latinTypeface?.toLowerCase() ?? '');
    if (font && family) font.latinTypeface = `${family}, ${font.latinTypeface}`;
  }
  return (await Promise.all(faces)).filter((face) => face !== null);
}

/** Null for one that is damaged: the document is shown in other letters. */
async function loadFace(
  family: string,
  address: Promise<string | null>,
  looks: FontFaceDescriptors,
): Promise<FontFace | null> {
  try {
    return await new FontFace(family, `url(${JSON.stringify(await address)})`, looks).load();
  } catch {
    return null;
  }
}
