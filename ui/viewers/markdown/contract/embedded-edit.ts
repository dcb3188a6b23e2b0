import { Annotation } from '@codemirror/state';

/** Marks what somebody does inside a block, such as a table or a code field: the caret of the text stays outside. */
export const embeddedEdit = Annotation.define<true>();
