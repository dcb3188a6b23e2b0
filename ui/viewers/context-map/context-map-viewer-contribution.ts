/*
 * Defines the viewer for the context-map format: reported as editable, its component imported on
 * demand.
 */
import { definePresetViewer } from '../preset-viewer.ts';

export const contextMapViewerContribution = definePresetViewer({
  id: 'context-map',
  match: ({ format }) => format.id === 'context-map',
  isEditable: () => true,
  load: () => import('./context-map-viewer.tsx'),
});
