/*
 * Fetches the record of the latest release, and believes it only when one of the known keys has
 * signed it. `readRecord` gets the outer record with a release text and a signature; `isSigned`
 * checks that text as it came, before it is parsed; then channel, platform and architecture have
 * to be those of the feed. A failure in any of these throws, so a release that is answered has
 * passed them.
 */
import { createPublicKey, verify } from 'node:crypto';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { createDesktopArtifactDescriptor } from '#shared/desktop/artifact-contract.ts';
import type { DesktopTarget } from '#shared/desktop/platform-contract.ts';
import {
  LATEST_RELEASE_FILE,
  type PublishedRelease,
  type SignedRelease,
} from '#shared/updates/published-release.ts';
import type { DesktopBuildChannel } from '#shared/desktop/release-identity.ts';
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';

interface ReleaseFeed {
  /** The folder in which the latest release is named. */
  readonly url: string;
  /** Each may have signed it. Ed25519, SPKI in Base64. */
  readonly publicKeys: readonly string[];
  readonly channel: DesktopBuildChannel;
  readonly target: DesktopTarget;
}

/** It is checked there. */
type ArtifactGiven = Parameters<typeof createDesktopArtifactDescriptor>[0];

const MAX_BYTES = 64 * 1024;
/**
 * For the whole request, from its start to the last part of the body; parts that arrive do not
 * start it anew.
 */
const SILENCE_MS = 30_000;

/** The latest release, as its maker has signed it. What its version is worth, the caller decides. */
export async function readReleaseFeed(feed: ReleaseFeed, signal: AbortSignal): Promise<PublishedRelease> {
  const { release, signature } = await readRecord(feed.url, signal);
  // A missing signature becomes the text "undefined", which is too short for the 64 bytes of
  // Ed25519, and is refused here.
  if (!isSigned({ release: String(release), signature: String(signature) }, feed.publicKeys)) {
    throw codedError('UPDATE_NOT_SIGNED', 'The update is not signed by the maker of this application.');
  }
  const signed = fieldsOf(parseFields(String(release)));
  const artifact = fieldsOf(signed['artifact']);
  const { channel, target } = feed;
  // A server could offer what was signed for others.
  if (
    signed['channel'] !== channel ||
    artifact['platform'] !== target.platform ||
    artifact['arch'] !== target.arch
  ) {
    throw codedError('UPDATE_FEED_INVALID', 'The update feed offers a release for others.');
  }
  return {
    channel,
    version: String(signed['version']),
    tag: String(signed['tag']),
    name: String(signed['name']),
    builtAt: String(signed['builtAt']),
    artifact: createDesktopArtifactDescriptor({ ...artifact, target } as ArtifactGiven),
  };
}

async function readRecord(folder: string, signal: AbortSignal): Promise<Fields> {
  const stop = AbortSignal.any([signal, AbortSignal.timeout(SILENCE_MS)]);
  try {
    const answer = await fetch(`${folder}/${LATEST_RELEASE_FILE}`, {
      signal: stop,
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
    });
    if (!answer.ok || !answer.body) throw new Error(`The server has answered ${answer.status}.`);
    let text = '';
    const decoder = new TextDecoder();
    for await (const part of answer.body) {
      // With `stream`, a character cut in two by the network, such as the two bytes of "é", waits
      // in the decoder for its other half.
      text += decoder.decode(part, { stream: true });
      // Checked at each part, so that an endless answer stops here and does not fill the memory.
      if (text.length > MAX_BYTES) throw new Error('The answer is too long.');
    }
    const record = parseFields(text);
    if (!record) throw new Error('The answer is no release.'); // but the page of a hotel that wants a login
    return record;
  } catch (error) {
    // When the caller has stopped it, its own reason goes out unchanged. The timeout does not
    // abort `signal`, so it becomes UPDATES_UNREACHABLE below.
    signal.throwIfAborted();
    throw codedError(
      'UPDATES_UNREACHABLE',
      `The update server can’t be reached: ${describeError(error)}`,
      error,
    );
  }
}

function isSigned({ release, signature }: SignedRelease, publicKeys: readonly string[]): boolean {
  return publicKeys.some((key) => {
    try {
      const publicKey = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' });
      // Null because Ed25519 brings its own hash.
      return verify(null, Buffer.from(release), publicKey, Buffer.from(signature, 'base64'));
    } catch {
      return false; // not a key, or not a signature
    }
  });
}
