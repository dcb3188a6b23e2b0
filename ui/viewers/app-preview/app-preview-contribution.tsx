/*
 * Defines the viewer for app documents and for formats that name it as their default, with its
 * component loaded by dynamic import.
 */
import { createLazyViewer } from '../lazy-viewer.ts';
import { definePresetViewer } from '../preset-viewer.ts';

const appViewer = createLazyViewer(() => import('./app-preview-viewer.tsx'));

export const appPreviewViewerContribution = definePresetViewer({
  id: 'app-preview',
  match: ({ document, format }) => document.type === 'app' || format.defaultViewer === 'app-preview',
  render: (context) => <appViewer.Viewer {...context} />,
  waitsFor: appViewer,
});
