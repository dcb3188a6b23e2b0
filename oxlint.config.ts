/*
 * Turns two tables, of folders and of the floors inside ui/, into import rules for the linter.
 * Each table entry says what is allowed; the code takes the complement and hands it to one helper,
 * which builds a pattern that rejects those imports. The resulting overrides go into the exported
 * configuration, folders first and floors after them, and that order matters.
 */
import { defineConfig, type OxlintOverride } from 'oxlint';

/** What each folder may import, besides itself and the packages. `node` stands for the modules of Node. */
const MAY_IMPORT: Readonly<Record<string, readonly string[]>> = {
  runtime: ['node'],
  shared: [],
  localization: ['shared'],
  'local-api': ['node', 'shared'],
  main: ['node', 'runtime', 'local-api', 'localization', 'shared'],
  utility: ['node', 'runtime', 'local-api', 'shared'],
  bridge: ['shared'],
  ui: ['localization', 'shared'],
  renderer: ['ui', 'localization', 'shared'],
};

/** The floors of `ui/`, from the ground up: each uses only those before it. */
const UI_FLOORS = [
  'core',
  'kit',
  'appearance',
  'documents',
  'viewers',
  'editor-area',
  'explorer',
  'auxiliary-workbench',
];

/**
 * Matches specifiers that start with # or with one or more ../ followed directly by a forbidden
 * name. For shared/, both '#main/x.ts' and '../../main/x.ts' are rejected, while './x.ts' passes.
 * Modules with the node: prefix are rejected too unless `may` lists 'node'. Only bridge/ may still
 * import types across a border.
 */
function forbid(folder: string, others: readonly string[], may: readonly string[]): OxlintOverride {
  const names = others.join('|');
  const nodeModules = may.includes('node') ? '' : 'node:|';
  return {
    files: [`${folder}/**`],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            {
              regex: `^(${nodeModules}(#|(\\.\\./)+)(${names})/)`,
              allowTypeImports: folder === 'bridge',
              message: `${folder}/ may import only ${[folder, ...may].join(', ')}.`,
            },
          ],
        },
      ],
    },
  };
}

/**
 * A folder added to the table is closed to all others until their own entries name it.
 */
const folders = Object.keys(MAY_IMPORT);
const borders = folders.map((folder) => {
  const may = MAY_IMPORT[folder]!;
  return forbid(
    folder,
    folders.filter((other) => other !== folder && !may.includes(other)),
    may,
  );
});
/**
 * The top floor is left out, as nothing lies above it; the general rule for ui/ covers it. For
 * 'kit', the floors from 'appearance' upwards are forbidden and 'core' is allowed.
 */
const floors = UI_FLOORS.slice(0, -1).map((floor, index) => {
  const above = UI_FLOORS.slice(index + 1);
  // Repeated from the border of ui/ because a file in ui/kit/ matches both overrides, and the
  // later setting of a rule replaces the earlier one instead of adding to it.
  const outside = folders.filter((folder) => folder !== 'ui' && !MAY_IMPORT['ui']!.includes(folder));
  return forbid(`ui/${floor}`, [...outside, ...above], [...UI_FLOORS.slice(0, index), ...MAY_IMPORT['ui']!]);
});

/**
 * The promise rules and the exhaustiveness check need type information, so they depend on
 * `typeAware`.
 */
export default defineConfig({
  plugins: ['typescript', 'react', 'unicorn', 'import', 'promise', 'jsx-a11y'],
  options: { typeAware: true },
  categories: { correctness: 'error', suspicious: 'error' },
  env: { builtin: true },
  ignorePatterns: ['node_modules/**', 'out/**', 'dist/**'],
  rules: {
    'typescript/no-floating-promises': 'error',
    'typescript/no-misused-promises': 'error',
    'typescript/switch-exhaustiveness-check': ['error', { considerDefaultExhaustiveForUnions: true }],
    'typescript/no-explicit-any': 'error',
    'typescript/no-unsafe-type-assertion': 'off',
    'typescript/unbound-method': 'off',
    'typescript/consistent-return': 'off',
    'no-unmodified-loop-condition': 'off',
    'react/rules-of-hooks': 'error',
    'react/exhaustive-deps': 'error',
    'react/react-in-jsx-scope': 'off',
    'jsx-a11y/prefer-tag-over-role': 'off',
    'jsx-a11y/no-noninteractive-tabindex': 'off',
    'unicorn/require-post-message-target-origin': 'off',
    'unicorn/consistent-function-scoping': 'off',
    'promise/always-return': 'off',
    'no-underscore-dangle': [
      'error',
      { allow: ['__MARROVEK_INTERFACE_STYLE_MANIFEST__', '__MARROVEK_SUB_THEME_BOOTSTRAP__'] },
    ],
    'import/no-cycle': 'error',
    'import/no-unassigned-import': ['error', { allow: ['**/*.css'] }],
  },
  overrides: [...borders, ...floors],
});
