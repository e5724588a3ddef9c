/** Serves the private file scheme to the page, by answering its requests before they reach any network. */
import type { Session } from './devtools'
import { FILE_SCHEME } from '../shared/app/brand'
import { contentType } from './contentType'

/** A file that the page may see. */
export type SeenFile = { readonly name: string; readonly read: () => Promise<Buffer> }

/** Gives what is behind an address of the private scheme, or nothing when the page may not see it. */
export type FileFor = (address: string) => Promise<SeenFile | undefined>

export const serveFileScheme = async (session: Session, fileFor: FileFor): Promise<void> => {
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
  fileFor: FileFor,
): Promise<{ status: number; type: string; body: Buffer }> => {
  const file = await fileFor(address)
  const body = await file?.read().catch(() => undefined)
  if (!file || !body) return { status: 404, type: 'text/plain', body: Buffer.from('Not found') }
  return { status: 200, type: contentType(file.name), body }
}
