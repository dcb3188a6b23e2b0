/*
 * Shows the dialogs of Pi's extensions as questions and turns the answers into the replies that Pi
 * expects. Asking stores the dialog under a fresh id and returns one question; answering takes it
 * out by that id and sends a reply shaped by its method. What is shown may be trimmed and cut, so
 * the full options stay with the open dialog until then.
 */
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { listOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { textOf } from '../agent-records.ts';
import { createOpenRequests } from '../open-requests.ts';

/* Pi's extensions ask the user things. Pi waits until each is answered. */

interface OpenDialog {
  /**
   * Pi's own id, which the reply must carry; the user's answer comes with ours instead.
   */
  readonly rpcId: string;
  readonly method: unknown;
  /** As Pi knows them: what people are shown may be shorter. */
  readonly options: readonly string[];
}

const DIALOG_METHODS: readonly unknown[] = ['select', 'confirm', 'input', 'editor'];
/** The card scrolls. */
const MAX_OPTIONS = 500;
const MAX_LABEL = 300;
const MAX_HEADER = 80;
/** An extension may ask whether a command may run. Nobody must allow one whose end is missing without a sign. */
const MAX_QUESTION = 32_768;
const YES = ['yes', 'true', 'confirm', 'continue'];

export function isDialog(request: Fields): boolean {
  return DIALOG_METHODS.includes(request['method']);
}

/**
 * Refuses a request without opening it: the caller has to send the record.
 */
export function cancelDialog(request: Fields): object {
  return { type: 'extension_ui_response', id: String(request['id']), cancelled: true };
}

export function createPiDialogs(label: string, send: (record: object) => void) {
  const open = createOpenRequests<OpenDialog>(label);

  return {
    ask(request: Fields, turnId: string): AgentEvent {
      const options = listOf(request['options']).filter(
        (option): option is string => typeof option === 'string' && option.trim() !== '',
      );
      const requestId = open.add({ rpcId: String(request['id']), method: request['method'], options });
      const questions = [questionOf(request, options, label)];
      return eventsOfTurn(turnId)('question.requested', { requestId, questions });
    },
    answer(requestId: string, rows: readonly (readonly string[])[] | null): void {
      const { rpcId, method, options } = open.take(requestId);
      // One question was asked, so only the first answer of the first row counts. Null or no rows
      // become an empty answer, which cancels.
      const given = rows?.[0]?.[0] ?? '';
      send({ type: 'extension_ui_response', id: rpcId, ...replyOf(method, options, given) });
    },
    /** Pi does not stop while it waits for an answer. */
    cancelAll(): void {
      for (const { rpcId } of open.takeAll()) {
        send({ type: 'extension_ui_response', id: rpcId, cancelled: true });
      }
    },
  };
}

function replyOf(method: unknown, options: readonly string[], answer: string): object {
  if (answer === '') return { cancelled: true };
  // The button "Yes" arrives as "yes" and confirms; "No", or any word outside the list, is sent as
  // a refusal.
  if (method === 'confirm') return { confirmed: YES.includes(answer.toLowerCase()) };
  // Finds the full option behind the label: " Deploy " was shown as "Deploy" and goes back with
  // its spaces. Typed text matches no option and goes back as it is.
  return { value: options.find((option) => shortOption(option) === answer) ?? answer };
}

/**
 * Both the shown choices and the search for the chosen one use this cut. If they differed, a long
 * option would go back to Pi shortened.
 */
function shortOption(option: string): string {
  return option.trim().slice(0, MAX_LABEL);
}

function wordsOf(value: unknown): string {
  const text = textOf(value, Infinity).trim();
  return text.length > MAX_QUESTION ? `${text.slice(0, MAX_QUESTION)}\n… question truncated` : text;
}

function questionOf(request: Fields, options: readonly string[], label: string): AgentQuestionPrompt {
  const title = wordsOf(request['title']);
  const message = wordsOf(request['message']);
  const question = title || message || `${label} needs additional input.`;
  const asked = { header: title.slice(0, MAX_HEADER) || `${label} extension`, question, multiple: false };
  const choices = (labels: readonly string[]) => labels.map((each) => ({ label: each, description: '' }));
  switch (request['method']) {
    case 'select':
      return {
        ...asked,
        header: `${label} extension`,
        custom: false,
        options: choices(options.slice(0, MAX_OPTIONS).map(shortOption)),
      };
    case 'confirm':
      // The header holds only 80 characters of the title. A longer title is therefore repeated
      // whole in the question, before the message; a short one such as "Run this?" stays in the
      // header and leaves the question to the message.
      return {
        ...asked,
        question: title.length > MAX_HEADER ? `${title}\n\n${message}` : message || question,
        custom: false,
        options: choices(['Yes', 'No']),
      };
    default:
      return { ...asked, custom: true, options: [] };
  }
}
