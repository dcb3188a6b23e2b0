import { expect, test } from 'vitest';
import { buildClaudePrompt } from '../runtimes/claude/claude-prompt.ts';
import { buildAcpPrompt } from './acp/acp-prompt.ts';
import { buildPiTurnInput } from './pi-rpc/pi-prompt-input.ts';
import { MAX_PICTURE_BYTES } from './prompt-files.ts';

const photo = {
  id: 'photo',
  kind: 'workspace-entry',
  entryType: 'file',
  displayName: 'roses.png',
  path: '/garden/roses.png',
  mime: 'image/png',
  size: MAX_PICTURE_BYTES + 1,
} as const;

test.each([
  ['Claude Code', () => buildClaudePrompt('Look', [photo], null, [])],
  ['Pi', () => buildPiTurnInput('Look', [photo])],
  ['other agents', () => buildAcpPrompt('Look', [photo], { instructions: null, seesPictures: true })],
])('%s: a picture that is too large to be sent goes by its path', async (_, build) => {
  expect(JSON.stringify(await build())).toContain(photo.path);
});
