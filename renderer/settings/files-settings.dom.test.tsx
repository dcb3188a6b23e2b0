import { expect, test } from 'vitest';
import { render } from '#ui/fixtures/render.tsx';
import { filesVisibilitySettings } from '../preferences/preferences.ts';
import { FilesSettingsSection } from './files-settings.tsx';

test('whoever closes the window while they write patterns finds them again', () => {
  render(<FilesSettingsSection />);
  const field = document.querySelector('textarea')!;
  // React takes no notice of a value that is set on the field itself.
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(field, 'drafts\nold');
  field.dispatchEvent(new Event('input', { bubbles: true }));
  dispatchEvent(new Event('pagehide'));
  expect(filesVisibilitySettings.get().excludePatterns).toEqual(['drafts', 'old']);
});
