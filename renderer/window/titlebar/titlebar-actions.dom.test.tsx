import { expect, test } from 'vitest';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { render } from '#ui/fixtures/render.tsx';
import { buildTitlebarActionGroups } from './titlebar-actions.tsx';

type Options = Parameters<typeof buildTitlebarActionGroups>[0];

const tool = { onToggle: () => {}, sidebarOpen: false };
const status = { conflicts: 0, localChanges: 0, incoming: 0, outgoing: 0 };
const context: Options['context'] = {
  t: (id) => id,
  placement: 'titlebar',
  terminal: tool,
  changes: { ...tool, status },
};
const order = ['terminal', 'changes'];
const settings = { order, enabled: { terminal: true, changes: true } };

test.each<[string, Partial<Options>, string]>([
  ['in the order of the user', {}, 'update | terminal | changes'],
  [
    'with the terminal last in a toolbar',
    { context: { ...context, placement: 'toolbar' } },
    'update | changes | terminal',
  ],
  ['without hidden ones', { settings: { order, enabled: { changes: true } } }, 'update | changes'],
  ['without missing tools', { context: { ...context, changes: null } }, 'update | terminal'],
  ['of one group', { visibleGroups: ['header'] }, 'changes'],
])('the title bar shows its actions %s', (_, options, expected) => {
  const updateButton = <IconButton label="update" icon={null} />;
  render(<header>{buildTitlebarActionGroups({ context, settings, updateButton, ...options })}</header>);
  const shown = [...document.querySelectorAll('header > *')].map((element) =>
    element.matches('button') ? element.getAttribute('title')!.replace('shell.titlebar.', '') : '|',
  );
  expect(shown.join(' ')).toBe(expected);
});
