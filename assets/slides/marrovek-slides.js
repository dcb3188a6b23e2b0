/**
 * Turns a page of slides into a presentation that shows one slide at a time. Buttons, keys and
 * swipes all end in show, which changes the shared index and then redraws the classes, the
 * counter, the progress bar and the title from it. The last line calls it once, so the first slide
 * appears without any input.
 */
const slides = [...document.querySelectorAll('.mv-slide')];
const current = document.querySelector('[data-current]');
const total = document.querySelector('[data-total]');
const progress = document.querySelector('.mv-progress > *');
let shown = 0;

/** The slide after the last one is the first. */
function show(index) {
  // Adding the length keeps -1 from staying negative under %: with 5 slides, -1 gives 4 and 5
  // gives 0.
  shown = (index + slides.length) % slides.length;
  slides.forEach((slide, place) => {
    slide.classList.toggle('is-active', place === shown);
    slide.ariaHidden = String(place !== shown);
  });
  current.textContent = shown + 1;
  total.textContent = slides.length;
  progress.style.width = `${((shown + 1) / slides.length) * 100}%`;
  document.title = slides[shown].querySelector('h1, h2')?.textContent ?? document.title;
}

const next = () => show(shown + 1);
const previous = () => show(shown - 1);
const keys = {
  ArrowRight: next,
  PageDown: next,
  ' ': next,
  ArrowLeft: previous,
  PageUp: previous,
  Home: () => show(0),
  End: () => show(slides.length - 1),
};

document.querySelector('[data-action="next"]').addEventListener('click', next);
document.querySelector('[data-action="previous"]').addEventListener('click', previous);
document.addEventListener('keydown', (event) => {
  // Space on a button is left to that button's own click; otherwise it would go forward even on
  // the one for going back.
  const pressesButton = event.key === ' ' && event.target.closest('button');
  if (event.altKey || event.ctrlKey || event.metaKey || pressesButton || !keys[event.key]) return;
  event.preventDefault();
  keys[event.key]();
});

let start = 0;
document.addEventListener('pointerdown', (event) => (start = event.clientX), { passive: true });
document.addEventListener(
  'pointerup',
  (event) => {
    const moved = event.clientX - start;
    // Shorter movements, up to 60 pixels either way, count as a click and turn nothing.
    if (moved < -60) next();
    if (moved > 60) previous();
  },
  { passive: true },
);

show(0);
