import { defaultTheme } from './default-theme.tsx';
import type { FileIconThemeDefinition, FileIconThemeId, FileIconThemeMetadata } from './file-icon-model.ts';
import { linesTheme } from './lines-theme.tsx';
import { materialTheme } from './material-theme.tsx';
import { minimalTheme } from './minimal-theme.tsx';
import { semanticTheme } from './semantic-theme.tsx';

const FILE_ICON_THEME_REGISTRY: Readonly<Record<FileIconThemeId, FileIconThemeDefinition>> = {
  default: defaultTheme,
  lines: linesTheme,
  semantic: semanticTheme,
  material: materialTheme,
  minimal: minimalTheme,
};

/** In the order in which a person chooses among them. */
export const FILE_ICON_THEMES: readonly FileIconThemeMetadata[] = Object.values(FILE_ICON_THEME_REGISTRY).map(
  ({ id }) => ({ id }),
);

/** Ids that earlier releases have stored. */
const LEGACY_FILE_ICON_THEME_ALIASES: Readonly<Record<string, FileIconThemeId>> = Object.freeze({
  vscode: 'semantic',
});

export function isFileIconThemeId(value: unknown): value is FileIconThemeId {
  return typeof value === 'string' && Object.hasOwn(FILE_ICON_THEME_REGISTRY, value);
}

/** Reads a stored choice; `null` when it is none. */
export function parseFileIconThemeId(value: string | null | undefined): FileIconThemeId | null {
  if (isFileIconThemeId(value)) return value;
  return value && Object.hasOwn(LEGACY_FILE_ICON_THEME_ALIASES, value)
    ? LEGACY_FILE_ICON_THEME_ALIASES[value]!
    : null;
}

/** Anything that is no theme means the default one. */
export function getFileIconThemeDefinition(theme?: string | null): FileIconThemeDefinition {
  return isFileIconThemeId(theme) ? FILE_ICON_THEME_REGISTRY[theme] : defaultTheme;
}
