/*
 * Runs real dev servers on local ports and tells by the page they serve which folder they run in.
 * The pages differ between the project's folder and a card's checkout, so a request to the url
 * shows whether the server has moved, stopped or stayed. `send` is mocked, which lets the tests
 * count what the window is told. The servers are real processes, so the tests register their end
 * with `atEnd` in case an expectation fails halfway.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { send } from '../../../src/main/app/send'
import { devStop } from '../../../src/main/checks/devServers'
import { registerPreviews } from '../../../src/main/ipc/previews'
import { startCardPreview, stopAllPreviews, stopPreviewIn } from '../../../src/main/office/landing/previews'
import { openShop } from '../../kit/branches'
import { card } from '../../kit/card'
import { atEnd } from '../../kit/cleanup'
import { temporaryProject } from '../../kit/project'
import { answerOf } from '../../kit/site'
import { listedProject } from './listedProject'

// Vitest hoists this above the imports, so the modules under test get the mock as well.
vi.mock('../../../src/main/app/send', () => ({ send: vi.fn() }))

registerPreviews()

/** Serves the page beside it, and keeps its port for a while when it is asked to end. */
const SERVER = `
require('http')
  .createServer((_, response) => response.end(require('fs').readFileSync('index.html')))
  .listen(process.argv[2], '127.0.0.1', () => console.log('\\x1b[32mready\\x1b[0m', process.env.BROWSER))
process.on('SIGTERM', () => setTimeout(process.exit, 300))`

/**
 * Port 0 lets the system pick a free one. The probe has to be fully closed before the port is
 * handed on, or the dev server couldn't listen there.
 */
const devSettings = async () => {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port } = probe.address() as AddressInfo
  await once(probe.close(), 'close')
  return { command: `'${process.execPath}' server.cjs ${port}`, url: `http://127.0.0.1:${port}/` }
}

const site = (page: string) => temporaryProject({ files: { 'server.cjs': SERVER, 'index.html': page } })

const pageAt = async (url = ''): Promise<string> => text(await answerOf(url))

const open = async (folder: string) => {
  const listed = await listedProject(folder)
  atEnd(() => devStop('shop'))
  atEnd(stopAllPreviews)
  return listed
}

// Both servers use the same port, and the old one holds it for 300 ms after it is told to end. The
// move works only if the new one starts after the old one is gone.
test("the one dev server moves to a card's checkout, and has ended when that may go", async () => {
  const [project, checkout, dev] = await Promise.all([site('project'), site('card'), devSettings()])
  const { ask, set, office } = await open(project.folder)
  // The checkout is recorded for the parent alone, so the preview of the child has to find it
  // through `parentId`.
  office.board.put(card('child', { parentId: 'parent' }))
  office.state.worktrees.set('parent', {
    path: checkout.folder,
    branch: 'b',
    base: 'dev',
    sessions: {},
    setup: '',
  })
  // A command of nothing but a space counts as none.
  set({ dev: { command: ' ', url: '' } })
  await expect(ask('dev:start')).rejects.toThrow('Set a dev command in Project settings first.')

  set({ dev })
  // Two starts at once have to share one server, as a second couldn't get the port.
  await Promise.all([ask('dev:start'), ask('dev:start')])
  // A card without a checkout gets the page of the project's folder.
  expect(await pageAt((await ask('preview:card', 'unknown')).url)).toBe('project')
  // The output arrives a little later, hence the polling. The log has lost the colour codes around
  // "ready", and "none" is the value of BROWSER that the server was given.
  await expect
    .poll(() => ask('dev:status'))
    .toEqual({ running: true, ...dev, cwd: project.folder, log: 'ready none\n' })

  const previews = await Promise.all([ask('preview:card', 'child'), ask('preview:card', 'child')])
  expect(previews).toEqual([
    { kind: 'dev', url: dev.url },
    { kind: 'dev', url: dev.url },
  ])
  expect(await pageAt(dev.url)).toBe('card')

  // A folder inside the checkout isn't the checkout, so the server has to stay.
  await stopPreviewIn(join(checkout.folder, 'elsewhere'))
  expect(await pageAt(dev.url)).toBe('card')
  vi.mocked(send).mockClear()
  await stopPreviewIn(checkout.folder)
  // Asked once, without polling: `stopPreviewIn` may resolve only when the process has ended,
  // since the checkout can be deleted right after it.
  await expect(pageAt(dev.url)).rejects.toThrow()
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('dev:changed', 'shop'))
})

test('a dev server that fails says why at once, and its flood of output is told ten times a second', async () => {
  const { ask, set } = await open((await site('')).folder)
  // Prints 300 lines about a millisecond apart and then fails, so telling the window of every line
  // would go far over the limit below.
  const command = 'for i in $(seq 300); do echo building; sleep 0.001; done; echo No such script; exit 3'
  set({ dev: { ...(await devSettings()), command } })
  vi.mocked(send).mockClear()
  const since = Date.now()
  // The `$` demands that the reason and the exit code are the last lines, after all the output.
  const why = expect.stringMatching(/No such script\n\[The dev server ended with code 3\.\]$/)
  expect(await ask('preview:card', 'any')).toEqual({ kind: 'dev', error: why })
  expect(await ask('dev:status')).toEqual({ running: false, log: why })
  const changes = vi.mocked(send).mock.calls.filter(([channel]) => channel === 'dev:changed')
  // The limit grows with the time taken: after 600 ms, 2 + 6 = 8 messages are allowed. The 2 leave
  // room for those at the start and the end.
  expect(changes.length).toBeLessThanOrEqual(2 + (Date.now() - since) / 100)
})

test.each(['dev', 'build'])(
  'a preview of the kind %s stops as its card lands, and then shows it as landed',
  async kind => {
    // Without a command there is no dev server to start, and the preview is of the kind "build".
    const dev = kind === 'dev' ? await devSettings() : { command: '', url: '' }
    const shop = await openShop({ files: { 'server.cjs': SERVER, 'index.html': 'old' }, settings: { dev } })
    // The preview is started under the id "shop" and the office has its own, so servers may run
    // under either.
    atEnd(() => devStop('shop'))
    atEnd(() => devStop(shop.office.projectId))
    await shop.begin('menu', { 'index.html': 'new' })
    const preview = await startCardPreview('shop', shop.checkoutOf('menu').path, { dev }, () => undefined)
    expect([preview.kind, await pageAt(preview.url)]).toEqual([kind, 'new'])

    await shop.end('menu')
    await shop.columnIs('menu', 'done')
    await expect(pageAt(preview.url)).rejects.toThrow()
    expect(await shop.leftovers()).toEqual([])

    // The project's folder is on main, which lacks it.
    const shows = async (id: string) => pageAt((await shop.office.previewCard(id, () => undefined)).url)
    expect(await shows('menu')).toBe('new')
    // Asked a second time, because the first preview must not get in the way of the next.
    expect(await shows('menu')).toBe('new')
    expect(await shows('unknown')).toBe('old')
    // Whatever was needed to show dev's page goes away by itself, but not at once.
    await expect.poll(() => shop.leftovers()).toEqual([])
    await shop.git('merge', '-q', 'dev')
    expect(await shows('menu')).toBe('new')
    // Since the merge, the project's folder has the page itself. No polling here: nothing extra
    // may have been made.
    expect(await shop.leftovers()).toEqual([])
  },
)
