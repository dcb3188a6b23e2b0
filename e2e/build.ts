import { spawnSync } from 'node:child_process';
import { buildIsCurrent } from '../scripts/sources.mjs';

/** Runs once, before the first test that starts the application. */
export default function buildWhenChanged(): void {
  if (buildIsCurrent()) return;
  const { status } = spawnSync(process.execPath, ['scripts/build.ts'], { stdio: 'inherit' });
  if (status !== 0) throw new Error('The application could not be built.');
}
