/*
 * Builds the block for a diagram: a toolbar, a text field with the source, and the preview that
 * draws it. Focus is what switches editing on and off; the button and a click on the drawing
 * merely move the focus, and the class on the panel records the result. A new text goes through
 * `show`, which passes it to the field and the preview alike. The block's signal ends the preview
 * and the layout observation.
 */
import { textViewViewportLayout } from '../../../text/viewport-layout.ts';
import { leaveBlock } from '../../blocks/block-edges.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { connectCodeField } from '../../blocks/code/code-field.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import { createDiagramPreview, type Diagram } from './diagram-preview.ts';
import './diagram.css';

/** A drawing, and above it the text that it is made of while somebody edits that. */
const diagramBlock: BlockKind<Diagram> = {
  className: 'cm-md-diagram-widget',
  mount(block, first) {
    const { view, element, signal, getPosition } = block;
    const { t, direction } = getMarkdownLocalization(view);
    const panel = element.appendChild(document.createElement('div'));
    panel.className = 'cm-md-diagram-panel';
    panel.dir = direction;
    const toolbar = document.createElement('div');
    toolbar.className = 'cm-md-diagram-toolbar';
    const source = document.createElement('textarea');
    source.className = 'cm-md-diagram-source';
    source.dir = 'ltr';
    source.value = first.code;
    source.ariaLabel = t('editor.markdown.mermaid.editDiagram');
    const preview = createDiagramPreview(view, first, signal);
    const edit = document.createElement('button');
    edit.type = 'button';
    toolbar.append(preview.zoomControls, edit);
    panel.append(toolbar, source, ...preview.elements);
    const field = connectCodeField(source, block);
    // The editor may lack this plugin, in which case there is nothing to observe or to stop.
    const stopObserving = view.plugin(textViewViewportLayout)?.layout.observe(element);
    signal.addEventListener('abort', () => stopObserving?.());

    function showEditing(isEditing: boolean): void {
      panel.classList.toggle('is-editing', isEditing);
      // Asked again at each switch, because an editor can become read-only while the block stands.
      edit.hidden = view.state.readOnly;
      edit.textContent = t(isEditing ? 'editor.markdown.mermaid.done' : 'editor.markdown.mermaid.edit');
      edit.ariaLabel = t(
        isEditing ? 'editor.markdown.mermaid.finishEditing' : 'editor.markdown.mermaid.editDiagram',
      );
    }

    panel.addEventListener('mousedown', (event) => {
      if (event.target !== source) event.preventDefault(); // the focus would leave, and what is pressed move away
    });
    edit.addEventListener('click', () => {
      // Editing is not ended here: that happens in `focusout`, once the focus has left the block.
      if (panel.classList.contains('is-editing')) leaveBlock(view, getPosition(), 'after');
      else source.focus();
    });
    preview.elements[0]!.addEventListener('click', () => {
      if (!view.state.readOnly) source.focus();
    });
    element.addEventListener('focusin', ({ target }) => {
      if (target !== source) return;
      showEditing(true);
      // Whoever edits a deferred diagram wants to see it, so its drawing starts without the
      // button. Later calls do nothing.
      preview.start();
    });
    element.addEventListener('focusout', ({ relatedTarget }) => {
      // Moving from the text to a button in the block keeps editing on. When the focus goes
      // nowhere, the target is null, which no element contains, and editing ends.
      if (!element.contains(relatedTarget as Node | null)) showEditing(false);
    });

    function show({ code }: Diagram): void {
      field.show(code);
      // One row for each line, so the field grows with its text; an empty text still has one.
      source.rows = code.split('\n').length;
      preview.show(code);
    }

    showEditing(false);
    // The preview already has this text and ignores it; the call is for the field and its rows.
    show(first);
    return show;
  },
};

export function createDiagramWidget({
  embed: { code },
  execution,
  layout,
}: MarkdownBlockAtomPlan<'mermaid'>): BlockWidget<Diagram> {
  const isDeferred = execution.mode === 'deferred';
  // The mode is part of the third value, so the same code deferred and not deferred does not count
  // as equal there.
  return new BlockWidget(diagramBlock, { code, isDeferred }, `${isDeferred}${code}`, layout.estimatedHeight);
}
