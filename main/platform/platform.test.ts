/*
 * Tests how the desktop deals with programs and systems around it: bounded probes, the user's
 * shell environment, discovery of programs and applications, document conversion and the colour of
 * window buttons. Small shell scripts written to a fresh folder play the part of real shells and
 * tools, so the POSIX paths really start processes, while Windows and application metadata are
 * simulated through injected functions and options.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { resolveWindowsTitleBarSymbolColor } from './caption-symbols.ts';
import { readUserCommandEnvironment } from '#local-api/programs/command-environment.ts';
import { createCompanionAppPort } from '#local-api/programs/companion-apps.ts';
import { createExecutableDiscoveryPort } from '#local-api/programs/executable-discovery.ts';
import { lookAtFile, type DiscoveryIoError } from '#local-api/programs/discovery-io.ts';
import { convertMacosOfficeDocumentToDocx } from './macos-office-conversion.ts';
import { resolveProcessInvocation } from '#local-api/programs/process-invocation.ts';
import { runBoundedProcessProbe } from '#local-api/programs/process-probe.ts';

let folder: string;
beforeEach(() => void (folder = makeTestFolder()));
afterEach(() => {
  // Some tests stub SHELL, PATH or TMPDIR with paths in their own folder, which must not reach the
  // next test.
  vi.unstubAllEnvs();
});

/**
 * Writing the same name again replaces the program, which is how several tests change a shell's or
 * tool's behaviour halfway.
 */
async function writeProgram(name: string, script: string): Promise<string> {
  const file = path.join(folder, name);
  await writeFile(file, `#!/bin/sh\n${script}\n`);
  await chmod(file, 0o755);
  return file;
}

// An object is the expected result and a string the expected error. With a limit of 8 bytes,
// 12345678 just fits, while 5 bytes on one stream and 4 on the other make 9 and fail, so both
// streams count together. The last script leaves a second sleep in the background, which must not
// keep the probe waiting.
test.each([
  ['printf ä; echo b >&2; exit 3', { stdout: 'ä', stderr: 'b\n', code: 3, signal: null }],
  ['kill -9 $$', { stdout: '', stderr: '', code: null, signal: 'SIGKILL' }],
  ['printf 12345678', { stdout: '12345678', stderr: '', code: 0, signal: null }],
  ['printf 12345; printf 6789 >&2', 'Probe output exceeded the safety limit.'],
  ['sleep 5 & sleep 5', 'Probe timed out.'],
])('a probe of "%s" gives %j', async (script, expected) => {
  // Only the row about time gets a short limit; the others get a minute, so that a slow machine
  // does not fail them.
  const timeoutMs = expected === 'Probe timed out.' ? 200 : 60_000;
  const options = { label: 'Probe', maxOutputBytes: 8, timeoutMs };
  const probe = runBoundedProcessProbe('/bin/sh', ['-c', script], options);
  const result = await probe.catch((error: Error) => error.message);
  expect(result).toEqual(expected);
});

// A bare name is refused, and so is an argument with a line break. A missing file with a proper
// path gets as far as the start and fails there.
test('a probe starts only what is safe', async () => {
  const run = (file: string, ...args: string[]) => runBoundedProcessProbe(file, args);
  await expect(run('sh')).rejects.toThrow('safe absolute executable path');
  await expect(run('/bin/sh', 'a\nb')).rejects.toThrow('arguments are invalid');
  await expect(run(path.join(folder, 'missing'))).rejects.toThrow('could not start');
});

test('a probe that is cancelled tidies up and ends', async () => {
  const lock = path.join(folder, 'lock');
  // The first argument after the script is $0, here the lock file. The trap is set before the file
  // is made, so once the file exists the script is ready for TERM.
  const script = `trap 'rm "$0"; exit' TERM; : > "$0"; while :; do sleep 0.05; done`;
  const cancellation = new AbortController();
  const probe = runBoundedProcessProbe('/bin/sh', ['-c', script, lock], {
    signal: cancellation.signal,
    timeoutMs: 10_000,
  });
  await vi.waitUntil(() => existsSync(lock));
  cancellation.abort();
  await expect(probe).rejects.toThrow('was cancelled');
  // The probe may reject only after the script has had its chance to clean up; otherwise the file
  // would still be here.
  expect(existsSync(lock)).toBe(false);
});

// The fake shell prints a line that looks like a variable before the real output and another after
// it, and neither may count. One value holds both an equals sign and a line break, so splitting
// the output by lines would break it.
test("the user's environment is what a login shell says between the marks", async () => {
  const shell = await writeProgram(
    'bash',
    `echo "PATH=/noise"; export PATH="/own:$PATH" WITH='a=b
c' DISABLE_AUTO_UPDATE=; eval "$2"; echo bye`,
  );
  const env = { PATH: '/usr/bin:/bin', SHELL: shell, 'NOT-A-NAME': 'x' };
  const { environment, ...how } = await readUserCommandEnvironment({ env });
  expect(how).toEqual({ complete: true, source: 'shell-environment' });
  expect(environment).toMatchObject({ PATH: '/own:/usr/bin:/bin', WITH: 'a=b\nc' });
  expect(environment).not.toHaveProperty('DISABLE_AUTO_UPDATE');

  // With a shell that fails, the inherited variables are used and marked as incomplete. The exact
  // comparison also shows that NOT-A-NAME is left out.
  await writeProgram('bash', 'exit 1');
  expect(await readUserCommandEnvironment({ env })).toEqual({
    environment: { PATH: env.PATH, SHELL: shell },
    complete: false,
    source: 'inherited-environment',
    reasonCode: 'environment-unavailable',
  });
});

// The first shell ends without output unless its first argument is exactly -lc, so another way of
// calling it must be given up for that one. The second fails whatever it is asked, and the
// environment must still come out complete.
test.each([
  ['hands over to another program where somebody types', 'bash', '[ "$1" = -lc ] || exit; eval "$2"'],
  ['takes its commands in a way of its own', 'nu', 'exit 1'],
])('a shell that %s gives its environment, too', async (_, name, script) => {
  const SHELL = await writeProgram(name, script);
  expect(await readUserCommandEnvironment({ env: { PATH: '/usr/bin:/bin', SHELL } })).toMatchObject({
    environment: { SHELL },
    complete: true,
  });
});

// Both captures use the same port, since the port is what remembers. The second shell fails, yet
// KNOWN from the first capture is still there.
test('a search knows the last environment when the shell gives none', async () => {
  vi.stubEnv('SHELL', await writeProgram('bash', 'KNOWN=yes; export KNOWN; eval "$2"'));
  const port = createExecutableDiscoveryPort({ homedir: folder });
  await port.captureEnvironment();
  await writeProgram('bash', 'exit 1');
  expect(await port.captureEnvironment()).toMatchObject({ environment: { KNOWN: 'yes' }, complete: true });
});

// The probe's answer starts with a byte order mark, which must not upset the parsing. The fresh
// PATH wins over the inherited value, although that one is spelled Path.
test('Windows gives the persistent search path afresh', async () => {
  const runProbe = vi.fn(async () => ({
    stdout: '\uFEFF{"PATH":"C:\\\\New","PATHEXT":".EXE"}',
    stderr: '',
    code: 0,
    signal: null,
  }));
  const env = { SystemRoot: 'C:\\Windows', Path: 'C:\\Old', 'ProgramFiles(x86)': 'C:\\x86' };
  expect(await readUserCommandEnvironment({ env, platform: 'win32', runProbe })).toMatchObject({
    environment: { SystemRoot: 'C:\\Windows', PATH: 'C:\\New', PATHEXT: '.EXE' },
    source: 'windows-environment',
  });
});

// With /s, cmd strips the first and last quote of the command, which leaves the file, "a b" and an
// empty pair of quotes for the empty argument. An argument like %PATH% would be expanded by cmd,
// so it is refused.
test('a batch file gets its arguments as they are, or does not start', () => {
  const options = { platform: 'win32', env: { ComSpec: 'C:\\cmd.exe' } };
  const file = 'C:\\My Tools\\run.CMD';
  expect(resolveProcessInvocation(file, ['a b', ''], options)).toEqual({
    file: 'C:\\cmd.exe',
    args: ['/d', '/s', '/v:off', '/c', `""${file}" "a b" """`],
    options: { windowsVerbatimArguments: true },
  });
  expect(() => resolveProcessInvocation(file, ['%PATH%'], options)).toThrow('cannot preserve');
});

// Each look has 20 ms. After /gone/a hangs, /gone/b fails as well although its own answer would
// come at once, while /here/a still works. With a second folder hanging, /here/a is turned away as
// busy instead of waiting.
test('a folder that does not answer is left alone, and two of them hold up nobody', async () => {
  const network = Promise.withResolvers<number>();
  const look = (file: string, answer: () => Promise<number>) =>
    lookAtFile(file, answer, 20).catch(({ code }: DiscoveryIoError) => code);
  const stuck = () => network.promise;
  const answers = (file: string) => look(file, async () => 1);

  expect(await look('/gone/a', stuck)).toBe('filesystem-timeout');
  expect(await Promise.all([answers('/gone/b'), answers('/here/a')])).toEqual(['filesystem-timeout', 1]);
  const waiting = [look('/lost/a', stuck), answers('/here/a')];
  expect(await Promise.all(waiting)).toEqual(['filesystem-timeout', 'filesystem-busy']);
  network.resolve(1);
  // The folder becomes usable again only some time after the stuck call settles, hence the
  // repeated tries.
  await vi.waitFor(async () => expect(await answers('/gone/a')).toBe(1));
});

// At first b is plainly not found, even though one of the roots does not exist. Once an
// application with unreadable metadata is installed, that one might be b, so b becomes unknown; a
// was identified and stays present.
test('an application that cannot be looked at is unknown, not absent', async () => {
  const identities = ['a', 'b'].map((id) => ({ id, bundleId: `com.${id}` }));
  const install = async (name: string) => {
    const contents = path.join(folder, `${name}.app/Contents`);
    await mkdir(path.join(contents, 'MacOS'), { recursive: true });
    await writeFile(path.join(contents, 'Info.plist'), name);
    await writeFile(path.join(contents, 'MacOS/run'), '', { mode: 0o755 });
  };
  const port = createCompanionAppPort({
    nodePlatform: 'darwin',
    roots: [folder, path.join(folder, 'missing')],
    // Takes the name from the path: a.app/Contents/Info.plist gives "a". The content of the file
    // plays no part.
    async readMetadata(file) {
      const name = path.basename(path.dirname(path.dirname(file)), '.app');
      if (name === 'broken') throw new Error('No property list.');
      return { CFBundleIdentifier: `com.${name}`, CFBundleExecutable: 'run' };
    },
  });
  const statuses = async () => (await port.inspect(identities)).map(({ status }) => status);
  await install('a');
  expect(await statuses()).toEqual(['present', 'not-found']);
  await install('broken');
  expect(await statuses()).toEqual(['present', 'unknown']);
});

test('an old document is converted by the tool of the system, which leaves nothing behind', async () => {
  // The test's folder comes first in the search path, so its textutil is found before a real one.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
  vi.stubEnv('TMPDIR', path.join(folder, 'temporary'));
  await mkdir(path.join(folder, 'temporary'));
  await writeFile(path.join(folder, 'letter.DOC'), 'old');
  const convert = (signal = new AbortController().signal) =>
    convertMacosOfficeDocumentToDocx(folder, 'letter.DOC', { signal });

  // In the arguments that the converter passes, $3 is the source and $5 the target, so the
  // "converted" bytes are those of the original.
  await writeProgram('textutil', 'cp "$3" "$5"; printf "\\n a font is missing \\n" >&2');
  expect(await convert()).toEqual({ bytes: Buffer.from('old'), warnings: ['a font is missing'] });
  await writeProgram('textutil', 'echo unreadable >&2; exit 1');
  await expect(convert()).rejects.toThrow('Office conversion failed: unreadable');
  // With exec, sleep takes the place of the shell, so stopping the process leaves no child behind.
  await writeProgram('textutil', 'exec sleep 5');
  await expect(convert(AbortSignal.timeout(50))).rejects.toThrow('Office conversion was cancelled.');
  // Covers all three runs: success, failure and cancellation.
  expect(await readdir(path.join(folder, 'temporary'))).toEqual([]);
});

// The grey rows sit on both sides of the threshold of 0.179: #767676 has a luminance of about
// 0.181 and gets dark symbols, #757575 about 0.178 and gets light ones. In the last two rows the
// title bar's colour is translucent or out of range, so the window's background decides instead.
test.each([
  ['#161616', null, 'light'],
  ['#767676', null, 'dark'],
  ['#757575', null, 'light'],
  ['#161616', 'color(srgb 1 1 1)', 'dark'],
  ['#161616', 'rgb(250, 250, 250)', 'dark'],
  ['#161616', 'rgba(250, 250, 250, 0.5)', 'light'],
  ['#161616', 'color(srgb 1.1 1 1)', 'light'],
])('window buttons over %s and %s are %s', (background, titlebarBackground, expected) => {
  const color = resolveWindowsTitleBarSymbolColor({ background, titlebarBackground, themeSource: 'system' });
  expect(color).toBe(expected === 'light' ? '#f5f5f5' : '#1f1f1f');
});
