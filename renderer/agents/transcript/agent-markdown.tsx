import { createContext, use, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import gfm from 'remark-gfm';
import { useLocalization } from '#localization/localization-provider.tsx';

interface AgentMarkdownProps {
  readonly text: string;
  readonly streaming: boolean;
}

/** Opens a link outside of the application. */
export const AgentLinkContext = createContext<(address: string) => void>(() => {});

const PLUGINS = [gfm];
const COMPONENTS: Components = { a: Link, img: Picture };

/** What an agent has written. Nothing in it is fetched, and its links open outside. */
export function AgentMarkdown({ text, streaming }: AgentMarkdownProps): ReactNode {
  return (
    <div className="agent-markdown" data-streaming={streaming || undefined} dir="auto">
      <Markdown remarkPlugins={PLUGINS} components={COMPONENTS}>
        {text}
      </Markdown>
    </div>
  );
}

function Link({ href = '', children }: { href?: string | undefined; children?: ReactNode }): ReactNode {
  const openLink = use(AgentLinkContext);
  if (!/^(?:https?|mailto):/iu.test(href)) return <span>{children}</span>;
  return (
    <a
      href={href}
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
  return <span>{alt || t('agent.markdown.image')}</span>;
}
