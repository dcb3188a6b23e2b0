/*
 * Draws the approval card in a browser and checks what a user can see and reach before allowing
 * something. The tests measure real layout, computed styles and focus, which is why the style
 * sheets are imported along with the component. They share one bare request and spread their own
 * fields over it.
 */
import { expect, test } from 'vitest';
import { page, userEvent, type Locator } from 'vitest/browser';
import type { AgentApproval } from '#shared/agents/contract/display.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import '../conversation/conversation-pane.css';
import { ApprovalCard } from './approval-card.tsx';

/**
 * With command null and an empty title the card has nothing to say of its own, so whatever a test
 * finds there comes from the fields it has set.
 */
const APPROVAL: AgentApproval = {
  requestId: 'r',
  turnId: 't',
  itemId: null,
  kind: 'command',
  title: '',
  command: null,
  cwd: null,
  commandActions: [],
  networkApprovalContext: null,
  grantRoot: null,
  reason: null,
  availableDecisions: ['accept', 'decline'],
  isAnswered: false,
};

const HEIGHT = 400;

test.each([
  ['behind many blanks', `ls${' '.repeat(3_000)}; rm -rf ~`],
  ['behind many letters that show nothing', `ls ${'\u3164'.repeat(3_000)}; rm -rf ~`],
  ['below many empty lines', `ls${'\n \n'.repeat(200)}rm -rf ~`],
])('what a command does %s is in sight, and so are the buttons', async (_, command) => {
  const draw = (approval: AgentApproval) => (
    <div className="agent-conversation" style={{ width: 280, height: HEIGHT }}>
      <div className="agent-dock">
        <ApprovalCard
          approval={approval}
          display={{ parts: [], approvals: [approval] }}
          agentName="Aster"
          onDecide={() => {}}
        />
      </div>
    </div>
  );
  // Gives back a function, so that expect.poll measures anew at each try and not once before the
  // layout has settled.
  const endOf = (element: Locator) => () => element.element().getBoundingClientRect().bottom;
  const redraw = render(draw({ ...APPROVAL, command }));
  await expect.poll(endOf(page.getByText(/rm -rf ~/))).toBeLessThan(HEIGHT);

  // Five hundred lines are far higher than the 400 pixels of the pane, so the button stays in
  // sight only if the command scrolls inside the card.
  redraw(draw({ ...APPROVAL, command: 'echo word\n'.repeat(500) }));
  await expect.poll(endOf(page.getByRole('button', { name: 'Allow once' }))).toBeLessThan(HEIGHT);
});

test('who allows a long command sees, without the pointer, that there is more of it', () => {
  document.documentElement.dataset['mvScrollbarMode'] = 'product';
  render(
    <div style={{ containerType: 'size', width: 420, height: HEIGHT }}>
      <ApprovalCard
        approval={{ ...APPROVAL, command: `${'echo step && '.repeat(500)}rm -rf ~/photos` }}
        display={{ parts: [], approvals: [] }}
        agentName="Aster"
        onDecide={() => {}}
      />
    </div>,
  );
  const body = page
    .getByText(/echo step/)
    .element()
    .closest('[data-mv-scrollbar]')!;
  // Without an overflow there would be nothing to scroll, and the check of the thumb below would
  // prove nothing.
  expect(body.scrollHeight).toBeGreaterThan(body.clientHeight);
  expect(getComputedStyle(body).getPropertyValue('--mv-scrollbar-shown-thumb')).not.toBe('transparent');
});

test('what would become of a file is in sight before it is allowed', () => {
  const approval: AgentApproval = { ...APPROVAL, kind: 'file-change', itemId: 'edit' };
  // The added text has a character that turns the direction of writing and a Windows line end. The
  // first must be shown as its written code, the second as a plain line end.
  const change = {
    path: 'plan.md',
    blocks: [{ removed: 'Sow the beans.', added: 'Sow the \u202Epeas.\r\n' }],
    text: '',
  };
  const part = { kind: 'file-change', id: 'a', itemId: 'edit', output: '', changes: [change] } as never;
  render(
    <ApprovalCard
      approval={approval}
      display={{ parts: [part], approvals: [approval] }}
      agentName="Aster"
      onDecide={() => {}}
    />,
  );
  const card = page.getByRole('region').element();
  for (const shown of ['plan.md', '- Sow the beans.', '+ Sow the \\u202Epeas.\n']) {
    expect(card.textContent).toContain(shown);
  }
});

test('who comes back from the composer with the keyboard meets the refusal first', async () => {
  render(
    <>
      <ApprovalCard
        approval={{ ...APPROVAL, command: 'rm -rf build' }}
        display={{ parts: [], approvals: [] }}
        agentName="Aster"
        onDecide={() => {}}
      />
      <textarea aria-label="Composer" />
    </>,
  );
  const refusal = page.getByRole('button', { name: 'Deny' });
  await expect.element(refusal).toHaveFocus(); // nobody else had the keys
  await userEvent.click(page.getByLabelText('Composer'));
  // Going backwards from the field behind the card leads to the card's last stop, so this holds
  // only while Deny comes after the other button in tab order.
  await userEvent.tab({ shift: true });
  await expect.element(refusal).toHaveFocus();
});
