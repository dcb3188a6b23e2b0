/*
 * Draws a still picture of the shell from fixed sample data, with real components wherever they
 * exist and plain markup for the document cards. What varies comes from the address: it is read
 * during render and handed to the screen, which applies it to everything inside. Nearly all
 * callbacks lead to one empty function, so clicking doesn't change the sample data. After the
 * first render, one row of the tree gets the focus, so its focused look can be seen too. A hidden
 * section at the end holds further texts for measuring.
 */
import { CircleQuestionMark, GitBranch } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { getRootThemeDefinition, PATH_LOCATION_BAR_COMPOSITION } from '#ui/appearance/root-theme.ts';
import {
  DEFAULT_TYPOGRAPHY_PREFERENCES,
  withTypographyScale,
} from '#ui/appearance/typography/typography-preferences.ts';
import { TYPOGRAPHY_SCALES } from '#ui/appearance/typography/typography-scales.ts';
import type { DataNode, DocumentDataNodeKind } from '#ui/core/data-node.ts';
import { ExplorerTree } from '#ui/explorer/tree/explorer-tree.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { DesktopMenu, DesktopMenuItem } from '#ui/kit/overlays/desktop-menu.tsx';
import { RecentProjectList } from '../projects/recent/recent-project-list.tsx';
import { ShellNavigation } from '../window/navigation/shell-navigation.tsx';
import { DesktopTitlebar } from '../window/titlebar/desktop-titlebar.tsx';
import { DesktopShellLocationBar } from '../window/titlebar/location-bar.tsx';
import { readChoice, readText, useAddress } from './harness-options.ts';
import { HarnessScreen } from './harness-screen.tsx';

/**
 * Without a slash `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole name:
 * 'MarroVek' stays as it is, and 'MarroVek/README.md' becomes 'README.md'.
 */
const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);
/**
 * `hasChildren` follows from the list, so a folder made without one, such as 'Desktop', counts as
 * empty. The prefix of the id keeps a folder apart from a file with the same path.
 */
const folder = (path: string, children: readonly DataNode[] = []): DataNode => {
  return {
    id: `folder:${path}`,
    name: nameOf(path),
    path,
    type: 'folder',
    hasChildren: children.length > 0,
    children,
  };
};
const file = (path: string, type: DocumentDataNodeKind): DataNode => {
  return { id: `file:${path}`, name: nameOf(path), path, type };
};
/**
 * The helpers don't join paths, so each child has to spell out its parent's path in full. The sets
 * and the selection below refer to folders by these same strings.
 */
const TREE = [
  folder('Desktop'),
  folder('My Documents'),
  folder('MarroVek', [
    file('MarroVek/README.md', 'markdown'),
    file('MarroVek/index.html', 'html'),
    folder('MarroVek/Archive', [
      file('MarroVek/Archive/wireframe.png', 'image'),
      file('MarroVek/Archive/release.zip', 'archive'),
    ]),
  ]),
];
/**
 * Both folders that have children are open, so rows at three depths are visible. For the inner one
 * to show, its parent must be listed as well.
 */
const EXPANDED = new Set(['MarroVek', 'MarroVek/Archive']);
/**
 * Serves as the active, the selected and the current folder at once, and as the row to focus. It
 * must name a path in `TREE`; otherwise no row is found and the focus is silently left where it
 * was.
 */
const SELECTED = 'MarroVek';

const ignore = (): void => {};

/**
 * The parts of a window side by side, in the interface style, colours and text size that the address names. `theme` and
 * `mode` choose among the looks of the style.
 */
export function AppearanceVisualSmokeHarness(): ReactNode {
  const { t } = useLocalization();
  useAddress();
  const style = getRootThemeDefinition(readText('style', 'default'));
  // The choice is limited to the known scales, with 'medium' when the address names none. It
  // replaces the scale of the default typography; the other preferences stay as they are.
  const scale = readChoice('scale', TYPOGRAPHY_SCALES, 'medium');
  // The translated name of the style doubles as sample text in the title bar, a card and the
  // menus, so these texts change with the style and the language.
  const label = t(style.labelKey);
  const styleTitle = t('settings.appearance.interfaceStyle.title');
  // Waits for a frame, so the tree has had time to put its rows into the document. The empty list
  // of dependencies means that this happens once: a later change of the address doesn't take the
  // focus back. The cleanup cancels a frame that hasn't come yet when the screen goes away.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      document.querySelector<HTMLElement>(`[data-explorer-path="${SELECTED}"]`)?.focus();
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  // Two parts depend on conditions: the location bar appears only in styles whose composition asks
  // for one with a path, and the dialog only when the address says 'terminal-close'. The sample
  // path needs `String.raw`, as an ordinary template would treat its backslashes as escapes and
  // drop or change them.
  return (
    <HarnessScreen
      className="appearance-visual-smoke"
      interfaceStyle={style.id}
      mode={readChoice('mode', ['light', 'dark'], 'light')}
      subThemeId={readText('theme', '')}
      typography={withTypographyScale(DEFAULT_TYPOGRAPHY_PREFERENCES, scale)}
      data-appearance-visual-ready="true"
      data-smoke-style={style.id}
    >
      <div className="desktop-shell">
        <DesktopTitlebar
          context={
            <>
              <strong>{label}</strong>
              <span>
                {styleTitle} · {style.id}
              </span>
            </>
          }
          actions={
            <button type="button" className="desktop-titlebar-action">
              ?
            </button>
          }
        />
        {style.composition.locationBar === PATH_LOCATION_BAR_COMPOSITION && (
          <div className="desktop-shell-location-bar-host" data-window-no-drag="true">
            <DesktopShellLocationBar
              path={String.raw`C:\Documents and Settings\Ada\My Documents\MarroVek\README.md`}
              onNavigate={async () => true}
            />
          </div>
        )}
        <div className="appearance-visual-body">
          <div className="appearance-visual-explorer">
            <ExplorerTree
              nodes={TREE}
              activePath={SELECTED}
              selectedPaths={new Set([SELECTED])}
              currentFolderPath={SELECTED}
              expandedPaths={EXPANDED}
              showRoot={false}
              onSelectNode={ignore}
              renderListEnd={() => <div className="appearance-visual-list-end" aria-hidden />}
            />
            <ShellNavigation
              items={[
                { id: 'git', icon: GitBranch, label: t('shell.navigation.git'), count: 3, onOpen: ignore },
                {
                  id: 'feedback',
                  icon: CircleQuestionMark,
                  label: t('shell.feedback.label'),
                  isDialogOpen: false,
                  isLast: true,
                  onOpen: ignore,
                },
              ]}
              settingsOpen={false}
              onOpenSettings={ignore}
            />
          </div>
          <section className="appearance-visual-content" aria-label={styleTitle} data-mv-scrollbar="content">
            <div
              className="appearance-visual-axes"
              data-axis-scroll-fixture="true"
              data-mv-scrollbar="content"
            >
              <div />
            </div>
            <SurfaceFamilies label={label} />
            <div className="appearance-visual-overflow" aria-hidden />
          </section>
        </div>
      </div>
      <TypographyFixture label={label} />
      {readChoice('dialog', ['none', 'terminal-close'], 'none') === 'terminal-close' && (
        <ConfirmDialog
          question={t('terminal.closeDialog.title', { title: t('terminal.sessionTitle', { number: 1 }) })}
          detail={t('terminal.closeDialog.detail')}
          confirmLabel={t('terminal.closeDialog.confirm')}
          destructive
          onConfirm={ignore}
          onCancel={ignore}
        />
      )}
    </HarnessScreen>
  );
}

/** One card for each way in which documents are laid out. */
function SurfaceFamilies({ label }: { readonly label: string }): ReactNode {
  // Each key is used four times below: as React key, in the viewer id, as the family attribute and
  // as the heading. A new entry therefore brings a complete card, and renaming a key changes the
  // attributes by which styles or a driver may find it.
  const families = {
    document: <p>{label}</p>,
    code: <pre>const style = resolveAppearance(profile);</pre>,
    grid: (
      <table>
        <thead>
          <tr>
            <th>id</th>
            <th>family</th>
          </tr>
        </thead>
        <tbody>
          <tr>
            <td>README.md</td>
            <td>grid</td>
          </tr>
        </tbody>
      </table>
    ),
    canvas: <div className="appearance-visual-node">canvas</div>,
    media: <div className="appearance-visual-node">▶ 00:42</div>,
    embedded: <div className="appearance-visual-embedded">embedded</div>,
    fallback: <p className="appearance-visual-muted">fallback</p>,
  };
  // `Object.entries` keeps the order in which the keys are written, so the cards always stand in
  // the same sequence. The entry `code`, for instance, gets the viewer id 'visual-code'.
  return Object.entries(families).map(([family, content]) => (
    <article
      key={family}
      className="mv-viewer-surface-boundary appearance-visual-surface"
      data-viewer-id={`visual-${family}`}
      data-viewer-surface-family={family}
    >
      <header>{family}</header>
      {content}
    </article>
  ));
}

/** Nobody sees it: the driver reads the sizes of its texts. */
function TypographyFixture({ label }: { readonly label: string }): ReactNode {
  const item = { id: 'typography-project', label: 'MarroVek', localPath: '/Users/demo/Desktop/MarroVek' };
  // A hidden section has no boxes, so its measured widths and heights would be 0, but computed
  // styles such as the font size can still be read. The same menu row occurs three times, once
  // alone and once in each of two menus, so that its text can be compared between surfaces.
  return (
    <section hidden data-typography-hierarchy-fixture="true">
      <div className="onboarding-homepage">
        <RecentProjectList
          items={[{ ...item, lastOpenedAt: null }]}
          busy={false}
          openingPath={null}
          removingPath={null}
          draggingPath={null}
          onOpen={ignore}
          onRemove={ignore}
          onDragStart={ignore}
          onDragEnd={ignore}
        />
      </div>
      <DesktopMenuItem className="typography-standalone-row" label={label} detail="MarroVek" />
      {(['header', 'right-sidebar'] as const).map((surface) => (
        <DesktopMenu key={surface} ariaLabel={label} typographySurface={surface}>
          <DesktopMenuItem label={label} detail="MarroVek" />
        </DesktopMenu>
      ))}
    </section>
  );
}
