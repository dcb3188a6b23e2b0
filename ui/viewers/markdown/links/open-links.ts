import { EditorSelection, Prec, type Extension } from '@codemirror/state';
import { keymap, ViewPlugin, type Command, type EditorView } from '@codemirror/view';
import { scrollTextViewIntoView } from '../../text/navigation-intent.ts';
import {
  markdownDocumentPathFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import { markdownProjectionField } from '../live-preview/projection.ts';
import { getSafeMarkdownHref } from '../safety/href-policy.ts';
import { getMarkdownFragmentPosition } from './fragment-targets.ts';
import {
  resolveMarkdownHrefInteraction,
  resolveWikiLinkInteraction,
  type MarkdownLinkResolutionContext,
} from './link-interaction.ts';
import { markdownWantedHeading, wantHeading } from './wanted-heading.ts';

/** What a drawn link leads to; one of the two is there. */
interface LinkTarget {
  readonly href: string | null;
  readonly wikiTarget: string | null;
}

/** A press on a link. Only when nothing else comes of it does it open the link. */
interface Press extends LinkTarget {
  readonly x: number;
  readonly y: number;
  /** Where the caret was, and where it goes back to: the reader has not meant to write. */
  readonly caret: number;
}

/** As far as a hand moves in a click. */
const MAX_MOVEMENT = 4;

const LINK = '[data-md-link-interaction="navigate"]';

/** Opens links that are drawn in the text, by a click or with Enter. */
const linkClicks = ViewPlugin.define(
  () => ({
    press: null as Press | null,
    update({ docChanged }: { readonly docChanged: boolean }) {
      if (docChanged) this.press = null;
    },
  }),
  {
    eventHandlers: {
      mousedown(event, view) {
        const target = event.button === 0 && !view.composing ? readLinkTarget(event) : null;
        const { main, ranges } = view.state.selection;
        const isCaret = ranges.length === 1 && main.empty;
        this.press =
          target && isCaret ? { ...target, x: event.clientX, y: event.clientY, caret: main.anchor } : null;
      },
      mousemove({ clientX, clientY }) {
        const { press } = this;
        if (!press) return;
        const distance = Math.max(Math.abs(clientX - press.x), Math.abs(clientY - press.y));
        if (distance > MAX_MOVEMENT) this.press = null;
      },
      mouseup(event, view) {
        const { press } = this;
        this.press = null;
        const target = readLinkTarget(event);
        const isSame = press && target?.href === press.href && target.wikiTarget === press.wikiTarget;
        const { selection, doc } = view.state;
        let before = selection;
        /** Who presses the name of a document that isn't there may want to correct it. */
        const stayInName = () => {
          const { state } = view;
          if (state.doc === doc && state.selection.eq(before)) view.dispatch({ selection });
        };
        if (!isSame || !selection.main.empty || !openLink(view, target, stayInName)) return false;
        view.dispatch({ selection: EditorSelection.cursor(press.caret) });
        before = view.state.selection; // in a text just opened, the caret comes behind the mark of its heading
        event.preventDefault();
        return true;
      },
      blur() {
        this.press = null;
      },
      dragstart() {
        this.press = null;
      },
      // Assistive technology clicks without a mouse.
      click: (event, view) => event.detail === 0 && openDrawnLink(event, view),
      keydown: (event, view) => event.key === 'Enter' && !event.isComposing && openDrawnLink(event, view),
    },
  },
);

/** The link around the caret; its marks are seen by then. */
const openLinkAtCaret: Command = (view) => {
  const { head, empty } = view.state.selection.main;
  let target: LinkTarget | null = null;
  view.state.field(markdownProjectionField).links.between(head, head, (_, __, { spec }) => {
    const { 'data-md-href': href = null, 'data-wiki-target': wikiTarget = null } = spec.attributes;
    target = { href, wikiTarget };
  });
  return empty && target !== null && openLink(view, target);
};

export const markdownLinkOpening: Extension = [
  Prec.high([linkClicks, keymap.of([{ key: 'Mod-Enter', run: openLinkAtCaret }])]),
  markdownWantedHeading,
];

/** For links in widgets. False when it leads nowhere. */
export function openMarkdownHref(href: string, view: EditorView): boolean {
  return openLink(view, { href, wikiTarget: null });
}

/** Opens the link on which something has happened. */
export function openDrawnLink(event: Event, view: EditorView, onMissing?: () => void): boolean {
  const target = readLinkTarget(event);
  if (!target || !openLink(view, target, onMissing)) return false;
  event.preventDefault();
  return true;
}

function readLinkTarget({ target }: Event): LinkTarget | null {
  const link = target instanceof Element ? target.closest<HTMLElement>(LINK) : null;
  if (!link) return null;
  return { href: link.dataset['mdHref'] ?? null, wikiTarget: link.dataset['wikiTarget'] ?? null };
}

function openLink(view: EditorView, { href, wikiTarget }: LinkTarget, onMissing?: () => void): boolean {
  const { state } = view;
  const documentPath = state.facet(markdownDocumentPathFacet);
  const linkCommands = state.facet(markdownLinkCommandsFacet);
  const context: MarkdownLinkResolutionContext = {
    documentPath,
    linkGraph: state.facet(markdownLinkGraphFacet),
    linkCommands,
    hasSameDocumentTarget: (fragment) => getMarkdownFragmentPosition(state, fragment) !== null,
  };
  const interaction =
    wikiTarget === null
      ? resolveMarkdownHrefInteraction(href ?? '', context)
      : resolveWikiLinkInteraction(wikiTarget, context);
  if (interaction.action !== 'navigate') return false;
  const { kind, resolvedTarget } = interaction;
  if (kind === 'same-document') return revealFragment(view, wikiTarget ?? href!);
  if (kind === 'external') {
    const address = getSafeMarkdownHref(href!);
    if (address === null) return false;
    Promise.resolve(linkCommands.openExternalUrl?.(address)).catch((error: unknown) =>
      console.warn('Unable to open external Markdown link:', error),
    );
    return true;
  }
  const heading = resolvedTarget?.path === documentPath ? resolvedTarget.heading : null;
  if (heading) return revealFragment(view, heading);
  wantHeading(resolvedTarget!);
  void linkCommands.openWikiLink?.(resolvedTarget!, documentPath).then((isThere) => isThere || onMissing?.());
  return true;
}

/** The caret stays. */
function revealFragment(view: EditorView, fragment: string): boolean {
  const position = getMarkdownFragmentPosition(view.state, fragment);
  if (position === null) return false;
  scrollTextViewIntoView(view, position, { y: 'start' });
  return true;
}
