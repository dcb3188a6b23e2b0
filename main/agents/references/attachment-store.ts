/*
 * Keeps read-only copies of attached files in a folder of this process and tracks whom they belong
 * to. stage writes a copy and registers it under a random token; claim moves it from the draft to
 * a conversation by setting sessionId; release moves it back, while finish, revoke and
 * closeProject delete it. The map in memory is the only record, so copies are of no use after the
 * process: close deletes the folder, and the next start clears what a crash has left.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { chmodSync, existsSync, readdirSync, rmSync } from 'node:fs';
import { chmod, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import { shortenName } from '#local-api/files/shorten-name.ts';
import { isAlive } from '#local-api/programs/is-alive.ts';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import { agentReferenceDisplayName } from '#shared/agents/contract/reference-identity.ts';
import { referenceRefused } from '#shared/agents/contract/reference-input.ts';
import type { AgentStagedAttachmentReference, AttachmentSource } from '#shared/agents/contract/references.ts';
import { describeError } from '#shared/describe-error.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { mediaTypeOfContent } from './media-types.ts';
import type { AuthorizedReference } from './workspace-references.ts';

/** The draft of one window and project that attachments belong to. */
export interface AttachmentOwner {
  readonly ownerId: number;
  readonly rootPath: string;
  readonly epoch: string;
}

/**
 * Copies of the files that were attached to prompts: agents read these, never the user's own. One belongs to its draft
 * until it is sent, then to a conversation until the turn has ended, and is deleted.
 */
export interface AttachmentStore {
  stage(
    owner: AttachmentOwner,
    sources: readonly AttachmentSource[],
  ): Promise<AgentStagedAttachmentReference[]>;
  /** Hands them to a conversation, all or none. */
  claim(
    owner: AttachmentOwner,
    references: readonly AgentStagedAttachmentReference[],
    sessionId: string,
  ): Promise<readonly AuthorizedReference<AgentStagedAttachmentReference>[]>;
  /** The conversation has not taken them, or has gone: they belong to their draft again. */
  release(sessionId: string, paths?: readonly string[]): void;
  /** The conversation has read them. */
  finish(sessionId: string, paths: readonly string[]): void;
  /** Answers how many there were; those of a conversation stay. */
  revoke(owner: Omit<AttachmentOwner, 'epoch'>, tokens: readonly string[]): number;
  closeProject(ownerId: number, rootPath: string): void;
  /** At once: the application ends. */
  close(): void;
}

interface Attachment extends AttachmentOwner, AuthorizedReference<AgentStagedAttachmentReference> {
  readonly digest: string;
  /**
   * Null while the draft owns it. Only then does it count against the draft's limits, and only
   * then can it be claimed or revoked.
   */
  sessionId: string | null;
}

const { maxReferenceCount, maxReferenceBytes, maxTotalReferenceBytes } = agentContractLimits;
/** Some agents tell from the end of a name what a file holds. */
const MAX_NAME_BYTES = 120;

export function createAttachmentStore(rootFolder: string): AttachmentStore {
  // The process id in front lets a later start tell whether the owner still runs; the random part
  // keeps the folder apart from one of an earlier process with the same id.
  const folder = path.join(rootFolder, `${process.pid}-${randomUUID()}`);
  /** By their tokens. */
  const attachments = new Map<string, Attachment>();
  /** One file is in memory at a time. */
  const queue = createKeyedQueue<'stage'>();
  void forgetLeftCopies(rootFolder);

  async function stage(
    owner: AttachmentOwner,
    sources: readonly AttachmentSource[],
  ): Promise<AgentStagedAttachmentReference[]> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const staged: Attachment[] = [];
    try {
      // One after the other, so the limits in stageOne also see the files staged before in this
      // call. If one fails, the catch removes those already staged: all or none.
      for (const source of sources) staged.push(await queue.run('stage', () => stageOne(owner, source)));
    } catch (error) {
      staged.forEach(remove);
      throw error;
    }
    return staged.map(({ draft }) => draft);
  }

  async function stageOne(owner: AttachmentOwner, source: AttachmentSource): Promise<Attachment> {
    const content = 'bytes' in source ? Buffer.from(source.bytes) : await readSource(source.path);
    // Claimed copies no longer count, so a draft can be filled again after sending. The new file
    // is in the total from the start but not yet in the count, hence >= for the count and > for
    // the bytes.
    const others = [...attachments.values()].filter((each) => each.sessionId === null && isOf(each, owner));
    const total = others.reduce((sum, { draft }) => sum + draft.size, content.length);
    if (others.length >= maxReferenceCount) throw referenceRefused('reference-limit');
    if (total > maxTotalReferenceBytes) throw referenceRefused('reference-total-size');

    const displayName = agentReferenceDisplayName(
      'bytes' in source ? source.name : path.basename(source.path),
    );
    // A folder of its own for each copy lets two files of the same name stand side by side and
    // keep it.
    const place = path.join(folder, randomUUID());
    const filePath = path.join(place, nameOnDisk(displayName));
    await mkdir(place, { mode: 0o700 });
    try {
      // An agent that wants to change it is to fail: nobody would ever see the change.
      await writeFile(filePath, content, { flag: 'wx', mode: 0o400 });
      // Only after the write: a folder without write permission would take no new file.
      await chmod(place, 0o500);
    } catch (error) {
      await rm(place, { recursive: true, force: true });
      throw error;
    }
    const token = randomBytes(32).toString('base64url');
    const draft: AgentStagedAttachmentReference = {
      id: `ref-${randomUUID()}`,
      kind: 'staged-attachment',
      token,
      displayName,
      mime: mediaTypeOfContent(displayName, content),
      size: content.length,
      status: 'ready',
    };
    const attachment = { ...owner, draft, path: filePath, digest: digestOf(content), sessionId: null };
    attachments.set(token, attachment);
    return attachment;
  }

  async function claim(
    owner: AttachmentOwner,
    references: readonly AgentStagedAttachmentReference[],
    sessionId: string,
  ) {
    const claimed: Attachment[] = [];
    try {
      for (const { id, token = '' } of references) {
        const attachment = attachments.get(token);
        const isFree = attachment?.draft.id === id && attachment.sessionId === null;
        if (!isFree || !isOf(attachment, owner)) throw referenceRefused('reference-gone');
        // Set before the first await, so that no other claim or revoke can take the copy while it
        // is read. A reference that occurs twice in a request finds it taken and is refused.
        attachment.sessionId = sessionId;
        claimed.push(attachment);
        const content = await readRegularFile(attachment.path, maxReferenceBytes).catch(() => null);
        // An unreadable copy and one whose content has changed since staging count alike as gone.
        if (content === null || digestOf(content) !== attachment.digest) {
          throw referenceRefused('reference-gone');
        }
      }
    } catch (error) {
      // Includes the one that has just failed its check, as it was pushed before it was read.
      for (const attachment of claimed) attachment.sessionId = null;
      throw error;
    }
    return claimed;
  }

  function remove(attachment: Attachment): void {
    // Forgotten first, so a copy whose deletion fails can still no longer be claimed.
    attachments.delete(attachment.draft.token!);
    try {
      removeCopy(path.dirname(attachment.path));
    } catch {} // its folder goes at the end
  }

  function removeWhere(matches: (attachment: Attachment) => boolean): number {
    const removed = [...attachments.values()].filter(matches);
    removed.forEach(remove);
    return removed.length;
  }

  return Object.freeze({
    stage,
    claim,
    release(sessionId: string, paths?: readonly string[]) {
      for (const attachment of attachments.values()) {
        if (attachment.sessionId !== sessionId) continue;
        if (paths === undefined || paths.includes(attachment.path)) attachment.sessionId = null;
      }
    },
    finish: (sessionId: string, paths: readonly string[]) =>
      void removeWhere((each) => each.sessionId === sessionId && paths.includes(each.path)),
    revoke: ({ ownerId, rootPath }: Omit<AttachmentOwner, 'epoch'>, tokens: readonly string[]) =>
      removeWhere(
        (each) =>
          each.sessionId === null &&
          each.ownerId === ownerId &&
          each.rootPath === rootPath &&
          tokens.includes(each.draft.token!),
      ),
    // Also takes copies that a conversation holds, unlike revoke.
    closeProject: (ownerId: number, rootPath: string) =>
      void removeWhere((each) => each.ownerId === ownerId && each.rootPath === rootPath),
    close: () => removeCopies(folder),
  });
}

/** Of those that a crash has left. */
async function forgetLeftCopies(rootFolder: string): Promise<void> {
  const names = await readdir(rootFolder).catch(() => []);
  // parseInt stops at the hyphen, so a name that starts with 4711- yields 4711. The folder of this
  // process is spared, as its id is alive.
  for (const name of names.filter((each) => !isAlive(Number.parseInt(each, 10)))) {
    try {
      removeCopies(path.join(rootFolder, name));
    } catch (error) {
      console.warn('Copies of attached files could not be removed:', describeError(error)); // the next start tries again
    }
  }
}

function removeCopies(folder: string): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) removeCopy(path.join(folder, name));
  rmSync(folder, { recursive: true, force: true });
}

/** Nobody may write in its folder. */
function removeCopy(place: string): void {
  // The folder was set to 0o500, and on POSIX systems an ordinary user can delete nothing from a
  // folder without write permission, not even with force.
  if (existsSync(place)) chmodSync(place, 0o700);
  rmSync(place, { recursive: true, force: true });
}

function isOf(attachment: Attachment, { ownerId, rootPath, epoch }: AttachmentOwner): boolean {
  return attachment.ownerId === ownerId && attachment.rootPath === rootPath && attachment.epoch === epoch;
}

async function readSource(filePath: string): Promise<Buffer> {
  if (!path.isAbsolute(filePath)) throw new Error('The selected attachment could not be resolved.');
  return readRegularFile(filePath, maxReferenceBytes).catch((error: unknown) => {
    // Only the text tells this error from others, so the start of the message has to match the one
    // that readRegularFile throws.
    if (describeError(error).startsWith('The file has more than')) throw referenceRefused('reference-size');
    throw new Error('Only regular, non-symbolic-link files can be attached.', { cause: error });
  });
}

function nameOnDisk(displayName: string): string {
  // Replaces separators and characters that Windows forbids, and a name of nothing but dots:
  // a/b?.txt becomes a_b_.txt, and .. becomes _.
  const name = displayName.replaceAll(/[<>:"/\\|?*]|^\.+$/g, '_');
  // Shortened apart from the rest, so a long name keeps its ending: the limit is 120 for the stem
  // and 32 for the extension.
  const extension = shortenName(path.extname(name), 32);
  return shortenName(path.basename(name, path.extname(name)), MAX_NAME_BYTES) + extension;
}

function digestOf(content: Buffer): string {
  return createHash('sha256').update(content).digest('hex');
}
