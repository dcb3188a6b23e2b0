/** The script of a package.json that a command runs; null for any other command. */
export function getPackageScriptName(command: readonly string[]): string | null {
  const [program = '', verb, name] = command;
  const isPackageManager = /(?:^|[/\\])(?:npm|pnpm|yarn|bun)(?:\.cmd)?$/i.test(program);
  const script = verb === 'run' ? name : verb;
  return isPackageManager && script && !script.startsWith('-') ? script : null;
}
