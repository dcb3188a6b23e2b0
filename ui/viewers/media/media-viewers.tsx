/*
 * Declares the four viewers for pictures, PDFs, sound and films, each as an id, a test and a
 * render function. A test passes if the document has the fitting type or if its format names this
 * viewer as its default. The id is repeated as text in the test, so the two must be changed
 * together. Rendering hands the whole context on to the component.
 */
import { definePresetViewer } from '../preset-viewer.ts';
import { AudioResourceViewer } from './audio-viewer.tsx';
import { ImageResourceViewer } from './image-viewer.tsx';
import { PdfViewer } from './pdf-viewer.tsx';
import { VideoResourceViewer } from './video-viewer.tsx';

export const imageViewerContribution = definePresetViewer({
  id: 'image-preview',
  match: ({ document, format }) => document.type === 'image' || format.defaultViewer === 'image-preview',
  render: (context) => <ImageResourceViewer {...context} />,
});

export const pdfViewerContribution = definePresetViewer({
  id: 'pdf-preview',
  match: ({ document, format }) => document.type === 'pdf' || format.defaultViewer === 'pdf-preview',
  render: (context) => <PdfViewer {...context} />,
});

export const audioViewerContribution = definePresetViewer({
  id: 'audio-preview',
  match: ({ document, format }) => document.type === 'audio' || format.defaultViewer === 'audio-preview',
  render: (context) => <AudioResourceViewer {...context} />,
});

export const videoViewerContribution = definePresetViewer({
  id: 'video-preview',
  match: ({ document, format }) => document.type === 'video' || format.defaultViewer === 'video-preview',
  render: (context) => <VideoResourceViewer {...context} />,
});
