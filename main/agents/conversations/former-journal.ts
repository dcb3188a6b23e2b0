import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { describeError } from '#shared/describe-error.ts';

const JOURNAL = 'desktop-agent-sessions.json';

/** Early versions wrote down in clear text what was said. It is deleted, unread, with what a crash has left of it. */
export async function forgetFormerJournal(userDataPath: string): Promise<void> {
  try {
    const names = await readdir(userDataPath);
    const left = names.filter(
      (name) => name === JOURNAL || (name.startsWith(`${JOURNAL}.`) && name.endsWith('.tmp')),
    );
    await Promise.all(left.map((name) => rm(path.join(userDataPath, name), { force: true })));
  } catch (error) {
    console.warn('Unable to remove the legacy Desktop Agent chat journal:', describeError(error));
  }
}
