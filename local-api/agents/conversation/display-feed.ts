import type { AgentSessionNews } from '#shared/agents/contract/session-snapshot.ts';
import { countTextBytes } from '../agent-events/bound-value.ts';
import type { Conversation } from './conversation.ts';

const MAX_CHANGES = 512;
const MAX_BYTES = 8 * 1024 * 1024;

/**
 * Keeps the copy of a page like the conversation. A page that falls too far behind gets nothing more, until it speaks up
 * again: then it starts over.
 */
export function feedPage(
  {
    display,
    snapshot,
    metadata,
    commands,
  }: Pick<Conversation, 'display' | 'snapshot' | 'metadata' | 'commands'>,
  post: (news: AgentSessionNews) => void,
) {
  /** Sent, and not yet on the screen. */
  let unseen: readonly { readonly revision: number; readonly bytes: number }[] = [];
  let isBehind = false;
  let knownCommands = commands();

  function startOver(): void {
    const whole = snapshot();
    isBehind = false;
    unseen = [{ revision: whole.revision, bytes: 0 }];
    post({ snapshot: whole });
  }

  const stop = display.subscribe(({ revision, patch: displayPatch }) => {
    isBehind ||=
      unseen.length >= MAX_CHANGES || unseen.reduce((sum, { bytes }) => sum + bytes, 0) > MAX_BYTES;
    if (isBehind) return;
    const news = commands() !== knownCommands && { commands: commands() };
    knownCommands = commands();
    const change = { revision, displayPatch, session: metadata(), ...news };
    unseen = [...unseen, { revision, bytes: countTextBytes(change) }];
    post({ change });
  });
  startOver();
  return {
    noteShown(shown: number): void {
      unseen = unseen.filter(({ revision }) => revision > shown);
      if (isBehind) startOver();
    },
    stop,
  };
}
