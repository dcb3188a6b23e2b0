import { createContext, useContext, type ReactNode } from 'react';
import type {
  IsolatedPresetViewerContribution,
  PresetViewerRenderContext,
} from '../../viewers/viewer-contract.ts';

/** Draws viewers that run in a web view of their own, beside the page. */
export interface PresetViewerRuntimeHostAdapter {
  readonly renderIsolatedSurface: IsolatedPresetViewerSurfaceRenderer;
}

/** Draws the element above which the viewer's web view is placed. */
export type IsolatedPresetViewerSurfaceRenderer = (surface: {
  readonly viewer: IsolatedPresetViewerContribution;
  readonly context: PresetViewerRenderContext;
}) => ReactNode;

const RuntimeHostContext = createContext<PresetViewerRuntimeHostAdapter | null>(null);

export function PresetViewerRuntimeHostProvider({
  adapter,
  children,
}: {
  readonly adapter: PresetViewerRuntimeHostAdapter | null;
  readonly children: ReactNode;
}): ReactNode {
  return <RuntimeHostContext value={adapter}>{children}</RuntimeHostContext>;
}

/** Null where there are no native views. */
export function usePresetViewerRuntimeHost(): PresetViewerRuntimeHostAdapter | null {
  return useContext(RuntimeHostContext);
}
