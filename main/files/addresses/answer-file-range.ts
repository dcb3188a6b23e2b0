import type { FileRange } from '#local-api/files/open-file-range.ts';

/** The answer to a page that has asked for a file, or for a part of one. */
export function answerFileRange(content: FileRange, headers: Readonly<Record<string, string>>): Response {
  if ('unsatisfiable' in content) {
    return new Response(null, {
      status: 416,
      headers: { ...headers, 'content-range': `bytes */${content.size}` },
    });
  }
  const { start, end, size, partial, stream } = content;
  return new Response(stream, {
    status: partial ? 206 : 200,
    headers: {
      ...headers,
      'content-length': String(end - start + 1),
      ...(partial && { 'content-range': `bytes ${start}-${end}/${size}` }),
    },
  });
}
