/*
 * Renders the disclosure in a browser against a small fake bridge and clicks each answer twice.
 * The first save fails and must show an alert, the second succeeds and must take the note away.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { TelemetryState } from '#shared/telemetry/telemetry-contract.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { HomeTelemetryDisclosure } from './home-telemetry-disclosure.tsx';

test.each([
  ['Allow', 'basic'],
  ['Don’t allow', 'off'],
] as const)('usage data waits for an answer, and “%s” is one', async (answer, level) => {
  // One rejection is queued before the lasting success, so the order of the two clicks matters.
  const setTelemetryLevel = vi
    .fn<(change: Pick<TelemetryState, 'level'>) => Promise<TelemetryState>>()
    .mockRejectedValueOnce(new Error('The disk is full.'))
    .mockResolvedValue({ level, noticeRequired: false });
  const desktop = {
    // This starting state makes the notice due; without it the component would render nothing.
    getTelemetryState: async () => ({ level: 'basic', noticeRequired: true }),
    onTelemetryStateChanged: () => () => {},
    setTelemetryLevel,
  } as Partial<DesktopWith<'telemetry'>> as DesktopWith<'telemetry'>;
  render(<HomeTelemetryDisclosure desktop={desktop} ready />);
  const button = page.getByRole('button', { name: answer, exact: true });
  await button.click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  await button.click();
  await expect.element(page.getByRole('note')).not.toBeInTheDocument();
  // Checks that the button sent its own level on the retry too.
  expect(setTelemetryLevel).toHaveBeenLastCalledWith({ level });
});
