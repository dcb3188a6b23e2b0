/*
 * Offers the table viewer for formats that name it as their default, and puts its code behind a
 * dynamic import so that it loads separately.
 */
import { createLazyViewer } from '../lazy-viewer.ts';
import { definePresetViewer } from '../preset-viewer.ts';

const csvViewer = createLazyViewer(() => import('./csv-viewer.tsx'));

export const csvTableViewerContribution = definePresetViewer({
  id: 'csv-table',
  providerPolicy: { profile: 'editable-document', sourceToggle: true, semanticInputs: [] },
  match: ({ format }) => format.defaultViewer === 'csv-table',
  isEditable: () => true,
  render: (context) => <csvViewer.Viewer {...context} />,
  waitsFor: csvViewer,
});
