import { memo, use, useState, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import gfm from 'remark-gfm';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import { resolveMarkdownContentLanguage } from '#ui/viewers/markdown/editor/content-language.ts';
import { ConversationContext } from './conversation-context.ts';
import { AgentMermaidBlock } from './agent-mermaid-block.tsx';
import './agent-markdown.css';
import { KeptSelection } from './kept-selection.tsx';
import { findLinkDefinitions, isHostile, splitMarkdownBlocks } from './markdown-blocks.ts';
import { RenderFallback } from './render-fallback.tsx';

interface AgentMarkdownProps {
  readonly text: string;
  readonly streaming: boolean;
}

/** The signs of its first words tell a language, for which the font has its own forms. */
const LANGUAGE_SAMPLE = 500;
const PLUGINS = [gfm];
/** Nothing leads back: a note stands right below its text. */
const NOTES = { footnoteBackContent: () => '' };
const COMPONENTS: Components = { a: Link, img: Picture, input: Task, pre: Code, table: Table };
/** For what is still being written: half a diagram is none. */
const UNFINISHED: Components = { ...COMPONENTS, pre: CodeText };

/** What an agent has written. Nothing in it is fetched, and its links open outside. */
export function AgentMarkdown({ text, streaming }: AgentMarkdownProps): ReactNode {
  const [split, setSplit] = useState(() => splitMarkdownBlocks(text));
  const current = splitMarkdownBlocks(text, split);
  if (current !== split) setSplit(current);
  const language = resolveMarkdownContentLanguage(text.slice(0, LANGUAGE_SAMPLE), '');
  const definitions = findLinkDefinitions(current, !streaming);
  return (
    <div
      className="agent-markdown"
      lang={language.source === 'document' ? language.language : undefined}
      data-streaming={streaming || undefined}
      data-mv-typography-role="content"
    >
      <KeptSelection>
        {current.blocks.map((block, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- blocks only come at the end
          <Block
            key={index}
            text={block}
            definitions={definitions}
            isWhole={!streaming || index < current.blocks.length - 1}
          />
        ))}
      </KeptSelection>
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
  if (isHostile(text)) return plain;
  return (
    <RenderFallback fallback={plain}>
      <Markdown
        remarkPlugins={PLUGINS}
        remarkRehypeOptions={NOTES}
        components={isWhole ? COMPONENTS : UNFINISHED}
      >
        {definitions === '' ? text : `${text}\n\n${definitions}`}
      </Markdown>
    </RenderFallback>
  );
});

function Link({ href = '', children }: { href?: string | undefined; children?: ReactNode }): ReactNode {
  const { openLink } = use(ConversationContext);
  if (!/^(?:https?|mailto):/iu.test(href)) return <span>{children}</span>;
  return (
    <a
      href={href}
      title={href}
      onClick={(event) => {
        event.preventDefault();
        openLink(href);
      }}
    >
      {children}
    </a>
  );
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
