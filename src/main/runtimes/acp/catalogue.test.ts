import { spawnSync } from 'node:child_process'
import { dirname } from 'node:path'
import { expect, test } from 'vitest'
import { onCodex } from '../../../../test/kit/acpPrograms'
import { acpStandIn } from '../../../../test/kit/acpStandIn'
import { setEnvironment } from '../../../../test/kit/cleanup'
import { scriptedModel } from '../../../../test/kit/model'
import { listRuntimes, resolveAcp } from './catalogue'
import { codexAdapterLaunch, ownCodex } from './codexAdapter'

test("ChatGPT runs on the app's own adapter once that is installed, unless a developer names another", async () => {
  const { bin } = await acpStandIn({}, 'codex-acp')
  setEnvironment({ PATH: dirname(bin) })
  expect(resolveAcp('codex')).toEqual({ bin, args: [] })

  await onCodex(await scriptedModel())
  // A blank command counts as none, so the runtime's own launch is used.
  expect(resolveAcp('codex', '  ')).toMatchObject({ bin: process.execPath, env: { CODEX_PATH: ownCodex() } })
  expect(codexAdapterLaunch()?.version).toMatch(/^0\.\d+\.\d+$/)
  expect(ownCodex('linux-ia32')).toBeUndefined()

  // A `codex-acp` in a developer's folder makes `resolveAcp` pass over the app's own copy.
  setEnvironment({ ACP_BIN_DIRS: dirname(bin) })
  expect(resolveAcp('codex')).toEqual({ bin, args: [] })
})

test('a command line comes before the runtime, and is split without a shell', async () => {
  const { bin } = await acpStandIn({}, 'my agent')
  // Quotes group words only where they open a word and are closed again; `$HOME` stays as written.
  expect(resolveAcp('antigravity', `"${bin}" --acp 'a b' c"d $HOME "open`)).toEqual({
    bin,
    args: ['--acp', 'a b', 'c"d', '$HOME', '"open'],
  })
  // A command that isn't found doesn't fall back to the runtime's usual program.
  expect(resolveAcp('opencode', 'no-such-program')).toBeUndefined()
  expect(resolveAcp('unknown')).toBeUndefined()

  // With an empty PATH, goose is still found through the absolute path in its command.
  setEnvironment({ PATH: '' })
  const listed = await listRuntimes({ runtime: 'goose', command: `'${bin}'` })
  expect(listed.map(({ id }) => id).join()).toBe('claude,codex,opencode,gemini,antigravity,goose')
  expect(listed[1]).toMatchObject({
    installed: false,
    install: 'Connect ChatGPT in Settings, under Connect your AI',
  })
  expect(listed[5]).toMatchObject({ installed: true, version: 'stand-in 1.2.3' })
})

test('the engine is the adapter when it is started as one, and ends with its input', async () => {
  // `spawnSync` closes the input after this line, and that end lets the adapter exit with 0.
  // Without an installed adapter the exit code is 1.
  const input = '{"jsonrpc":"2.0","id":1,"method":"initialize","params":{"protocolVersion":1}}\n'
  const run = () => spawnSync(process.execPath, ['out/main/index.js', '--codex-acp'], { input }).status
  expect(run()).toBe(1)
  await onCodex(await scriptedModel())
  expect(run()).toBe(0)
})
