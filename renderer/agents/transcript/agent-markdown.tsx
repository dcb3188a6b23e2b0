import { Component, createContext, memo, use, useState, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import gfm from 'remark-gfm';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import './agent-markdown.css';
import { findLinkDefinitions, isHostile, splitMarkdownBlocks } from './markdown-blocks.ts';

interface AgentMarkdownProps {
  readonly text: string;
  readonly streaming: boolean;
}

/** Opens a link outside of the application. */
export const AgentLinkContext = createContext<(address: string) => void>(() => {});

const PLUGINS = [gfm];
const COMPONENTS: Components = { a: Link, img: Picture, pre: Code, table: Table };

/** What an agent has written. Nothing in it is fetched, and its links open outside. */
export function AgentMarkdown({ text, streaming }: AgentMarkdownProps): ReactNode {
  const [split, setSplit] = useState(() => splitMarkdownBlocks(text));
  const current = splitMarkdownBlocks(text, split);
  if (current !== split) setSplit(current);
  const definitions = findLinkDefinitions(current);
  return (
    <div className="agent-markdown" data-streaming={streaming || undefined} data-mv-typography-role="content">
      {current.blocks.map((block, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- blocks only come at the end
        <Block key={index} text={block} definitions={definitions} />
      ))}
    </div>
  );
}

const Block = memo(({ text, definitions }: { readonly text: string; readonly definitions: string }) => {
  const plain = <p dir="auto">{text}</p>;
  if (isHostile(text)) return plain;
  return (
    <Fallback fallback={plain}>
      <Markdown remarkPlugins={PLUGINS} components={COMPONENTS}>
        {definitions === '' ? text : `${text}\n\n${definitions}`}
      </Markdown>
    </Fallback>
  );
});

/** Text that cannot be drawn as markdown can still be read. */
class Fallback extends Component<{ readonly fallback: ReactNode; readonly children: ReactNode }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError(): { readonly hasFailed: boolean } {
    return { hasFailed: true };
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.fallback : this.props.children;
  }
}

function Link({ href = '', children }: { href?: string | undefined; children?: ReactNode }): ReactNode {
  const openLink = use(AgentLinkContext);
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

function Picture({ alt }: { alt?: string | undefined }): ReactNode {
  const { t } = useLocalization();
  return <span className="agent-markdown-picture">{alt || t('agent.markdown.image')}</span>;
}

/** A block of code: its one child is the `code` element. */
function Code({ children }: { children?: ReactNode }): ReactNode {
  const { t } = useLocalization();
  const { className = '', children: source = '' } = (
    children as { readonly props: { readonly className?: string; readonly children?: string } }
  ).props;
  const text = source.replace(/\n$/u, '');
  const language = /language-(\S+)/u.exec(className)?.[1] ?? 'text';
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
