/*
 * Sorts attachments into kinds by MIME type and file extension, and decides which references of a
 * list an agent takes. `checkReferences` walks the list in order, puts staged attachments through
 * `acceptsAgentAttachment`, and then compares size, running count and running total with their
 * limits. Its refusals are values with a code and a message; `referenceRefused` puts the same
 * texts into an Error for callers that throw.
 */
import { agentContractLimits } from './constants.ts';
import type { Failure } from '../../coded-error.ts';
import type { AgentDraftReference } from './references.ts';
import type { AgentCapabilities } from './runtime.ts';

/* Which files an agent takes. The page refuses early what its host would refuse. */

/** That models see. */
const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

export type AgentAttachmentKind = 'image' | 'text' | 'audio' | 'video' | 'binary';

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
/**
 * The table turned round for lookup by extension, dot included: ".ts" gives "text". Were an
 * extension listed twice, the later row would win.
 */
const KIND_OF_EXTENSION = new Map(
  EXTENSIONS.flatMap(([kind, names]) => names.split(' ').map((name) => [name, kind] as const)),
);
/** An SVG picture is one of them. */
const TEXT_MIME = /^text\/|^application\/(?:json|javascript|xml|yaml|toml)$|\+(?:json|xml)$/;

interface Attachment {
  readonly mime?: string | null | undefined;
  readonly name?: string | null | undefined;
}

export function isPicture({ mime }: Pick<Attachment, 'mime'>): boolean {
  return PICTURE_TYPES.includes(plainMime(mime));
}

/**
 * Text is decided first, by type or by name: "a.ts" sent as "video/mp2t" is text, and so is
 * "image/svg+xml".
 */
export function classifyAgentAttachment({ mime, name }: Attachment): AgentAttachmentKind {
  const type = plainMime(mime);
  // From the last dot to the end: "a.tar.gz" gives ".gz", ".env" stays whole, and a name without a
  // dot gives none.
  const extension = /\.[^.]*$/.exec((name ?? '').trim().toLowerCase())?.[0] ?? '';
  const kindOfName = KIND_OF_EXTENSION.get(extension);
  if (TEXT_MIME.test(type) || kindOfName === 'text') return 'text';
  // Type or extension is enough, and the earlier kind wins: "audio/ogg" named "a.png" is an image.
  const media = (['image', 'audio', 'video'] as const).find(
    (kind) => type.startsWith(`${kind}/`) || kindOfName === kind,
  );
  return media ?? 'binary';
}

function plainMime(mime: string | null | undefined): string {
  // "image/PNG; q=1" becomes "image/png". A split yields a first part even for an empty text, so
  // the assertion holds.
  return (mime ?? '').split(';', 1)[0]!.trim().toLowerCase();
}

/** Agents read texts and other files themselves, see pictures, and hear nothing. */
export function acceptsAgentAttachment(
  { maxPictureBytes }: AgentCapabilities,
  attachment: Attachment,
): boolean {
  const kind = classifyAgentAttachment(attachment);
  // An image needs a type from PICTURE_TYPES as well: "a.png" without a MIME type is an image by
  // its name, yet is refused.
  return kind === 'image'
    ? maxPictureBytes > 0 && isPicture(attachment)
    : kind === 'text' || kind === 'binary';
}

type CheckedReference = Pick<AgentDraftReference, 'kind' | 'displayName' | 'mime' | 'size'>;

/** Why the agent does not take these references; null for each that it takes. */
export function checkReferences(
  references: readonly CheckedReference[],
  capabilities: AgentCapabilities,
): (Required<Failure> | null)[] {
  const { maxReferenceBytes, maxReferenceCount, maxTotalReferenceBytes } = agentContractLimits;
  let total = 0;
  let count = 0;
  return references.map(({ kind, mime, displayName: name, size = 0 }) => {
    const isCopy = kind === 'staged-attachment';
    const most = isCopy && isPicture({ mime }) ? capabilities.maxPictureBytes : maxReferenceBytes;
    if (isCopy && !acceptsAgentAttachment(capabilities, { mime, name })) return refuse('file-unsupported');
    if (size > most) return refuse('reference-size');
    // Only what passed the checks above uses up count and total, so a refused file takes no room
    // from the next.
    count += 1;
    total += size;
    if (count > maxReferenceCount) return refuse('reference-limit');
    // The total keeps what it refuses: with a limit of 10, sizes 6, 5 and 1 add up to 6, 11 and
    // 12, and the last two are refused.
    return total > maxTotalReferenceBytes ? refuse('reference-total-size') : null;
  });
}

/** People read these; the page has words of its own for each. */
const REFUSALS = {
  'file-unsupported': 'This agent does not take such files.',
  'reference-size': 'This file is too large for this agent.',
  'reference-limit': 'These are more files than this agent takes.',
  'reference-total-size': 'Together, these files are too large for this agent.',
  'reference-elsewhere': 'This file belongs to another project.',
  'reference-gone': 'This file has changed or is gone.',
} as const;
export type AgentReferenceRefusal = keyof typeof REFUSALS;

export function referenceRefused(code: AgentReferenceRefusal): Error {
  return Object.assign(new Error(REFUSALS[code]), { code });
}

function refuse(code: AgentReferenceRefusal): Required<Failure> {
  return { code, message: REFUSALS[code] };
}
