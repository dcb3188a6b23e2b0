import { ArrowLeft, CloudOff, RefreshCw, TriangleAlert } from 'lucide-react';
import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { InlineLoading } from '#ui/kit/controls/loading-indicator.tsx';
import { useIsOffline, type AskedAnswer } from '../answers/cloud.ts';
import { explainCloudFailure, formatCloudRelativeTime } from '../answers/cloud-texts.ts';
import './cloud-page.css';

interface CloudPageProps {
  readonly title: string;
  /** One sentence below the title. */
  readonly detail?: string;
  /** Leads to the page from which one comes here. */
  readonly onBack?: () => void;
  /** Stands beside the title. */
  readonly actions?: ReactNode;
  /** All that the page asks: its button asks them again, and a band says when they are out of date. */
  readonly answers: readonly AskedAnswer<unknown>[];
  /** Stays in view below the page: a text on what happens, and the buttons of a long form. */
  readonly footer?: ReactNode;
  readonly children: ReactNode;
}

/** A page of the dialog. What has arrived stays, whatever fails later. */
export function CloudPage(page: CloudPageProps): ReactNode {
  const { title, detail, onBack, actions, answers, footer, children } = page;
  const { t } = useLocalization();
  const isLoading = answers.some((answer) => answer.loading);
  const refresh = () => answers.forEach((answer) => answer.refresh());
  const frame = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    // What led here has gone with its page: whoever uses the keyboard goes on at the top of this one.
    if (document.activeElement === document.body) frame.current?.focus({ preventScroll: true });
  }, []);
  return (
    <section ref={frame} className="cloud-page" tabIndex={-1}>
      <OutdatedBand answers={answers} onRetry={refresh} />
      <div className="cloud-page-body" data-mv-scrollbar="content">
        <header className="cloud-page-heading">
          {onBack && (
            <IconButton
              className="cloud-page-back"
              label={t('cloud.common.back')}
              icon={<ArrowLeft className="mv-directional-icon" size={15} strokeWidth={1.75} aria-hidden />}
              onClick={onBack}
            />
          )}
          <div>
            <h2 dir="auto" title={title}>
              {title}
            </h2>
            {detail !== undefined && <p>{detail}</p>}
          </div>
          {actions}
          {answers.length > 0 && (
            <IconButton
              className="cloud-page-refresh"
              label={t('cloud.common.refresh')}
              icon={<RefreshCw size={15} strokeWidth={1.75} aria-hidden />}
              aria-busy={isLoading}
              onClick={refresh}
            />
          )}
        </header>
        {children}
      </div>
      {footer && <footer className="cloud-page-footer">{footer}</footer>}
    </section>
  );
}

/** Above what is known, when nothing newer can be had. */
export function OutdatedBand({
  answers,
  onRetry,
}: {
  readonly answers: readonly AskedAnswer<unknown>[];
  readonly onRetry: () => void;
}): ReactNode {
  const localization = useLocalization();
  const { t } = localization;
  const isOffline = useIsOffline();
  const known = answers.flatMap(({ answeredAt }) => answeredAt ?? []);
  const failure = answers.find((answer) => answer.failure && answer.value !== null)?.failure;
  if (known.length === 0 || (!failure && !isOffline)) return null;
  const reason = failure ? explainCloudFailure(failure, t) : t('cloud.offline');
  const time = formatCloudRelativeTime(Math.min(...known), localization);
  const Icon = isOffline ? CloudOff : TriangleAlert;
  return (
    <div className="cloud-band" role="status">
      <Icon size={14} strokeWidth={1.75} aria-hidden />
      <span>{t('cloud.outdated', { reason, time })}</span>
      <Button tone="quiet" isCompact onClick={onRetry}>
        {t('cloud.common.tryAgain')}
      </Button>
    </div>
  );
}

interface CloudAnsweredProps<Value> {
  readonly answer: AskedAnswer<Value>;
  /** What is being loaded. */
  readonly label: string;
  /** Shown in place of a list without entries: one line, one next step. */
  readonly empty?: ReactNode;
  readonly children: (value: Value) => ReactNode;
}

/** The place of something that the cloud is asked for: on its way, not to be had, empty or there. */
export function CloudAnswered<Value>({
  answer,
  label,
  empty,
  children,
}: CloudAnsweredProps<Value>): ReactNode {
  const { t } = useLocalization();
  const { value, failure, refresh } = answer;
  if (value !== null) {
    const isEmpty = Array.isArray(value) && value.length === 0 && empty !== undefined;
    return isEmpty ? empty : children(value);
  }
  if (!failure) return <CloudLoadingState label={label} />;
  return (
    <div className="cloud-failure" role="alert" dir="auto">
      <span>{explainCloudFailure(failure, t)}</span>
      {failure.status !== 403 && (
        <Button isCompact disabled={answer.loading} onClick={refresh}>
          {t('cloud.common.tryAgain')}
        </Button>
      )}
    </div>
  );
}

/** Shows after a moment only: most answers are faster. */
export function CloudLoadingState({ label }: { readonly label: string }): ReactNode {
  return (
    <div className="cloud-loading">
      <InlineLoading label={label} />
    </div>
  );
}
