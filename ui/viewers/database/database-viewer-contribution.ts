/*
 * Offers the database viewer for formats that name it as their default, and imports its code on
 * demand.
 */
import { definePresetViewer } from '../preset-viewer.ts';

export const databaseViewerContribution = definePresetViewer({
  id: 'database-preview',
  match: ({ format }) => format.defaultViewer === 'database-preview',
  load: () => import('./database-viewer.tsx'),
});
