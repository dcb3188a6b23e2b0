/*
 * Turns one planned element of a line into hidden syntax, marks, widgets or a link on the drawing
 * that is passed in. A link takes the longest way: its target is read, resolved against the page
 * into an interaction, and written into the attributes of the mark. Those attributes are all that
 * is kept of the decision. Later checks read them back and resolve the target again by the same
 * function, so a change to what is written there has to be made on both sides.
 */
import type { EditorState } from '@codemirror/state';
import type { Decoration } from '@codemirror/view';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { MarkdownWikiLinkResolvedTarget } from '../../markdown-workspace.ts';
import type { MarkdownElement } from '../contract/elements.ts';
import { markdownFeatureCompositionFacet } from '../contract/feature.ts';
import {
  markdownDocumentPathFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import { markdownLocalizationFacet } from '../contract/localization.ts';
import type { InlineMarkPlan } from '../contract/plans.ts';
import { getMarkdownFragmentPosition } from '../links/fragment-targets.ts';
import { findMarkdownLinkTokens, isExternalMarkdownHref, readWikiLinkToken } from '../links/link-syntax.ts';
import {
  isMissingDocument,
  resolveMarkdownHrefInteraction,
  resolveWikiLinkInteraction,
  type MarkdownLinkInteraction,
} from '../links/link-interaction.ts';
import type { IndexedMarkdownPlan } from '../plans/plans-in-range.ts';
import { isSafeHref } from '../safety/href-policy.ts';
import type { MarkdownDrawing } from './drawing.ts';
import { isSameRange, type Reveal } from './reveal-state.ts';
import { InlineHtmlLineBreakWidget } from './widgets.ts';

/**
 * Draws one element within the lines: a format, a link, a picture. What cannot be drawn stays as it was typed.
 *
 * @param page Knows where links lead, when the text is only a part of it.
 */
export function drawInlineMarkdown(
  state: EditorState,
  { element, plan }: IndexedMarkdownPlan,
  reveal: Reveal,
  drawing: MarkdownDrawing,
  page = state,
): void {
  const { sourceRange } = plan;
  if (plan.presentation === 'inlineAtom') {
    // The checkbox of a task is drawn together with the marker of its line, so drawing it here
    // would show it twice.
    if (plan.atom.kind === 'taskCheckbox' || isSameRange(sourceRange, reveal.source)) return;
    // The reveal of inline syntax is not asked here: the marker of an escape appears only when the
    // whole element is shown as source.
    if (plan.atom.kind === 'escape') drawing.addSyntax(element.markerRanges[0]!, 'escape', false);
    else if (plan.atom.kind === 'lineBreak') {
      if (isSameRange(sourceRange, reveal.inline)) drawing.addSyntax(sourceRange, 'inline-html', true);
      else drawing.replaceInline(sourceRange, new InlineHtmlLineBreakWidget());
    } else {
      // Without the facet, or when it gives no widget for this plan, nothing is added and the
      // source stays readable.
      const widget = state.facet(markdownFeatureCompositionFacet)?.createInlineWidget(plan);
      if (widget) drawing.replaceInline(sourceRange, widget);
    }
    return;
  }
  if (plan.presentation !== 'inlineMark') return;

  // The whole range has to match, so a format around or inside the revealed one keeps its markers
  // hidden.
  const isRevealed = isSameRange(sourceRange, reveal.inline);
  const { mark, markerRanges, contentRange } = plan;
  if (mark.kind === 'link' || mark.kind === 'wikiLink') {
    drawLink(state, element, plan, isRevealed, drawing, page);
    return;
  }
  const kind = mark.kind === 'inlineHtmlMark' ? 'inline-html' : 'delimiter';
  for (const marker of markerRanges) drawing.addSyntax(marker, kind, isRevealed);
  drawing.addMark(contentRange, {
    ...(mark.tagName !== undefined && { tagName: mark.tagName }),
    class: mark.className ?? 'cm-md-inline-html',
    attributes: mark.attributes,
  });
}

/** A link of the document has no address of its own: a click asks the editor, which decides anew. */
function drawLink(
  state: EditorState,
  element: MarkdownElement,
  { contentRange, sourceRange, mark }: InlineMarkPlan,
  editing: boolean,
  drawing: MarkdownDrawing,
  page: EditorState,
): void {
  const isWiki = mark.kind === 'wikiLink';
  // An address that the plan already carries goes before the one in the source. With neither, the
  // text gets no decoration at all, not even hidden brackets.
  const target = mark.attributes['data-md-href'] ?? readLinkTarget(state, element, isWiki);
  if (target === null) return;
  const interaction = resolveLink(page, target, isWiki, editing);
  const resolved = interaction.resolvedTarget;
  // A link can be unavailable for other reasons; only an unresolved target is marked as missing.
  const isMissing = interaction.action === 'unavailable' && interaction.reason === 'unresolved';
  const isExternal = !isWiki && isExternalMarkdownHref(target) && isSafeHref(target);
  const title = describeTarget(page, target, resolved);
  const { t } = page.facet(markdownLocalizationFacet);

  const kind = isWiki ? 'wiki-link' : 'link';
  // All that surrounds the label counts as syntax. For `[a](b)` at 0 with the label at 1 to 2, the
  // ranges are 0 to 1 and 2 to 6. An empty range is dropped by the drawing.
  drawing.addSyntax({ from: sourceRange.from, to: contentRange.from }, kind, editing);
  drawing.addSyntax({ from: contentRange.to, to: sourceRange.to }, kind, editing);
  // The computed attributes come after those of the plan and replace any of the same name.
  drawing.addLink(contentRange, {
    class: [
      'cm-md-syntax-link',
      mark.className,
      ...(!isWiki && resolved ? ['cm-md-document-link-label'] : []),
      ...(resolved?.exists ? ['is-resolved'] : []),
      ...(isMissing ? ['is-missing'] : []),
      ...(resolved?.ambiguous ? ['is-ambiguous'] : []),
      ...(isExternal ? ['is-external'] : []),
    ].join(' '),
    attributes: {
      ...mark.attributes,
      [isWiki ? 'data-wiki-target' : 'data-md-href']: target,
      ...interactionAttributes(interaction),
      ...(resolved?.path && { 'data-md-target-path': resolved.path }),
      title:
        interaction.action === 'navigate'
          ? t('editor.markdown.openLinkHint', { target: bidiIsolate(title) })
          : title,
    },
  });
}

/**
 * Used for drawing and for the later check of staleness, so that both come to their answer by the
 * same rules and differ only when the state has changed.
 */
function resolveLink(
  state: EditorState,
  target: string,
  isWiki: boolean,
  editing: boolean,
): MarkdownLinkInteraction {
  return (isWiki ? resolveWikiLinkInteraction : resolveMarkdownHrefInteraction)(target, {
    documentPath: state.facet(markdownDocumentPathFacet),
    linkGraph: state.facet(markdownLinkGraphFacet),
    linkCommands: state.facet(markdownLinkCommandsFacet),
    // Fragments are looked up in the state given here. For a partial text that is the page, since
    // the heading may stand outside the part.
    hasSameDocumentTarget: (fragment) => getMarkdownFragmentPosition(state, fragment) !== null,
    editing,
  });
}

/** Of this document. */
export function leadsToHeading({ attributes }: Decoration['spec']): boolean {
  // `#intro` gives true, `note#intro` false, because only a target without a document before the
  // fragment stays on this page.
  const target: string = attributes['data-wiki-target'] ?? attributes['data-md-href'];
  return target.startsWith('#');
}

/** Whether a drawn link would do something else now. */
export function isStaleLink(state: EditorState, { attributes }: Decoration['spec']): boolean {
  const wikiTarget: string | undefined = attributes['data-wiki-target'];
  const drawn = attributes['data-md-link-interaction'];
  const target: string = wikiTarget ?? attributes['data-md-href'];
  // Whether the link was being edited is known only from the drawn action. It is passed on, or a
  // link under the caret would be compared with its state at rest.
  const { action, resolvedTarget } = resolveLink(state, target, wikiTarget !== undefined, drawn === 'edit');
  // The path attribute is left out when there is no path, so both sides fall back to an empty
  // string before they are compared.
  return action !== drawn || (resolvedTarget?.path ?? '') !== (attributes['data-md-target-path'] ?? '');
}

/**
 * Null means that no target could be read. Empty angle brackets such as `< >` end there too, since
 * the trimmed text is empty.
 */
function readLinkTarget(state: EditorState, element: MarkdownElement, isWiki: boolean): string | null {
  const source = state.doc.sliceString(element.from, element.to);
  if (isWiki) return readWikiLinkToken(source, 0)?.target ?? null;
  if (source.startsWith('<')) return source.slice(1, -1).trim() || null;
  // A picture in the place of its words has brackets of its own.
  const plain = `[_${source.slice((element.contentRange?.to ?? element.from) - element.from)}`;
  // For `[![x](y)](z)` the label ends at 8, the rest is `](z)`, and the text to parse becomes
  // `[_](z)`. The token has to cover all of it, from 0 to 6, or the link is not taken as one.
  const [token] = findMarkdownLinkTokens(plain);
  return token?.from === 0 && token.to === plain.length ? token.href : null;
}

/**
 * Only a link that navigates gets a role and a place in the tab order; the others behave as text.
 */
function interactionAttributes(interaction: MarkdownLinkInteraction): Record<string, string> {
  const { action } = interaction;
  return {
    'data-md-link-interaction': action,
    'data-mv-content-interaction': action === 'navigate' ? 'navigation' : 'text',
    ...(action === 'navigate' && { role: 'link', tabindex: '0' }),
    ...(action === 'unavailable' && { 'data-md-link-unavailable-reason': interaction.reason }),
  };
}

function describeTarget(
  state: EditorState,
  target: string,
  resolved: MarkdownWikiLinkResolvedTarget | null,
): string {
  const { t } = state.facet(markdownLocalizationFacet);
  if (!resolved) return target;
  // Asked before the general test of existence, which would return the bare target and lose the
  // message about the missing note.
  if (isMissingDocument(resolved))
    return t('editor.markdown.missingLinkedNote', { target: bidiIsolate(target) });
  if (!resolved.exists) return target; // only storage knows
  // An empty display name falls back to the target, too.
  const path = resolved.displayName || target;
  return resolved.ambiguous ? t('editor.markdown.ambiguousLinkedNote', { path: bidiIsolate(path) }) : path;
}
