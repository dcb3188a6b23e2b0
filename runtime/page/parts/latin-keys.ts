/** Past all Latin letters, also those with accents. */
const OTHER_LETTER = /^[^\0-\u024F]$/;

/**
 * Who writes in Cyrillic or Greek has the Latin letters on the same keys, and means those with Ctrl: the key that types "ы"
 * saves. All that runs in this world sees the Latin letter then.
 */
export function nameCommandsInLatin(): void {
  addEventListener(
    'keydown',
    (event) => {
      const { key, keyCode, ctrlKey, metaKey, shiftKey } = event;
      const letter = String.fromCharCode(keyCode); // of the key itself, whatever it types
      if (!(ctrlKey || metaKey) || !OTHER_LETTER.test(key) || !/^[A-Z]$/.test(letter)) return;
      Object.defineProperty(event, 'key', { value: shiftKey ? letter : letter.toLowerCase() });
    },
    true,
  );
}
