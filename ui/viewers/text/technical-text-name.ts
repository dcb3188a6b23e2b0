const TECHNICAL_ENDINGS = [
  '.env',
  '.log',
  '.json',
  '.marrovekapp',
  '.yml',
  '.yaml',
  '.toml',
  '.ts',
  '.tsx',
  '.js',
  '.jsx',
  '.css',
  '.html',
];

/** Such a text is read by programs too: it runs from left to right, in a font for code. */
export function isTechnicalTextName(name: string): boolean {
  const lowerCased = name.toLowerCase();
  return TECHNICAL_ENDINGS.some((ending) => lowerCased.endsWith(ending));
}
