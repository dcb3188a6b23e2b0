import { ArrowUp, Square } from 'lucide-react';
import { useEffect, useRef, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import type { AgentConversation, ConversationState } from '../conversation/agent-conversation.ts';

interface ComposerProps {
  readonly conversation: AgentConversation;
  readonly state: ConversationState;
  readonly agentName: string;
  /** Keys go to it. */
  readonly isFocused: boolean;
}

/** Where the user writes to the agent. */
export function Composer({ conversation, state, agentName, isFocused }: ComposerProps): ReactNode {
  const { t } = useLocalization();
  const field = useRef<HTMLTextAreaElement>(null);
  const { snapshot, draft, phase } = state;
  const isWorking = Boolean(snapshot?.session.activeTurnId);
  const label = t('agent.composer.message', { agent: agentName });
  const choices = conversation.choices();
  const model = choices.model ?? snapshot?.session.selectedModel ?? '';
  const variants = snapshot?.models.find((each) => each.model === model)?.variants ?? [];
  useEffect(() => {
    if (isFocused) field.current?.focus({ preventScroll: true });
  }, [isFocused]);

  return (
    <form
      className="agent-composer"
      onSubmit={(event) => {
        event.preventDefault();
        void conversation.send();
      }}
    >
      <textarea
        ref={field}
        dir="auto"
        rows={1}
        value={draft}
        aria-label={label}
        placeholder={label}
        onChange={({ target }) => conversation.setDraft(target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          void conversation.send();
        }}
      />
      <div className="agent-composer-controls">
        <Choice
          label={t('agent.model.models')}
          value={model}
          options={(snapshot?.models ?? []).map(({ model: id, displayName }) => ({ id, name: displayName }))}
          onChange={(next) => conversation.choose({ model: next })}
        />
        <Choice
          label={t('agent.model.effort')}
          value={choices.effort ?? snapshot?.session.selectedEffort ?? ''}
          options={variants.map((id) => ({ id, name: id }))}
          onChange={(effort) => conversation.choose({ effort })}
        />
        <Choice
          label={t('agent.model.mode')}
          value={choices.mode ?? snapshot?.session.selectedMode ?? ''}
          options={(snapshot?.modes ?? []).map(({ id, displayName }) => ({ id, name: displayName }))}
          onChange={(mode) => conversation.choose({ mode })}
        />
        <span />
        {isWorking && draft.trim() === '' ? (
          <IconButton
            label={t('agent.composer.stop')}
            icon={<Square size={14} strokeWidth={1.75} aria-hidden />}
            onClick={() => void conversation.stop()}
          />
        ) : (
          <IconButton
            type="submit"
            label={t('agent.composer.send')}
            disabled={phase !== 'open' || draft.trim() === ''}
            icon={<ArrowUp size={14} strokeWidth={1.75} aria-hidden />}
          />
        )}
      </div>
    </form>
  );
}

interface ChoiceProps {
  readonly label: string;
  readonly value: string;
  readonly options: readonly { readonly id: string; readonly name: string }[];
  readonly onChange: (id: string) => void;
}

/** Nothing where there is nothing to choose. */
function Choice({ label, value, options, onChange }: ChoiceProps): ReactNode {
  if (options.length === 0) return null;
  return (
    <select aria-label={label} value={value} onChange={({ target }) => onChange(target.value)}>
      {!options.some(({ id }) => id === value) && <option value={value}>{value || label}</option>}
      {options.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </select>
  );
}
