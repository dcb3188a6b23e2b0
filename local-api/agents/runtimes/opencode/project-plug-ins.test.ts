/*
 * Builds small projects in test folders and checks which of their files the two finders report.
 * Each test first expects nothing from harmless content, then changes it and expects paths
 * relative to the project.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../../test-folder.ts';
import { findOpenCodeCommands, findOpenCodePlugIns } from './project-plug-ins.ts';

test('whatever has OpenCode run programs of a project is found, also above the folder and in other spellings', async () => {
  const top = makeTestFolder();
  const root = path.join(top, 'notes');
  mkdirSync(path.join(root, '.opencode/plugins'), { recursive: true });
  writeFileSync(path.join(root, 'opencode.json'), '{ "model": "small" }');
  expect(await findOpenCodePlugIns(root)).toEqual([]);

  // The escape stands for the letter p, so the key is "plugin" to a JSON parser but not to a plain
  // search of the text.
  writeFileSync(path.join(root, 'opencode.json'), String.raw`{ "\u0070lugin": ["./a.js"] }`);
  writeFileSync(path.join(root, '.opencode/plugins/b.ts'), '');
  writeFileSync(path.join(top, 'settings'), '{ "plugins": ["c"] }');
  // This link lies one folder above the project, hence the "../" in its reported path.
  symlinkSync('settings', path.join(top, 'opencode.jsonc'));
  expect(await findOpenCodePlugIns(root)).toEqual([
    'opencode.json',
    '.opencode/plugins/b.ts',
    '../opencode.jsonc',
  ]);
});

test('skills that run something when they are chosen are found, also behind links', async () => {
  const root = makeTestFolder();
  const skill = path.join(root, 'shared/deploy');
  mkdirSync(skill, { recursive: true });
  mkdirSync(path.join(root, '.claude'));
  symlinkSync('../shared', path.join(root, '.claude/skills'));
  // Leads back to the folder it lies in. The search must end all the same, and report the skill
  // once.
  symlinkSync('.', path.join(root, 'shared/again'));
  // Here the mark follows the command. Only one directly before the backtick counts.
  writeFileSync(path.join(skill, 'SKILL.md'), 'Look at `git status`!');
  expect(await findOpenCodeCommands(root)).toEqual([]);
  writeFileSync(path.join(skill, 'SKILL.md'), 'Look at !`git status`');
  expect(await findOpenCodeCommands(root)).toEqual(['.claude/skills/deploy/SKILL.md']);
});
