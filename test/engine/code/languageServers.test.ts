/*
 * Runs the pool of language servers against a real pyright and against shell scripts that pose as
 * broken servers. Both tests get their pool from one helper, which points the program lookup at a
 * chosen folder and stops the pool at the end. The first follows one client through edits, a
 * change on disk and a kill, then asks the pool again for its successor.
 */
import { chmodSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { LspPool } from '../../../src/main/code/servers/lspPool'
import { atEnd } from '../../kit/cleanup'
import { temporaryProject } from '../../kit/project'

const poolFor = (folder: string, programs: string): LspPool => {
  vi.stubEnv('LSP_BIN_DIRS', programs)
  const pool = new LspPool(() => folder)
  atEnd(() => pool.stopAll())
  return pool
}

test('pyright follows the disk, and its successor knows the open files', async () => {
  // Space, umlaut and brackets test the way between paths and file URIs, where such characters may
  // be escaped.
  const shop = 'Mein Lädchen (1)'
  const cart = 'def total():\n    """Adds up."""\n'
  const till = 'from cart import total\ntotal()\n'
  const { folder, write } = await temporaryProject({
    git: false,
    files: { [`${shop}/cart.py`]: cart, [`${shop}/till.py`]: '' },
  })
  const pool = poolFor(join(folder, shop), resolve(import.meta.dirname, '../../../node_modules/.bin'))
  const definition = async () => (await pool.get('shop', 'python'))?.definition('till.py', 2, 1)

  const [client, same] = await Promise.all([pool.get('shop', 'python'), pool.get('shop', 'python')])
  expect(same).toBe(client)
  // On disk till.py stays empty, so answers about its second line depend on this text, also after
  // the kill.
  await client?.change('till.py', 'python', till)
  expect(await definition()).toEqual([{ path: 'cart.py', line: 1, col: 5, endLine: 1, endCol: 10 }])
  expect(await client?.hover('till.py', 2, 1)).toContain('Adds up.')
  // The three are the definition, the import and the call.
  expect(await client?.references('till.py', 2, 1)).toHaveLength(3)

  await write({ [`${shop}/cart.py`]: `\n\n${cart}` })
  await expect.poll(definition).toMatchObject([{ line: 3 }])
  client?.proc.kill('SIGKILL')
  await expect(client?.hover('till.py', 2, 1)).rejects.toThrow('Pyright stopped')
  expect(await definition()).toMatchObject([{ line: 3 }])
})

test("servers that don't work say so", async () => {
  // One program exits at once; the other stays up but sends a header without a content length.
  const files = {
    'rust-analyzer': '#!/bin/sh\nexit 1',
    clangd: "#!/bin/sh\nprintf 'Hello\\r\\n\\r\\n'\nsleep 600",
  }
  const { folder } = await temporaryProject({ git: false, files })
  for (const name of Object.keys(files)) chmodSync(join(folder, name), 0o755)
  const pool = poolFor(folder, folder)

  expect(await pool.status('cobol')).toEqual({ supported: false })
  expect(await pool.status('rust')).toMatchObject({
    installed: false,
    install: 'rustup component add rust-analyzer',
  })
  expect(await pool.get('shop', 'rust')).toBeUndefined()
  expect(
    await new LspPool(
      () => folder,
      () => false,
    ).get('shop', 'cpp'),
  ).toBeUndefined()
  // The client is handed out all the same, and the failure shows with the first request.
  await expect((await pool.get('shop', 'cpp'))?.hover('a.cc', 1, 1)).rejects.toThrow('clangd stopped')
})
