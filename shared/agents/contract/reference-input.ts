import type { AgentAttachmentInputCapability, AgentReferenceInputCapabilities } from './runtime.ts';

/* Which attachments an agent takes. The page refuses early what the main process would refuse. */

export const agentAttachmentKinds = ['image', 'text', 'audio', 'video', 'binary'] as const;
export type AgentAttachmentKind = (typeof agentAttachmentKinds)[number];

/** In the order in which they decide: an SVG picture is text. */
const EXTENSIONS: readonly (readonly [AgentAttachmentKind, string])[] = [
  [
    'text',
    '.bash .c .cc .cfg .conf .cpp .cs .css .csv .env .gql .go .graphql .h .hpp .htm .html .ini .java .js .json .jsonl .jsx ' +
      '.kt .md .mdx .mjs .cjs .py .rb .rs .sh .sql .svg .swift .toml .ts .tsv .tsx .txt .xml .yaml .yml .zsh',
  ],
  ['image', '.gif .jpeg .jpg .png .webp'],
  ['audio', '.aac .flac .m4a .mp3 .ogg .wav'],
  ['video', '.avi .m4v .mkv .mov .mp4 .webm'],
];
const KIND_OF_EXTENSION = new Map(
  EXTENSIONS.flatMap(([kind, names]) => names.split(' ').map((name) => [name, kind] as const)),
);
/** An SVG picture is one of them. */
const TEXT_MIME = /^text\/|^application\/(?:json|javascript|xml|yaml|toml)$|\+(?:json|xml)$/;

interface Attachment {
  readonly mime?: string | null | undefined;
  readonly name?: string | null | undefined;
}

export function isTextMime(value: unknown): boolean {
  return TEXT_MIME.test(plainMime(value));
}

export function classifyAgentAttachment({ mime, name }: Attachment): AgentAttachmentKind {
  const type = plainMime(mime);
  const kindOfName = KIND_OF_EXTENSION.get(extensionOf(name));
  if (isTextMime(type) || kindOfName === 'text') return 'text';
  const media = (['image', 'audio', 'video'] as const).find(
    (kind) => type.startsWith(`${kind}/`) || kindOfName === kind,
  );
  return media ?? 'binary';
}

export function acceptsAgentAttachment(
  capabilities: AgentReferenceInputCapabilities,
  attachment: Attachment,
): boolean {
  const capability = capabilities.attachments[classifyAgentAttachment(attachment)];
  if (!capability.accepted) return false;
  const mimeTypes = (capability.mimeTypes ?? []).map(plainMime).filter(Boolean);
  const extensions = (capability.extensions ?? []).map(dotted).filter(Boolean);
  if (mimeTypes.length === 0 && extensions.length === 0) return true;
  const type = plainMime(attachment.mime);
  const extension = extensionOf(attachment.name);
  return (
    (type !== '' && mimeTypes.some((pattern) => matchesMime(type, pattern))) ||
    (extension !== '' && extensions.includes(extension))
  );
}

export function hasAgentAttachmentSupport(capabilities: AgentReferenceInputCapabilities): boolean {
  return acceptedKinds(capabilities).length > 0;
}

/** For a file picker; nothing when any file may be picked. */
export function acceptedAgentAttachmentPickerTypes(capabilities: AgentReferenceInputCapabilities): string[] {
  const lists = acceptedKinds(capabilities).map(({ mimeTypes = [], extensions = [] }) => [
    ...mimeTypes,
    ...extensions,
  ]);
  if (lists.some((list) => list.length === 0)) return [];
  return [...new Set(lists.flat().map(lowered).filter(Boolean))];
}

function acceptedKinds(
  capabilities: AgentReferenceInputCapabilities,
): readonly AgentAttachmentInputCapability[] {
  return agentAttachmentKinds
    .map((kind) => capabilities.attachments[kind])
    .filter((capability) => capability.accepted);
}

function matchesMime(type: string, pattern: string): boolean {
  return pattern.endsWith('/*') ? type.startsWith(pattern.slice(0, -1)) : type === pattern;
}

function plainMime(value: unknown): string {
  return lowered(lowered(value).split(';', 1)[0]);
}

function extensionOf(name: unknown): string {
  return /\.[^.]*$/.exec(lowered(name))?.[0] ?? '';
}

function dotted(extension: string): string {
  const name = lowered(extension);
  return name === '' || name.startsWith('.') ? name : `.${name}`;
}

function lowered(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : '';
}
