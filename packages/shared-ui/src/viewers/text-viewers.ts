import { isTextLikeFileFormat } from '#shared/file-format-kind.ts';
import { definePresetViewer, loadViewer } from './preset-viewer.ts';

const textFileViewer = loadViewer(() => import('./text-file-viewer.tsx'));

/** JSON is shown as it is stored: a tidied copy would be saved over it, with long numbers changed. */
export const jsonViewerContribution = definePresetViewer({
  id: 'json',
  match: ({ document, format }) => document.type === 'json' || ['json', 'jsonl'].includes(format.id),
  component: textFileViewer,
});

/** Also takes the texts whose own viewer is not there. */
export const textViewerContribution = definePresetViewer({
  id: 'text',
  match: ({ document, format }) => ['code', 'text'].includes(document.type) || isTextLikeFileFormat(format),
  component: textFileViewer,
});
