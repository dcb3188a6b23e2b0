import path from 'node:path';

export type Environment = Readonly<Record<string, string | undefined>>;

/** The command to start so that the program receives its arguments unchanged. */
interface ProcessInvocation {
  readonly file: string;
  readonly args: readonly string[];
  readonly options: { readonly windowsVerbatimArguments?: true };
}

/** Windows runs batch files through its command processor, which reads arguments in its own way. */
export function resolveProcessInvocation(
  file: string,
  args: readonly string[],
  { platform = process.platform, env = process.env }: { platform?: string; env?: Environment } = {},
): ProcessInvocation {
  if (platform !== 'win32' || !/\.(cmd|bat)$/i.test(file)) return { file, args, options: {} };
  const command = [file, ...args].map(quoteWindowsBatchArgument).join(' ');
  return {
    file: commandProcessor(env),
    args: ['/d', '/s', '/v:off', '/c', `"${command}"`],
    options: { windowsVerbatimArguments: true },
  };
}

function commandProcessor(env: Environment): string {
  const root = env['SystemRoot'] ?? env['SYSTEMROOT'] ?? 'C:\\Windows';
  const file = env['ComSpec'] ?? env['COMSPEC'] ?? path.win32.join(root, 'System32', 'cmd.exe');
  if (path.win32.isAbsolute(file)) return file;
  throw new Error('A Windows batch launcher requires an absolute command processor.');
}

/**
 * The command processor expands percent signs even between quotes, so such an argument is refused, not altered.
 */
export function quoteWindowsBatchArgument(value: string): string {
  if (typeof value === 'string' && !/["%\r\n\0]/.test(value)) return `"${value}"`;
  throw new Error(
    'This Windows batch entrypoint cannot preserve the requested argument. Use a native executable.',
  );
}
