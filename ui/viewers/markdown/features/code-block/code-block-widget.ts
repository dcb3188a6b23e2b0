/*
 * Draws a code block as a language input above a textarea, with a highlighted copy of the code
 * behind it. Mounting builds the elements once and returns a function that brings them up to date
 * with later values of the block. Edits go the other way, through the connected fields into the
 * document. Listeners and painting end with the block's signal. Colours arrive later than the
 * text, so the copy first gets the bare change and is rebuilt when the segments are there.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { findTextChange } from '#shared/files/text-changes.ts';
import { resolveCodeLanguageKey } from '../../../text/code-language-support.ts';
import { connectBlockField } from '../../blocks/block-field.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { connectCodeField, writeFence } from '../../blocks/code/code-field.ts';
import { changeLanguage } from '../../blocks/code/code-fence.ts';
import { listenToLanguageKeys } from '../../blocks/code/code-keys.ts';
import { formatMarkdownCodeSourceReference } from '../../blocks/code/fence-info.ts';
import { appendElement } from '../../blocks/create-element.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import './code-block.css';
import { highlightMarkdownCode } from './highlight-code.ts';

type Code = MarkdownBlockAtomPlan<'codeBlock'>['embed'];

/** A panel with the code in a field over its own highlighted copy. */
const codeBlock: BlockKind<Code> = {
  className: 'cm-md-code-widget',
  mount(block, first) {
    const { t } = getMarkdownLocalization(block.view);
    const panel = appendElement(block.element, 'div', 'cm-md-code-panel');
    const header = appendElement(panel, 'div', 'cm-md-code-header');
    const reference = appendElement(header, 'span', 'cm-md-code-source-reference');
    const language = appendElement(header, 'input', 'cm-md-code-language');
    language.value = first.language;
    language.placeholder = t('editor.markdown.code.languagePlaceholder');
    language.ariaLabel = t('editor.markdown.code.language');
    const surface = appendElement(panel, 'div', 'cm-md-code-surface');
    surface.dir = language.dir = 'ltr';
    const highlight = appendElement(surface, 'pre', 'cm-md-code-highlight');
    // The textarea already holds the same text, which a screen reader would otherwise meet twice.
    highlight.ariaHidden = 'true';
    const text = appendElement(surface, 'textarea', 'cm-md-code-textarea');
    text.value = first.code;
    text.ariaLabel = t('editor.markdown.code.text');
    language.spellcheck = false;
    // The copy has to move sideways with the field, or the colours would no longer lie under the
    // letters they belong to.
    text.addEventListener('scroll', () => void (highlight.scrollLeft = text.scrollLeft), {
      signal: block.signal,
    });

    listenToLanguageKeys(language, text, block.signal);
    const codeField = connectCodeField(text, block);
    // The document is read when the language is written, not at mounting, since it may have
    // changed many times in between.
    const languageField = connectBlockField(language, block, (next, userEvent) =>
      writeFence(block, userEvent, (fence) => [changeLanguage(fence, next, block.view.state.doc)]),
    );
    block.element.addEventListener('mousedown', (event) => focusNearest(text, event), {
      signal: block.signal,
    });
    const paint = createPainter(highlight, block.signal);

    // Runs for the first value and for later ones. It changes the elements that are there instead
    // of building new ones, so the field being typed in stays in the page.
    function show({ code, language: name, sourceReference }: Code): void {
      codeField.show(code);
      languageField.show(name);
      surface.style.tabSize = resolveCodeLanguageKey(name, '') === 'plaintext' ? '2' : '4'; // as the code editor
      // One row for each line, so the field grows with its code: two lines give 2, empty code
      // gives 1.
      text.rows = code.split('\n').length;
      const label = sourceReference && formatMarkdownCodeSourceReference(sourceReference);
      reference.textContent = reference.title = label ?? '';
      reference.hidden = label === null;
      if (label) reference.ariaLabel = t('editor.markdown.code.source', { source: bidiIsolate(label) });
      paint(code, name);
    }

    show(first);
    return show;
  },
};

export function createCodeBlockWidget({
  embed,
  layout,
}: MarkdownBlockAtomPlan<'codeBlock'>): BlockWidget<Code> {
  return new BlockWidget(codeBlock, embed, JSON.stringify(embed), layout.estimatedHeight);
}

/** A press beside the code means the nearest place in it. */
function focusNearest(text: HTMLTextAreaElement, event: MouseEvent): void {
  const { target, button, clientX, clientY } = event;
  // The language input and the code field handle their own presses, and other buttons keep their
  // usual effect.
  if (button !== 0 || target instanceof HTMLInputElement || target === text) return;
  // The browser's own handling of the press could take the focus away from the field again.
  event.preventDefault();
  const { left, right, top, bottom } = text.getBoundingClientRect();
  // One pixel inside the edge, so that the point hits the field: with a right edge at 300, a press
  // at 350 is looked up at 299.
  const x = Math.max(left + 1, Math.min(clientX, right - 1));
  const y = Math.max(top + 1, Math.min(clientY, bottom - 1));
  const place = text.ownerDocument.caretPositionFromPoint(x, y);
  text.focus();
  // For a point in a textarea the caret position names the field itself, with an offset into its
  // value. Any other node would give an offset that means nothing here.
  if (place?.offsetNode === text) text.setSelectionRange(place.offset, place.offset);
}

/** Shows the plain code at once and its colours when they are known. */
function createPainter(layer: HTMLElement, ended: AbortSignal): (code: string, language: string) => void {
  let current = new AbortController();
  // Looks up the controller when the block ends, and so stops the latest painting rather than the
  // first.
  ended.addEventListener('abort', () => current.abort());
  return (code, language) => {
    current.abort();
    const { signal } = (current = new AbortController());
    showKeepingColours(layer, code);
    highlightMarkdownCode(code, language, signal).then(
      (segments) => {
        // Newer code may have been painted while this was being highlighted; its older segments
        // must not replace that.
        if (signal.aborted) return;
        // Without segments the whole code becomes one uncoloured piece, which also clears colours
        // left from before.
        const pieces = segments ?? [{ className: null, text: code }];
        layer.replaceChildren(
          ...pieces.map(({ className, text }) => {
            // A bare string becomes a text node, so markup within the code is shown as letters and
            // not parsed.
            if (className === null) return text;
            const piece = document.createElement('span');
            piece.className = className;
            piece.textContent = text;
            return piece;
          }),
        );
      },
      (error: unknown) => console.warn(`Unable to highlight ${language}:`, error),
    );
  };
}

/** Until the new colours are there, what has not changed keeps the old ones. */
function showKeepingColours(layer: HTMLElement, code: string): void {
  const change = findTextChange(layer.textContent ?? '', code);
  if (!change) return;
  let start = 0;
  for (const nodes = document.createTreeWalker(layer, NodeFilter.SHOW_TEXT); nodes.nextNode();) {
    const text = nodes.currentNode as Text;
    // The change must lie within one text node. With "let" and " x = 1", replacing 8–9 falls into
    // the second, which starts at 3, so its letter at 5 is replaced. An insertion just between two
    // nodes goes to the earlier one and takes its colour.
    if (change.from >= start && change.to <= start + text.length) {
      text.replaceData(change.from - start, change.to - change.from, change.insert);
      return;
    }
    start += text.length;
  }
  // Reached when the change spans several nodes or the layer is still empty; the old colours are
  // dropped until the new ones come.
  layer.textContent = code;
}
