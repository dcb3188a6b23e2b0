/*
 * Draws three pickers for the model, the effort and the mode of the next prompt. What is shown is
 * the choice held by the conversation, or else what the session has selected. A new choice goes to
 * the conversation first and is then announced through onChosen.
 */
import { Globe, Monitor } from 'lucide-react';
import type { ReactNode } from 'react';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentConversation, ConversationState } from '../conversation/agent-conversation.ts';
import type { AgentRoute } from '../../preferences/agent-preferences.ts';
import { OptionPicker, type PickerOption } from './option-picker.tsx';

interface ComposerChoicesProps {
  readonly conversation: AgentConversation;
  readonly state: ConversationState;
  readonly onChosen: () => void;
}

/** With what the next prompt runs. */
export function ComposerChoices({
  conversation,
  state: { phase, snapshot },
  onChosen,
}: ComposerChoicesProps): ReactNode {
  const { t } = useLocalization();
  if (!snapshot) return null;
  const { session, models, modes, display } = snapshot;
  const choices = conversation.choices();
  const model = choices.model ?? session.selectedModel;
  // A model that is not in the list gives no variants and no default, so the picker for the effort
  // is left without options.
  const { variants = [], defaultVariant = null } = models.find((each) => each.model === model) ?? {};
  // The session's effort belongs to the session's model. Once another model is chosen, that
  // model's default takes its place until the user picks an effort.
  const effort = model === session.selectedModel ? session.selectedEffort : defaultVariant;
  // Nothing can be chosen before the conversation is open or while a turn runs.
  const disabled = phase !== 'open' || display.runningTurnId !== null;
  const choose = (next: AgentRoute) => {
    conversation.choose(next);
    onChosen();
  };
  return (
    <>
      <OptionPicker
        label={t('agent.model.models')}
        value={model}
        options={modelOptions(snapshot, t)}
        disabled={disabled}
        onChoose={(id) => choose({ model: id })}
      />
      <OptionPicker
        label={t('agent.model.effort')}
        value={choices.effort ?? effort}
        options={variants.map((id) => {
          // "high" becomes "High"; the message gets the raw id too, so that it can tell the
          // efforts apart.
          const name = id.charAt(0).toUpperCase() + id.slice(1);
          return { id, name: t('agent.model.effortName', { effort: id, name }) };
        })}
        disabled={disabled}
        onChoose={(id) => choose({ effort: id })}
      />
      <OptionPicker
        label={t('agent.model.mode')}
        value={choices.mode ?? session.selectedMode}
        options={modes.map(({ id, displayName: name, description }) => {
          if (name !== '') return { id, name, description };
          // Reached only by a mode without a name of its own. Any id other than "plan" gets the
          // words for "agent".
          const own = id === 'plan' ? 'plan' : 'agent';
          return { id, name: t(`agent.mode.${own}`), description: t(`agent.mode.${own}.description`) };
        })}
        disabled={disabled}
        onChoose={(mode) => choose({ mode })}
      />
    </>
  );
}

/** Of a connection of the user's one sees where the model runs. */
function modelOptions({ models }: AgentSessionSnapshot, t: MessageFormatter): readonly PickerOption[] {
  return models.map(({ model, displayName: name, description, provider, sourceKind }) => {
    const common = { id: model, name, keywords: model, group: provider };
    // Without a source kind the model keeps its own description. With one, the place where it runs
    // is told instead, with a screen for "local" and a globe for the rest.
    if (sourceKind === undefined) return { ...common, description };
    const Sign = sourceKind === 'local' ? Monitor : Globe;
    return {
      ...common,
      description: t(`settings.modelConnections.source.${sourceKind}`),
      icon: <Sign size={13} strokeWidth={1.75} aria-hidden />,
    };
  });
}
