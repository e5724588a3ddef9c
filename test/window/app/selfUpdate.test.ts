/** A copy of the app's own folder, started from there, restarts into code and packages that were changed meanwhile. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { appendFile, cp, mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../kit/cleanup'
import { windowPage } from '../../kit/engine'
import { hold, scriptedModel } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'

const COPIED = ['src', 'scripts', 'package.json', 'package-lock.json', 'tsconfig.json', '.gitignore']

/** One link for each package: what the copy's start might install would replace links, not this checkout's packages. */
const linkPackages = async (folder: string): Promise<void> => {
  const packages = join(process.cwd(), 'node_modules')
  await mkdir(folder)
  for (const name of await readdir(packages)) await symlink(join(packages, name), join(folder, name))
}

/** Plays npm, which installs whatever the lock file names. */
const NPM = `#!/bin/sh
[ "$1" = ping ] && exit
mkdir node_modules &&
ln -s ${process.cwd()}/node_modules/* ${process.cwd()}/node_modules/.bin node_modules &&
cp package-lock.json node_modules/.package-lock.json
`

/** Has the lock file ask for another version of a package. */
const changePackages = async (folder: string, version: string): Promise<void> => {
  const file = join(folder, 'package-lock.json')
  const lock = JSON.parse(await readFile(file, 'utf8'))
  lock.packages['node_modules/yaml'].version = version
  await writeFile(file, JSON.stringify(lock))
}

/** Whoever started the app that comes back has ended. */
const NOBODYS_CHILD = { exitCode: null }

const send = (page: Page, text: string): Promise<void> =>
  page.evaluate(sent => app.act('project', { type: 'send', agentId: 'lead', text: sent }), text)

const selfUpdate = (page: Page) => page.evaluate(() => app.selfUpdateState())

const talk = (page: Page): Promise<readonly string[] | undefined> =>
  page.evaluate(async () => {
    const { offices } = await app.getSnapshot()
    return offices.project?.messages.lead?.flatMap(message =>
      message.kind === 'user' || message.kind === 'assistant' ? message.text : [],
    )
  })

test('the app restarts into changed code and packages with its queue, and stays as it is when they are broken', async () => {
  const { folder } = await temporaryProject()
  for (const name of COPIED) await cp(name, join(folder, name), { recursive: true })
  await linkPackages(join(folder, 'node_modules'))
  const programs = await temporaryFolder()
  await writeFile(join(programs, 'npm'), NPM, { mode: 0o755 })
  const userData = await temporaryFolder()
  const project = { id: 'project', name: 'Project', folder: (await temporaryProject()).folder }
  await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))
  const model = await scriptedModel()
  const start = () =>
    spawn(
      process.execPath,
      [join(folder, 'scripts/start.js'), `--user-data-dir=${userData}`, '--remote-debugging-port=0'],
      {
        env: {
          ...model.env,
          HIDDEN_WINDOW: '1',
          XDG_STATE_HOME: userData,
          PATH: [programs, model.env.PATH].join(delimiter),
        },
        stdio: ['ignore', 'inherit', 'inherit'],
      },
    )
  const quit = async (): Promise<void> => {
    const window = await windowPage(userData, NOBODYS_CHILD)
    await window.evaluate(() => close())
    await vi.waitFor(() => expect(existsSync(join(userData, 'instance.sock'))).toBe(false))
  }
  const started = start()
  atEnd(quit)
  const note = join(userData, 'window/DevToolsActivePort')
  await vi.waitFor(() => expect(existsSync(note)).toBe(true))
  const before = await windowPage(userData, started)
  await vi.waitFor(async () => expect((await before.evaluate(() => app.getSnapshot())).selfUpdate).toBe(true))

  const [held, ended] = [hold(), once(started, 'exit')]
  model.replies(held, 'Hello.')
  await send(before, 'Good morning')
  await held.reached
  await before.evaluate(() => app.selfUpdateRun('idle'))
  await expect.poll(() => selfUpdate(before)).toEqual({ status: 'waiting' })
  await appendFile(join(folder, 'src/shared/app/build.ts'), '\nexport const CHANGED = true\n')
  await changePackages(folder, '98.0.0')
  held.release()
  await expect.poll(() => selfUpdate(before)).toEqual({ status: 'building' })
  await send(before, 'Are you there?')
  model.replies('I am back.')
  expect(await ended).toEqual([0, null])

  const after = await windowPage(userData, NOBODYS_CHILD)
  await expect.poll(() => talk(after)).toEqual(['Good morning', 'Hello.', 'Are you there?', 'I am back.'])

  const failsWith = async (why: string): Promise<void> => {
    await after.evaluate(() => app.selfUpdateRun('now'))
    await expect
      .poll(() => selfUpdate(after))
      .toEqual({ status: 'failed', error: expect.stringContaining(why) })
  }
  await appendFile(join(folder, 'src/main/app/state.ts'), "\nthrow new Error('Thrown as it loads.')\n")
  await failsWith('Thrown as it loads.')
  await writeFile(join(programs, 'npm'), '#!/bin/sh\necho No such version.; exit 1\n')
  await changePackages(folder, '99.0.0')
  await failsWith('No such version.')
  await after.reload()
  expect(await talk(after)).toHaveLength(4)

  // A start keeps the packages too, and with them the app as it was.
  await quit()
  const again = await windowPage(userData, start())
  await expect.poll(() => talk(again)).toHaveLength(4)
  expect(model.requests).toHaveLength(2)
})
