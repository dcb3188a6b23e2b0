/*
 * Turns one inline HTML element into a plan: a mark around its content, an atom that replaces it,
 * or plain visible source. Attributes are decoded and checked before the shape is chosen, so both
 * shapes are built from checked attributes only. Whether the element has a content range decides
 * between atom and mark.
 */
import type { MarkdownInlineHtmlElement } from '../../contract/elements.ts';
import {
  rangeOf,
  visibleSourcePlan,
  type InlineAtomModel,
  type MarkdownElementPlan,
  type TypedContentMark,
} from '../../contract/plans.ts';
import { decodeHtmlHrefEntities } from '../../safety/href-policy.ts';
import { readSafeHtmlElement, type SafeHtmlAttributes } from '../../safety/html-profiles.ts';
import { readHtmlPicture } from './html-picture.ts';

export function compileInlineHtmlPlan(element: MarkdownInlineHtmlElement): MarkdownElementPlan {
  const { tagName, attributes: authored, isLinked = false } = element.inlineHtml;
  const sourceRange = rangeOf(element);
  // Entities are decoded before the check, so that it judges the characters they stand for. A
  // missing or empty value stays as it is.
  const decoded = authored.map(({ name, value }) => ({
    name,
    value: value && decodeHtmlHrefEntities(value),
  }));
  const safe = readSafeHtmlElement(tagName, decoded, 'inline');
  if (typeof safe === 'string') {
    return visibleSourcePlan(sourceRange, [{ code: 'inlineHtml.unsupported', message: safe }]);
  }
  const diagnostics = safe.omitted.map((what) => ({
    code: 'inlineHtml.reduced',
    message: `${what} on <${tagName}> was omitted`,
  }));

  const { contentRange } = element;
  if (!contentRange) {
    const atom = createAtom(tagName, safe, isLinked);
    // Without content only a line break or a readable picture can be shown; anything else stays
    // source, with no diagnostic.
    if (!atom) return visibleSourcePlan(sourceRange);
    return {
      presentation: 'inlineAtom',
      sourceRange,
      diagnostics,
      atom,
      layout: { lineBreaks: atom.kind === 'lineBreak' ? 1 : 0 },
      capabilities: {
        reveal: atom.kind === 'lineBreak',
        atomic: true,
        deleteUnits: [sourceRange],
        expand: true,
      },
    };
  }
  const isEmpty = contentRange.from >= contentRange.to;
  // A place that links lead to, and a break where the line ends anyway: neither of them shows anything.
  const isInvisible = tagName === 'br' || (tagName === 'a' && safe.attributes['id'] !== undefined);
  // Hiding the markers of an empty element would leave nothing to see, so its source stays visible
  // unless showing nothing is right for it.
  if (isEmpty && !isInvisible) return visibleSourcePlan(sourceRange);
  // With no content between them, the tags count as one marker: `<a id="x"></a>` is hidden and
  // deleted as a whole.
  const markerRanges = isEmpty ? [sourceRange] : element.markerRanges.map(rangeOf);
  return {
    presentation: 'inlineMark',
    sourceRange,
    diagnostics,
    contentRange: rangeOf(contentRange),
    markerRanges,
    mark: createMark(tagName, safe),
    capabilities: { reveal: true, atomic: true, deleteUnits: markerRanges },
  };
}

/** A link is one like those of markdown, and says itself where it leads. */
function createMark(tagName: string, { attributes }: SafeHtmlAttributes): TypedContentMark {
  // Only an element whose checked attributes carry an address becomes a link; an anchor with just
  // an id stays an ordinary mark.
  if (attributes['data-md-href'] === undefined) {
    return { kind: 'inlineHtmlMark', tagName, className: 'cm-md-inline-html', attributes };
  }
  // The authored title is taken out and the other attributes are kept.
  const { title: _, ...others } = attributes;
  return { kind: 'link', className: 'cm-md-link-label', attributes: others };
}

function createAtom(tagName: string, safe: SafeHtmlAttributes, isLinked: boolean): InlineAtomModel | null {
  if (tagName === 'br') return { kind: 'lineBreak' };
  const picture = readHtmlPicture(safe);
  // Null when the attributes give no picture, which makes the caller fall back to source.
  return picture && { kind: 'image', picture, displayMode: 'inline', isLinked };
}
