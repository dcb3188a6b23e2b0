import { SaxesParser } from 'saxes';

export type XmlAttributes = Readonly<Record<string, string>>;

interface XmlHandlers {
  /** Names come without their prefix, those of attributes with it. */
  readonly open?: (name: string, attributes: XmlAttributes, parents: readonly string[]) => void;
  readonly close?: (name: string, parents: readonly string[]) => void;
  readonly text?: (text: string, parents: readonly string[]) => void;
}

const MAX_DEPTH = 256;

export interface XmlReader {
  write(piece: string): void;
  close(): void;
}

/** Reads parts of office files, which come from anywhere: what is no plain XML ends with an error. */
export function createXmlReader({ open, close, text }: XmlHandlers): XmlReader {
  const parents: string[] = [];
  const parser = new SaxesParser();
  parser.on('doctype', () => {
    throw new Error('DTD declarations are not supported in spreadsheet preview XML.');
  });
  parser.on('error', (error) => {
    throw error;
  });
  if (text) {
    parser.on('text', (found) => text(found, parents));
    parser.on('cdata', (found) => text(found, parents));
  }
  parser.on('opentag', ({ name, attributes }) => {
    if (parents.length === MAX_DEPTH) {
      throw new RangeError('Spreadsheet presentation XML exceeds its parser budget.');
    }
    const local = name.slice(name.indexOf(':') + 1);
    open?.(local, attributes, parents);
    parents.push(local);
  });
  parser.on('closetag', () => {
    const local = parents.pop()!;
    close?.(local, parents);
  });
  return {
    write: (piece) => void parser.write(piece),
    close: () => void parser.close(),
  };
}

/** A handler that has all it wants throws this, and the rest is not read. */
export const ENOUGH = new Error('Enough has been read.');

export async function parseXml(pieces: AsyncIterable<string>, handlers: XmlHandlers): Promise<void> {
  const reader = createXmlReader(handlers);
  let isEmpty = true;
  try {
    for await (const piece of pieces) {
      reader.write(piece);
      isEmpty &&= piece === '';
    }
    if (!isEmpty) reader.close(); // a part that is missing
  } catch (error) {
    if (error !== ENOUGH) throw error;
  }
}
