import type { PageEvents } from '../port.ts';
import type { DevToolsSession, Protocol } from './devtools-connection.ts';

/** Each sandbox does what it is for: one refuses the runtime's own scripts too, and a view is of another site. */
const EXPECTED = [
  'Blocked script execution in ',
  'An iframe which has both allow-scripts and allow-same-origin ',
];

/** What the page writes to its console, the errors that nobody caught, and the browser's own complaints. */
export function followConsole(session: DevToolsSession, report: (line: PageEvents['console']) => void): void {
  /** The browser keeps each object for whoever might look into it, and would do so as long as the document lives. */
  function letGo(values: readonly Protocol.Runtime.RemoteObject[]): void {
    if (!values.some(({ objectId }) => objectId)) return;
    session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => {}); // the page has gone
  }

  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    letGo(args);
    const caller = stackTrace?.callFrames[0];
    report({
      level: type === 'log' ? 'info' : type,
      message: args.map(textOf).join(' '),
      line: (caller?.lineNumber ?? -1) + 1,
      source: caller?.url ?? '',
    });
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, lineNumber, url = '' } }) => {
    if (exception) letGo([exception]);
    report({
      level: 'error',
      message: `${text} ${exception ? textOf(exception) : ''}`,
      line: lineNumber + 1,
      source: url,
    });
  });
  session.on('Log.entryAdded', ({ entry: { level, text, lineNumber = -1, url = '' } }) => {
    if (EXPECTED.some((start) => text.startsWith(start))) return;
    report({ level, message: text, line: lineNumber + 1, source: url });
  });
  session.send('Log.enable').catch(() => {}); // the page has gone already
}

function textOf({ value, description }: Protocol.Runtime.RemoteObject): string {
  return typeof value === 'string' ? value : (description ?? JSON.stringify(value) ?? 'undefined');
}
