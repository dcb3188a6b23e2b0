/*
 * Decodes a picture, redraws it on a canvas within MAX_EDGE on both sides and returns the newly
 * encoded bytes with their type. A picture that cannot be read and one that is still too heavy
 * fail with the same code.
 */
import { codedError } from '#shared/coded-error.ts';
import { MAX_SCREENSHOT_BYTES, type FeedbackScreenshot } from '#shared/feedback/feedback-submission.ts';

const MAX_EDGE = 1920;

/** A picture small enough to be sent. */
export async function downscaleFeedbackScreenshot(image: Blob): Promise<FeedbackScreenshot> {
  const bitmap = await createImageBitmap(image).catch((cause: unknown) => {
    throw tooLarge('The picture could not be read.', cause);
  });
  try {
    // The 1 keeps small pictures from growing. For 2400 by 1200 this is min(1, 0.8, 1.6) = 0.8,
    // which gives 1920 by 960.
    const scale = Math.min(1, MAX_EDGE / bitmap.width, MAX_EDGE / bitmap.height);
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(bitmap.width * scale));
    // A very flat picture could round to nothing: 10000 by 2 has a scale of 0.192 and a height of
    // 0.384. A canvas without height yields no blob.
    canvas.height = Math.max(1, Math.round(bitmap.height * scale));
    canvas.getContext('2d')?.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/webp', 0.8));
    if (!blob || blob.size > MAX_SCREENSHOT_BYTES) throw tooLarge('The picture is too large.');
    // The type is read from the blob because a browser that cannot encode WebP falls back to PNG.
    return { bytes: new Uint8Array(await blob.arrayBuffer()), mimeType: blob.type };
  } finally {
    bitmap.close();
  }
}

/** Whatever was wrong with the picture, a smaller or simpler one will do. */
function tooLarge(message: string, cause?: unknown): Error {
  return codedError('too-large', message, cause);
}
