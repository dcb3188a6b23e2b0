import path from 'node:path';

/** By what agents are told of a file; whatever is not listed they must look at themselves. */
const TYPES: Readonly<Record<string, string>> = {
  'image/png': '.png',
  'image/jpeg': '.jpg .jpeg',
  'image/gif': '.gif',
  'image/webp': '.webp',
  'image/svg+xml': '.svg',
  'application/pdf': '.pdf',
  'text/plain': '.txt',
  'text/markdown': '.md .mdx',
  'application/json': '.json .jsonl',
  'text/csv': '.csv',
  'text/tab-separated-values': '.tsv',
  'text/html': '.html .htm',
  'application/xml': '.xml',
  'application/yaml': '.yaml .yml',
  'application/toml': '.toml',
  'text/javascript': '.js .mjs .cjs .jsx',
  'text/typescript': '.ts .tsx',
  'text/css': '.css',
  'text/x-python': '.py',
  'text/x-ruby': '.rb',
  'text/x-go': '.go',
  'text/x-rust': '.rs',
  'text/x-java-source': '.java',
  'text/x-swift': '.swift',
  'text/x-shellscript': '.sh .bash .zsh',
  'text/x-sql': '.sql',
  'text/x-graphql': '.graphql .gql',
};
const TYPE_OF_EXTENSION = new Map(
  Object.entries(TYPES).flatMap(([type, extensions]) => extensions.split(' ').map((each) => [each, type])),
);
const UNKNOWN = 'application/octet-stream';

export function mediaTypeOfName(name: string): string {
  return TYPE_OF_EXTENSION.get(path.extname(name).toLowerCase()) ?? UNKNOWN;
}

/** How these files begin, in Latin-1. */
const SIGNATURES: readonly (readonly [string, RegExp])[] = [
  ['image/png', /^\u0089PNG\r\n/],
  ['image/jpeg', /^\u00ff\u00d8\u00ff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF[^]{4}WEBP/],
  ['application/pdf', /^%PDF-/],
];

/** A picture is one only when its bytes say so, whatever it is called. */
export function mediaTypeOfContent(name: string, content: Buffer): string {
  const start = content.toString('latin1', 0, 16);
  const found = SIGNATURES.find(([, signature]) => signature.test(start))?.[0];
  const named = mediaTypeOfName(name);
  const isProvable = SIGNATURES.some(([type]) => type === named);
  return isProvable && found !== named ? UNKNOWN : (found ?? named);
}
