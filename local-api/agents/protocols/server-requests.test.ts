import { expect, test } from 'vitest';
import { eventsOfTurn } from '../agent-events/agent-event.ts';
import { cleanEvent } from '../agent-events/clean-event.ts';
import { fillForm, readServerRequest, tellServerRequest } from './server-requests.ts';

function ask(request: object, schema: unknown = null) {
  const asked = readServerRequest('shop', { message: 'Well?', ...request }, schema)!;
  return cleanEvent(tellServerRequest('r', asked, eventsOfTurn('t')));
}

const PROPERTIES = {
  colour: { type: 'string', title: 'Colour', enum: ['r', 'b'], enumNames: ['Red', 'Blue'], default: 'b' },
  account: {
    type: 'string',
    oneOf: [
      { const: '1', title: 'Private' },
      { const: '2', title: 'Private' },
    ],
  },
  sizes: { type: 'array', items: { type: 'string', enum: ['S', 'M', 'L'] } },
  count: { type: 'integer', minimum: 1, maximum: 9, default: 2 },
  gift: { type: 'boolean', title: 'As a gift' },
  express: { type: 'boolean', default: true },
  address: { type: 'string', format: 'email', description: 'For the bill' },
  when: { type: 'string', format: 'date-time' },
  note: { type: 'string' },
};

test('a form of a tool server is asked field by field, and filled in with what it means by the answers', () => {
  const schema = { type: 'object', properties: PROPERTIES, required: ['colour', 'count'] };
  const { payload } = ask({}, schema);
  expect(payload).toMatchObject({
    reason: 'shop: Well?',
    questions: [
      { header: 'Colour', options: [{ label: 'Red' }, { label: 'Blue' }], given: ['Blue'] },
      { header: 'account', options: [{ label: 'Private (1)' }, { label: 'Private (2)' }], optional: true },
      { multiple: true, given: [] },
      { input: { type: 'number', min: 1, max: 9 }, given: ['2'] },
      { options: [{ label: 'As a gift' }], given: [] },
      { options: [{ label: 'express' }], given: ['express'] },
      { question: 'For the bill', input: { type: 'email' } },
      { input: { type: 'datetime-local' } },
      { custom: true },
    ],
  });
  const { form } = readServerRequest('shop', {}, schema)!;
  const rows = [
    ['Red'],
    ['Private (2)'],
    ['S', 'L'],
    ['3'],
    [],
    ['express'],
    ['a@b.c'],
    ['2026-02-03T04:05'],
    [],
  ];
  expect(fillForm(form, rows)).toEqual({
    colour: 'r',
    account: '2',
    sizes: ['S', 'L'],
    count: 3,
    gift: false,
    express: true,
    address: 'a@b.c',
    when: new Date(2026, 1, 3, 4, 5).toISOString(),
  });
});

test('a tool server may lead to a page in the browser, whole as it is, and to nothing else', () => {
  const url = 'https://shop.example/sign-in?token=abcdefgh12345678';
  expect(ask({ mode: 'url', url }).payload).toMatchObject({
    kind: 'link',
    command: url,
    reason: 'shop: Well?',
  });
  for (const other of ['file:///etc/passwd', 'https://user:word@shop.example/', 'shop']) {
    expect(readServerRequest('shop', { mode: 'url', url: other }, null)).toBeNull();
  }
  expect(ask({}, { type: 'object', properties: {} }).payload).toMatchObject({ kind: 'tool' });
});
