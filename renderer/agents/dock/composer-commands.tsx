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
  const [state, setState] = useState({ text, active: -1, isClosed: false });
  const { active, isClosed } = state.text === text ? state : { active: -1, isClosed: false };
  const typed = /^\/(\S*)$/.exec(text)?.[1]?.toLowerCase();
  const matching =
    typed === undefined || isClosed
      ? []
      : commands.filter(({ name }) => name.toLowerCase().includes(typed)).slice(0, MAX_SHOWN);

  const choose = ({ name }: AgentCommand) => onChoose(`/${name} `);
  /** Enter sends what is written, unless an entry of the list was gone to. */
  function takeKey(key: string): boolean {
    if (matching.length === 0) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step !== undefined) {
      const next = active < 0 && step < 0 ? matching.length - 1 : active + step;
      setState({ text, active: (next + matching.length) % matching.length, isClosed: false });
    } else if (key === 'Escape') setState({ text, active: -1, isClosed: true });
    else if (key === 'Tab' || active >= 0) choose(matching[Math.max(0, active)]!);
    else return false;
    return true;
  }
  return { matching, active, choose, takeKey };
}

type CommandListProps = Omit<ReturnType<typeof useCommandList>, 'takeKey'>;

export function CommandList({ matching, active, choose }: CommandListProps): ReactNode {
  const { t } = useLocalization();
  if (matching.length === 0) return null;
  return (
    <div className="agent-composer-commands" role="listbox" aria-label={t('agent.composer.commands')}>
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
