/*
 * Offers the commands that match a prompt such as "/re" and lets the keyboard or a click choose
 * one. The hook works out the matches and the active row; its takeKey says whether a key was used
 * up, so that the caller can go on with one that was not. CommandList draws what the hook returns.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentCommand } from '#shared/agents/contract/runtime.ts';

const MAX_SHOWN = 50;

/** The commands that a prompt of one word with a slash may mean, and the keys that choose one. */
export function useCommandList(
  commands: readonly AgentCommand[],
  text: string,
  onChoose: (text: string) => void,
) {
  const [state, setState] = useState({ text, moved: null as number | null, isClosed: false });
  const { moved, isClosed } = state;
  // Setting state while drawing makes React draw again at once, so a row or an Escape from the
  // earlier text does not last past the next letter.
  if (state.text !== text) setState({ text, moved: null, isClosed: false });
  // "/" gives an empty word, which every command matches; "/plan x" gives undefined, and the list
  // is gone.
  const typed = /^\/(\S*)$/.exec(text)?.[1]?.toLowerCase();
  const matching = typed === undefined || isClosed ? [] : findCommands(commands, typed);
  /** Enter takes the first one, but sends a command that is whole. */
  const isWhole = matching.some(({ name }) => name.toLowerCase() === typed);
  const active = moved ?? (isWhole ? -1 : 0);

  // The blank behind the name ends the match above, which closes the list.
  const choose = ({ name }: AgentCommand) => onChoose(`/${name} `);
  function takeKey(key: string): boolean {
    if (matching.length === 0) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step !== undefined) {
      // From no row (-1) the arrow up goes to the last one. Among three rows, up from 0 gives -1,
      // and (-1 + 3) % 3 is 2.
      const next = active < 0 && step < 0 ? matching.length - 1 : active + step;
      setState({ text, moved: (next + matching.length) % matching.length, isClosed });
    } else if (key === 'Escape') setState({ text, moved, isClosed: true });
    else if (key === 'Tab' || active >= 0) choose(matching[Math.max(0, active)]!);
    else return false;
    return true;
  }
  return { matching, active, choose, takeKey };
}

/** Those that begin with it come first. */
function findCommands(commands: readonly AgentCommand[], typed: string): readonly AgentCommand[] {
  // 0 where the name begins with it, 1 where it stands further in, -1 where it is missing.
  const placeOf = ({ name }: AgentCommand) => Math.sign(name.toLowerCase().indexOf(typed));
  const found = commands.filter((command) => placeOf(command) >= 0);
  return found.toSorted((one, other) => placeOf(one) - placeOf(other)).slice(0, MAX_SHOWN);
}

type CommandListProps = Omit<ReturnType<typeof useCommandList>, 'takeKey'>;

export function CommandList({ matching, active, choose }: CommandListProps): ReactNode {
  const { t } = useLocalization();
  if (matching.length === 0) return null;
  return (
    <div
      className="agent-composer-commands"
      role="listbox"
      aria-label={t('agent.composer.commands')}
      data-mv-scrollbar="menu"
    >
      {matching.map((command, index) => (
        <div
          key={command.name}
          ref={(option) => {
            if (index === active) option?.scrollIntoView({ block: 'nearest' });
          }}
          role="option"
          aria-selected={index === active}
          tabIndex={-1}
          onPointerDown={(event) => event.preventDefault()}
          onClick={() => choose(command)}
          onKeyDown={() => {}}
        >
          <span>
            /{command.name} {command.argumentHint && <i>{command.argumentHint}</i>}
          </span>
          <small dir="auto">{command.description}</small>
        </div>
      ))}
    </div>
  );
}
