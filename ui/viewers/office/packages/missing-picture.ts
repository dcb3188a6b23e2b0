/** Stands for what lies elsewhere, or in a format that can't be drawn here. It fills any frame. */
export const MISSING_PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-48 -48 96 96" fill="none" stroke="#8a8a8a" stroke-width="2">
<rect x="-4800" y="-4800" width="9600" height="9600" fill="#ededed" stroke="none"/>
<rect x="-16" y="-12" width="32" height="24" rx="3"/><circle cx="-7" cy="-4" r="2.5"/><path d="m-12 12 14-13 14 12"/></svg>`;
