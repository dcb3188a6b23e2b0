/*
 * Turns the source of one component into a model that is either complete, with its tabs, or
 * carries a status and a message for why not. The scanned tags are used twice: measure counts
 * them, and readTabs walks them with a stack and cuts out the text of each tab. Refusals are
 * thrown as ComponentError and caught in one place, so the model has its metrics either way.
 */
import type { MarkdownMdxComponentModel, MarkdownMdxTab } from '../../contract/feature-data.ts';
import { scanMdxComponentTags, type MdxComponentTag } from './component-tags.ts';

const MAX_NESTING = 64;
const MAX_TABS = 64;
const MAX_LABEL_LENGTH = 200;

/** Why a component stays source. */
class ComponentError extends Error {
  readonly status: 'malformed' | 'unsupported';

  constructor(status: ComponentError['status'], message: string) {
    super(message);
    this.status = status;
  }
}

/** The tabs that a component stands for. It never fails: what can't be drawn says why. */
export function parseMarkdownMdxComponent(source: string): MarkdownMdxComponentModel {
  const tags = scanMdxComponentTags(source);
  const name = tags[0]?.name ?? '';
  const model = {
    kind: name === 'Tabs' ? 'tabs' : 'unknown',
    name,
    source,
    metrics: measure(tags, source),
  } as const;
  try {
    const tabs = readTabs(source, tags);
    return { ...model, status: 'complete', tabs, diagnostic: null };
  } catch (error) {
    // Any other error goes on to the caller, so that a bug doesn't pass for a fault in the text.
    if (!(error instanceof ComponentError)) throw error;
    return { ...model, status: error.status, tabs: [], diagnostic: error.message };
  }
}

/**
 * Broken structure throws at once, while a wrong child is only noted and the walk goes on, so a
 * mismatched tag further down still makes the component malformed and not unsupported.
 */
function readTabs(source: string, tags: readonly MdxComponentTag[]): readonly MarkdownMdxTab[] {
  const [root] = tags;
  if (root?.from !== 0 || root.isClosing) malformed('component opening tag is invalid');
  const tabs: MarkdownMdxTab[] = [];
  const open: MdxComponentTag[] = [];
  /** Up to where everything belongs to a tab. */
  let readTo = root.to;
  let problem: string | null = null;
  const refuse = (message: string) => void (problem ??= message);
  const expectNothing = (to: number) => {
    if (source.slice(readTo, to).trim() !== '') refuse('Tabs accepts only Tab children');
  };

  for (const tag of tags) {
    if (tag.isClosing) {
      const opening = open.pop();
      if (opening?.name !== tag.name) malformed(`component closing tag ${tag.name} is mismatched`);
      // One open tag left means that a child of the root has just closed; deeper tags stay part of
      // its content. With an opening tag at 6 to 21 and its closing tag at 22 to 28, the content
      // is the one character at 21, and readTo moves to 28.
      if (open.length === 1) {
        const label = readLabel(opening);
        if (label === null) refuse('Tab requires one bounded literal label prop');
        else tabs.push({ label, content: source.slice(opening.to, tag.from) });
        readTo = tag.to;
      } else if (open.length === 0) {
        expectNothing(tag.from);
        if (source.slice(tag.to).trim() !== '') malformed('content follows the Tabs closing tag');
      }
      continue;
    }
    if (open.length === 1) {
      expectNothing(tag.from);
      if (tag.name !== 'Tab' || tag.isSelfClosing) refuse('Tabs accepts only paired Tab children');
    }
    // push gives the new length, so 64 open tags pass and the 65th ends the reading.
    if (!tag.isSelfClosing && open.push(tag) > MAX_NESTING) malformed('component nesting limit exceeded');
  }
  const unclosed = open.at(-1);
  if (unclosed) malformed(`component ${unclosed.name} is not closed`);
  // Comes before the noted problem: an unknown component with text in it would otherwise be told
  // what Tabs accepts.
  if (root.name !== 'Tabs') unsupported(`component ${root.name} is not registered`);
  if (root.attributes.trim() !== '') unsupported('Tabs does not accept props or expressions');
  if (problem !== null) unsupported(problem);
  if (tabs.length > MAX_TABS) unsupported('Tabs child limit exceeded');
  if (tabs.length === 0) unsupported('Tabs requires one or more Tab children');
  return tabs;
}

/** The only attribute, as plain text. */
function readLabel({ attributes }: MdxComponentTag): string | null {
  const match = /^\s*label\s*=\s*(?:"([^"]+)"|'([^']+)')\s*$/.exec(attributes);
  const label = match?.[1] ?? match?.[2] ?? '';
  return label !== '' && label.length <= MAX_LABEL_LENGTH ? label : null;
}

function measure(tags: readonly MdxComponentTag[], source: string): MarkdownMdxComponentModel['metrics'] {
  let depth = 0;
  let nestingDepth = 0;
  for (const { isClosing, isSelfClosing } of tags) {
    // Malformed sources are measured too, and their surplus closing tags must not take the depth
    // below zero.
    if (isClosing) depth = Math.max(0, depth - 1);
    else if (!isSelfClosing) depth += 1;
    nestingDepth = Math.max(nestingDepth, depth);
  }
  return {
    logicalItems: tags.length,
    estimatedDomNodes: Math.max(1, 2 * tags.length),
    nestingDepth,
    assetCount: source.match(/!\[|<img\b/gi)?.length ?? 0,
  };
}

function malformed(message: string): never {
  throw new ComponentError('malformed', message);
}

function unsupported(message: string): never {
  throw new ComponentError('unsupported', message);
}
