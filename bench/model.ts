/** A model service that always gives the same answer, or one that follows from the request. Claude Code finds it by this process's environment. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { loadConnection } from '../src/main/accounts/connection'
import { silenceExpectedWarnings } from '../src/main/runtimes/sdkWarnings'
import { sendAnswer, sendJson } from '../test/kit/modelAnswer'
import { readRequest, type ReceivedRequest } from '../test/kit/modelRequest'
import { readResponsesRequest, sendResponse } from '../test/kit/modelResponses'
import { type Act, slowly } from '../test/kit/modelScript'

/** Gives what ends it. `hear` gets each request. */
export const startModel = async (
  folder: string,
  reply: string | ((request: ReceivedRequest) => readonly Act[]),
  hear: (request: ReceivedRequest) => void = () => undefined,
): Promise<() => void> => {
  const model = createServer((incoming, response) => {
    // The path chooses the reader here and the sender below together, so a request is answered in
    // the format that it came in.
    const isCodex = incoming.url === '/v1/responses'
    // Whatever fails on the way, be it reading, `hear`, `reply` or sending, ends in the `catch`
    // below as a 400, and not as an unhandled rejection that could end the process.
    void (isCodex ? readResponsesRequest(incoming) : readRequest(incoming))
      .then(request => {
        hear(request)
        const answer = typeof reply === 'string' ? [slowly(reply, { every: 0 })] : reply(request)
        return isCodex ? sendResponse(answer, response) : sendAnswer(answer, request.body, response)
      })
      .catch(() => sendJson(response, 400, {}))
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system pick a free port, which `address()` can tell only once the server
  // listens.
  await once(model, 'listening')
  // Set before the connection is loaded; processes started later from this one inherit it too.
  Object.assign(process.env, {
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${(model.address() as AddressInfo).port}`,
    ANTHROPIC_API_KEY: 'sk-bench',
    CLAUDE_CONFIG_DIR: join(folder, 'claude'),
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  })
  silenceExpectedWarnings()
  await loadConnection()
  // `close` only stops new connections and waits for those in use, so an answer still streaming
  // would hold the server open without the second call.
  return () => {
    model.close()
    model.closeAllConnections()
  }
}
