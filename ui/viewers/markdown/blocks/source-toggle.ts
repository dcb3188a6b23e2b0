import { getMarkdownLocalization } from '../contract/localization.ts';
import type { MountedBlock } from './block-widget.ts';
import './source-toggle.css';

/** Leads to the source of what is drawn, where a double click can't. */
export function createSourceToggle({ view, signal }: MountedBlock, showSource: () => boolean): HTMLElement {
  const toggle = document.createElement('button');
  toggle.type = 'button';
  toggle.className = 'cm-md-html-source-toggle';
  toggle.title = toggle.ariaLabel = getMarkdownLocalization(view).t('editor.markdown.html.showSource');
  toggle.textContent = '</>';
  toggle.addEventListener('click', showSource, { signal });
  return toggle;
}
