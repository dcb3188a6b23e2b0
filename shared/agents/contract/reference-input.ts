import type { AgentDraftReference, AgentReferenceError } from './references.ts';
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

function isTextMime(value: unknown): boolean {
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

/** Why this agent does not take the reference; null when it does. */
export function checkReferenceCapability(
  reference: Pick<AgentDraftReference, 'kind' | 'displayName' | 'mime' | 'size'> & {
    readonly entryType?: 'file' | 'directory' | undefined;
    readonly workspaceName?: string | undefined;
  },
  inputs: AgentReferenceInputCapabilities | null | undefined,
): AgentReferenceError | null {
  if (!inputs) return refuse('capability-unreported');
  const { mime, displayName: name, size = 0 } = reference;
  if (size > inputs.limits.maxBytesPerReference) return refuse('reference-size');
  if (reference.kind === 'workspace-entry') {
    const { crossRoots, directories, files } = inputs.workspace;
    if (reference.workspaceName && !crossRoots) return refuse('workspace-cross-root-unsupported');
    const isDirectory = reference.entryType === 'directory';
    if (isDirectory) return directories ? null : refuse('workspace-directory-unsupported');
    return files ? null : refuse('workspace-file-unsupported');
  }
  const kind = classifyAgentAttachment({ mime, name });
  if (size > (inputs.attachments[kind].maxBytes ?? Infinity)) return refuse('reference-size');
  if (acceptsAgentAttachment(inputs, { mime, name })) return null;
  return refuse(kind === 'image' ? 'image-unsupported' : 'file-unsupported');
}

/** The same for each of several, which also share a limit. */
export function checkReferenceCapabilities(
  references: readonly Parameters<typeof checkReferenceCapability>[0][],
  inputs: AgentReferenceInputCapabilities | null | undefined,
): (AgentReferenceError | null)[] {
  let total = 0;
  let count = 0;
  return references.map((reference) => {
    const refusal = checkReferenceCapability(reference, inputs);
    if (refusal || !inputs) return refusal;
    count += 1;
    total += reference.size ?? 0;
    if (count > inputs.limits.maxCount) return refuse('reference-limit');
    return total > inputs.limits.maxTotalBytes ? refuse('reference-total-size') : null;
  });
}

/** Why a reference is not taken. People read these; the page has words of its own for each. */
const REFUSALS = {
  'capability-unreported': 'The selected Agent has not reported reference input support.',
  'reference-size': "This reference exceeds the selected Agent's size limit.",
  'workspace-cross-root-unsupported': 'The selected Agent does not accept references from another project.',
  'workspace-directory-unsupported': 'The selected Agent does not accept workspace directories.',
  'workspace-file-unsupported': 'The selected Agent does not accept workspace files.',
  'image-unsupported': 'The selected Agent does not accept image attachments.',
  'file-unsupported': 'The selected Agent does not accept this file type.',
  'reference-limit': "This Agent's reference count limit was reached.",
  'reference-total-size': "This Agent's total reference size limit was reached.",
} as const;

function refuse(code: keyof typeof REFUSALS): AgentReferenceError {
  return { code, message: REFUSALS[code] };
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
