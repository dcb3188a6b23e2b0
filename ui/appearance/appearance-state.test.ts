/*
 * Checks how wishes for themes and modes, together with policies, turn into the look that is
 * shown. A made-up local theme and the built-in ones supply requests that fit, name a missing
 * theme, or miss the mode or the root theme. The later tests call the catalog's merging and
 * listing and the policy function directly.
 */
import { expect, test } from 'vitest';
import type { ThemeRecord } from '#shared/appearance/theme-records.ts';
import { resolveAppearancePolicyDecision, type RootThemeSettingPolicy } from './appearance-policy.ts';
import { resolveAppearanceState } from './appearance-state.ts';
import { listSelectableSubThemes, mergeSubThemeCatalog } from './sub-theme-catalog.ts';

/**
 * Light only and for `default` only, so a wish for it in dark has to fall back.
 */
const paper: ThemeRecord = {
  id: 'local.ada.paper',
  name: 'Paper',
  version: '1',
  contractVersion: 1,
  compatibleRootThemeIds: ['default'],
  modes: ['light'],
  targets: ['application', 'markdown', 'csv'],
  source: 'local-package',
  compiledCss: { application: 'a' },
};
const catalogOf = (...themes: readonly ThemeRecord[]) =>
  mergeSubThemeCatalog({ revision: '', themes, diagnostics: [] });

/**
 * Without `systemColorMode` and `requestedSubThemeIds`, the plain request resolves `system` to
 * light and takes the default sub-theme.
 */
function resolve(request: Partial<Parameters<typeof resolveAppearanceState>[0]>) {
  return resolveAppearanceState({
    interfaceStyle: 'default',
    themeMode: 'system',
    sidebarNavigationLayout: 'bottom-horizontal',
    fileIconTheme: 'default',
    subThemeCatalog: catalogOf(paper),
    ...request,
  });
}

// Each row gives the changed fields, the expected look and the diagnostic code. In the last row a
// wish for dark ends in light without a code, because diagnostics concern sub-themes alone; the
// mode has its own entry in `decisions`.
test.each<[Parameters<typeof resolve>[0], string, string | undefined]>([
  [{}, 'default:default.neutral:light', undefined],
  [{ systemColorMode: 'dark' }, 'default:default.neutral:dark', undefined],
  [{ requestedSubThemeIds: both('default.warm'), themeMode: 'dark' }, 'default:default.warm:dark', undefined],
  [{ requestedSubThemeIds: both('local.ada.paper') }, 'default:local.ada.paper:light', undefined],
  [
    { requestedSubThemeIds: both('local.ada.paper'), themeMode: 'dark' },
    'default:default.neutral:dark',
    'sub-theme-mode-unsupported',
  ],
  [{ requestedSubThemeIds: both('local.ada.gone') }, 'default:default.neutral:light', 'sub-theme-missing'],
  [
    { requestedSubThemeIds: both('windows-xp.luna-blue') },
    'default:default.neutral:light',
    'sub-theme-incompatible',
  ],
  [{ interfaceStyle: 'windows-xp', themeMode: 'dark' }, 'windows-xp:windows-xp.luna-blue:light', undefined],
])('%j shows %s', (request, expected, code) => {
  const { appearanceRevision, diagnostics, decisions } = resolve(request);
  // Cuts off the fourth part, a hash of the style sheets, which would change with an edit to a
  // theme's CSS.
  expect(appearanceRevision.split(':').slice(0, 3).join(':')).toBe(expected);
  expect(diagnostics[0]?.code).toBe(code);
  expect(decisions.subTheme.reasonKey).toBe(code && `settings.appearance.subTheme.${code}`);
});

test('the revision follows the style sheet of a theme, not the reading of it', () => {
  const revision = (application: string) =>
    resolve({
      requestedSubThemeIds: both(paper.id),
      subThemeCatalog: catalogOf({ ...paper, compiledCss: { application } }),
    }).appearanceRevision;
  // Each call passes a new record with a new `compiledCss`, so equal revisions must come from
  // equal text, not from the same object.
  expect(revision('a')).toBe(revision('a'));
  expect(revision('a')).not.toBe(revision('b'));
});

test('only themes that fit are offered, and none takes the place of another', () => {
  const { subThemes, diagnostics } = catalogOf(
    paper,
    { ...paper, id: 'builtin.pack.github', name: 'Mine' },
    { ...paper, id: 'local.marrovek.custom-css' },
    { ...paper, id: 'local.css.notes', targets: ['markdown'] },
  );
  // Only the copy whose id collides with a built-in variant is reported; the two after it are left
  // out of the offers below without a message.
  expect(diagnostics).toEqual([
    { source: 'Mine', message: 'Sub Theme id conflicts with a built-in variant: default.github.' },
  ]);
  const offered = (...[rootThemeId, mode]: ['default' | 'windows-xp', 'light' | 'dark']) => {
    // `paper` has both of the targets asked for under `windows-xp`, so its absence there is due to
    // its root theme.
    const targets = rootThemeId === 'default' ? paper.targets : (['markdown', 'csv'] as const);
    return listSelectableSubThemes({ subThemes, diagnostics }, rootThemeId, mode, targets).map(
      ({ id }) => id,
    );
  };
  const inDark = offered('default', 'dark'); // which paper lacks
  expect(inDark).toContain('default.github');
  // Building on the dark list avoids naming the built-in ids and also fixes the order: `paper`
  // comes last.
  expect(offered('default', 'light')).toEqual([...inDark, 'local.ada.paper']);
  expect(offered('windows-xp', 'light')).toEqual(['windows-xp.luna-blue']);
});

// The wish is `c` and the fallback `f` throughout. An allowed wish is kept; otherwise the policy's
// default counts, then the first allowed value, then `f`. Under `editable` the result is the
// fallback too, so callers have to pass the value they want kept.
test.each<[RootThemeSettingPolicy<string>, string]>([
  [{ mode: 'force', value: 'b', reasonKey: 'settings.appearance.theme.lightOnly' }, 'b forced style'],
  [{ mode: 'allow', values: ['a', 'b'] }, 'a constrained style'],
  [{ mode: 'allow', values: ['a', 'b'], default: 'b' }, 'b constrained style'],
  [{ mode: 'allow', values: [] }, 'f constrained style'],
  [{ mode: 'allow', values: ['b', 'c'] }, 'c editable user'],
  [{ mode: 'unavailable', reasonKey: 'settings.appearance.theme.lightOnly' }, 'f unavailable style'],
  [{ mode: 'editable' }, 'f editable user'],
])('under the policy %j the wish for c becomes %s', (policy, expected) => {
  const { effectiveValue, status, source } = resolveAppearancePolicyDecision('c', policy, 'f');
  expect([effectiveValue, status, source].join(' ')).toBe(expected);
});

/**
 * One id for both modes, so the outcome of a row does not hang on which mode's id was read.
 */
function both(id: string) {
  return { light: id, dark: id };
}
