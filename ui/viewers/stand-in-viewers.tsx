import { definePresetViewer } from './preset-viewer.ts';

/*
 * The viewers that have no view of their own yet: texts open as their source, everything else as a placeholder.
 * Whoever builds a view takes its contribution from here into a file beside it.
 */

const loadSource = () => import('./text/text-file-viewer.tsx');
const isEditable = () => true;

export const zodirAdozViewerContribution = definePresetViewer({
  id: 'zodiradoz',
  match: ({ format }) => format.id === 'zodiradoz',
  isEditable,
  load: loadSource,
});
