// The one script in a page that is edited as it looks. It tells where things are, and shows what has been written;
// it never decides anything. `SESSION` stands before it.
addEventListener('message', function connect({ data, ports: [port] }) {
  // Other messages are passed over until one brings the right type, this page's session and a
  // port. The listener then goes, so the page is connected once.
  if (data?.type !== 'marrovek-html-connect' || data.session !== SESSION || !port) return;
  removeEventListener('message', connect);

  const MARK = 'data-marrovek-html-target';
  const STYLES = [
    'fontFamily',
    'fontSize',
    'fontWeight',
    'lineHeight',
    'color',
    'backgroundColor',
    'textAlign',
  ].concat(
    ['letterSpacing', 'fontStyle', 'textTransform', 'textDecoration', 'padding', 'borderRadius'],
    ['width', 'height', 'margin', 'direction'],
  );
  // Gathered once, when the port arrives: the ids in later messages are looked up here and not in
  // the page.
  const targets = new Map(
    [...document.querySelectorAll(`[${MARK}]`)].map((each) => [each.getAttribute(MARK), each]),
  );
  const send = (type, fields) => port.postMessage({ type, ...fields });
  let isEnabled = true;
  let selected = null;
  /** When somebody asked to edit it: the input over its text takes a moment. */
  let askedAt = Number.NEGATIVE_INFINITY;
  let typed = null;
  let frame = 0;

  /** What of the element can be seen: boxes around it may cut it off, and so does the window. */
  function clipOf(element, box) {
    // Begins with the whole window and shrinks to the common part with each box around the element
    // that doesn't let its content overflow.
    let { left, top, right, bottom } = { left: 0, top: 0, right: innerWidth, bottom: innerHeight };
    for (
      let around = element.parentElement;
      around && around !== document.body;
      around = around.parentElement
    ) {
      if (getComputedStyle(around).overflow === 'visible') continue;
      const edge = around.getBoundingClientRect();
      [left, top] = [Math.max(left, edge.left), Math.max(top, edge.top)];
      [right, bottom] = [Math.min(right, edge.right), Math.min(bottom, edge.bottom)];
    }
    // The result is how much is cut from each side, between nothing and the full size. A box 100
    // high that begins 20 above the window gets a top of 20; one that lies 300 above it gets 100,
    // not 300.
    const cut = (length, most) => Math.min(Math.max(length, 0), most);
    return {
      top: cut(top - box.top, box.height),
      right: cut(box.right - right, box.width),
      bottom: cut(box.bottom - bottom, box.height),
      left: cut(left - box.left, box.width),
    };
  }

  /** Not where it is only moved, or grows a little below the pointer: that ends when an input lies over it. */
  function isTransformed(element) {
    const isAbout = (value, goal) => Math.abs(value - goal) < 0.15;
    for (let each = element; each; each = each.parentElement) {
      const { transform, rotate, scale, zoom } = getComputedStyle(each);
      // A computed scale may be one number for both directions, so `y` falls back to `x`. It is
      // multiplied with the matrix: 1.1 stays within the tolerance of 0.15, while 1.2 counts as
      // transformed. Shifts are not looked at.
      const [x, y = x] = scale === 'none' ? [1] : scale.split(' ').map(Number);
      const { a, b, c, d, is2D } = new DOMMatrix(transform);
      const isUpright = is2D && isAbout(a * x, 1) && isAbout(d * y, 1) && isAbout(b, 0) && isAbout(c, 0);
      if (!isUpright || rotate !== 'none' || zoom !== '1') return true;
    }
    return false;
  }

  /** From the edges of the element to its text, wherever that stands in it. */
  function paddingOf(element, box, style) {
    const text = document.createRange();
    text.selectNodeContents(element);
    const [line] = text.getClientRects();
    // Without any text there is no line to measure, and the padding from the style has to do.
    if (!line) return style.padding;
    const { left, right } = text.getBoundingClientRect();
    // A line height of 24 around a line box of 18 leaves 6, half of which lies above the text and
    // is taken off the top padding. 'normal' is not a number and leaves 0.
    const leading = (Number.parseFloat(style.lineHeight) || line.height) - line.height;
    const readEdge = (side) =>
      Number.parseFloat(style[`padding${side}`]) + Number.parseFloat(style[`border${side}Width`]);
    const [start, end] = style.direction === 'rtl' ? ['right', 'left'] : ['left', 'right'];
    // 'start' and 'end' become a side by the direction of the text: 'start' is right in rtl. Other
    // values, such as 'center', stay as they are.
    const side = { start, end }[style.textAlign] ?? style.textAlign;
    // In the order of CSS: top, right, bottom, left. The side the text is aligned to is measured;
    // the other, or both when centred, is padding plus border from the style.
    const paddings = [
      line.top - box.top - leading / 2,
      side === 'right' ? box.right - right : readEdge('Right'),
      0,
      side === 'left' ? left - box.left : readEdge('Left'),
    ];
    return paddings.map((padding) => `${Math.max(0, padding)}px`).join(' ');
  }

  function tell(reason, edit = false, at = null) {
    // A measurement may run a frame after it was asked for, when the element has been deselected
    // or has left the page.
    if (!isEnabled || !selected?.isConnected) return;
    const box = selected.getBoundingClientRect();
    const style = getComputedStyle(selected);
    const styles = Object.fromEntries(STYLES.map((name) => [name, style[name].slice(0, 256)]));
    const { x, y, width, height } = box;
    send('selection', {
      id: selected.getAttribute(MARK),
      reason,
      edit,
      rect: { x, y, width, height },
      ...(at && { anchor: { x: at.clientX, y: at.clientY, width: 0, height: 0 } }),
      clip: clipOf(selected, box),
      styles: { ...styles, padding: paddingOf(selected, box, style), transformed: isTransformed(selected) },
    });
  }
  // Scrolling, resizing and late pictures can all call this within one frame; the earlier request
  // is cancelled, so one message goes out.
  const measure = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => tell('measure'));
  };
  const sizes = new ResizeObserver(measure);

  // Null deselects without a message. Otherwise the size is watched from here on, and a change of
  // it sends a new measurement.
  function select(element, reason, edit, at) {
    if (selected && selected !== element) sizes.unobserve(selected);
    selected = element;
    if (!element) return;
    sizes.observe(element);
    tell(reason, edit, at);
  }
  function askToEdit(element, event) {
    // Event times share one clock, so `isForInput` can subtract them: after a click at 5000 a key
    // at 6200 is passed on to the input, one at 7100 is not.
    askedAt = event.timeStamp;
    select(element, 'select', true, event.type === 'click' ? event : null);
  }
  /** Quick hands type before the input has the focus. */
  const isForInput = ({ key, timeStamp, ctrlKey, metaKey, altKey }) =>
    timeStamp - askedAt < 2_000 &&
    /^(?:.|Enter|Backspace|Delete|Home|End|Arrow\w+)$/u.test(key) &&
    !(ctrlKey || metaKey || altKey) &&
    selected?.querySelector(':not(br)') === null;
  // The nearest marked element around the event, or null; the target of an event may also be the
  // document, which has no `closest`.
  const targetAt = ({ target }) => (target instanceof Element ? target.closest(`[${MARK}]`) : null);

  addEventListener(
    'click',
    (event) => {
      event.preventDefault(); // links, buttons and check boxes do nothing here
      const target = targetAt(event);
      if (target) askToEdit(target, event);
      else if (isEnabled) send('clear');
    },
    true,
  );
  // A click needs the page on which it began.
  addEventListener('pointerdown', ({ button }) => send('press', { isHeld: button === 0 }), true);
  for (const end of ['pointerup', 'pointercancel'])
    addEventListener(end, () => send('press', { isHeld: false }), true);
  addEventListener('submit', (event) => event.preventDefault(), true);
  addEventListener('focusin', (event) => {
    const target = targetAt(event);
    // Focus selects without asking to edit, and an element that is selected already is not
    // announced again.
    if (target && target !== selected) select(target, 'focus', false);
  });
  addEventListener('keydown', (event) => {
    const key = event.key.toLowerCase();
    // The key is in lower case, so Ctrl+Shift+Z arrives as 'z' and becomes redo by its shift key.
    // The order of the branches counts: an Enter soon after a click is typed text, a later one
    // asks to edit.
    const isHistory = (event.ctrlKey || event.metaKey) && (key === 'z' || (key === 'y' && event.ctrlKey));
    if (isHistory) send('history', { direction: key === 'y' || event.shiftKey ? 'redo' : 'undo' });
    else if (key === 'escape') send('clear');
    else if (isForInput(event)) send('key', { key: event.key });
    else if (key === 'enter' && selected) askToEdit(selected, event);
    else return;
    event.preventDefault();
  });
  addEventListener('pointermove', ({ clientX: x, clientY: y }) => send('pointer', { x, y }));
  document.addEventListener(
    'scroll',
    () => {
      // Scroll events of inner boxes don't bubble, so they are captured; what is sent is the place
      // of the page itself.
      send('viewport', { x: scrollX, y: scrollY });
      measure();
    },
    { capture: true, passive: true },
  );
  addEventListener('resize', measure);
  addEventListener('transitionend', measure);
  const pictures = new ResizeObserver(measure); // one that comes late moves what stands below it
  for (const picture of document.images) pictures.observe(picture);
  document.fonts.addEventListener('loadingdone', measure);

  function patch({ id, kind, name, value, lineBreaks }) {
    const element = targets.get(id);
    if (!element) return;
    if (kind === 'attribute') {
      // Null takes the attribute away, while an empty string keeps it, empty.
      if (value === null || value === undefined) element.removeAttribute(name);
      else element.setAttribute(name, value);
    } else {
      // 'a\nb' becomes the text a, a `br` and the text b. Strings are inserted as text nodes, so a
      // tag in the value is shown and not parsed.
      const lines = lineBreaks ? value.split('\n') : [value];
      element.replaceChildren(
        ...lines.flatMap((line, index) => (index ? [document.createElement('br'), line] : [line])),
      );
    }
  }

  /** The text lies in the input above. */
  const hideTyped = () => typed?.style.setProperty('-webkit-text-fill-color', 'transparent', 'important');

  const answers = {
    'restore-scroll': ({ x, y }) => scrollTo({ left: x, top: y, behavior: 'instant' }),
    reveal: ({ id }) => targets.get(id)?.scrollIntoView({ block: 'nearest', behavior: 'instant' }),
    enabled: ({ value }) => void (isEnabled = value),
    // Another base means that what lies beside the page has changed.
    base({ value }) {
      const base =
        document.querySelector('base') ?? document.head.appendChild(document.createElement('base'));
      // The same base again would only load everything anew.
      if (base.getAttribute('href') === value) return;
      if (value) base.href = value;
      else base.remove();
      // The copy is placed beside the old link, which goes when the copy has loaded or failed, so
      // the page doesn't stand without its styles in between.
      for (const link of document.querySelectorAll('link[href]')) {
        const next = link.cloneNode();
        for (const end of ['load', 'error']) next.addEventListener(end, () => link.remove(), { once: true });
        link.after(next);
      }
      for (const each of document.querySelectorAll('img[src], video[src], audio[src]'))
        each.src = each.getAttribute('src');
    },
    typing({ id }) {
      // The element typed in before has to show its text again before another one takes its place;
      // an unknown id leaves none.
      typed?.style.removeProperty('-webkit-text-fill-color');
      typed = targets.get(id) ?? null;
      hideTyped();
    },
    edit: ({ id }) => select(targets.get(id) ?? null, 'select', true),
    clear: () => select(null),
    scroll: ({ x, y }) => scrollBy({ left: x, top: y, behavior: 'instant' }),
    patch({ patches }) {
      patches.forEach(patch);
      hideTyped(); // which another style has ended
      measure();
    },
    active: ({ id }) => select(targets.get(id) ?? null, 'measure', false),
    'check-style': ({ request, property, value }) =>
      send('style-check', { request, supported: CSS.supports(property, value) }),
  };
  // Types without an answer are passed over. With `addEventListener` a port delivers nothing until
  // `start`, so the answers are in place first, and 'ready' tells the other side which ids exist.
  port.addEventListener('message', ({ data: message }) => answers[message.type]?.(message));
  port.start();
  send('ready', { ids: [...targets.keys()] });
});
// Pictures may still be on their way.
parent.postMessage({ type: 'marrovek-html-here', session: SESSION }, '*');
