import { expect, test } from 'vitest';
import { createNativeTranslator } from '../../localization/native-catalog-loader.ts';
import { requireGitRepository, requireProjectName } from './project-entry-rules.ts';

const t = createNativeTranslator('en', {});

test.each([
  ['  notes  ', 'notes'],
  ['Über uns', 'Über uns'],
  ['a'.repeat(120), 'a'.repeat(120)],
])('the name "%s" becomes "%s"', (typed, name) => {
  expect(requireProjectName(typed, t)).toBe(name);
});

test.each([
  [' ', 'Enter a project name.'],
  [undefined, 'Enter a project name.'],
  ['a'.repeat(121), '120 characters or fewer'],
  ['文'.repeat(100), '120 characters or fewer'], // more bytes than a disk takes
  ['con', 'can’t contain'],
  ['LPT1.txt', 'can’t contain'],
  ['notes.', 'can’t contain'],
  ['..', 'can’t contain'],
  ['a/b', 'can’t contain'],
  ['a:b', 'can’t contain'],
])('the name "%s" is refused', (typed, message) => {
  expect(() => requireProjectName(typed, t)).toThrow(message);
});

test.each([
  ['https://github.com/ada/notes', 'github', 'notes'],
  [' https://github.com/ada/notes.git/ ', 'github', 'notes'],
  ['HTTPS://GitHub.com:443/ada/Notes.GIT', 'github', 'Notes'],
  ['ssh://git@github.com/ada/notes.git', 'github', 'notes'],
  ['git@gitlab.com:group/subgroup/notes.git', 'gitlab', 'notes'],
  ['https://gitlab.com/group/subgroup/notes', 'gitlab', 'notes'],
])('"%s" is a repository on %s', (typed, provider, name) => {
  expect(requireGitRepository(typed, t, provider)).toEqual({ url: typed.trim(), provider, name });
  expect(requireGitRepository(typed, t)).toMatchObject({ provider });
});

const UNSUPPORTED = 'Use an HTTPS or SSH URL for a GitHub repository.';
const INVALID = 'Enter a valid GitHub repository URL.';
test.each([
  ['', 'Enter a GitHub repository URL.'],
  ['http://github.com/ada/notes', UNSUPPORTED],
  ['https://github.com.example.org/ada/notes', UNSUPPORTED],
  ['https://ada:secret@github.com/ada/notes', UNSUPPORTED],
  ['ssh://ada@github.com/ada/notes', UNSUPPORTED],
  ['ssh://git@github.com:22/ada/notes', UNSUPPORTED],
  ['https://github.com/ada/notes?a=b', UNSUPPORTED],
  ['https://github.com/ada/notes#readme', UNSUPPORTED],
  ['https://gitlab.com/ada/notes', UNSUPPORTED],
  ['https:github.com/ada/notes', UNSUPPORTED], // git would look for a host called "https"
  ['https:\\\\github.com\\ada\\notes', UNSUPPORTED],
  ['ext::sh -c id github.com/ada/notes', UNSUPPORTED],
  ['file:///home/ada/notes', UNSUPPORTED],
  ['--upload-pack=id', INVALID],
  ['/home/ada/notes', INVALID],
  ['github.com/ada/notes', INVALID],
  ['https://github.com/ada', INVALID],
  ['https://github.com/ada/notes/tree/main', INVALID],
  ['https://github.com/ada/%2e%2e', INVALID],
  ['https://github.com/ada/..', INVALID],
  ['https://github.com/ada/.git', INVALID],
  ['https://github.com/ada/con', 'can’t contain'],
])('"%s" is refused', (typed, message) => {
  expect(() => requireGitRepository(typed, t, 'github')).toThrow(message);
});
