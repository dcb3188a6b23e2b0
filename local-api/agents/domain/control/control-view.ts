/*
 * Copies the control state for a page, leaving out command intents, the content of blockers and
 * the rest of a pending submission.
 */
import type {
  AgentCommandRecord,
  AgentCommandView,
  AgentControlBlocker,
  AgentSessionControl,
  AgentSessionControlView,
} from '#shared/agents/contract/session-control.ts';

/** What a page may know of the state: no prompt, no answer, and nothing that the agent has sent. */
export function projectAgentControlView(control: AgentSessionControl): AgentSessionControlView {
  const { pendingSubmission: pending, interaction } = control;
  // The spread passes on every field not replaced below, so a new field of the state reaches the
  // page unless it is handled here.
  return {
    ...control,
    commands: control.commands.map(viewCommand),
    interaction: {
      approvals: interaction.approvals.map(viewBlocker),
      questions: interaction.questions.map(viewBlocker),
    },
    pendingSubmission: pending && {
      commandId: pending.commandId,
      operationId: pending.operationId,
      adapterGeneration: pending.adapterGeneration,
    },
  };
}

function viewCommand(command: AgentCommandRecord): AgentCommandView {
  const { intent: _, ...view } = command;
  return view;
}

function viewBlocker({ requestId, turnId, itemId, runtimeId }: AgentControlBlocker): AgentControlBlocker {
  // Names what passes, so the stored event and the questions stay behind.
  return { requestId, turnId, itemId, runtimeId };
}
