import { memo, use, useState, type ReactNode } from 'react';
import Markdown, { defaultUrlTransform, type Components } from 'react-markdown';
import gfm from 'remark-gfm';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import { resolveMarkdownContentLanguage } from '#ui/viewers/markdown/editor/content-language.ts';
import { ConversationContext } from './conversation-context.ts';
import { AgentMermaidBlock } from './agent-mermaid-block.tsx';
import './agent-markdown.css';
import { KeptSelection } from './kept-selection.tsx';
import { findLinkDefinitions, isFormula, isHostile, splitMarkdownBlocks } from './markdown-blocks.ts';
import { RenderFallback } from './render-fallback.tsx';
import { useRevealedText } from './use-revealed-text.ts';

interface AgentMarkdownProps {
  readonly text: string;
  readonly streaming: boolean;
}

/** The signs of its first words tell a language, for which the font has its own forms. */
const LANGUAGE_SAMPLE = 500;
/** Of more, only the beginning shows until somebody wants the rest. */
const MAX_BLOCKS = 2_000;
const PLUGINS = [gfm];
/** Nothing leads back: a note stands right below its text. */
const NOTES = { footnoteBackContent: () => '' };
const COMPONENTS: Components = { a: Link, img: Picture, input: Task, pre: Code, table: Table };
/** For what is still being written: half a diagram is none. */
const UNFINISHED: Components = { ...COMPONENTS, pre: CodeText };

/** What an agent has written. Nothing in it is fetched, and its links open outside or in the project. */
export function AgentMarkdown({ text: told, streaming }: AgentMarkdownProps): ReactNode {
  const { t } = useLocalization();
  const text = useRevealedText(told, streaming);
  const [isUnfolded, setUnfolded] = useState(false);
  const [split, setSplit] = useState(() => splitMarkdownBlocks(text));
  const current = splitMarkdownBlocks(text, split);
  if (current !== split) setSplit(current);
  const language = resolveMarkdownContentLanguage(text.slice(0, LANGUAGE_SAMPLE), '');
  const definitions = findLinkDefinitions(current, !streaming);
  const isLong = !streaming && current.blocks.length > MAX_BLOCKS;
  const blocks = isLong && !isUnfolded ? current.blocks.slice(0, MAX_BLOCKS) : current.blocks;
  return (
    <div
      className="agent-markdown"
      lang={language.source === 'document' ? language.language : undefined}
      data-streaming={streaming || undefined}
      data-mv-typography-role="content"
    >
      <KeptSelection>
        {blocks.map((block, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- blocks only come at the end
          <Block
            key={index}
            text={block}
            definitions={definitions}
            isWhole={!streaming || index < current.blocks.length - 1}
          />
        ))}
      </KeptSelection>
      {isLong && (
        <Button tone="quiet" aria-expanded={isUnfolded} onClick={() => setUnfolded(!isUnfolded)}>
          {t(isUnfolded ? 'agent.markdown.collapse' : 'agent.markdown.showFull')}
        </Button>
      )}
    </div>
  );
}

interface BlockProps {
  readonly text: string;
  readonly definitions: string;
  readonly isWhole: boolean;
}

const Block = memo(({ text, definitions, isWhole }: BlockProps) => {
  const plain = (
    <p className="agent-markdown-plain" dir="auto">
      {text.trimEnd()}
    </p>
  );
  if (isHostile(text) || isFormula(text)) return plain;
  return (
    <RenderFallback fallback={plain}>
      <Markdown
        remarkPlugins={PLUGINS}
        remarkRehypeOptions={NOTES}
        components={isWhole ? COMPONENTS : UNFINISHED}
        urlTransform={addressOf}
      >
        {definitions === '' ? text : `${text}\n\n${definitions}`}
      </Markdown>
    </RenderFallback>
  );
});

function Link({ href = '', children }: { href?: string | undefined; children?: ReactNode }): ReactNode {
  const { openLink, fileOpener } = use(ConversationContext);
  const isOutside = /^(?:https?|mailto):/iu.test(href);
  const isWithin = href.startsWith('#');
  const openFile = isOutside || isWithin ? null : fileOpener(pathOfLink(href));
  if (!isOutside && !isWithin && !openFile) return <span>{children}</span>;
  return (
    <a
      href={href}
      title={isWithin ? undefined : href}
      onClick={(event) => {
        event.preventDefault();
        if (isWithin) showPlace(event.currentTarget, decodeText(href.slice(1)));
        else if (openFile) openFile();
        else openLink(href);
      }}
    >
      {children}
    </a>
  );
}

/** Agents also name the line, such as "src/total.ts:12" or "src/total.ts#L12". */
function pathOfLink(href: string): string {
  return decodeText(withoutLine(href));
}

function withoutLine(href: string): string {
  return href.replace(/#.*$|(?::\d+)+$/u, '');
}

/** Empty for what could do harm. A drive, and a name with a line such as "total.ts:12", only look like protocols. */
function addressOf(href: string): string {
  if (/^[a-z]:(?:\/|%5C)/iu.test(href)) return href;
  return defaultUrlTransform(href) || defaultUrlTransform(withoutLine(href));
}

function decodeText(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text; // a percent sign of its own
  }
}

/** A note or a heading of the same answer. Each block has its own notes, right below it. */
function showPlace(link: Element, name: string): void {
  const nameOf = (heading: Element) =>
    heading.textContent
      .toLowerCase()
      .replaceAll(/[^\p{L}\p{N}\s_-]/gu, '')
      .trim()
      .replaceAll(/\s/gu, '-');
  const places = [...link.closest('.agent-markdown')!.querySelectorAll('[id], h1, h2, h3, h4, h5, h6')];
  const place = places
    .filter((each) => each.id === name || nameOf(each) === name)
    .toSorted((one, other) => Number(isBelow(link, other)) - Number(isBelow(link, one)))[0];
  place?.scrollIntoView({ block: 'nearest' });
  place?.animate({ backgroundColor: ['var(--mv-selected)', 'transparent'] }, 1_200);
}

function isBelow(place: Element, other: Element): boolean {
  return (place.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
}

/** The box of an entry that is done, or is not. */
function Task({ checked = false }: { checked?: boolean | undefined }): ReactNode {
  const { t } = useLocalization();
  const state = t(checked ? 'agent.turn.status.completed' : 'agent.markdown.openTask');
  return <input type="checkbox" disabled checked={checked} aria-label={state} />;
}

function Picture({ alt }: { alt?: string | undefined }): ReactNode {
  const { t } = useLocalization();
  return <span className="agent-markdown-picture">{alt || t('agent.markdown.image')}</span>;
}

function Code({ children }: { children?: ReactNode }): ReactNode {
  const { language, text } = readCode(children);
  const code = <CodeText>{children}</CodeText>;
  return language === 'mermaid' ? <AgentMermaidBlock source={text}>{code}</AgentMermaidBlock> : code;
}

/** Of a block of code: its one child is the `code` element. */
function readCode(children: ReactNode): { readonly language: string; readonly text: string } {
  const { className = '', children: source = '' } = (
    children as { readonly props: { readonly className?: string; readonly children?: string } }
  ).props;
  return { language: /language-(\S+)/u.exec(className)?.[1] ?? 'text', text: source.replace(/\n$/u, '') };
}

function CodeText({ children }: { children?: ReactNode }): ReactNode {
  const { t } = useLocalization();
  const { language, text } = readCode(children);
  return (
    <figure className="agent-code" dir="ltr">
      <figcaption>
        <span>{language}</span>
        <CopyButton label={t('common.action.copy')} text={text} />
      </figcaption>
      <pre data-mv-scrollbar="panel">
        <code>{text}</code>
      </pre>
    </figure>
  );
}

function Table({ children }: { children?: ReactNode }): ReactNode {
  return (
    <div className="agent-markdown-table" data-mv-scrollbar="panel">
      <table>{children}</table>
    </div>
  );
}
