import { fieldsOf, isFields, parseFields } from '#shared/fields.ts';

const MAX_MESSAGE = 32_768;

/** The words of a message or an error, in whatever an agent has wrapped them. */
export function readMessage(value: unknown, depth = 0): string {
  if (depth > 4) return '';
  if (typeof value === 'string') {
    const text = value.trim();
    const wrapped = /^(?:\d{3}:? )?(\{[^]*\})$/.exec(text)?.[1];
    return (wrapped && readMessage(parseFields(wrapped), depth + 1)) || text.slice(0, MAX_MESSAGE);
  }
  if (!isFields(value)) return '';
  const { error, message } = value;
  return (
    readMessage(fieldsOf(error)['message'], depth + 1) ||
    readMessage(message, depth + 1) ||
    readMessage(error, depth + 1)
  );
}
