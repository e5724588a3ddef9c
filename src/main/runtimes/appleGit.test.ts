/*
 * Puts a fake xcode-select first on the path, failing and then succeeding, to see when git is
 * refused.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import { refuseStandIn } from './appleGit'

test.skipIf(!existsSync('/usr/bin/git'))(
  'git counts as missing until the developer tools are there',
  async () => {
    const bin = await temporaryFolder()
    const tools = join(bin, 'xcode-select')
    writeFileSync(tools, '#!/bin/sh\nexit 2\n', { mode: 0o755 })
    setEnvironment({ PATH: [bin, '/usr/bin', '/bin'].join(delimiter) })
    // The order matters: a success on darwin is remembered by the module, after which nothing is
    // refused. On linux it returns before looking, and remembers nothing.
    await expect(refuseStandIn('linux')).resolves.toBeUndefined()
    await expect(refuseStandIn('darwin')).rejects.toMatchObject({ code: 'ENOENT' })
    rmSync(tools)
    writeFileSync(tools, '#!/bin/sh\nexit 0\n', { mode: 0o755 })
    await expect(refuseStandIn('darwin')).resolves.toBeUndefined()
  },
)
