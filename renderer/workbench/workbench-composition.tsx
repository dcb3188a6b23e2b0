import { use, useMemo, type ReactNode } from 'react';
import { WorkbenchBody, type WorkbenchBodyProps } from '../files/workbench-body.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import {
  NavigationToolbarHostContext,
  ShellNavigation,
  type WorkbenchNavigationState,
} from '../window/navigation/shell-navigation.tsx';
import type { WindowFeatures } from './window-features.tsx';

interface WorkbenchCompositionProps
  extends
    Omit<WorkbenchBodyProps, 'navigation' | 'editorInteractionPreferences' | 'entryStatuses'>,
    Omit<WorkbenchNavigationState, 'git' | 'cloudEnabled'> {
  readonly features: WindowFeatures;
}

/** What the window shows below its title bar. */
export function WorkbenchComposition({
  onNavigate,
  settingsOpen,
  onOpenSettings,
  utilitySlot,
  features: { git, cloud },
  ...body
}: WorkbenchCompositionProps): ReactNode {
  const { enableEditorSaveStatus, enableMarkdownBlockDrag, enableMarkdownHeadingOutline } =
    usePreference(experimentalSettings);
  const editorInteractionPreferences = useMemo(
    () => ({
      showSaveStatus: enableEditorSaveStatus,
      markdownBlockDragEnabled: enableMarkdownBlockDrag,
      markdownHeadingOutlineEnabled: enableMarkdownHeadingOutline,
    }),
    [enableEditorSaveStatus, enableMarkdownBlockDrag, enableMarkdownHeadingOutline],
  );
  const navigation = (
    <ShellNavigation
      git={git?.navigation ?? null}
      cloudEnabled={cloud?.enabled ?? false}
      {...{ onNavigate, settingsOpen, onOpenSettings, utilitySlot }}
    />
  );
  const hasToolbar = use(NavigationToolbarHostContext) !== null;
  return (
    <>
      {hasToolbar && navigation /* draws itself there, also while the file list is hidden */}
      <WorkbenchBody
        {...body}
        editorInteractionPreferences={editorInteractionPreferences}
        entryStatuses={git?.entryStatuses}
        navigation={hasToolbar ? null : navigation}
      />
    </>
  );
}
