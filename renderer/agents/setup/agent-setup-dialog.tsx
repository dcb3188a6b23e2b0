/*
 * Shows the setup of one agent in a dialog, from the offer to the finished or failed activation.
 * The outer component picks offer and operation out of the setup store by setupId; the inner one
 * derives text, steps and buttons from the operation's status and from whether the offer has a
 * version. Clicks go to the store, whose new state renders the dialog again. Only the refusal of a
 * request is kept here, so a dialog opened later picks up the operation where it stands.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  ACTIVATION_STEPS,
  isActivationActive,
  type ActivationErrorCode,
  type ActivationOperation,
} from '#shared/agents/activation/activation-snapshot.ts';
import type { AgentSetupOffer } from '#shared/agents/activation/agent-setup-offer.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { AgentBrandImage } from '#ui/kit/agent-brands/agent-brand-image.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import type { AgentSetup } from './agent-setup.ts';

interface AgentSetupDialogProps {
  readonly setup: AgentSetup;
  readonly setupId: LocalAgentInstallationId;
  readonly onClose: () => void;
}

/** Installs an agent, or leads through its maker's guide. The work goes on when the dialog is closed. */
export function AgentSetupDialog({ setup, setupId, onClose }: AgentSetupDialogProps): ReactNode {
  const { offers, operations } = useStoreState(setup);
  // Nothing is rendered as long as the offers do not hold this setupId, for instance before they
  // have been loaded.
  const offer = offers.find((each) => each.setupId === setupId);
  const operation = operations.find((each) => each.setupId === setupId) ?? null;
  return offer && <OfferDialog {...{ offer, operation, setup, onClose }} />;
}

interface OfferDialogProps {
  readonly offer: AgentSetupOffer;
  /** Null until somebody has begun. */
  readonly operation: ActivationOperation | null;
  readonly setup: AgentSetup;
  readonly onClose: () => void;
}

function OfferDialog({ offer, operation, setup, onClose }: OfferDialogProps): ReactNode {
  const { t } = useLocalization();
  // Set when a request rejects. An operation that was accepted and then failed is told by its
  // status instead.
  const [isRefused, setIsRefused] = useState(false);
  const { setupId, displayName, version } = offer;
  const agent = bidiIsolate(displayName);
  const title = t('settings.agentSetup.activate', { agent });
  const status = operation?.status ?? 'none';
  // The null test is part of this constant so that TypeScript knows the operation to be present
  // where Steps is rendered.
  const isActive = operation !== null && isActivationActive(operation.status);

  // Calls all works at once, without waiting for the first to finish; a rejection of any of them
  // shows the error, and the next attempt clears it.
  function attempt(...works: readonly (() => Promise<void>)[]): void {
    setIsRefused(false);
    Promise.all(works.map((work) => work())).catch(() => setIsRefused(true));
  }
  const start = () => setup.start(setupId);
  const openGuide = () => setup.openGuide(setupId);
  const act = (action: 'cancel' | 'check' | 'dismiss') => {
    if (operation) attempt(() => setup.act(operation, action));
  };

  function renderActions(): ReactNode {
    const guide = (
      <Button tone="quiet" onClick={() => attempt(openGuide)}>
        {t('settings.activation.guide')}
      </Button>
    );
    const stop = (
      <Button tone="quiet" disabled={status === 'cancelling'} onClick={() => act('cancel')}>
        {t('settings.activation.stop')}
      </Button>
    );
    const forget = (
      <Button tone="quiet" onClick={() => act('dismiss')}>
        {t('settings.activation.dismiss')}
      </Button>
    );
    const close = <Button onClick={onClose}>{t('common.action.close')}</Button>;
    // Comes before the test of isActive, so that this status gets its check button whether or not
    // it counts as active.
    if (status === 'setup-required') {
      return (
        <>
          {stop}
          {guide}
          <Button tone="primary" onClick={() => act('check')}>
            {t('settings.activation.check')}
          </Button>
        </>
      );
    }
    if (isActive || status === 'ready') {
      return (
        <>
          {isActive ? stop : guide}
          {close}
        </>
      );
    }
    // Left are the case without an operation, a failed one and whatever else is not active.
    // Without a version the main button both starts the operation and opens the guide, and close
    // takes the place of the quiet guide button. With a version it only starts, which after a
    // failure is also the way to try again.
    return (
      <>
        {operation && forget}
        {version === null ? close : guide}
        <Button
          tone="primary"
          onClick={() => (version === null ? attempt(start, openGuide) : attempt(start))}
        >
          {t(version === null ? 'settings.activation.guide' : 'settings.activation.install')}
        </Button>
      </>
    );
  }

  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface ariaLabel={title} width={440}>
        <DesktopDialogHeader
          title={title}
          leadingIcon={<AgentBrandImage brandId={setupId} width={16} height={16} />}
          onClose={onClose}
        />
        <div className="desktop-dialog-body desktop-dialog-fields">
          <Explanation offer={offer} operation={operation} />
          {isActive && version !== null && <Steps operation={operation} />}
          {isRefused && (
            <p className="desktop-dialog-error" role="alert">
              {t('settings.activation.requestFailed')}
            </p>
          )}
        </div>
        <footer className="desktop-dialog-footer">{renderActions()}</footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

function Explanation({ offer, operation }: Pick<OfferDialogProps, 'offer' | 'operation'>): ReactNode {
  const { t } = useLocalization();
  const { displayName, publisher, version } = offer;
  const values = { agent: bidiIsolate(displayName), publisher: bidiIsolate(publisher) };
  switch (operation?.status) {
    case 'ready':
      return <p role="status">{t('settings.activation.readyDetail', values)}</p>;
    case 'setup-required':
      return <p role="status">{t('settings.activation.guideDetail', values)}</p>;
    // These share one text: downloaded is a fraction, so 0.424 is shown as 42 percent, and while
    // it is undefined the status itself is named.
    case 'preparing':
    case 'installing':
    case 'verifying':
    case 'cancelling':
      return (
        <p role="status">
          {operation.downloaded === undefined
            ? t(`settings.activation.status.${operation.status}`)
            : t('settings.activation.downloading', { percent: Math.round(operation.downloaded * 100) })}
        </p>
      );
    case 'failed':
      return (
        <p className="desktop-dialog-error" role="alert">
          {t(`settings.activation.error.${reasonOf(operation.errorCode)}`, values)}
        </p>
      );
    // Also reached without an operation, when the offer alone decides: a null version gives the
    // guided text, any other is named in the automatic one.
    default:
      return version === null ? (
        <p>{t('settings.activation.guidedDetail', values)}</p>
      ) : (
        <p>{t('settings.activation.automaticDetail', { ...values, version: bidiIsolate(version) })}</p>
      );
  }
}

/** What people can do about it differs for these alone. */
function reasonOf(code: ActivationErrorCode | null) {
  // The result becomes the last part of a message id, so each one needs its message under
  // settings.activation.error. A null code ends as installation, like those not listed.
  switch (code) {
    case 'download':
    case 'integrity':
    case 'storage':
      return code;
    case 'installation-busy':
      return 'busy';
    case 'installation-check':
      return 'check';
    default:
      return 'installation';
  }
}

function Steps({ operation: { stepsDone } }: { readonly operation: ActivationOperation }): ReactNode {
  const { t } = useLocalization();
  // With stepsDone at 1, the step at index 0 is done and the one at index 1 is current; once
  // stepsDone reaches the length, none is current. The undefined leaves data-done out, whereas
  // React would write false as text and the attribute would still be there.
  return (
    <ol className="agent-setup-steps">
      {ACTIVATION_STEPS.map((step, index) => (
        <li
          key={step}
          data-done={index < stepsDone || undefined}
          aria-current={index === stepsDone ? 'step' : undefined}
        >
          {t(`settings.activation.step.${step}`)}
        </li>
      ))}
    </ol>
  );
}
