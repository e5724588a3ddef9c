/** Says what a shell command does. */
import { DATA_FOLDER as DATA, PRODUCT_NAME } from '../../../shared/app/brand'
import type { View } from '../../../shared/app/view'
import { plural } from '../../../shared/basics/words'
import type { StepLabel } from './stepWords'
import { base, pair, quote } from './stepWords'

/** Where macOS keeps the app's own data, without the blank that would split the path. */
const APP_DIR = `Application_Support/${PRODUCT_NAME}`

export const commandLabel = (
  command: string,
  output?: string,
  appData?: string,
  view: View = 'developer',
): StepLabel => {
  const whole = joined(command.trim())
  const words = whole.replace(/^(?:cd\s+(?:"[^"]*"|'[^']*'|\S+)\s*&&\s*)+/, '')
  return (
    workspaceLabel(whole, appData ? joined(appData) : undefined) ??
    projectLabel(words, output) ??
    gitLabel(words, view) ??
    readingLabel(words) ??
    pair('Running a command', 'Ran a command')
  )
}

const joined = (text: string): string => text.replaceAll('Application Support', 'Application_Support')

const WRITES = /(?<![>&])>{1,2}(?![>&])|\b(?:tee|rm|mv|cp|touch|mkdir)\b|\bsed\s+-i|writeFileSync/
const PATHS = /(?:[\w.~-]*\/)+[\w.*-]+|[\w.-]+\.(?:json|md|tsx|ts|js|mjs|css|png|txt)\b/g

/** A command confined to the app's own data is work on the workspace, whatever program does it. */
const workspaceLabel = (command: string, appData: string | undefined): StepLabel | undefined => {
  const ofApp = (text: string): boolean =>
    text.includes(APP_DIR) || Boolean(appData && text.includes(appData))
  const isData = (path: string): boolean => path.includes(`${DATA}/`) || path.startsWith(DATA) || ofApp(path)
  if (!command.includes(`${DATA}/`) && !ofApp(command)) return undefined
  if (!(command.match(PATHS) ?? []).every(isData)) return undefined
  if (WRITES.test(command)) return pair('Updating workspace data', 'Updated workspace data')
  if (/board\.json|sprints\.json/.test(command)) return pair('Checking the board', 'Checked the board')
  if (/state\.json|tasks?\b/.test(command)) return pair('Reading task status', 'Read task status')
  if (/notes?\//.test(command)) return pair('Searching notes', 'Searched notes')
  return pair('Reading workspace data', 'Read workspace data')
}

const TESTS =
  /^(?:npm test|npm run test|npx vitest|vitest|pnpm test|yarn test|pytest|go test|cargo test|jest|npx jest)\b/
const BUILDS =
  /\b(?:npm run (?:build|package)|electron-vite build|vite build|next build|cargo build|go build|make\b)/
const INSTALLS = /\b(?:npm (?:i|install|ci)|pnpm (?:i|install)|pip install)\b|\byarn(?: install)?$/

const projectLabel = (words: string, output: string | undefined): StepLabel | undefined => {
  if (/\b(?:playwright test|test:e2e)\b/.test(words)) {
    return pair('Running end-to-end tests', 'Ran end-to-end tests', testResult(output))
  }
  if (TESTS.test(words)) return pair('Running tests', 'Ran tests', testResult(output))
  if (/\btypecheck|\btsc\b/.test(words)) {
    const errors = output?.split('error TS').length ?? 1
    return pair('Checking types', 'Checked types', errors > 1 ? plural(errors - 1, 'error') : undefined)
  }
  if (BUILDS.test(words)) return pair('Building the app', 'Built the app')
  if (INSTALLS.test(words)) return pair('Installing packages', 'Installed packages')
  return /^npm run lint|eslint|prettier/.test(words)
    ? pair('Checking the code style', 'Checked the code style')
    : undefined
}

type Wording = readonly [active: string, done: string]

const GIT: ReadonlyMap<string, Wording> = new Map([
  ['status', ['Checking git status', 'Checked git status']],
  ['diff', ['Looking at the changes', 'Looked at the changes']],
  ['log', ['Reading git history', 'Read git history']],
  ['show', ['Reading a commit', 'Read a commit']],
  ['add', ['Staging changes', 'Staged changes']],
  ['commit', ['Committing', 'Committed changes']],
  ['push', ['Pushing', 'Pushed']],
  ['pull', ['Pulling', 'Pulled']],
  ['checkout', ['Switching branches', 'Switched branches']],
  ['switch', ['Switching branches', 'Switched branches']],
  ['branch', ['Checking branches', 'Checked branches']],
])

const SAVED: Wording = ['Saving a checkpoint', 'Saved a checkpoint']
const SYNCED: Wording = ['Syncing the project', 'Synced the project']
const READY: Wording = ['Getting the work ready', 'Got the work ready']

/** For people who don't know git. */
const PLAIN_GIT: ReadonlyMap<string, Wording> = new Map([
  ['add', SAVED],
  ['commit', SAVED],
  ['push', SYNCED],
  ['pull', SYNCED],
  ['checkout', READY],
  ['switch', READY],
])

const gitLabel = (words: string, view: View): StepLabel | undefined => {
  const subcommand = /^git\s+(\w+)/.exec(words)?.[1]
  if (!subcommand) return undefined
  if (view === 'simple') {
    return pair(...(PLAIN_GIT.get(subcommand) ?? ['Looking over the work', 'Looked over the work']))
  }
  return pair(...(GIT.get(subcommand) ?? ['Running git', `Ran git ${subcommand}`]))
}

const readingLabel = (words: string): StepLabel | undefined => {
  if (/^(?:grep|rg)\b/.test(words)) {
    const text =
      /^[^'"\n]*(['"])([^'"]+)\1?/.exec(words)?.[2] ?? /^\w+\s+(?:-\S+\s+)*([^\s|-][^\s|]*)/.exec(words)?.[1]
    if (text) return pair(`Searching code for ${quote(text)}`, `Searched code for ${quote(text)}`)
  }
  if (/^(?:ls|find|tree)\b/.test(words)) return pair('Looking through files', 'Looked through files')
  const file = /^(?:cat|head|tail|less|wc|sed -n\s+\S+)\s+(?:-\S+\s+)*(\S+)/.exec(words)?.[1]
  if (!file) return undefined
  const name = base(file.replaceAll(/^['"]|['"]$/g, ''))
  return pair(`Reading ${name}`, `Read ${name}`)
}

/** How tests went, such as "3 failed, 314 passed". */
export const testResult = (output: string | undefined): string | undefined => {
  if (!output) return undefined
  const failed = Number(/(\d+)\s+failed/i.exec(output)?.[1] ?? 0)
  const passed = (/Tests?\s+(\d+)\s+passed/i.exec(output) ?? /(\d+)\s+passed/i.exec(output))?.[1]
  const parts = [failed > 0 && `${failed} failed`, passed && `${passed} passed`]
  return parts.filter(Boolean).join(', ') || undefined
}
