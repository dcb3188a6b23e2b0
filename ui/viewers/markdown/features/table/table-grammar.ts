import { Table, type Element, type LeafBlockParser, type MarkdownConfig } from '@lezer/markdown';

const [gfmTable] = Table.parseBlock!;

/**
 * Tables as GFM has them, whose rows stay text: the formats in a cell are read when it is drawn. All of them at every
 * key would make typing in a long table slow.
 */
export const tableGrammar: MarkdownConfig = {
  parseBlock: [
    {
      name: 'Table',
      leaf(context, leaf) {
        const parser = gfmTable!.leaf!(context, leaf) as
          | (LeafBlockParser & { readonly rows: Element[] | false | null })
          | null;
        if (!parser) return null;
        const readLine = parser.nextLine.bind(parser);
        parser.nextLine = (block, line, around) => {
          if (!parser.rows || !line.text.includes('|')) return readLine(block, line, around);
          const { lineStart } = block;
          parser.rows.push(block.elt('TableRow', lineStart + line.pos, lineStart + line.text.length));
          return false;
        };
        return parser;
      },
    },
  ],
};
