/*
 * Describes the viewer for HTML documents, whose code is imported lazily; the same lazy object
 * renders it and is what others wait for.
 */
import { createLazyViewer } from '../lazy-viewer.ts';
import { definePresetViewer } from '../preset-viewer.ts';

const htmlViewer = createLazyViewer(() => import('./html-viewer.tsx'));

export const htmlViewerContribution = definePresetViewer({
  id: 'html-artifact',
  providerPolicy: {
    profile: 'editable-document',
    sourceToggle: true,
    resourceDependencies: 'document-directory',
    semanticInputs: [],
  },
  // A format that names this viewer as its default is enough, whatever the type of the document.
  match: ({ document, format }) => document.type === 'html' || format.defaultViewer === 'html-artifact',
  allowPreviewContent: false,
  isEditable: () => true,
  render: (context) => <htmlViewer.Viewer {...context} />,
  waitsFor: htmlViewer,
});
