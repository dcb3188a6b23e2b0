import { fieldsOf, listOf, parseFields } from '#shared/fields.ts';

/*
 * Many local models think aloud: "<think>Let me see…</think>Here it is." The SDK knows thoughts only where the server
 * sends them apart from the answer, as `reasoning_content`, so that is how they go on from here.
 */

const OPEN = '<think>';
const CLOSE = '</think>';
const EVENT = 'data: ';

/** Reads the events of one answer, line by line. */
function createThoughtFilter(): (line: string) => string {
  let state: 'start' | 'thinking' | 'answer' = 'start';
  /** What may be the beginning of one of the marks. */
  let held = '';

  function divide(text: string): { readonly thought: string; readonly said: string } {
    held += text;
    if (state === 'start') {
      const begin = held.trimStart();
      if (OPEN.startsWith(begin)) return { thought: '', said: '' };
      state = begin.startsWith(OPEN) ? 'thinking' : 'answer';
      if (state === 'thinking') held = begin.slice(OPEN.length);
    }
    if (state === 'thinking') {
      const end = held.indexOf(CLOSE);
      if (end === -1) {
        const known = findBeginning(held, [CLOSE]);
        const thought = held.slice(0, known);
        held = held.slice(known);
        return { thought, said: '' };
      }
      state = 'answer';
      return { thought: held.slice(0, end), said: take(held.slice(end + CLOSE.length)) };
    }
    return { thought: '', said: take(held) };
  }

  function take(said: string): string {
    held = '';
    return said;
  }

  return (line) => {
    const record =
      state !== 'answer' && line.startsWith(EVENT) ? parseFields(line.slice(EVENT.length)) : null;
    const [choice] = listOf(record?.['choices']);
    const { delta, finish_reason: isLast } = fieldsOf(choice);
    const { content } = fieldsOf(delta);
    if (!record || (typeof content !== 'string' && (!isLast || held === ''))) return line;
    const { thought, said } = divide(typeof content === 'string' ? content : '');
    const rest = isLast ? take(held) : '';
    const next = {
      ...fieldsOf(delta),
      content: said + (state === 'thinking' ? '' : rest),
      ...(thought !== '' && { reasoning_content: thought }),
    };
    return EVENT + JSON.stringify({ ...record, choices: [{ ...fieldsOf(choice), delta: next }] });
  };
}

export function separateThoughts(response: Response): Response {
  if (!response.body || !response.headers.get('content-type')?.includes('event-stream')) return response;
  const read = createThoughtFilter();
  const decoder = new TextDecoder();
  const encoder = new TextEncoder();
  let pending = '';
  const filter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      const lines = (pending + decoder.decode(chunk, { stream: true })).split('\n');
      pending = lines.pop()!;
      if (lines.length > 0) controller.enqueue(encoder.encode(`${lines.map(read).join('\n')}\n`));
    },
    flush(controller) {
      controller.enqueue(encoder.encode(read(pending + decoder.decode())));
    },
  });
  const { status, statusText, headers } = response;
  return new Response(response.body.pipeThrough(filter), { status, statusText, headers });
}

/** Where the text ends with the beginning of one of the forms, whose rest is still to come; else its length. */
export function findBeginning(text: string, forms: readonly string[]): number {
  const longest = Math.max(...forms.map(({ length }) => length));
  for (let at = Math.max(0, text.length - longest + 1); at < text.length; at += 1) {
    const rest = text.slice(at);
    if (forms.some((form) => form.startsWith(rest))) return at;
  }
  return text.length;
}
