/** Installs a tool that the first run finds missing: by Apple's installer, by Homebrew, or by Node.js's own package. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { MAC_TOOL_LABEL, plainSetupError } from '../../../shared/app/setupErrors'
import { SYSTEM } from '../../../shared/app/systemWords'
import { messageOf } from '../../../shared/basics/messageOf'
import type { SetupProgress, SetupResult, SetupTool } from '../../../shared/channels/setup'
import { entriesOf, textOf } from '../acp/protocol'
import { detectTools } from '../detectTools'
import { type InstallDeps, installDeps } from './installDeps'

type Install = {
  readonly tool: SetupTool
  readonly deps: InstallDeps
  readonly tell: (state: SetupProgress['state'], message: string, percent?: number) => void
}

/** The way that was taken didn't work. The message is all there is to say, or all that a program printed. */
class InstallFailure extends Error {}

const MOST_DETAILS = 4000

/** It never fails; the result says why it didn't work. */
export const installTool = async (
  tool: SetupTool,
  report: (progress: SetupProgress) => void,
  deps: InstallDeps = installDeps,
): Promise<SetupResult> => {
  const tell: Install['tell'] = (state, message, percent) =>
    report({ tool, state, message, ...(percent !== undefined && { percent }) })
  try {
    if (!(await isInstalled(tool, deps))) await install({ tool, deps, tell })
    tell('done', `${MAC_TOOL_LABEL[tool]} is installed.`)
    return { ok: true }
  } catch (failure) {
    const raw = rawText(failure).trim()
    const error = plainSetupError(tool, raw)
    tell('failed', error)
    return { ok: false, error, details: raw.slice(-MOST_DETAILS) }
  }
}

/** A request that failed has its reason only in its cause. */
const rawText = (failure: unknown): string => {
  if (failure instanceof InstallFailure || !(failure instanceof Error)) return messageOf(failure)
  const said = [failure.stack ?? failure.message, 'code' in failure && textOf(failure.code)]
  return [...said, failure.cause !== undefined && rawText(failure.cause)].filter(Boolean).join('\n')
}

const isInstalled = async (tool: SetupTool, deps: InstallDeps): Promise<boolean> =>
  (await detectTools(deps)).some(({ id, installed }) => id === tool && installed)

const install = async (job: Install): Promise<void> => {
  const { tool, deps } = job
  const onMac = deps.platform === 'darwin'
  // Apple's tools bring git.
  if (tool === 'xcode' || (tool === 'git' && onMac && !(await isInstalled('xcode', deps))))
    return byApple(job)
  const brew = deps.which('brew')
  if (brew) return byHomebrew(brew, job)
  if (tool === 'node' && onMac) return byNodePackage(job)
  throw new InstallFailure(`No way to install ${tool} here: Homebrew isn't installed.`)
}

const byApple = async (job: Install): Promise<void> => {
  job.tell('installing', "Opening Apple's installer…")
  const { ok, output } = await job.deps.spawn('xcode-select', ['--install'])
  if (!ok && !/already installed/i.test(output)) throw new InstallFailure(output)
  await waitForPerson(
    job,
    "Apple's installer is open. Click Install there and agree to the license; it takes 5 to 20 minutes.",
  )
}

const byHomebrew = async (brew: string, { tool, deps, tell }: Install): Promise<void> => {
  tell('installing', `Installing ${MAC_TOOL_LABEL[tool]} with Homebrew…`)
  const { ok, output } = await deps.spawn(brew, ['install', tool], line => tell('installing', brewLine(line)))
  if (!ok) throw new InstallFailure(output)
  if (await isInstalled(tool, deps)) return
  throw new InstallFailure(output.trim() || "Homebrew finished, but it still isn't there.")
}

/** A line of Homebrew's without its arrow, and with only the file's name of each address. */
const brewLine = (line: string): string =>
  line.replace(/^==>\s*/, '').replaceAll(/https?:\/\/\S+/g, url => url.split('/').findLast(Boolean) ?? url)

const NODE_RELEASES = 'https://nodejs.org/dist'

const byNodePackage = async (job: Install): Promise<void> => {
  const { deps, tell } = job
  tell('installing', 'Finding the latest Node.js…')
  const version = latestSupported(JSON.parse(await deps.fetchText(`${NODE_RELEASES}/index.json`)))
  const name = `node-${version}.pkg`
  const sums = await deps.fetchText(`${NODE_RELEASES}/${version}/SHASUMS256.txt`)
  const file = join(deps.tmpDir(), name)
  const downloading = `Downloading Node.js ${version.slice(1)}…`
  tell('installing', downloading)
  const sum = await deps.download(`${NODE_RELEASES}/${version}/${name}`, file, percent =>
    tell('installing', downloading, percent),
  )
  if (!sums.split('\n').some(line => line.trim().split(/\s+/).join(' ') === `${sum} ${name}`)) {
    await rm(file, { force: true })
    throw new InstallFailure(`${name} doesn't match the checksum of its release, so it wasn't opened.`)
  }
  await deps.open(file)
  await waitForPerson(
    job,
    `The Node.js installer is open. Follow its steps; it asks for your ${SYSTEM.computer}'s password.`,
  )
}

/** The list has the newest first. A version becomes part of an address and of a path. */
const latestSupported = (releases: unknown): string => {
  const release = entriesOf(releases).find(({ lts }) => lts)
  if (!release) throw new InstallFailure('No long-term-support release is in the list.')
  const version = textOf(release.version) ?? ''
  if (!/^v\d+\.\d+\.\d+$/.test(version)) throw new InstallFailure('The list names no proper version.')
  return version
}

/** The person completes the installer in its own window. */
const waitForPerson = async ({ tool, deps, tell }: Install, whatToDo: string): Promise<void> => {
  tell('waiting', `${whatToDo} This carries on by itself when it's done.`)
  for (let waited = 0; !(await isInstalled(tool, deps)); waited += deps.pollMs) {
    if (waited >= deps.waitMs) throw new InstallFailure('The install timed out')
    await deps.sleep(deps.pollMs)
  }
}
