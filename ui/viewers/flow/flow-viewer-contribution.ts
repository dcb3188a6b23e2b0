/*
 * Offers the flow viewer for its format, loading the component by dynamic import.
 */
import { definePresetViewer } from '../preset-viewer.ts';

export const zodirAdozViewerContribution = definePresetViewer({
  id: 'zodiradoz',
  match: ({ format }) => format.id === 'zodiradoz',
  isEditable: () => true,
  load: () => import('./flow-viewer.tsx'),
});
