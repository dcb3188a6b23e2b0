/** The parser alone: without the data of all properties, which are several times as large. */
declare module 'css-tree/parser' {
  export { parse as default } from 'css-tree';
}
