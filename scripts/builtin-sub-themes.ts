import type { Plugin } from 'vite';

const MODULE_NAME = 'virtual:builtin-sub-themes';

/** Gives the page its own sub-themes, compiled like those of a user, without the compiler. */
export function builtinSubThemes(): Plugin {
  return {
    name: 'builtin-sub-themes',
    resolveId: (id) => (id === MODULE_NAME ? `\0${id}` : null),
    async load(id) {
      if (id !== `\0${MODULE_NAME}`) return null;
      const { default: themes } = await import('./compile-builtin-sub-themes.ts');
      return `export default ${JSON.stringify(themes)};`;
    },
  };
}
