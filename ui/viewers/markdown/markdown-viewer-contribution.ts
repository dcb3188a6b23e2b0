/*
 * Describes the markdown viewer, matched by document type or by the format's default viewer; its
 * code arrives through a dynamic import.
 */
import { definePresetViewer } from '../preset-viewer.ts';

export const markdownViewerContribution = definePresetViewer({
  id: 'markdown',
  providerPolicy: {
    profile: 'editable-document',
    sourceToggle: true,
    semanticInputs: ['link-graph', 'asset-resolver'],
  },
  match: ({ document, format }) => document.type === 'markdown' || format.defaultViewer === 'markdown-editor',
  isEditable: () => true,
  load: () => import('./editor/markdown-viewer.tsx'),
});
