/*
 * Holds the three forms by which a setup is written by hand. Each keeps the typed text in its own
 * state, starts from the present launch if that is of its kind, and gives SetupForm a read
 * function that builds the setup. SetupForm does not call read but hands it to onSave, so that
 * whatever it throws is caught and shown where the setup is saved.
 */
import { useState, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AppPreviewLaunch } from '#shared/previews/app-preview-manifest.ts';
import type { AppPreviewHtmlCandidate, AppPreviewSetup } from '../../../core/app-preview.ts';
import { Button } from '../../../kit/controls/button.tsx';
import { Field, Input, Select } from '../../../kit/controls/field.tsx';
import { formatCommand, getStartPath, parseCommandLine } from './command-line.ts';
import { SetupHero, type SetupMethod } from './setup-choices.tsx';

interface SetupFormProps {
  /** What the app does until now. */
  readonly launch: AppPreviewLaunch | null;
  readonly htmlFiles: readonly AppPreviewHtmlCandidate[];
  readonly isBusy: boolean;
  readonly onBack: () => void;
  /** Gets a function that fails where something is written wrongly. */
  readonly onSave: (read: () => AppPreviewSetup) => void;
}

function HtmlForm({ launch, htmlFiles, ...form }: SetupFormProps): ReactNode {
  const { t } = useLocalization();
  // A launch of another kind has no file path to offer, so the field then starts empty.
  const [typed, setTyped] = useState(launch?.kind === 'static-file' ? launch.path : '');
  // An empty choice stands for the first file found. As this is worked out on each render and not
  // stored, a search that ends after the form was opened still fills it in. With nothing typed and
  // 'index.html' first in the list, 'index.html' is saved.
  const path = typed === '' ? (htmlFiles[0]?.path ?? '') : typed;
  // The saved file may be missing from the search. It then gets an option of its own, or the
  // select would show another file than the one that is saved.
  const isListed = htmlFiles.some((file) => file.path === path);
  return (
    <SetupForm
      {...form}
      title={t('editor.app.setup.htmlTitle')}
      detail={t('editor.app.setup.htmlDetail')}
      canSave={path.trim() !== ''}
      read={() => ({ kind: 'static-file', path: path.trim() })}
    >
      {htmlFiles.length > 0 ? (
        <Field label={t('editor.app.setup.htmlFile')}>
          <Select value={path} onChange={({ target }) => setTyped(target.value)}>
            {!isListed && <option value={path}>{path}</option>}
            {htmlFiles.map((file) => (
              <option key={file.path} value={file.path}>
                {file.label}
              </option>
            ))}
          </Select>
        </Field>
      ) : (
        <Field label={t('editor.app.setup.htmlPath')} hint={t('editor.app.setup.htmlNotDetected')}>
          <Input
            value={typed}
            placeholder="index.html"
            spellCheck={false}
            onChange={({ target }) => setTyped(target.value)}
          />
        </Field>
      )}
    </SetupForm>
  );
}

function UrlForm({ launch, ...form }: SetupFormProps): ReactNode {
  const { t } = useLocalization();
  // The default is an editable value and not just a placeholder, so the form can be saved at once.
  const [url, setUrl] = useState(launch?.kind === 'existing-url' ? launch.url : 'http://localhost:3000/');
  return (
    <SetupForm
      {...form}
      title={t('editor.app.setup.urlTitle')}
      detail={t('editor.app.setup.urlDetail')}
      canSave={url.trim() !== ''}
      read={() => ({ kind: 'existing-url', url: url.trim() })}
    >
      <Field label={t('editor.app.setup.urlField')}>
        <Input
          value={url}
          inputMode="url"
          placeholder="http://localhost:3000/"
          spellCheck={false}
          onChange={({ target }) => setUrl(target.value)}
        />
      </Field>
    </SetupForm>
  );
}

function ServerForm({ launch, ...form }: SetupFormProps): ReactNode {
  const { t } = useLocalization();
  const server = launch?.kind === 'local-server' ? launch : null;
  const [cwd, setCwd] = useState(server?.cwd ?? '.');
  // Quotes arguments where needed, so that saving without a change yields the same arguments: 'my
  // server.js' appears in double quotes and is read back as one.
  const [command, setCommand] = useState(server ? formatCommand(server.command) : '');
  // Only path, query and hash can be edited. Host and port are put back by read.
  const [startPath, setStartPath] = useState(server ? getStartPath(server.url) : '/');

  function read(): AppPreviewSetup {
    // Adds the leading slash where it is missing: 'docs' becomes '/docs', an empty field becomes
    // '/', and '/docs' stays as it is.
    const path = startPath.trim().replace(/^(?!\/)/, '/');
    // The command is parsed only now, on saving, so a half-typed quote raises no error while
    // typing. The backslash before the dollar sign keeps ${port} as literal text in the address,
    // while the path is filled in.
    return {
      kind: 'local-server',
      cwd: cwd.trim(),
      command: parseCommandLine(command),
      url: `http://localhost:\${port}${path}`,
    };
  }

  return (
    <SetupForm
      {...form}
      title={t('editor.app.setup.advancedTitle')}
      detail={t('editor.app.setup.advancedDetail', { variable: '${port}' })}
      canSave={cwd.trim() !== '' && command.trim() !== ''}
      read={read}
    >
      <Field label={t('editor.app.setup.workingFolder')}>
        <Input value={cwd} spellCheck={false} onChange={({ target }) => setCwd(target.value)} />
      </Field>
      <Field label={t('editor.app.setup.startCommand')}>
        <Input
          value={command}
          placeholder="npm run dev"
          spellCheck={false}
          onChange={({ target }) => setCommand(target.value)}
        />
      </Field>
      <Field label={t('editor.app.setup.startPath')}>
        <Input
          value={startPath}
          placeholder="/"
          spellCheck={false}
          onChange={({ target }) => setStartPath(target.value)}
        />
      </Field>
    </SetupForm>
  );
}

/**
 * Typed by SetupMethod, so a new method without a form does not compile. The setup view looks the
 * form up by the name of its screen.
 */
export const SETUP_FORMS: Readonly<Record<SetupMethod, (props: SetupFormProps) => ReactNode>> = {
  html: HtmlForm,
  url: UrlForm,
  advanced: ServerForm,
};

/**
 * What the frame of a form needs besides the common props. The launch and the found files stay
 * with the forms around it.
 */
interface FormProps extends Omit<SetupFormProps, 'launch' | 'htmlFiles'> {
  readonly title: string;
  readonly detail: string;
  readonly canSave: boolean;
  readonly read: () => AppPreviewSetup;
  readonly children: ReactNode;
}

/**
 * The common frame of the three forms. While a save is running both buttons are disabled. Browsers
 * also don't submit on Enter while the submit button is disabled, so canSave holds for the
 * keyboard too.
 */
function SetupForm({ title, detail, canSave, isBusy, onBack, onSave, read, children }: FormProps): ReactNode {
  const { t } = useLocalization();
  return (
    <SetupHero title={title} detail={detail}>
      <form
        onSubmit={(event: FormEvent) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          onSave(read);
        }}
      >
        {children}
        <div className="app-setup__actions">
          <Button disabled={isBusy} onClick={onBack}>
            {t('editor.app.setup.back')}
          </Button>
          <Button type="submit" tone="primary" disabled={isBusy || !canSave}>
            {t(isBusy ? 'editor.app.setup.starting' : 'editor.app.setup.saveStart')}
          </Button>
        </div>
      </form>
    </SetupHero>
  );
}
