/*
 * Checks in a real browser that SandboxedAppFrame reports a flood of messages.
 */
import { expect, test, vi } from 'vitest';
import { render } from '../../fixtures/render.tsx';
import { SandboxedAppFrame } from './sandboxed-app-frame.tsx';

test('an app that floods the window with messages is reported, also from a frame within it', async () => {
  const onFlood = vi.fn();
  // The sender sits two frames deep, hence parent.parent. Its 5000 messages are well above the
  // 2000 that the frame tolerates within two seconds.
  const script = `for (let count = 0; count < 5000; count += 1) parent.parent.postMessage(count, '*')`;
  const page = `<iframe srcdoc="<script>${script}</script>"></iframe>`;
  const url = `data:text/html,${encodeURIComponent(page)}`;
  render(<SandboxedAppFrame url={url} title="App" busy={false} onLoad={() => {}} onFlood={onFlood} />);
  await vi.waitFor(() => expect(onFlood).toHaveBeenCalled());
});
