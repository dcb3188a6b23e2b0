import { IntlMessageFormat } from 'intl-messageformat';
import type { AppLocale } from '#shared/localization-contract.ts';
import { DEFAULT_APP_LOCALE } from './locale-manifest.ts';
import type { LocaleCatalog } from './message-catalog.ts';
import type { PageMessageId } from './message-ids.ts';

export type MessageValue = string | number | bigint | boolean | null | undefined | Date;
export type MessageValues = Readonly<Record<string, MessageValue>>;

/** The text of a message in the user's language, else in English. Never fails. */
export type MessageFormatter<MessageId extends string = PageMessageId> = (
  messageId: MessageId,
  values?: MessageValues,
) => string;

export interface LocalizationDiagnostic {
  readonly code: 'missing-message' | 'invalid-message' | 'catalog-load-failed';
  /** The language in force. */
  readonly locale: AppLocale;
  readonly messageId?: string;
  readonly error?: unknown;
}

/** Most messages are text with names in it. They need no parser, which takes its time when a window opens. */
const PLAIN = /^(?:[^{}']|\{\w+\})*$/;

interface FormatterOptions<MessageId extends string> {
  readonly locale: AppLocale;
  readonly catalog: LocaleCatalog;
  readonly fallbackCatalog: LocaleCatalog;
  /** The message shown in place of one that cannot be shown. */
  readonly unavailableId: NoInfer<MessageId>;
  /** Hears of each problem once, not each time the message is drawn. */
  readonly onDiagnostic?: (diagnostic: LocalizationDiagnostic) => void;
}

function fill(name: string, values: MessageValues): string {
  if (!(name in values)) throw new Error(`The message has no value for ${name}.`);
  return String(values[name] ?? '');
}

export function createMessageFormatter<MessageId extends string = PageMessageId>({
  locale,
  catalog,
  fallbackCatalog,
  unavailableId,
  onDiagnostic,
}: FormatterOptions<MessageId>): MessageFormatter<MessageId> {
  // Compiling is the costly part, and a screen formats the same messages again and again.
  const compiled = new Map<string, IntlMessageFormat>();
  const reported = new Set<string>();

  return (messageId, values = {}) =>
    format(messageId, values, locale, catalog) ??
    format(messageId, values, DEFAULT_APP_LOCALE, fallbackCatalog) ??
    catalog[unavailableId] ??
    fallbackCatalog[unavailableId] ??
    '';

  function format(
    messageId: MessageId,
    values: MessageValues,
    messageLocale: AppLocale,
    messages: LocaleCatalog,
  ): string | null {
    const source = messages[messageId];
    if (source === undefined) {
      report({ code: 'missing-message', locale, messageId });
      return null;
    }
    try {
      if (PLAIN.test(source)) return source.replaceAll(/\{(\w+)\}/g, (_, name: string) => fill(name, values));
      const key = `${messageLocale}:${messageId}`;
      // Tags are text: no message brings markup into the page.
      const message =
        compiled.get(key) ?? new IntlMessageFormat(source, messageLocale, {}, { ignoreTag: true });
      compiled.set(key, message);
      return String(message.format({ ...values }));
    } catch (error) {
      report({ code: 'invalid-message', locale, messageId, error });
      return null;
    }
  }

  function report(diagnostic: LocalizationDiagnostic): void {
    const key = `${diagnostic.code}:${diagnostic.messageId}`;
    if (reported.has(key)) return;
    reported.add(key);
    onDiagnostic?.(diagnostic);
  }
}
