/*
 * Offers the office viewer for formats that name it, importing it on demand.
 */
import { definePresetViewer } from '../preset-viewer.ts';

export const officeViewerContribution = definePresetViewer({
  id: 'office-preview',
  match: ({ format }) => format.defaultViewer === 'office-preview',
  load: () => import('./office-viewer.tsx'),
});
