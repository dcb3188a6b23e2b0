/*
 * Joins the navigation and the body of the workbench, and turns preferences and features into the
 * props that the body needs. The navigation is built once and drawn in one of two places: beside
 * the body when the context holds a toolbar host, otherwise inside it.
 */
import { use, useMemo, type ReactNode } from 'react';
import { WorkbenchBody, type WorkbenchBodyProps } from '../files/workbench-body.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import {
  NavigationToolbarHostContext,
  ShellNavigation,
  type ShellNavigationProps,
} from '../window/navigation/shell-navigation.tsx';
import type { WindowFeature } from '../window/window-feature.ts';

/**
 * The omitted props are worked out here, so a caller cannot pass them.
 */
interface WorkbenchCompositionProps
  extends
    Omit<WorkbenchBodyProps, 'navigation' | 'editorInteractionPreferences' | 'entryStatuses'>,
    Omit<ShellNavigationProps, 'items'> {
  readonly features: readonly WindowFeature[];
}

/** What the window shows below its title bar. */
export function WorkbenchComposition({
  settingsOpen,
  onOpenSettings,
  features,
  ...body
}: WorkbenchCompositionProps): ReactNode {
  const { enableEditorSaveStatus, enableMarkdownBlockDrag, enableMarkdownHeadingOutline } =
    usePreference(experimentalSettings);
  // Keeps the same object until one of the three switches changes, so other renders do not hand
  // the body a new one.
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
      items={features.flatMap(({ navigation: items = [] }) => items)}
      {...{ settingsOpen, onOpenSettings }}
    />
  );
  const hasToolbar = use(NavigationToolbarHostContext) !== null;
  // The first feature that has `entryStatuses` wins; those of a later one are not merged in.
  return (
    <>
      {hasToolbar && navigation /* draws itself there, also while the file list is hidden */}
      <WorkbenchBody
        {...body}
        editorInteractionPreferences={editorInteractionPreferences}
        entryStatuses={features.find(({ entryStatuses }) => entryStatuses)?.entryStatuses}
        navigation={hasToolbar ? null : navigation}
      />
    </>
  );
}
