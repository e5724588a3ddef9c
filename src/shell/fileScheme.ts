/** Serves the private file scheme to the page, by answering its requests before they reach any network. */
import { readFile } from 'node:fs/promises'
import type { Session } from './devtools'
import { FILE_SCHEME } from '../shared/app/brand'
import { contentType } from './contentType'

/** `fileFor` gives the local file behind an address, or nothing when the page may not see one. */
export const serveFileScheme = async (
  session: Session,
  fileFor: (address: string) => string | undefined,
): Promise<void> => {
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    void answer(request.url, fileFor)
      .then(({ status, type, body }) =>
        session.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: status,
          responseHeaders: [{ name: 'Content-Type', value: type }],
          body: body.toString('base64'),
        }),
      )
      .catch(() => undefined) // The page left before its answer came.
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: `${FILE_SCHEME}://*` }] })
}

const answer = async (
  address: string,
  fileFor: (address: string) => string | undefined,
): Promise<{ status: number; type: string; body: Buffer }> => {
  const file = fileFor(address)
  const body = file === undefined ? undefined : await readFile(file).catch(() => undefined)
  if (!file || !body) return { status: 404, type: 'text/plain', body: Buffer.from('Not found') }
  return { status: 200, type: contentType(file), body }
}
