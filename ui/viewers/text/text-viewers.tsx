/*
 * Defines two viewers, for JSON and for other texts, which share one lazily loaded editor and both
 * wait for it. Only JSON has its content normalized first.
 */
import type { ReactNode } from 'react';
import { formatJson, MAX_FORMATTED_LENGTH } from './format-json.ts';
import { createLazyViewer } from '../lazy-viewer.ts';
import { definePresetViewer } from '../preset-viewer.ts';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';

/** Nearly every text opens in this editor. It is large, so the page starts without it. */
const textFileViewer = createLazyViewer(() => import('./text-file-viewer.tsx'));

export const jsonViewerContribution = definePresetViewer({
  id: 'json',
  match: ({ document, format }) => document.type === 'json' || ['json', 'jsonl'].includes(format.id),
  // A text of exactly the maximum length is still formatted; a longer one passes unchanged.
  normalizeContent: (content) => (content.length > MAX_FORMATTED_LENGTH ? content : formatJson(content)),
  isEditable: () => true,
  render: (context) => <JsonViewer {...context} />,
  waitsFor: textFileViewer,
});

function JsonViewer(context: PresetViewerRenderContext): ReactNode {
  // The format is spread last, so a language it names wins over this default.
  return <textFileViewer.Viewer {...context} format={{ monacoLanguage: 'json', ...context.format }} />;
}

export const textViewerContribution = definePresetViewer({
  id: 'text',
  // Either is enough: a document of another type still matches when its format names one of these
  // viewers.
  match: ({ document, format }) =>
    ['code', 'text'].includes(document.type) || ['plain-text', 'monaco-code'].includes(format.defaultViewer),
  isEditable: () => true,
  render: (context) => <textFileViewer.Viewer {...context} />,
  waitsFor: textFileViewer,
});
