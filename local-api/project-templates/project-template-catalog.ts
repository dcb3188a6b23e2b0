/*
 * Turns an unchecked request for a template into a validated plan and a record of where it came
 * from. The id selects a manifest from a fixed list, the manifest names the source file for each
 * language, and the finished plan must have the digest that the manifest gives for that language.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf } from '#shared/fields.ts';
import type { ProjectTemplateOrigin } from '#shared/projects/project-entry-records.ts';
import {
  requireRelativeTemplatePath,
  validateTemplatePlan,
  type ValidatedTemplatePlan,
} from './template-plan.ts';

export interface ProjectTemplate {
  readonly plan: ValidatedTemplatePlan;
  /** Null for a blank project. */
  readonly origin: ProjectTemplateOrigin | null;
}

/**
 * The shape is assumed when the JSON is parsed; only the first three fields and the version are
 * compared with what is expected.
 */
interface TemplateManifest {
  readonly schemaVersion: number;
  readonly scope: string;
  readonly id: string;
  readonly version: number;
  readonly locales: readonly string[];
  readonly defaultLocale: string;
  /** The name of a file is the same in all languages; `sources` has its text in each. */
  readonly files: readonly { readonly path: string; readonly sources: Readonly<Record<string, string>> }[];
  readonly initialOpenPath: string | null;
  /** Of the whole plan in each language. */
  readonly digests: Readonly<Record<string, string>>;
}

/**
 * The id is only looked up here and never becomes part of a path. An unknown one, of whatever
 * type, finds nothing and is refused.
 */
const BUILTIN_PROJECT_MANIFESTS: ReadonlyMap<unknown, string> = new Map([
  ['marrovek.project.getting-started', 'getting-started.manifest.json'],
]);

/** What a new project begins with, in the given language if the template has it. The source may say anything. */
export async function resolveProjectTemplate(
  contentRoot: string,
  source: unknown,
  locale: string,
): Promise<ProjectTemplate> {
  const { kind, ref } = fieldsOf(source);
  if (kind === 'blank') {
    return { plan: validateTemplatePlan({ files: [], initialOpenPath: null }), origin: null };
  }
  const { sourceId, id, version } = fieldsOf(ref);
  const manifestName = BUILTIN_PROJECT_MANIFESTS.get(id);
  if (kind !== 'template' || sourceId !== 'builtin' || !manifestName) {
    throw new Error('Unsupported project template.');
  }

  const manifest: TemplateManifest = JSON.parse(await readFile(path.join(contentRoot, manifestName), 'utf8'));
  if (
    manifest.schemaVersion !== 1 ||
    manifest.scope !== 'project' ||
    manifest.id !== id ||
    manifest.version !== version
  ) {
    throw new Error('Unsupported project template version.');
  }
  // A language that the template lacks is no error. The origin records the language used, not the
  // one asked for.
  const resolvedLocale = manifest.locales.includes(locale) ? locale : manifest.defaultLocale;
  // Read without an encoding, so the bytes go into the plan as they are on disk. One unreadable
  // file fails the whole template.
  const files = await Promise.all(
    manifest.files.map(async ({ path: filePath, sources }) => ({
      path: filePath,
      content: await readFile(path.join(contentRoot, requireRelativeTemplatePath(sources[resolvedLocale]!))),
    })),
  );
  const plan = validateTemplatePlan({ files, initialOpenPath: manifest.initialOpenPath });
  // Whoever changes a template's text, file names or initial document must renew the digest of
  // each language concerned. The cause holds the new value.
  if (plan.digest !== manifest.digests[resolvedLocale]) {
    const cause = `The digest of ${resolvedLocale} is ${plan.digest}`;
    throw new Error('The built-in template content does not match its manifest.', { cause });
  }
  return {
    plan,
    origin: { sourceId: 'builtin', id: manifest.id, version: manifest.version, resolvedLocale },
  };
}
