/*
 * Runs the first-paint script against the real theme data and compares what it leaves on the root
 * element and sends to the window. Before each test the module cache, the root's attributes and
 * the stubbed globals are set afresh. A case then fills the storage, imports the script, which
 * does its work during the import, and reads the results.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { interfaceStyleManifest, subThemeBootstrap } from './first-paint-data.ts';

const { storage } = interfaceStyleManifest;
const root = document.documentElement;
const setWindowBackground = vi.fn();

beforeEach(() => {
  vi.resetModules(); // the script runs again with each import
  setWindowBackground.mockClear();
  // Takes away the data attributes and the inline style of the run before, which would otherwise
  // pass for new results.
  for (const name of root.getAttributeNames()) root.removeAttribute(name);
  vi.stubGlobal('__MARROVEK_INTERFACE_STYLE_MANIFEST__', interfaceStyleManifest);
  vi.stubGlobal('__MARROVEK_SUB_THEME_BOOTSTRAP__', subThemeBootstrap);
  vi.stubGlobal('marrovekDesktop', { setWindowBackground });
});

/**
 * The rest is spread last, so a case can replace the version or the active root theme given here.
 */
const record = (theme: object, rest: object = {}) => ({
  [storage.appearancePreferences]: JSON.stringify({
    schemaVersion: 6,
    activeRootThemeId: 'default',
    byRootTheme: { default: theme },
    ...rest,
  }),
});

// The columns are a name, the system's mode, the stored entries and the outcome: style, mode,
// sub-theme, background and theme source. Version 7 is not readable, so its dark mode is ignored
// and the separate light entry counts. The oldest preset applies to light alone, hence neutral on
// a dark system.
test.each<[string, 'light' | 'dark', Record<string, string>, string]>([
  ['nothing', 'light', {}, 'default, light, default.neutral, #fafafa, system'],
  ['nothing', 'dark', {}, 'default, dark, default.neutral, #161616, system'],
  [
    'a whole record',
    'light',
    record({ requestedColorMode: 'dark', requestedSubThemeIds: { dark: 'default.warm' } }),
    'default, dark, default.warm, #18130f, dark',
  ],
  [
    'a theme of the user, which only the page can load',
    'light',
    record({ requestedColorMode: 'light', requestedSubThemeIds: { light: 'local.ada.paper' } }),
    'default, light, local.ada.paper, #fafafa, light',
  ],
  [
    'a root theme that is always light',
    'dark',
    record({}, { activeRootThemeId: 'windows-xp' }),
    'windows-xp, light, windows-xp.luna-blue, #ffffff, light',
  ],
  [
    'a record of a later release',
    'light',
    { ...record({ requestedColorMode: 'dark' }, { schemaVersion: 7 }), [storage.themeMode]: 'light' },
    'default, light, default.neutral, #fafafa, light',
  ],
  [
    'a damaged record and a preset',
    'light',
    { [storage.appearancePreferences]: '{', [storage.lightThemePreset]: 'graphite' },
    'default, light, default.graphite, #fbfbfc, system',
  ],
  [
    'the oldest preset',
    'light',
    { [storage.legacyThemePreset]: 'warm' },
    'default, light, default.warm, #fbfaf7, system',
  ],
  [
    'the oldest preset',
    'dark',
    { [storage.legacyThemePreset]: 'warm' },
    'default, dark, default.neutral, #161616, system',
  ],
])('with %s stored, a %s system starts as asked', async (_, system, stored, expected) => {
  // Has to be in place before the import, because the script asks for the system's mode at once.
  vi.stubGlobal('matchMedia', () => ({ matches: system === 'dark' }));
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);

  await import('./initial-theme.ts');

  const { interfaceStyle, initialTheme, initialSubThemeId } = root.dataset;
  const background = root.style.getPropertyValue('--initial-shell-background');
  const [sent] = setWindowBackground.mock.lastCall!;
  expect([interfaceStyle, initialTheme, initialSubThemeId, background, sent.themeSource].join(', ')).toBe(
    expected,
  );
  // Page and window must get the same colour, or the change from one to the other would show.
  expect(sent.background).toBe(background);
});

test('writes nothing when its data is missing', async () => {
  // The missing object makes the script throw while it is still choosing, before its first write,
  // and the script catches that itself.
  vi.stubGlobal('__MARROVEK_SUB_THEME_BOOTSTRAP__', undefined);
  await import('./initial-theme.ts');
  expect(root.getAttributeNames()).toEqual([]);
  expect(setWindowBackground).not.toHaveBeenCalled();
});
