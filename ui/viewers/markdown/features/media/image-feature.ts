/*
 * Turns image and embed nodes into inline atoms that `ImagePreviewWidget` draws. `collectNode`
 * reads the picture and looks at what surrounds it: the rest of its line decides how it is
 * displayed, and a link around it who handles presses. `compile` hands this on unchanged with the
 * range of the source.
 */
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { rangeOf } from '../../contract/plans.ts';
import { closestNode } from '../../syntax/closest-node.ts';
import { readMarkdownPicture } from '../../syntax/media-syntax.ts';
import { ImagePreviewWidget } from './image-widget.ts';

const ESTIMATED_HEIGHT = 120;

/** Pictures in the place of `![alt](address)` and `![[picture.png]]`. */
export const imageFeature = defineMarkdownFeature({
  id: 'image',
  semanticKinds: ['image'],
  inlineWidgetKinds: ['image'],
  blockWidgetKinds: [],
  syntaxNodes: ['Image', 'MediaEmbed'],

  collectNode(node, { doc }) {
    const picture = readMarkdownPicture(node, (from, to) => doc.sliceString(from, to));
    if (!picture) return null;
    const line = doc.lineAt(node.from);
    const link = closestNode(node.parent, ({ name }) => name === 'Link');
    // What is left of the line without the picture. Only spaces make it a block; `in ![](a.svg) a
    // line` leaves words, so that one is inline.
    const beside = line.text.slice(0, node.from - line.from) + line.text.slice(node.to - line.from);
    return {
      kind: 'image',
      ...rangeOf(node),
      markerRanges: [rangeOf(node)],
      contentRange: rangeOf(node),
      blockData: {
        kind: 'image',
        picture,
        displayMode: beside.trim() === '' ? 'block' : 'inline',
        isLinked: (link?.getChild('URL') ?? null) !== null,
      },
    };
  },

  // A picture alone on its line is an inline atom too, but only that one gets an estimated height.
  // The whole source is one unit to delete.
  compile: ({ from, to, blockData }) => ({
    presentation: 'inlineAtom',
    sourceRange: { from, to },
    diagnostics: [],
    atom: blockData,
    layout: {
      lineBreaks: 0,
      ...(blockData.displayMode === 'block' && { estimatedHeight: ESTIMATED_HEIGHT }),
    },
    capabilities: { reveal: false, atomic: true, deleteUnits: [{ from, to }], expand: true },
  }),

  createInlineWidget: ({ atom, sourceRange, layout }) =>
    new ImagePreviewWidget(atom, sourceRange.to - sourceRange.from, layout.estimatedHeight),
});
