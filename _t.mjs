/*
 * Prints what readSafeStyle returns, as JSON, for a fixed list of style strings, from plain
 * declarations to escapes, unclosed comments and thousands of brackets; nothing is asserted, so
 * the output is read by eye.
 */
import { readSafeStyle as r } from './ui/viewers/markdown/safety/style-policy.ts';
for (const s of [
  'color:red;position:fixed',
  'border:1px solid rgb(0, 0, 0)',
  'background:\\75 rl(//x)',
  'color:var(--a, red)',
  'color:var(--a)',
  'width:1025px;margin:-4px;margin:4PX 8px;height:1e9px',
  'padding:calc(1px)',
  'width:100%;line-height:1.5',
  '('.repeat(2000),
  'a:' + '('.repeat(2000),
  'color:rgb(0 0 0 / 50%);;x',
  '/*',
  'color:red',
  'font-weight:bold!important',
  'color',
  '}color:red',
  'a{color:red}',
  'color:red<!--',
])
  console.log(s.slice(0, 50), JSON.stringify(r(s, true)).slice(0, 200));
